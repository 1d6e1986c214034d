#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "core/containers/BaseDictionary.h"
#include "core/objects/WeakRefObject.h"

/// Where a subscriber's handler runs.
enum NotificationThread : uint8_t {
    NotifyDefault = 0,              ///< as the poster says
    NotifySync = 1,                 ///< inside the post
    NotifyCenterThread = 2,         ///< on the notification centre's thread
    NotifySubscriberThread = 3,     ///< on the thread that the subscriber belongs to; nowhere if there is none
    NotifyMainThread = 4,           ///< inside a post from the main thread, else at its next frame
    NotifyMainThreadNextFrame = 5,  ///< always at the next frame
    NotifyNewThread = 6,            ///< on a thread for this message alone
    NotifyRenderingThread = 7,      ///< on the thread that draws, at its next frame
};

class NotificationSubscription;
class PostCompletion;

/// What one subscriber gets of one post.
class NotificationMessage final : public Object<"NotificationMessage"> {
public:
    NotificationMessage(BaseString* name, BaseDictionary* data, WeakRefObject* sender,
                        NotificationSubscription* subscription, NotificationThread mode,
                        std::shared_ptr<PostCompletion> completion = nullptr);
    ~NotificationMessage() override;

    const Retained<BaseString> name;
    const Retained<BaseDictionary> data;  ///< never null
    /// Null if it is gone, or no T.
    template <class T = BaseObject>
    T* sender() const {
        return sender_ ? cast<T>(sender_->getObject()) : nullptr;
    }

    /// Calls the subscriber, if it is still there. A `BaseException` is logged, other exceptions pass.
    void executeNotification();
    /// The same for a message that has waited in a queue: nobody gets it whose subscription has ended meanwhile.
    void executeAfterWaiting();

    NotificationSubscription* subscription() const { return subscription_; }
    NotificationThread mode() const { return mode_; }  ///< the poster's

private:
    const Retained<WeakRefObject> sender_;
    const Retained<NotificationSubscription> subscription_;
    const NotificationThread mode_;
    std::shared_ptr<PostCompletion> completion_;
};

/// Who wants to hear of one name, and how.
class NotificationSubscription final : public Object<"NotificationSubscription"> {
public:
    using Handler = std::function<void(NotificationMessage&)>;

    /// Without a handler, messages go to the subscriber's `receiveMessage`.
    NotificationSubscription(BaseObject* subscriber, Handler handler, NotificationThread mode)
        : mode(mode), subscriber(BaseObject::weakReference(subscriber)), handler_(std::move(handler)) {}

    /// Does nothing once the subscriber is gone.
    void deliver(NotificationMessage& message);

    /// What the subscriber's function uses may be gone from then on.
    void end() { hasEnded_ = true; }
    bool hasEnded() const { return hasEnded_; }

    const NotificationThread mode;
    const Retained<WeakRefObject> subscriber;  ///< null for a subscription that nobody owns: it gets nothing

private:
    const Handler handler_;
    std::atomic<bool> hasEnded_ = false;
};

/// Calls the poster back once none of its messages is left: each was delivered, or never will be.
class PostCompletion {
public:
    using Function = std::function<void(uint32_t messages)>;

    explicit PostCompletion(Function function) : function_(std::move(function)) {}
    ~PostCompletion();

    uint32_t messageCount = 0;  ///< counted by the poster, who holds this until all are on their way

private:
    const Function function_;
};
