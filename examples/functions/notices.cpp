/*
 * Hands the library's user messages to two functions of the host as C strings. The first call of
 * hearNotices subscribes; the subscriptions look up the stored pointers at each message, so a
 * later call merely swaps the functions.
 */
#include "core/notifications/userMessages.h"
#include "functions.h"

namespace {

void (*showNotice)(const char* id, const char* text, const char* detail) = nullptr;
void (*removeNotice)(const char* id) = nullptr;

// A key that the message lacks gives the empty default.
const char* textOf(NotificationMessage& notice, BaseString* key) {
    return notice.data->stringForKey(key, ""_S)->utf8();
}

void startListening() {
    static BaseObject* const listener = new BaseDictionary();  // who hears them lives as long as the program
    const auto begins = [](NotificationMessage& notice) {
        showNotice(textOf(notice, "id"_S), textOf(notice, "msg"_S), textOf(notice, "detail"_S));
    };
    const auto ends = [](NotificationMessage& notice) { removeNotice(textOf(notice, "id"_S)); };
    NotificationCenter::subscribe(listener, notification::userMessage, begins, NotifyMainThread);
    NotificationCenter::subscribe(listener, notification::userMessageOver, ends, NotifyMainThread);
}

}  // namespace

void hearNotices(void (*show)(const char* id, const char* text, const char* detail), void (*remove)(const char* id)) {
    // Has to be read before showNotice is set, or nothing would ever subscribe.
    const bool isFirstMap = !showNotice;
    showNotice = show;
    removeNotice = remove;
    if (isFirstMap) startListening();
}
