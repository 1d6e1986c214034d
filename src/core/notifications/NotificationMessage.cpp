/*
 * Runs one message on the thread it was handed to: the message calls its subscription, which calls
 * the handler or the subscriber's `receiveMessage`, and the last holder to let go of the shared
 * completion makes it call the poster back.
 */
#include "core/notifications/NotificationMessage.h"

#include "core/logging/BaseException.h"
#include "core/threads/logExceptions.h"

NotificationMessage::NotificationMessage(BaseString* name, BaseDictionary* data, WeakRefObject* sender,
                                         NotificationSubscription* subscription, NotificationThread mode,
                                         std::shared_ptr<PostCompletion> completion)
    : name(name),
      data(data ? data : make<BaseDictionary>()),
      sender_(sender),
      subscription_(subscription),
      mode_(mode),
      completion_(std::move(completion)) {}

NotificationMessage::~NotificationMessage() = default;

void NotificationMessage::executeNotification() {
    BaseAutoreleaseInstance pool;
    // Moved into a local, the message's share ends with this call, even when the handler throws or
    // somebody still keeps the message.
    const auto countedUntilTheEnd = std::move(completion_);
    try {
        subscription_->deliver(*this);
    } catch (const BaseException& exception) {
        exception.log();
    }
}

void NotificationMessage::executeAfterWaiting() {
    if (!subscription_->hasEnded()) executeNotification();
}

void NotificationSubscription::deliver(NotificationMessage& message) {
    BaseObject* alive = subscriber ? subscriber->getObject() : nullptr;
    if (!alive) return;
    if (handler_) return handler_(message);
    alive->receiveMessage(message.name, message.data, message.sender());
}

PostCompletion::~PostCompletion() {
    BaseAutoreleaseInstance pool;
    // An exception that left this destructor would end the process.
    runLoggingExceptions("Notification completion", [this] { function_(messageCount); });
}
