#include "core/notifications/userMessages.h"
#include "functions.h"

void hearNotices(void (*show)(const char* text, const char* detail)) {
    static BaseObject* const listener = new BaseDictionary();  // who hears them lives as long as the program
    const auto hear = [show](NotificationMessage& notice) {
        show(notice.data->stringForKey("msg"_S, ""_S)->utf8(), notice.data->stringForKey("detail"_S, ""_S)->utf8());
    };
    NotificationCenter::subscribe(listener, notification::userMessage, hear, NotifyMainThread);
}
