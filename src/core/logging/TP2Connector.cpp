#include "core/logging/TP2Connector.h"

#include "core/logging/log.h"

void DefaultTP2Connector::blockEnd(BaseString* name, double milliseconds) {
    logDebug("(tp2) %S %.3f ms", name, milliseconds);
}
