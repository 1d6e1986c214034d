#pragma once

#include "core/text/BaseString.h"

/// Receives what the block profiler measures.
class TP2Connector {
public:
    virtual ~TP2Connector() = default;
    virtual void blockStart(BaseString* name) = 0;
    virtual void blockEnd(BaseString* name, double milliseconds) = 0;
};

/// Writes each block into the log when it ends.
class DefaultTP2Connector final : public TP2Connector {
public:
    void blockStart(BaseString*) override {}
    void blockEnd(BaseString* name, double milliseconds) override;
};
