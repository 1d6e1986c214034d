/*
 * Ties two tile sources into one by making itself known to both on construction, and passes
 * opening, use and release on to each of them.
 */
#include "vectordata/tileclient/VDDatabaseServerSourcePair.h"

#include "core/text/Format.h"

VDDatabaseServerSourcePair::VDDatabaseServerSourcePair(VDDatabaseServerSource* primary,
                                                       VDDatabaseServerSource* secondary)
    : primary_(primary), secondary_(secondary) {
    primary->setSourcePair(this);
    secondary->setSourcePair(this);
}

bool VDDatabaseServerSourcePair::open() {
    // Kept in a variable, since calling both within one && would skip the second as soon as the
    // first failed.
    const bool isSecondaryOpen = secondary_->open();
    return primary_->open() && isSecondaryOpen;
}

bool VDDatabaseServerSourcePair::beginUse() {
    const bool isSecondaryInUse = secondary_->beginUse();
    return primary_->beginUse() && isSecondaryInUse;
}

void VDDatabaseServerSourcePair::endUse() {
    primary_->endUse();
    secondary_->endUse();
}

BaseString* VDDatabaseServerSourcePair::getPath() {
    return formatted("%s|%s", primary_->getPath(), secondary_->getPath());
}
