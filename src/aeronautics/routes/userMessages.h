/*
 * Queues the message that tells the user of a deleted overlong route, with localized texts.
 */
#pragma once

#include "core/notifications/userMessages.h"
#include "core/text/BaseLocalizationManager.h"

inline void postOverlongRouteDeleted() {
    postUserMessage("kOverlongRouteDeleted"_S, localizedText("kOverlongRouteDeleted"_S),
                    localizedText("kOverlongRouteDeletedDetail"_S), 100);
}
