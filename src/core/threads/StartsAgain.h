#pragma once

/// A further base for a class whose thread ends only to begin anew: messages for it wait meanwhile, where those for
/// other ended threads are dropped.
class StartsAgain {
protected:
    virtual ~StartsAgain() = default;
};
