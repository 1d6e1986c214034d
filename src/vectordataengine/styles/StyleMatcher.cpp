/*
 * Prepares the filters of a section once and then tests features against them. The constructor
 * gives each field that some style filters by a small number, its place, which all styles share. A
 * query creates a `FieldValues` on its stack, which decodes those fields into an array by place
 * when the first field test needs them. `find` then walks the filters from the caller's index,
 * checks the level first, and leaves the index behind the hit so that the next call goes on from
 * there.
 */
#include "vectordataengine/styles/StyleMatcher.h"

#include <algorithm>
#include <array>

#include "core/logging/BaseException.h"
#include "core/logging/log.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/codec/fieldValues.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"

namespace {

// Sizes the array on the stack. Has to stay below `notGathered`, as places are stored in one byte.
constexpr std::size_t mostGathered = 64;

}  // namespace

/// The gathered fields of one feature. Its bytes are read when the first style asks, if any does.
class StyleMatcher::FieldValues {
public:
    FieldValues(const StyleMatcher& matcher, BaseBuffer* feature) : matcher_(matcher), feature_(feature) {}

    // Numbers and single texts are tested by value. For whatever else is held by reference, such
    // as a repeated text, the criterion is asked with null.
    bool pass(const FieldTest& test) {
        if (!isRead_) read();
        const protobuf::FieldDefinition& field = *matcher_.gathered_[test.place];
        const Value& value = values_[test.place];
        if (!field.byReference) return test.criterion.accepts(numberIn(value));
        if (field.type == protobuf::FieldType::String && !field.repeated)
            return test.criterion.accepts(std::string_view(value.text, static_cast<std::size_t>(value.bits)));
        return test.criterion.accepts(static_cast<BaseObject*>(nullptr));
    }

private:
    /// A number or a text. Without initialisers, so that the unused ones cost nothing.
    struct Value {
        uint64_t bits;  ///< of a text its length
        const char* text;
        BaseNumberValue::Type type;
        uint8_t unitKind;
    };

    // Copies the bits unconverted, so integers and floating-point numbers pass through the same 64
    // bits; `type` tells how to read them.
    static BaseNumberValue numberIn(const Value& value) {
        BaseNumberValue number{{}, value.type, value.unitKind};
        std::memcpy(&number.integer, &value.bits, sizeof value.bits);
        return number;
    }
    static Value valueOf(const BaseNumberValue& number) {
        Value value{0, nullptr, number.type, number.typeId};
        std::memcpy(&value.bits, &number.integer, sizeof value.bits);
        return value;
    }

    void read() {
        isRead_ = true;
        // Sets only the places in use, for fields that the message may lack. The rest of the array
        // stays uninitialised, and no test points there.
        std::fill_n(values_.begin(), matcher_.gathered_.size(), valueOf({}));
        for (protobuf::WireReader reader(feature_); !reader.atEnd();) {
            const protobuf::Tag tag = reader.readTag();
            // Field numbers beyond the table belong to no filter.
            const uint8_t place =
                tag.number < matcher_.placeOfNumber_.size() ? matcher_.placeOfNumber_[tag.number] : notGathered;
            // A field that occurs more than once overwrites its place, so the last one counts.
            if (place != notGathered)
                values_[place] = readValue(reader, *matcher_.gathered_[place]);
            else if (!reader.skipValue(tag.wireType) && matcher_.definition_->fieldWithNumber(tag.number))
                throwException("Unexpected end of data in parseObject"_S);
        }
    }

    // A text isn't copied: the pointer leads into the feature's bytes, which must outlive the
    // `FieldValues`.
    static Value readValue(protobuf::WireReader& reader, const protobuf::FieldDefinition& field) {
        if (!field.byReference)
            return valueOf(
                protobuf::valueOfRaw(protobuf::decodeSign(reader.parseNumber(field.wireType), field.signMode), field));
        const protobuf::Bytes bytes = reader.readObject();
        return {bytes.size(), reinterpret_cast<const char*>(bytes.data()), BaseNumberValue::Integer, 0};
    }

    const StyleMatcher& matcher_;
    BaseBuffer* const feature_;
    bool isRead_ = false;
    std::array<Value, mostGathered> values_;
};

// Preparing

StyleMatcher::StyleMatcher(BaseTypedArray<Style>* styles, BaseString* className,
                           std::shared_ptr<FilterCallbacks> callbacks)
    : callbacks_(std::move(callbacks)), definition_(ProtobufEngine::sharedInstance()->findDefinition(className)) {
    // Places are handed out across all styles during this loop, so `gathered_` is complete only
    // after it.
    for (Style* style : *styles) filters_.push_back(filterOf(style, className));
}

