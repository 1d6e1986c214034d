#pragma once

#include "core/objects/BaseObject.h"

/// The references that texts for remote peers carry. Each keeps its object alive until the peer gives it back, and a
/// peer can give back no more than it was given.
namespace HandedOutReferences {

void add(BaseObject* object);
/// For an object whose bare address a peer is told: the peer may name it while it lives, but holds no reference.
void mention(BaseObject* object);
/// The object at an address that a peer names, kept alive by the current pool; null for any other address.
BaseObject* objectAt(const void* address);
/// False when the peer holds no reference to the object.
bool giveBack(BaseObject* object);

}  // namespace HandedOutReferences
