#pragma once

#include <type_traits>
#include <utility>

#include "core/objects/BaseObject.h"

/// Owns one reference to an object, or holds null.
template <class T>
class Retained {
public:
    Retained(T* object = nullptr) : object_(retain(object)) {}
    Retained(const Retained& other) : Retained(other.object_) {}
    Retained(Retained&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class U>
    requires std::is_convertible_v<U*, T*> Retained(const Retained<U>& other) : Retained(other.get()) {}
    ~Retained() { release(object_); }

    Retained& operator=(Retained other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    /// Takes over a reference that the caller owns.
    static Retained adopt(T* object) {
        Retained holder;
        holder.object_ = object;
        return holder;
    }
    /// Gives the reference to the caller, who must release it.
    [[nodiscard]] T* detach() { return std::exchange(object_, nullptr); }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    operator T*() const& { return object_; }
    operator T*() const&& = delete;  // the object could die with the temporary
    explicit operator bool() const { return object_ != nullptr; }

private:
    T* object_;
};
