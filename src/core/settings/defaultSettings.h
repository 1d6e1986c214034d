#pragma once

#include "core/containers/BaseDictionary.h"

/// What settings are when nobody has set them, by whole key path. Other parts of the program add theirs.
BaseDictionary* defaultSettings();
