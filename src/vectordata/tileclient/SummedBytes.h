#pragma once

#include <atomic>
#include <cstdint>

/// A number of bytes that counts in a total until it dies. One thread changes it; any may read.
class SummedBytes {
public:
    explicit SummedBytes(std::atomic<int64_t>& total) : total_(total) {}
    ~SummedBytes() { set(0); }
    SummedBytes(const SummedBytes&) = delete;
    SummedBytes& operator=(const SummedBytes&) = delete;

    void set(int64_t bytes) { total_ += bytes - bytes_.exchange(bytes); }
    operator int64_t() const { return bytes_; }

private:
    std::atomic<int64_t>& total_;
    std::atomic<int64_t> bytes_ = 0;
};
