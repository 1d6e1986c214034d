#include "platform/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>

namespace platform {

FileLock::FileLock(std::string_view path)
    : file_(open(std::string(path).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR)) {
    while (flock(static_cast<int>(file_), LOCK_EX) != 0 && errno == EINTR) continue;
}

FileLock::~FileLock() {
    if (file_ >= 0) close(static_cast<int>(file_));
}

}  // namespace platform
