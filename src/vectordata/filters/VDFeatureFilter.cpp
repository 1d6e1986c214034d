/*
 * Turns settings into tests that decide which features are kept. A subclass reads its settings
 * into a fresh `FeatureRules` and publishes it; loaders test against that object, and a later
 * change replaces it as a whole. A feature of the rules' class must pass all of the tests.
 */
#include "vectordata/filters/VDFeatureFilter.h"

#include <algorithm>

#include "aeronautics/aeronauticSettings.h"
#include "core/settings/ConfigurationManager.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/messages/Aero.h"

void FeatureRules::add(std::initializer_list<BaseString*> fieldNames, Predicate predicate) {
    predicates_.push_back(std::move(predicate));
    for (BaseString* name : fieldNames) fieldNames_->addObjectIfAbsent(name);
    // Made anew with each test, so that an encoded feature is decoded with the fields of all tests
    // and not just those of the last.
    fieldMask_ = ProtobufEngine::sharedInstance()->fieldMaskForNames(messageClass_, fieldNames_);
}

void FeatureRules::rejectAll() {
    add({}, [](ProtobufMessage*) { return false; });
}

uint32_t FeatureRules::maskOfNamedValues(const char* enumeration) {
    uint32_t mask = 0;
    // Shifted in 64 bits, so that values from 32 to 63 fall away in the cast.
    for (const auto [value, names] : *SmartEnumBase(enumeration).values()->namesByValue)
        mask |= static_cast<uint32_t>(uint64_t{1} << static_cast<BaseNumber*>(value)->intValue());
    return mask & ~1u;  // 0 is "Unknown"
}

bool FeatureRules::accepts(ProtobufMessage* message) const {
    if (predicates_.empty() || messageClass_->view() != static_cast<const char*>(message->getClass())) return true;
    return std::ranges::all_of(predicates_, [message](const Predicate& holds) { return holds(message); });
}

bool FeatureRules::acceptsFeature(BaseBuffer* encoded, BaseString* featureClass) const {
    if (predicates_.empty() || !messageClass_->isEqual(featureClass)) return true;
    BaseBuffer* fields = ProtobufEngine::extractFields(encoded, fieldMask_);
    return accepts(ProtobufEngine::sharedInstance()->parseNewObject(fields, messageClass_));
}

VDFeatureFilter::VDFeatureFilter() {
    ensureAeroMessagesRegistered();
    // There must be an object to ask before a subclass publishes its first: this one has no tests
    // and passes everything.
    rules_.update([] { return makeRetained<FeatureRules>(); });
}

void VDFeatureFilter::observeSettings(std::initializer_list<BaseString*> keys) {
    for (BaseString* key : keys) ConfigurationManager::sharedInstance()->addObserver(this, key);
    // Read after the observers are in place, so that a change in between isn't missed.
    settingsChanged();
}

void VDFeatureFilter::publishRules(const std::function<FeatureRules*()>& readRules) {
    // `Retained` keeps the new rules beyond the end of this pool.
    BaseAutoreleaseInstance pool;
    rules_.update([&] { return Retained(readRules()); });
}

float VDFeatureFilter::shortestWantedRunway() {
    constexpr float runwayLengthSteps[] = {0, 304.8f, 457.2f, 609.6f, 762, 914.4f, 1219.2f, 1524, 2133.6f, 3048};
    // As unsigned, a negative setting becomes huge and yields 0, like one past the table's end. A
    // setting of 3 gives 609.6 m.
    const auto step =
        static_cast<uint64_t>(ConfigurationManager::sharedInstance()->getIntegerValue(setting::shortestRunway));
    return step < std::size(runwayLengthSteps) ? runwayLengthSteps[step] : 0;
}
