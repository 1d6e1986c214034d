#include "addon/services/serviceRequests.h"

#include "communication/BaseCurlHttpRequest.h"
#include "communication/answerText.h"
#include "core/formats/JSONParser.h"
#include "core/logging/log.h"

namespace serviceRequests {
namespace {

BaseCurlHttpRequest* newRequest() {
    constexpr double timeout = 60;  // seconds
    auto* request = make<BaseCurlHttpRequest>();
    request->setTimeout(timeout);
    return request;
}

}  // namespace

BaseBuffer* get(BaseString* url) { return newRequest()->sendGetRequest(url); }

BaseBuffer* post(BaseString* url, BaseString* body, BaseString* contentType) {
    return newRequest()->postDataWithContentType(url, BaseBuffer::bufferWithBytes(body->utf8(), body->length()),
                                                 contentType);
}

BaseDictionary* postJSON(BaseString* url, BaseDictionary* parameters, uint32_t flags) {
    BaseString* body = BaseObject::toString(orEmpty(parameters), flags);
    return replyIn(post(url, body, "application/json; charset=utf-8"_S), url);
}

BaseDictionary* replyIn(BaseBuffer* answer, BaseString* url) {
    BaseDictionary* reply = castToBaseDictionary(JSONParser::parseJSON(answerText(answer), false));
    if (answer && !reply) logWarning("The answer of %S is no JSON object", url);
    return reply;
}

bool hasResult(BaseDictionary* reply, BaseString* result) {
    return objectsAreEqual(orEmpty(reply)->objectForKey("result"_S), result);
}

}  // namespace serviceRequests
