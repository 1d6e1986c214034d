#pragma once

#include "core/objects/BaseObject.h"

class BaseBuffer;

/// Reads XML property lists as older versions wrote them.
///
/// It knows the elements of that format and nothing else of XML: entities stay as they are written, data elements give
/// the bytes between their tags. All numbers are read as floating ones.
class PropertyListParser {
public:
    /// Null for what is no property list.
    static BaseObject* parsePropertyList(BaseBuffer* bytes);

private:
    class Parser;
};
