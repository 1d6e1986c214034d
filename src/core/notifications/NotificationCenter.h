#pragma once

#include <initializer_list>
#include <type_traits>

#include "core/notifications/NotificationMessage.h"
#include "core/threads/BaseThread.h"

class BaseNumber;

/// Carries messages from whoever posts a name to all who subscribed to it, on the thread that each of them chose.
///
/// Any thread may post and subscribe. A post reaches those who were subscribed when it was made, in the order in which
/// they subscribed. A subscription ends with its subscriber.
class NotificationCenter final : public Object<"NotificationCenter">, public BaseThread {
public:
    using Handler = NotificationSubscription::Handler;
    using Completion = PostCompletion::Function;

    static NotificationCenter* sharedInstance();
    NotificationCenter();

    /// The handler is a member function of the subscriber or a lambda; it takes a `NotificationMessage&`.
    template <class T, class F>
    static void subscribe(T* subscriber, BaseString* name, F handler, NotificationThread where = NotifyDefault) {
        if constexpr (std::is_member_function_pointer_v<F>)
            subscribeLambda(
                subscriber, name, [=](NotificationMessage& message) { (subscriber->*handler)(message); }, where);
        else
            subscribeLambda(subscriber, name, std::move(handler), where);
    }
    /// With initial data, the handler is first called with these, sent by their "_sender" or the subscriber itself.
    static void subscribeLambda(BaseObject* subscriber, BaseString* name, Handler handler,
                                NotificationThread where = NotifyDefault, BaseDictionary* initialData = nullptr);
    static void subscribeLambdaToNames(BaseObject* subscriber, std::initializer_list<BaseString*> names,
                                       Handler handler, NotificationThread where = NotifyDefault);
    static void unsubscribe(BaseObject* subscriber, BaseString* name);
    static void unsubscribeReference(WeakRefObject* subscriber, BaseString* name);

    /// The completion gets the number of messages, after the last of them, on whichever thread that was. What handlers
    /// throw inside the post is thrown on when all have been called.
    static void notify(BaseString* name, BaseDictionary* data = nullptr, BaseObject* sender = nullptr,
                       Completion completion = {}, NotificationThread mode = NotifySync);
    static void notifyOnMainThread(BaseString* name, BaseDictionary* data = nullptr, BaseObject* sender = nullptr,
                                   Completion completion = {});
    /// Posts to the main thread in that many seconds. Returns the id of the centre's timer, or null when 256 posts are
    /// waiting already.
    static BaseNumber* notifyAfterDelay(BaseString* name, BaseDictionary* data, BaseObject* sender, double seconds);

    /// Hands a message to the thread that the mode asks for.
    static void deliver(NotificationThread mode, NotificationMessage* message);

private:
    void threadMethod() override { serveCalls(); }
    static void add(NotificationSubscription* subscription, BaseObject* subscriber, BaseString* name);

    const Retained<BaseDictionary> subscriptions_ = makeRetained<BaseDictionary>();  ///< an array under each name
};
