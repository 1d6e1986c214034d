/*
 * Talks to the library over a TCP connection within this machine, one line for the request and one
 * for the answer. The address comes from the process number, so that viewers running side by side
 * don't reach each other's library.
 */
#ifdef _WIN32
#include <winsock2.h>
#include <ws2tcpip.h>
// After the sockets.
#include <windows.h>
#else
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>
#endif

#include "HostSystem.h"

namespace {

#ifdef _WIN32
const auto processNumber = GetCurrentProcessId;
const auto closeSocket = closesocket;
#else
const auto processNumber = getpid;
const auto closeSocket = close;
#endif

}  // namespace

std::string addressForTools() {
    const auto process = static_cast<unsigned>(processNumber());
    // Process 70000 gives 127.2.30.2. The last number runs from 2 to 251, and addresses repeat
    // after 250 * 250 * 250 processes.
    return "127." + std::to_string(1 + process / 62500 % 250) + "." + std::to_string(process / 250 % 250) + "." +
           std::to_string(2 + process % 250);
}

std::string askLibrary(const std::string& request) {
    constexpr uint16_t port = 34552;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    inet_pton(AF_INET, addressForTools().c_str(), &address.sin_addr);
    const auto library = socket(AF_INET, SOCK_STREAM, 0);
    std::string answer;
    // If nothing listens, the answer stays empty.
    if (connect(library, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
        const std::string line = request + "\n";
        send(library, line.data(), static_cast<int>(line.size()), 0);
        // The first line is a greeting.
        char next = 0;
        // Reads byte by byte up to the second line's end, or until the connection ends, and keeps
        // the second line without its line break.
        for (int lines = 0; lines < 2 && recv(library, &next, 1, 0) == 1; lines += next == '\n')
            if (lines == 1 && next != '\n') answer += next;
    }
    closeSocket(library);
    return answer;
}
