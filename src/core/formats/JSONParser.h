#pragma once

#include "core/objects/BaseObject.h"

class BaseBuffer;

/// Reads JSON into dictionaries, arrays, strings, numbers and the null object.
///
/// Relaxed text may also hold comments, bare keys, single quotes, a comma behind the last item, units such as "1.5_km",
/// Base64 bytes, and references to objects that this process handed out. Whatever objects print as JSON, this reads.
class JSONParser {
public:
    /// Null for damaged text, with the reason in the log, and silently for none at all.
    static BaseObject* parseJSON(BaseString* text, bool relaxed);
    static BaseObject* parseJSON(BaseBuffer* bytes, bool relaxed);
    /// Relaxed text from a file or a server, which must not reach objects of this process: references stay strings.
    static BaseObject* parseForeignJSON(BaseString* text);
    static BaseObject* parseForeignJSON(BaseBuffer* bytes);

private:
    class Parser;
    static BaseObject* parse(std::string_view text, bool relaxed, bool followsReferences = true);
};
