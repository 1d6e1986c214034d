/*
 * Ends, revives, compares and prints objects, and hangs extra data on them. One atomic word holds
 * the reference count and the bits that say how it is counted, and both the last release and a
 * revival through a weak reference are decided on that word. The weak reference, subscriptions,
 * timers, stored values and parent thread lie in one side dictionary, made on first use and given
 * up by the destructor. A table at the end offers some functions to remote peers.
 */
#include "core/objects/BaseObject.h"

#include "core/containers/BaseDictionary.h"
#include "core/containers/describeItems.h"
#include "core/io/BaseFile.h"
#include "core/logging/BaseException.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/notifications/userMessages.h"
#include "core/objects/BaseNull.h"
#include "core/objects/WeakRefObject.h"
#include "core/remote/HandedOutReferences.h"
#include "core/remote/RemoteClass.h"
#include "core/text/numberText.h"
#include "core/threads/BaseThread.h"
#include "core/threads/logExceptions.h"

// References

void* BaseObject::allocateInPool(std::size_t size, AutoreleaseLevel level) {
    void* memory = allocate(size);
    // The address is the object's, since BaseObject is always the first base. Should the constructor throw, the
    // matching delete takes it out again.
    BaseAutoreleaseInstance::poolAtLevel(level)->addObjectToPool(static_cast<BaseObject*>(memory));
    return memory;
}

// Reached through `operator delete`, for example when a constructor throws. `destroy` frees the
// memory itself, so an ordinary last release needs no search through the pools.
void BaseObject::freeObject(void* memory) {
    BaseAutoreleaseInstance::removeFromAllPools(memory);
    std::free(memory);
}

void BaseObject::releaseSharedReference() {
    if (references_.load(std::memory_order_relaxed) & heldByThread) return BaseThread::releaseObjectOfThread(this);
    // The last reference of a marked object reads 0x10000001; the drop leaves 0x10000000, whose
    // count is 0. Without the mask the object would never be destroyed.
    if ((dropReference() & countMask) == 0) destroy();
}

// The mark matters because an object whose word is exactly 1 is destroyed without an atomic
// decrement, which could miss a reference added here at the same moment.
BaseObject* BaseObject::retainIfAlive(BaseObject* object) {
    int32_t references = object->references_.load(std::memory_order_relaxed);
    do {
        // A count of 0 means that the last reference was dropped and destruction is about to
        // start; `dying` means that it has begun. A constant has the `uncounted` bit alone, so it
        // passes this test and is returned uncounted by the next.
        if (references == dying || (references & (countMask | uncounted)) == 0) return nullptr;
        if (references & uncounted) return object;
    } while (!object->references_.compare_exchange_weak(references, references + 1, std::memory_order_acquire));
    BaseAutoreleaseInstance::poolAtLevel(0)->addObjectToPool(object);
    return object;
}

// Default behaviour

bool BaseObject::isEqualTyped(BaseObject*) { return false; }

bool BaseObject::isEqual(BaseObject* other) { return other && typeid(*this) == typeid(*other) && isEqualTyped(other); }

int BaseObject::compare(BaseObject* other) { return std::less<>()(this, other) ? -1 : this == other ? 0 : 1; }

BaseString* BaseObject::description(uint32_t) { return nullptr; }

bool BaseObject::appendDescription(InlineTextBuffer& text, uint32_t flags) {
    BaseAutoreleaseInstance pool;
    BaseString* described = description(flags);
    text.appendString(described);
    return described != nullptr;
}

void BaseObject::receiveMessage(BaseString* name, BaseKeyPathStorageObject*, BaseObject*) {
    logInfo("received message %S", name);
}

void BaseObject::configurationChanged(BaseString*, BaseObject*, int) {}

// Tries the reference form, then the object's own description, then that of its forwarding target,
// and last a text with class and address. Results go through `pool.keep`, since the local pool
// would otherwise take them along with the temporary strings.
BaseString* BaseObject::toString(BaseObject* object, uint32_t flags) {
    if (!object) object = BaseNull::sharedInstance();
    BaseAutoreleaseInstance pool;
    if ((flags & describe::ByReference) && !hasClassName(object, BaseArray::className)) {
        BaseString* reference = str("\033OBJ(" + numberText::fromPointer(object) + ")");
        HandedOutReferences::add(object);
        return pool.keep(reference->description(flags & ~describe::ByReference));
    }
    if (BaseString* described = object->description(flags)) return pool.keep(described);
    if (BaseObject* target = object->forwardingTarget()) return pool.keep(toString(target, flags));
    return pool.keep(formatted("Unknown object of class %s at %p", object->getClass(), static_cast<void*>(object))
                         ->description(flags));
}

bool BaseObject::writeToFile(BaseString* path) {
    return BaseFile::writeStringToFile(path, toString(this, describe::JSON | describe::SortKeys));
}

void BaseObject::presentAlert(BaseString* title, BaseString* message, BaseString* button) {
    logWarning("Present alert '%S' : '%S'", title, message);
    NotificationCenter::notifyOnMainThread(
        notification::userAlert,
        Dict("_user_alert_title"_S, title, "_user_alert_message"_S, message, "_user_alert_button"_S, button));
}

// What other services hang on an object

