#pragma once

#include "core/containers/BaseDictionary.h"

/// A URL taken apart. Nothing is escaped or unescaped on the way in or out.
class BaseURL final : public BaseObject {
public:
    BaseURL() { reset(); }
    /// Null for null. `normalize` resolves "." and ".." in the path.
    static BaseURL* urlWithString(BaseString* text, bool normalize = false);

    /// Parts that the text doesn't mention keep their values.
    void setURLString(BaseObject* text);
    void setAuthority(BaseString* text);
    void setPath(BaseString* path);
    void setQuery(BaseString* query) { parts->setObjectForKey(query, "query"_S); }
    void setFragment(BaseString* text);
    void reset();

    BaseString* getScheme() { return part("scheme"_S); }
    BaseString* getPath() { return BaseString::stringByAppendingString(part("pathBase"_S), part("pathRelative"_S)); }
    BaseString* authorityString();
    BaseString* absoluteString();

    /// Without "." and ".." components and without "/" at the end. An absolute path stays absolute.
    static BaseString* normalizedPath(BaseString* path);
    /// "key=value&key=value", percent-encoded.
    static BaseString* queryStringFromDictionary(BaseDictionary* dictionary);

    BaseObject* copy(CopyMode mode) override;
    BaseObject* forwardingTarget() override { return absoluteString(); }

    /// "scheme", "user", "pass", "host", "port", "pathBase" with its "/" at the end, "pathRelative" (the last
    /// component), "query", and "fragment": an array, split at "/".
    const Retained<BaseDictionary> parts = makeRetained<BaseDictionary>();
    double timeout = 0;  ///< of requests, in seconds; 0 for none

private:
    BaseString* part(BaseString* key) { return orEmpty(parts->stringForKey(key)); }
};
