#pragma once

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <type_traits>
#include <utility>

#include "core/objects/FixedText.h"

class BaseArray;
class BaseDictionary;
class BaseKeyPathStorageObject;
class BaseString;
class BaseThread;
class InlineTextBuffer;
class WeakRefObject;

/// What a copy of a container does with the objects inside.
enum CopyMode { CopyValues = 0, ShareValues = 1 };

/// Which pool takes a new object: the innermost of this thread, or the one around it.
enum AutoreleaseLevel : uint8_t { AUTORELEASE = 0, AUTORELEASE_OUTER = 1 };

/// Root of every object of the engine: counted references, a class name, and a way to print itself.
///
/// A new object has one reference. `make` gives it to the current pool, `makeRetained` to a holder. Counting is safe
/// on any thread; the destructor runs on the thread that drops the last reference.
class BaseObject {
public:
    constexpr BaseObject() = default;
    BaseObject(const BaseObject&) = delete;
    BaseObject& operator=(const BaseObject&) = delete;
    constexpr virtual ~BaseObject() {
        if (!std::is_constant_evaluated() && sideDictionary_.load(std::memory_order_acquire)) releaseSideDictionary();
    }

    /// Equality with an object of exactly the same type; `isEqual` asks it.
    virtual bool isEqualTyped(BaseObject* other);
    virtual bool isEqual(BaseObject* other);
    /// -1, 0 or 1; by address where a class has no order of its own.
    virtual int compare(BaseObject* other);
    virtual LiteralString getClass() { return className; }
    /// Null where a class can't be copied.
    virtual BaseObject* copy(CopyMode) { return nullptr; }
    /// The object as text in the syntax and form that the `describe::Flag`s ask for, or null.
    virtual BaseString* description(uint32_t flags);
    /// Appends what `description` returns; false, with nothing appended, where that is null.
    virtual bool appendDescription(InlineTextBuffer& text, uint32_t flags);
    /// The object whose description is used when this one has none of its own.
    virtual BaseObject* forwardingTarget() { return nullptr; }
    virtual void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender);
    /// Reaches observers of settings that gave no function of their own; `change` is a `ConfigurationChange`.
    virtual void configurationChanged(BaseString* key, BaseObject* value, int change);
    /// Touches every object that can be reached from here.
    virtual void checkIntegrity() {}

    /// The object's description, or a text that names its class and address. Never null; null prints as "null" does.
    static BaseString* toString(BaseObject* object, uint32_t flags = 0);
    /// Asks the host to show an alert.
    static void presentAlert(BaseString* title, BaseString* message, BaseString* button);
    /// Writes the description as JSON with sorted keys; false when the file is not safely on disk.
    bool writeToFile(BaseString* path);

    /// Values that other services attach to the object. The dictionaries are made on first use.
    static BaseDictionary* sideDictionary(BaseObject* object);
    static BaseDictionary* storedValues(BaseObject* object);
    static BaseArray* subscriptions(BaseObject* object);
    static BaseDictionary* timers(BaseObject* object);
    /// The one weak reference that all who point at the object share; null for null.
    static WeakRefObject* weakReference(BaseObject* object);
    /// The thread that the object belongs to: the one that was set, else itself if it is a thread, else null.
    static BaseThread* parentThread(BaseObject* object);
    static void setParentThread(BaseObject* object, BaseThread* thread);

    template <class T>
    static T* retainAutorelease(T* object);
    /// Hands a result to the pool around the innermost one, which is the caller's.
    template <class T>
    static T* retainAutoreleaseOuter(T* object);
    /// Retained into the current pool, or null once the last reference is gone. Only for objects that were marked
    /// with `markWeaklyKnown` and whose memory the caller knows to be still there.
    static BaseObject* retainIfAlive(BaseObject* object);

    [[noreturn]] static void throwCastException(BaseObject* object, const std::type_info& target);

    void* operator new(std::size_t size) { return allocate(size); }
    void* operator new(std::size_t size, AutoreleaseLevel level) { return allocateInPool(size, level); }
    /// Room for `extraBytes` behind the object.
    void* operator new(std::size_t size, AutoreleaseLevel level, std::size_t extraBytes) {
        return allocateInPool(size + extraBytes, level);
    }
    constexpr void operator delete(void* memory) {
        if (!std::is_constant_evaluated()) freeObject(memory);
    }
    void operator delete(void* memory, AutoreleaseLevel) { operator delete(memory); }
    void operator delete(void* memory, AutoreleaseLevel, std::size_t) { operator delete(memory); }

    int32_t referenceCount() const { return references_.load(std::memory_order_relaxed) & countMask; }
    /// True for constants and for objects whose destructor runs: their references are not counted.
    bool isUncounted() const { return (references_.load(std::memory_order_relaxed) & uncounted) != 0; }
    /// Needed before a table or a weak reference points at the object without owning it.
    void markWeaklyKnown() {
        if (!isUncounted()) references_.fetch_or(weaklyKnown, std::memory_order_relaxed);
    }

    static constexpr LiteralString className = literal<"BaseObject">;

