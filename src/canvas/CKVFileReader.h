#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>

/// Reads a file such as a shader's source. What fails gives false or 0.
class CKVFileReader {
public:
    bool open(const char16_t* path);
    uint32_t size() const;
    uint32_t read(void* buffer, uint32_t count);
    void close() { file_.reset(); }

private:
    struct Close {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };
    std::unique_ptr<std::FILE, Close> file_;
};
