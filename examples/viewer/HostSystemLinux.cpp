#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <ctime>

#include "HostSystem.h"

std::filesystem::path useOwnDataFolder(const std::string& name) {
    const char* dataHome = std::getenv("XDG_DATA_HOME");
    const char* home = std::getenv("HOME");
    std::filesystem::path folder = dataHome ? dataHome : "";
    if (!folder.is_absolute() && home) folder = std::filesystem::path(home) / ".local/share";
    if (!folder.is_absolute()) return {};
    folder /= name;
    setenv("XDG_DATA_HOME", folder.c_str(), 1);
    return folder / "Orbelk/Vendramix";
}

std::string addressForTools() {
    const auto process = static_cast<unsigned>(getpid());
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
    if (connect(library, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
        const std::string line = request + "\n";
        send(library, line.data(), (line.size()), 0);
        // The first line is a greeting.
        char next = 0;
        for (int lines = 0; lines < 2 && recv(library, &next, 1, 0) == 1; lines += next == '\n')
            if (lines == 1 && next != '\n') answer += next;
    }
    close(library);
    return answer;
}

double processorSeconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }
