#pragma once

#include "core/containers/BaseDictionary.h"

/// Reads a GPX 1.1 file as the dictionary that its elements nest into: "metadata", "waypoints", "routes", "tracks" and
/// "extensions", with each attribute and text under its own name, exactly as the file has it. Only times are brought
/// into one form. What the file leaves out has no key.
///
/// Extensions lie one level deeper than in the file, "extensions.extensions.NAME", but for those of points. Each
/// document is read by one thread.
class GPXDocument : public Object<"GPXDocument"> {
public:
    /// Null when the file can't be read or is no GPX.
    static BaseDictionary* dictionaryFromFile(BaseString* path);

    bool loadFromFile(BaseString* path);
    BaseDictionary* dictionary() const { return dictionary_; }

private:
    Retained<BaseDictionary> dictionary_ = makeRetained<BaseDictionary>();
};