protected:
    struct Constant {};
    /// An object that the compiler makes: never counted, never destroyed.
    constexpr explicit BaseObject(Constant) : references_(uncounted) {}
    /// For an object that lives as long as the process.
    void makeUncounted() { references_.store(uncounted, std::memory_order_relaxed); }

private:
    template <class T>
    friend T* retain(T* object);
    friend void release(BaseObject* object);
    friend class BaseThread;

    // The low bits of the word count references; the high ones say how they are counted.
    static constexpr int32_t countMask = 0x0FFFFFFF;
    static constexpr int32_t weaklyKnown = 0x10000000;   // somebody may revive the object while it is counted
    static constexpr int32_t heldByThread = 0x20000000;  // one reference is the object's own thread's
    static constexpr int32_t uncounted = 0x40000000;     // a constant, or dying
    static constexpr int32_t dying = uncounted | weaklyKnown;

    static void* allocate(std::size_t size) {
        if (void* memory = std::malloc(size)) return memory;
        throw std::bad_alloc();
    }
    static void* allocateInPool(std::size_t size, AutoreleaseLevel level);
    static void freeObject(void* memory);

    void retainReference() {
        if (!isUncounted()) references_.fetch_add(1, std::memory_order_relaxed);
    }
    void releaseReference() {
        const int32_t references = references_.load(std::memory_order_acquire);
        if (references == 1) return destroy();  // nobody else knows the object, so no other thread can count
        if (!(references & uncounted)) releaseSharedReference();
    }
    void releaseSharedReference();
    /// Takes one reference away and returns the word that is left.
    int32_t dropReference() { return references_.fetch_sub(1, std::memory_order_acq_rel) - 1; }
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wfree-nonheap-object"  // the compiler doesn't see that constants never come here
    void destroy() {
        references_.store(dying, std::memory_order_relaxed);
        this->~BaseObject();
        std::free(static_cast<void*>(this));
    }
#pragma GCC diagnostic pop
    void releaseSideDictionary();

    // Mutable, so that the constants among the objects lie in writable memory.
    mutable std::atomic<BaseDictionary*> sideDictionary_{nullptr};
    mutable std::atomic<int32_t> references_{1};
};

template <class T>
inline T* retain(T* object) {
    if (object) static_cast<BaseObject*>(object)->retainReference();
    return object;
}

inline void release(BaseObject* object) {
    if (object) object->releaseReference();
}

/// Base that gives a class its name: `class Airport : public Object<"Airport">`.
template <FixedText Name, class Base = BaseObject>
class Object : public Base {
public:
    using Base::Base;
    static constexpr LiteralString className = literal<Name>;
    LiteralString getClass() override { return className; }
};

/// Base of value classes, whose content never changes: they can be keys.
class BaseImmutableObject : public BaseObject {
public:
    using BaseObject::BaseObject;
    constexpr BaseImmutableObject() = default;

    /// Never 0. Immutable values remember it, mutable ones compute it each time.
    uint32_t hash() {
        const uint32_t known = hash_.load(std::memory_order_relaxed);
        return known ? known : rememberedHash();
    }
    /// The object itself where it can't change, else a copy that can't.
    virtual BaseImmutableObject* immutableCopy() { return this; }
    virtual BaseImmutableObject* mutableCopy() { return this; }
    virtual uint32_t computeHash() = 0;
    virtual bool isMutable() { return false; }

protected:
    constexpr BaseImmutableObject(Constant constant, uint32_t hash) : BaseObject(constant), hash_(hash) {}

private:
    uint32_t rememberedHash();

    mutable std::atomic<uint32_t> hash_{0};
};

/// Asks the first one's `isEqual`; two nulls are equal.
bool objectsAreEqual(BaseObject* a, BaseObject* b);
/// -1, 0 or 1: null first, then by class name, then by the class's own order.
int compareObjects(BaseObject* a, BaseObject* b);

inline bool hasClassName(BaseObject* object, LiteralString name) { return object && object->getClass() == name; }

/// The object as a T; null for null and for any other class. A class that is asked for all the time names itself as its
/// `KnownByClassName`, and is then told by that name alone, which is faster.
template <class T>
T* cast(BaseObject* object) {
    if constexpr (requires { requires std::is_same_v<typename T::KnownByClassName, T>; })
        return hasClassName(object, T::className) ? static_cast<T*>(object) : nullptr;
    else
        return dynamic_cast<T*>(object);
}

/// As `cast`, for unpacking arguments and stored values: the null object gives null, any other class throws a
/// `CastException`.
template <class T>
T* checkedCast(BaseObject* object);
