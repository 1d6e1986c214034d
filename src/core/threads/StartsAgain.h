#pragma once

#include <atomic>

/// A further base for a class whose thread ends only to begin anew: messages for it wait meanwhile, where those for
/// other ended threads are dropped.
class StartsAgain {
public:
    /// To be called before the last stop. That drops what still waits, and nothing is taken any more: a message would
    /// keep what it names alive. From now on the thread's queries don't wait for databases that other programs hold.
    void endForGood() { isOver_ = true; }
    bool isOver() const { return isOver_; }

protected:
    virtual ~StartsAgain() = default;

private:
    std::atomic<bool> isOver_ = false;
};
