#pragma once

#include <memory>
#include <source_location>
#include <typeinfo>
#include <vector>

#include "core/containers/BaseDictionary.h"

/// An error that a function can't report through its result: what went wrong, and where it was thrown.
///
/// Throw with `throwException`, which records the place. The derived classes add nothing but their name.
class BaseException {
public:
    /// By convention "error" holds the main text, other keys the values involved.
    explicit BaseException(BaseDictionary* info) : info(orEmpty(info)) {}

    void setThrowLocation(const std::source_location& where, const std::type_info& type);
    /// One line: the class, the place and the details.
    BaseString* getDescription() const;
    /// One line a call, innermost first.
    BaseString* getStackTrace() const;
    /// Logs the description as an error and the stack trace for debugging, both as from the caller.
    void log(std::source_location where = std::source_location::current()) const;

    const Retained<BaseDictionary> info;
    /// "file", "line", "function" and "class"; null until the exception is thrown.
    Retained<BaseDictionary> location;

private:
    std::shared_ptr<const std::vector<void*>> stack_;
};

class CastException : public BaseException {
    using BaseException::BaseException;
};
class IOException : public BaseException {
    using BaseException::BaseException;
};
class SQLException : public BaseException {
    using BaseException::BaseException;
};

template <class E = BaseException>
[[noreturn]] void throwException(BaseDictionary* info, std::source_location where = std::source_location::current()) {
    E exception(info);
    exception.setThrowLocation(where, typeid(E));
    throw exception;
}

/// With the text as the exception's "error".
template <class E = BaseException>
[[noreturn]] void throwException(BaseString* error, std::source_location where = std::source_location::current()) {
    throwException<E>(Dict("error"_S, error), where);
}

template <class T>
T* checkedCast(BaseObject* object) {
    if (!object || hasClassName(object, literal<"BaseNull">)) return nullptr;
    if (T* result = cast<T>(object)) return result;
    BaseObject::throwCastException(object, typeid(T));
}
