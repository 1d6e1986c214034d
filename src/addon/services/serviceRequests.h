#pragma once

#include "core/containers/BaseDictionary.h"

class BaseBuffer;

/// Requests to the back end. Each blocks its caller for up to a minute, and gives null when no answer comes.
namespace serviceRequests {

BaseBuffer* get(BaseString* url);
BaseBuffer* post(BaseString* url, BaseString* body, BaseString* contentType);
/// Null also for an answer that is no JSON object. The flags are those that the parameters are described with.
BaseDictionary* postJSON(BaseString* url, BaseDictionary* parameters, uint32_t flags);

/// The JSON object that an answer is, else null with a line in the log.
BaseDictionary* replyIn(BaseBuffer* answer, BaseString* url);
/// Whether the reply is there and its "result" is that text.
bool hasResult(BaseDictionary* reply, BaseString* result);

}  // namespace serviceRequests
