#pragma once

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/threads/LightMutex.h"

/// Points at an object without keeping it alive. An object has at most one, which all who point at it share.
class WeakRefObject final : public Object<"WeakRefObject"> {
public:
    explicit WeakRefObject(BaseObject* target) : target_(target) {}

    /// The target, kept alive by the current pool, or null once its last reference is gone.
    BaseObject* getObject();

    BaseString* description(uint32_t flags) override;
    BaseObject* forwardingTarget() override;
    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

private:
    friend class BaseObject;
    /// The dying target calls this before its memory goes.
    void forgetTarget();

    LightMutex lock_;  ///< so that a reader is done with the target before the target is gone
    BaseObject* target_;
};

/// Points at a T without owning it.
template <class T>
class Weak {
public:
    Weak(T* object = nullptr) : reference_(BaseObject::weakReference(object)) {}
    T* get() const { return reference_ ? static_cast<T*>(reference_->getObject()) : nullptr; }

private:
    Retained<WeakRefObject> reference_;
};
