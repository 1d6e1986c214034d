#include "platform/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>

namespace platform {

intptr_t FileLock::open(std::string_view path) {
    return ::open(std::string(path).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR);
}

bool FileLock::isTakenByOthers() const {
    return flock(static_cast<int>(file_), LOCK_EX | LOCK_NB) != 0 && (errno == EWOULDBLOCK || errno == EINTR);
}

FileLock::~FileLock() {
    if (file_ < 0) return;
    // A process that was forked meanwhile holds the same lock, which closing our number alone would leave to it.
    flock(static_cast<int>(file_), LOCK_UN);
    close(static_cast<int>(file_));
}

}  // namespace platform