BaseDictionary* BaseObject::sideDictionary(BaseObject* object) {
    if (BaseDictionary* known = object->sideDictionary_.load(std::memory_order_acquire)) return known;
    auto* made = new BaseDictionary(1u);
    BaseDictionary* first = nullptr;
    // Threads may race to be first. The loser's exchange fails and puts the winner's dictionary
    // into `first`, so it releases its own and all get the same one.
    if (object->sideDictionary_.compare_exchange_strong(first, made, std::memory_order_acq_rel)) return made;
    release(made);
    return first;
}

void BaseObject::releaseSideDictionary() {
    BaseAutoreleaseInstance pool;
    const auto side = Retained<BaseDictionary>::adopt(sideDictionary_.exchange(nullptr, std::memory_order_acq_rel));
    if (auto* reference = side->objectForKey<WeakRefObject>("_WeakReference"_S)) {
        // The target is forgotten first, so that nobody reaches the half-destroyed object through
        // the weak reference while its subscriptions end. From here on the reference stands for
        // the subscriber.
        reference->forgetTarget();
        // Where memory is refused, the subscriptions stay. Nobody hears of them any more.
        runLoggingExceptions("The end of an object's subscriptions", [&] {
            for (auto* name : side->itemsForKey<BaseString>("_Subscriptions"_S))
                NotificationCenter::unsubscribeReference(reference, name);
        });
    }
}

BaseDictionary* BaseObject::storedValues(BaseObject* object) {
    return sideDictionary(object)->dictionaryForKeyCreating("_StoredValues"_S);
}
BaseArray* BaseObject::subscriptions(BaseObject* object) {
    return sideDictionary(object)->arrayForKeyCreating("_Subscriptions"_S);
}
BaseDictionary* BaseObject::timers(BaseObject* object) {
    return sideDictionary(object)->dictionaryForKeyCreating("_Timers"_S);
}

WeakRefObject* BaseObject::weakReference(BaseObject* object) {
    if (!object) return nullptr;
    // The mark must be there before others can see the reference: it makes the last release take
    // the counted path that `retainIfAlive` relies on.
    object->markWeaklyKnown();
    return static_cast<WeakRefObject*>(sideDictionary(object)->objectForKeyCreating(
        "_WeakReference"_S, [object] { return make<WeakRefObject>(object); }));
}

BaseThread* BaseObject::parentThread(BaseObject* object) {
    if (!object) return nullptr;
    // Reads the field directly, so that merely asking makes no side dictionary. A thread that was
    // set but is gone counts as none.
    if (BaseDictionary* side = object->sideDictionary_.load(std::memory_order_acquire))
        if (auto* reference = side->objectForKey<WeakRefObject>("_ParentThread"_S))
            if (auto* thread = dynamic_cast<BaseThread*>(reference->getObject())) return thread;
    return dynamic_cast<BaseThread*>(object);
}

void BaseObject::setParentThread(BaseObject* object, BaseThread* thread) {
    if (!object) return;
    sideDictionary(object)->setObjectForKey(weakReference(dynamic_cast<BaseObject*>(thread)), "_ParentThread"_S);
}

// Comparing and casting

uint32_t BaseImmutableObject::rememberedHash() {
    uint32_t hash = computeHash();
    // In `hash_`, 0 means not computed yet, so a computed 0 becomes 1. Threads that get here
    // together for an immutable value store the same number.
    if (hash == 0) hash = 1;
    if (!isMutable()) hash_.store(hash, std::memory_order_relaxed);
    return hash;
}

bool objectsAreEqual(BaseObject* a, BaseObject* b) { return a == b || (a && b && a->isEqual(b)); }

int compareObjects(BaseObject* a, BaseObject* b) {
    if (!a || !b) return a ? 1 : b ? -1 : 0;
    // A "BaseNull" sorts before a "BaseString" without a call to `compare`, which is asked here
    // only about objects of the same class name.
    const std::string_view classA = a->getClass().text, classB = b->getClass().text;
    if (classA != classB) return classA < classB ? -1 : 1;
    return a->compare(b);
}

void BaseObject::throwCastException(BaseObject* object, const std::type_info& target) {
    // The object must not be null, since its class and type are read for the text.
    throwException<CastException>(formatted("Object at %p of type %s (%s) cannot be casted to type %s",
                                            static_cast<void*>(object), object->getClass(), typeid(*object).name(),
                                            target.name()));
}

// What peers may call on every object

static const RemoteClass<BaseObject> remote{
    {"BaseString* toString()", [](BaseObject* object) { return BaseObject::toString(object, describe::Lua); }},
    {"void retain()", HandedOutReferences::add},
    {"void release()",
     [](BaseObject* object) {
         // The counterpart of a remote `retain()` and of `toString` by reference, which both add
         // to `HandedOutReferences`. With nothing left to give back, the caller gets an exception.
         if (!HandedOutReferences::giveBack(object)) throwException("All references were given back already"_S);
     }},
    {"LiteralString getClass()", &BaseObject::getClass},
    {"LiteralString getRTIClass()", [](BaseObject* object) { return std::string_view(typeid(*object).name()); }},
    {"bool isEqual(BaseObject* otherObject)", objectsAreEqual},
};
