/*
 * Gives out two separate long-lived id sets: the type's shared instance, and another in a function
 * static.
 */
#include "vectorengine/gpu/VEStyledPolysIDHash.h"

#include "core/objects/SharedInstanceHolder.h"

VEStyledPolysIDHash* VEStyledPolysIDHash::newDataSet() { return sharedInstance<VEStyledPolysIDHash>(); }

VEStyledPolysIDHash* VEStyledPolysIDHash::handOverSet() {
    static auto* const set = new VEStyledPolysIDHash;
    return set;
}
