#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "vectordataengine/codec/StructDefinition.h"
#include "vectordataengine/styles/Criterion.h"
#include "vectordataengine/styles/FilterCallbacks.h"
#include "vectordataengine/styles/Style.h"

/// Finds the styles of a section that take a feature. Runs for every feature of every tile, on all workers at once.
///
/// Never changes, so it needs no lock. A call walks over the feature's bytes at most once, and gathers on the stack all
/// the fields that the section asks about; after that a style costs a few comparisons.
class StyleMatcher {
public:
    using Style = VEStyleFactory::Style;

    StyleMatcher(BaseTypedArray<Style>* styles, BaseString* className, std::shared_ptr<FilterCallbacks> callbacks);

    // A field that a message lacks has its default value. A damaged message is logged and has no style; as for the
    // codec, an unknown field that is cut off only ends it.

    /// In the order of the section.
    void visitForMessage(uint8_t lod, BaseBuffer* feature, const std::function<void(Style*)>& visit) const;

    // These start at `index` and leave it behind what they find.

    Style* findForMessage(uint8_t lod, BaseBuffer* feature, int& index) const;
    /// An attribute that is missing is not tested.
    Style* findForAttributes(uint8_t lod, BaseDictionary* attributes, int& index) const;

    /// Whether any style could take a feature at that level.
    bool hasStyleAtLevel(uint8_t lod) const;

private:
    class FieldValues;
    static constexpr uint8_t notGathered = 0xFF;

    struct FieldTest {
        uint8_t place;  ///< in `gathered_`; `notGathered` for a field that the style's mask leaves out
        Criterion criterion;
        Retained<BaseString> name;
    };
    struct CallbackTest {
        const FilterCallbacks::Slot* slot;
        bool expected;
    };
    struct Filter {
        int32_t minLOD, maxLOD;
        std::vector<FieldTest> fields;
        std::vector<CallbackTest> callbacks;
        Retained<Style> style;
    };

    Filter filterOf(Style* style, BaseString* className);
    uint8_t placeOfField(BaseString* name, BaseBuffer* mask);
    template <class Test>
    Style* find(uint8_t lod, int& index, Test accepts) const;
    Style* findNext(uint8_t lod, FieldValues& values, BaseBuffer* feature, int& index) const;
    static bool evaluateFilter(const Filter& filter, FieldValues& values, BaseBuffer* feature);

    const std::shared_ptr<FilterCallbacks> callbacks_;
    const protobuf::StructDefinition* const definition_;  ///< null for a section without messages
    std::vector<Filter> filters_;
    std::vector<const protobuf::FieldDefinition*> gathered_;
    std::vector<uint8_t> placeOfNumber_;  ///< by field number
};
