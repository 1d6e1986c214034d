#pragma once

#include "core/logging/BaseException.h"

/// A chunk that doesn't compile or fails, or a value that can't cross between Lua and the engine.
class LuaException : public BaseException {
    using BaseException::BaseException;
};
