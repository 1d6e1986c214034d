#pragma once

#include "core/notifications/NotificationCenter.h"
#include "core/text/BaseString.h"

namespace notification {
/// The host shows a notice: "id", "msg", "detail", "gfx" and "rank", the highest on top.
inline constexpr BaseString* userMessage = "PostMessageNotification"_S;
/// The host takes away the notice of that "id".
inline constexpr BaseString* userMessageOver = "DiscardMessageNotification"_S;
/// The host shows an alert: "_user_alert_title", "_user_alert_message", "_user_alert_button".
inline constexpr BaseString* userAlert = "_show_user_alert_notification"_S;
}  // namespace notification

/// Asks the host to show a notice until one of the same id is discarded. The higher rank goes on top.
inline void postUserMessage(BaseString* id, BaseString* message, BaseString* detail, int32_t rank) {
    NotificationCenter::notify(notification::userMessage, Dict("id"_S, id, "msg"_S, message, "detail"_S, detail,
                                                               "gfx"_S, "alertInfo"_S, "rank"_S, rank));
}

inline void discardUserMessage(BaseString* id) {
    NotificationCenter::notify(notification::userMessageOver, Dict("id"_S, id));
}
