#include "core/notifications/NotificationCenter.h"

#include "core/logging/BaseException.h"
#include "core/logging/log.h"
#include "core/notifications/tellAll.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/RemoteClass.h"
#include "core/threads/BaseAsyncLambda.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/BaseTimer.h"
#include "core/threads/StartsAgain.h"
#include "core/values/BaseNumber.h"

NotificationCenter* NotificationCenter::sharedInstance() { return ::sharedInstance<NotificationCenter>(); }

NotificationCenter::NotificationCenter() { startThread(); }

// Subscribing

void NotificationCenter::subscribeLambda(BaseObject* subscriber, BaseString* name, Handler handler,
                                         NotificationThread where, BaseDictionary* initialData) {
    BaseAutoreleaseInstance pool;
    auto* subscription = make<NotificationSubscription>(subscriber, std::move(handler), where);
    if (initialData) {
        BaseObject* sender = initialData->objectForKey("_sender"_S);
        deliver(where,
                make<NotificationMessage>(name, initialData, BaseObject::weakReference(sender ? sender : subscriber),
                                          subscription, NotifySync));
    }
    add(subscription, subscriber, name);
}

void NotificationCenter::subscribeLambdaToNames(BaseObject* subscriber, std::initializer_list<BaseString*> names,
                                                Handler handler, NotificationThread where) {
    BaseAutoreleaseInstance pool;
    for (auto* name : names) add(make<NotificationSubscription>(subscriber, handler, where), subscriber, name);
}

void NotificationCenter::add(NotificationSubscription* subscription, BaseObject* subscriber, BaseString* name) {
    if (!name) return;
    sharedInstance()->subscriptions_->arrayForKeyCreating(name)->addObject(subscription);
    if (subscriber) BaseObject::subscriptions(subscriber)->addObject(name);
}

void NotificationCenter::unsubscribe(BaseObject* subscriber, BaseString* name) {
    if (!subscriber || !name) return;
    BaseAutoreleaseInstance pool;
    unsubscribeReference(BaseObject::weakReference(subscriber), name);
    BaseObject::subscriptions(subscriber)->removeObject(name);
}

void NotificationCenter::unsubscribeReference(WeakRefObject* subscriber, BaseString* name) {
    sharedInstance()->subscriptions_->arrayForKey(name)->removeObjectsPassingTest([=](BaseObject* item) {
        auto* subscription = static_cast<NotificationSubscription*>(item);
        if (subscription->subscriber != subscriber) return false;
        subscription->end();
        return true;
    });
}

// Posting

void NotificationCenter::notify(BaseString* name, BaseDictionary* data, BaseObject* sender, Completion completion,
                                NotificationThread mode) {
    BaseAutoreleaseInstance pool;
    const auto post = completion ? std::make_shared<PostCompletion>(std::move(completion)) : nullptr;
    BaseArray* subscriptions = sharedInstance()->subscriptions_->arrayForKey(name);
    if (subscriptions->count() == 0) {
        const bool isMethod = name && name->view().find("::") != std::string_view::npos;
        if (isMethod) logError("No object responded to method '%s'", name);
        return;
    }

    if (!data) data = make<BaseDictionary>();  // handlers may answer in it
    WeakRefObject* senderReference = BaseObject::weakReference(sender);
    tellAll(*subscriptions, [&](BaseObject* item) {
        auto* subscription = static_cast<NotificationSubscription*>(item);
        if (post) ++post->messageCount;
        deliver(subscription->mode, make<NotificationMessage>(name, data, senderReference, subscription, mode, post));
    });
}

void NotificationCenter::notifyOnMainThread(BaseString* name, BaseDictionary* data, BaseObject* sender,
                                            Completion completion) {
    notify(name, data, sender, std::move(completion), NotifyMainThread);
}

BaseNumber* NotificationCenter::notifyAfterDelay(BaseString* name, BaseDictionary* data, BaseObject* sender,
                                                 double seconds) {
    static std::mutex reserving;
    std::lock_guard lock(reserving);
    BaseDictionary* waiting = BaseObject::timers(sharedInstance());
    for (int id = 0; id < 256; ++id) {
        auto* number = BaseNumber::numberWithInteger(id);
        if (waiting->containsKey(number)) continue;
        const auto post = [name = Retained(name), data = Retained(data), sender = Retained(sender)] {
            notifyOnMainThread(name, data, sender);
        };
        BaseTimer::startTimer(seconds, sharedInstance(), post, static_cast<uint8_t>(id), BaseTimer::OneShot);
        return number;
    }
    logError("Can't post '%s' later: 256 notifications are waiting", name);
    return nullptr;
}

void NotificationCenter::deliver(NotificationThread mode, NotificationMessage* message) {
    const auto execute = [message = Retained(message)] { message->executeAfterWaiting(); };
    if (mode == NotifyDefault) mode = message->mode();
    switch (mode) {
        case NotifyDefault:
        case NotifySync:
            return message->executeNotification();
        case NotifyCenterThread:
            return sharedInstance()->runOnThread(execute);
        case NotifySubscriberThread: {
            WeakRefObject* subscriber = message->subscription()->subscriber;
            BaseThread* thread = subscriber ? BaseObject::parentThread(subscriber->getObject()) : nullptr;
            if (thread && (!thread->isFinished() || dynamic_cast<StartsAgain*>(thread))) thread->runOnThread(execute);
            return;
        }
        case NotifyMainThread:
        case NotifyMainThreadNextFrame:
            return BaseEventLoop::sharedInstance()->postNotification(message, mode);
        case NotifyNewThread:
            return runAsync(execute);
        case NotifyRenderingThread:
            return BaseThread::getRenderingThread()->runOnThread(execute);
    }
}

// For remote clients

namespace {

/// Waits, if asked to, until every subscriber was called or the calling thread is stopped. Throws when that takes too
/// long: a thread may have ended meanwhile, or the host draws no frames.
template <NotificationThread Mode>
void post(NotificationCenter*, BaseString* name, BaseDictionary* data, BaseObject* sender, bool waits) {
    if (!waits) return NotificationCenter::notify(name, data, sender, {}, Mode);
    BaseThread* caller = BaseThread::getCurrentThread();
    const auto isDone = std::make_shared<bool>(false);
    const auto wakeCaller = [caller, isDone, alive = Retained(dynamic_cast<BaseObject*>(caller))](uint32_t) {
        caller->updateAndNotify([&] { *isDone = true; });
    };
    NotificationCenter::notify(name, data, sender, wakeCaller, Mode);
    constexpr double patience = 60;  // seconds
    if (!caller->waitUntil([=] { return *isDone; }, patience))
        throwException("Some subscribers have not been called in time"_S);
}

}  // namespace

static const RemoteClass<NotificationCenter> remote{
    {"static NotificationCenter* sharedInstance()", &NotificationCenter::sharedInstance, describe::ByReference},
    {"void notify(BaseString* message, BaseDictionary*data=null, BaseObject*sender=null, bool wait=false)",
     post<NotifySync>},
    {"void notifyOnMainThread(BaseString* message, BaseDictionary*data, BaseObject*sender, bool waitUntilDone=false)",
     post<NotifyMainThread>},
};
