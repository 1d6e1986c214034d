#include "core/text/BaseLocalizationManager.h"

#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"

BaseLocalizationManager* BaseLocalizationManager::sharedInstance() {
    return ::sharedInstance<BaseLocalizationManager>();
}

BaseString* BaseLocalizationManager::getTxtForKey(BaseString* key) {
    if (BaseString* translated = translations_->objectForKey(key)) return translated;
    logError("Untranslated string '%s'", key);
    return key;
}

BaseString* localizedText(BaseString* key) { return BaseLocalizationManager::sharedInstance()->getTxtForKey(key); }

BaseString* localizedIndexedText(BaseString* key, uint32_t count) {
    return localizedText(formatted("%S[%u]", key, count == 1 ? 0u : 1u));
}
