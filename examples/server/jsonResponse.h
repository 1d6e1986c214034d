/*
 * Turns a value into a response with compact JSON and the matching content type.
 */
#pragma once

#include "core/objects/Description.h"
#include "server/HttpServer.h"

inline HttpServer::Response jsonResponse(BaseObject* value) {
    return {.body = std::string(BaseObject::toString(value, describe::JSON | describe::Compact)->view()),
            .headers = "Content-Type: application/json\r\n"};
}