StyleMatcher::Filter StyleMatcher::filterOf(Style* style, BaseString* className) {
    BaseDictionary* keys = style->dictionary();
    // Without "maxlod" a style reaches up to level 20.
    Filter filter{static_cast<uint8_t>(keys->intForKey("minlod"_S)), keys->intForKey("maxlod"_S, 20), {}, {}, style};
    // Without a mask neither "filtmap" nor "filtfct" is looked at. This is why the compiler gives
    // an empty mask to a style that has only callbacks.
    if (!style->filterFields()) return filter;

    for (const auto& [key, compiled] : *keys->dictionaryForKey("filtmap"_S)) {
        // The cast holds because the compiler puts only string keys into this dictionary.
        auto* name = static_cast<BaseString*>(key);
        filter.fields.push_back({placeOfField(name, style->filterFields()), Criterion(compiled), name});
    }
    for (auto* written : keys->itemsForKey<BaseString>("filtfct"_S)) {
        // "!big" asks the callback `big` and expects false. The slot belongs to `callbacks_`,
        // which the matcher shares and so keeps alive.
        BaseString* name = written->stringByRemovingPrefix("!"_S);
        filter.callbacks.push_back({&callbacks_->slot(className->utf8(), name->utf8()), !written->hasPrefix("!"_S)});
    }
    return filter;
}

// The mask has a byte for each field number, and zero or a number past its end leaves the field
// out. Otherwise the first style to ask assigns the place and later ones reuse it: fields 3, 7, 3
// get the places 0, 1, 0.
uint8_t StyleMatcher::placeOfField(BaseString* name, BaseBuffer* mask) {
    const auto* entry = definition_ ? definition_->fieldNamed(name) : nullptr;
    if (!entry || entry->first >= mask->length() || !mask->bytes()[entry->first]) return notGathered;

    const auto& [number, field] = *entry;
    // Field number 12 needs 13 entries; the gaps are marked as not gathered.
    if (number >= placeOfNumber_.size()) placeOfNumber_.resize(number + 1, notGathered);
    if (placeOfNumber_[number] == notGathered) {
        if (gathered_.size() == mostGathered)
            throwException(formatted("The styles of %s filter by too many fields", definition_->name.get()));
        placeOfNumber_[number] = static_cast<uint8_t>(gathered_.size());
        gathered_.push_back(&field);
    }
    return placeOfNumber_[number];
}

// Asking

template <class Test>
StyleMatcher::Style* StyleMatcher::find(uint8_t lod, int& index, Test accepts) const {
    // Both bounds of the level are inclusive. The level is checked before `accepts`, so a feature
    // that no style shows at this level is never decoded. After a miss the index stands at the
    // end, and asking again finds nothing.
    for (auto position = static_cast<std::size_t>(index); position < filters_.size(); ++position) {
        const Filter& filter = filters_[position];
        const bool isShown = (lod >= filter.minLOD && lod <= filter.maxLOD) || lod == VectorEngineLuaStyle::anyLOD;
        if (!isShown || !accepts(filter)) continue;
        index = static_cast<int>(position + 1);
        return filter.style;
    }
    index = static_cast<int>(filters_.size());
    return nullptr;
}

// Looks only at the levels; the filters play no part.
bool StyleMatcher::hasStyleAtLevel(uint8_t lod) const {
    int index = 0;
    return find(lod, index, [](const Filter&) { return true; }) != nullptr;
}

// All tests must hold. Callbacks are asked only once the fields have passed, and the pool is
// opened only for them.
bool StyleMatcher::evaluateFilter(const Filter& filter, FieldValues& values, BaseBuffer* feature) {
    for (const FieldTest& test : filter.fields)
        if (test.place != notGathered && !values.pass(test)) return false;
    if (filter.callbacks.empty()) return true;
    BaseAutoreleaseInstance pool;
    return std::ranges::all_of(filter.callbacks,
                               [&](const CallbackTest& test) { return test.slot->answers(test.expected, feature); });
}

StyleMatcher::Style* StyleMatcher::findNext(uint8_t lod, FieldValues& values, BaseBuffer* feature, int& index) const {
    try {
        return find(lod, index, [&](const Filter& filter) { return evaluateFilter(filter, values, feature); });
    } catch (const BaseException& exception) {
        logError("%s", exception.getDescription());
        // Ends the search, so that a caller who loops doesn't meet the same damaged bytes again.
        index = static_cast<int>(filters_.size());
        return nullptr;
    }
}

// Each call decodes afresh. To get all styles of a feature, `visitForMessage` is cheaper, as it
// shares one `FieldValues` among them.
StyleMatcher::Style* StyleMatcher::findForMessage(uint8_t lod, BaseBuffer* feature, int& index) const {
    FieldValues values(*this, feature);
    return findNext(lod, values, feature, index);
}

void StyleMatcher::visitForMessage(uint8_t lod, BaseBuffer* feature, const std::function<void(Style*)>& visit) const {
    FieldValues values(*this, feature);
    // `visit` runs outside the `try` of `findNext`, so what it throws reaches the caller.
    for (int index = 0; Style* style = findNext(lod, values, feature, index);) visit(style);
}

// Tests by name instead of by place, so the masks don't matter here. Callbacks are reported but
// don't affect the result, and without attributes each style of the level matches.
StyleMatcher::Style* StyleMatcher::findForAttributes(uint8_t lod, BaseDictionary* attributes, int& index) const {
    return find(lod, index, [&](const Filter& filter) {
        for (const CallbackTest& test : filter.callbacks) test.slot->reportMissing();  // they need a message
        return std::ranges::all_of(filter.fields, [&](const FieldTest& test) {
            BaseObject* value = attributes ? attributes->objectForKey(test.name) : nullptr;
            return !value || test.criterion.accepts(value);
        });
    });
}
