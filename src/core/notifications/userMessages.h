#pragma once

#include "core/notifications/NotificationCenter.h"

/// Asks the host to show a notice until one of the same id is discarded. The higher rank goes on top.
inline void postUserMessage(BaseString* id, BaseString* message, BaseString* detail, int32_t rank) {
    NotificationCenter::notify("PostMessageNotification"_S, Dict("id"_S, id, "msg"_S, message, "detail"_S, detail,
                                                                 "gfx"_S, "alertInfo"_S, "rank"_S, rank));
}

inline void discardUserMessage(BaseString* id) {
    NotificationCenter::notify("DiscardMessageNotification"_S, Dict("id"_S, id));
}
