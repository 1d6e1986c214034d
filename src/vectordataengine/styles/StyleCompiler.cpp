/*
 * Turns a section's tables into leaf styles. `flattenStyles` walks down the nesting, lays each
 * table's keys over its parent's, and passes only the tables without child tables to `finished`.
 * There `finishStyle` rewrites the dictionary in place: placement, colour variants and sub-styles
 * first, the filter keys last, after which the style is sealed. Variants and sub-styles are styles
 * too and go through `finished` recursively, with the half-finished dictionary as their parent, so
 * the order of the steps decides what they inherit raw and what compiled.
 */
#include "vectordataengine/styles/StyleCompiler.h"

#include <cmath>

#include "core/containers/BaseSet.h"
#include "core/logging/log.h"
#include "core/objects/BaseNull.h"
#include "core/objects/BaseObjectWrapper.h"
#include "vectordataengine/codec/ProtobufEngine.h"

namespace {

// The end of a range that the sheet leaves open.
constexpr double infinity = std::numeric_limits<double>::infinity();

/// A table without named keys arrives as an array.
BaseObject* childTable(BaseObject* table, uint32_t position) {
    // Positions count from 1 as in Lua, array indexes from 0: position 1 reads index 0.
    auto* array = cast<BaseArray>(table);
    BaseObject* child =
        array ? array->objectAtIndex(position - 1) : static_cast<BaseDictionary*>(table)->objectForKey(boxed(position));
    // Anything but a table ends the walk, so tables at 1 and 3 with nothing at 2 yield just the
    // first.
    return cast<BaseDictionary>(child) || cast<BaseArray>(child) ? child : nullptr;
}

// Not the same as no mask: with length 0 it leaves out each field, so the matcher skips the field
// tests but still asks the callbacks.
BaseBuffer* emptyMask() { return BaseBuffer::bufferWithBytes("", 0); }

// Replaces the written forms by typed values. A sub-style that inherits a converted value finds no
// array or string under the key and keeps it.
void compilePlacement(BaseDictionary* keys) {
    if (auto* offset = keys->objectForKey<BaseArray>("offset"_S)) {
        // A missing coordinate becomes NaN: {5} gives (5, NaN).
        const auto item = [&](uint32_t i) { return static_cast<float>(offset->doubleAtIndex(i, std::nan(""))); };
        keys->setObjectForKey(make<BaseObjectWrapper<BaseVectorT<float>>>(BaseVectorT<float>{item(0), item(1)}),
                              "offset"_S);
    }
    if (auto* letters = keys->objectForKey<BaseString>("align"_S)) {
        // The low letter wins if both are there. "LT" gives (-1, 1), "R" gives (1, 0).
        const auto side = [&](char low, char high) -> VETextAlignment {
            return BaseString::countOfByte(letters, low) ? -1 : BaseString::countOfByte(letters, high) ? 1 : 0;
        };
        using Alignment = BaseVectorT<VETextAlignment>;
        keys->setObjectForKey(make<BaseObjectWrapper<Alignment>>(Alignment{side('L', 'R'), side('B', 'T')}), "align"_S);
    }
}

}  // namespace

BaseTypedArray<StyleCompiler::Style>* StyleCompiler::readStyles(BaseDictionary* section) {
    auto* leaves = make<BaseTypedArray<Style>>();
    flattenStyles(section, nullptr, leaves);
    return leaves;
}

// Inner tables stay unfinished, because their children have to merge with what the sheet wrote,
// not with compiled values. Each level has its own pool, which is still open while the children
// use `style` as their parent; what has to outlive it must be held by `leaves`.
void StyleCompiler::flattenStyles(BaseObject* table, BaseDictionary* parent, BaseTypedArray<Style>* leaves) {
    BaseAutoreleaseInstance pool;
    auto* style = make<Style>(cast<BaseDictionary>(table), parent);
    uint32_t position = 1;
    while (BaseObject* child = childTable(table, position)) {
        flattenStyles(child, style->dictionary(), leaves);
        ++position;
    }
    // Still 1 means that no child table was found. A section without any is itself the one leaf.
    if (position == 1) leaves->addObject(finished(style));
}

// Sealing comes last, since finishing still changes the dictionary.
StyleCompiler::Style* StyleCompiler::finished(Style* style) {
    finishStyle(style->dictionary());
    style->updateHash();
    return style;
}

void StyleCompiler::finishStyle(BaseDictionary* keys) {
    // `null` has done its work, which is to hide what was inherited.
    keys->removeObjectsPassingTest([](BaseImmutableObject*, BaseObject* value) { return cast<BaseNull>(value); });
    // A single level stands for both bounds: lod = 7 becomes minlod = 7 and maxlod = 7. The key
    // has to go, or a sub-style would inherit it and lose a minlod of its own.
    if (auto* lod = keys->objectForKey<BaseNumber>("lod"_S)) {
        keys->setObjectForKey(lod, "minlod"_S);
        keys->setObjectForKey(lod, "maxlod"_S);
        keys->removeObjectForKey("lod"_S);
    }
    // Variants come before sub-styles, which then inherit them ready-made. The filter keys follow
    // after both: a sub-style compiles the filter again from its raw form, and `criterion` would
    // refuse a set that is already compiled.
    compilePlacement(keys);
    compileColorVariants(keys);
    compileSubStyles(keys);
    compileFieldMask(keys);
    if (auto* callback = keys->objectForKey<BaseString>("filtfct"_S))
        keys->setObjectForKey(Array(callback), "filtfct"_S);
    // Criteria go first, as they replace "filtmap" by the dictionary that the ranges are then
    // added to. A mask that the sheet gave stays as it is.
    if (!compileCriteria(keys) || !compileRanges(keys) || keys->containsKey("filtfields"_S)) return;

    // The ranges have added their fields by now: a criterion on `a` and a range on `b` give a mask
    // of both. A style with neither criteria nor callbacks gets no mask.
    if (auto* criteria = keys->objectForKey<BaseDictionary>("filtmap"_S))
        keys->setObjectForKey(ProtobufEngine::sharedInstance()->fieldMaskForNames(className_, criteria->allKeys()),
                              "filtfields"_S);
    else if (keys->containsKey("filtfct"_S))
        keys->setObjectForKey(emptyMask(), "filtfields"_S);
}

// Makes one full style for each colour, alike in all but "color". The list is taken out of `keys`
// first; a variant that inherited it would make variants of its own without end.
void StyleCompiler::compileColorVariants(BaseDictionary* keys) {
    auto* colors = keys->objectForKey<BaseArray>("multicolors"_S);
    if (!colors || cast<Style>(colors->objectAtIndex(0))) return;  // a sub-style inherits them finished
    keys->removeObjectForKey("multicolors"_S);
    auto* variants = make<BaseTypedArray<Style>>();
    for (BaseObject* color : *colors) variants->addObject(finished(make<Style>(Dict("color"_S, color), keys)));
    if (variants->count()) keys->setObjectForKey(variants, "multicolors"_S);
}

// Lays each sub-table over the keys of the style around it. The key is removed before that, since
// a label that inherited "label" would contain itself endlessly. A "font" that is a plain name is
// no table and stays.
void StyleCompiler::compileSubStyles(BaseDictionary* keys) {
    for (BaseString* key : {"right"_S, "borders"_S, "filling"_S, "font"_S, "label"_S, "label2"_S}) {
        auto* table = keys->objectForKey<BaseDictionary>(key);
        if (!table) continue;
        keys->removeObjectForKey(key);
        keys->setObjectForKey(finished(make<Style>(table, keys)), key);
    }
}

// Filters

void StyleCompiler::compileFieldMask(BaseDictionary* keys) {
    // Takes one name, a list of names or a boolean. For a boolean, whichever it is, the mask is
    // empty.
    BaseObject* fields = keys->objectForKey("filtfields"_S);
    if (cast<BaseString>(fields)) fields = Array(fields);
    auto* flag = cast<BaseNumber>(fields);
    BaseBuffer* mask = nullptr;
    if (cast<BaseArray>(fields))
        mask = ProtobufEngine::sharedInstance()->fieldMaskForNames(className_, fields);
    else if (flag && flag->value().type == BaseNumberValue::Bool)
        mask = emptyMask();
    keys->setObjectForKey(mask, "filtfields"_S);
}

bool StyleCompiler::compileCriteria(BaseDictionary* keys) {
    auto* written = keys->objectForKey<BaseDictionary>("filtmap"_S);
    if (!written) return true;
    // Compiled into a new dictionary, which `compileRanges` may then extend without touching the
    // table that was read.
    BaseDictionary* criteria = Dict();
    keys->setObjectForKey(criteria, "filtmap"_S);
    for (const auto& [key, value] : *written) {
        auto* field = cast<BaseString>(key);
        if (!field) {
            logError("Unexpected Lua type in 'filtmap' table key: expected string, got %s", key->getClass());
            return false;
        }
        // Lifts an inherited criterion for this field. `finishStyle` has removed only the nulls of
        // the top level.
        if (cast<BaseNull>(value)) continue;
        BaseObject* compiled = criterion(field, value);
        if (!compiled) {
            logError("Unexpected Lua type in 'filtmap' table key '%s': expected array or string, got %s", field,
                     value->getClass());
            return false;
        }
        criteria->setObjectForKey(compiled, field);
    }
    return true;
}

// Gives a set of accepted values or, for a pattern on a field without enumeration, the pattern as
// a string. Names of enumerators become their numbers, since that is what a message carries.
BaseObject* StyleCompiler::criterion(BaseString* field, BaseObject* value) {
    BaseDictionary* enumerators = enumeratorsOf(field);
    auto* accepted = make<BaseSet>();
    if (auto* list = cast<BaseArray>(value)) {
        for (auto* item : ItemsOf<BaseImmutableObject>(list)) {
            // In a list for an enumerated field, a name that the enumeration lacks is dropped;
            // other fields keep their texts.
            const bool isName = cast<BaseString>(item) && enumerators->count();
            if (auto* member = isName ? enumerators->objectForKey<BaseNumber>(item) : item) accepted->addObject(member);
        }
    } else if (auto* text = cast<BaseString>(value)) {
        // "/ab/" is the pattern "ab". The length check keeps a lone "/" from being both
        // delimiters, which would make `size() - 2` wrap around.
        const std::string_view letters = text->view();
        if (letters.size() >= 2 && letters.starts_with('/') && letters.ends_with('/'))
            return patternCriterion(field, str(letters.substr(1, letters.size() - 2)));
        BaseImmutableObject* number = enumerators->objectForKey<BaseNumber>(text);
        accepted->addObject(number ? number : text);
    } else if (auto* number = cast<BaseNumber>(value)) {
        accepted->addObject(number);
    } else {
        return nullptr;
    }
    return accepted;
}

BaseObject* StyleCompiler::patternCriterion(BaseString* field, BaseString* pattern) {
    BaseString::regex(pattern);  // one that is invalid throws now, not among the features
    BaseDictionary* enumerators = enumeratorsOf(field);
    // Without names to expand, the pattern itself is kept for the texts of the features.
    if (!enumerators->count()) return pattern;
    // The key holds the field too, because the same pattern matches other names in another
    // enumeration. With A1 = 1, A2 = 2 and B1 = 3, "A.*" gives the set of 1 and 2.
    return expandedPatterns_->objectForKeyCreating(formatted("%s/%s", field, pattern), [&] {
        auto* accepted = make<BaseSet>();
        for (const auto& [name, number] : *enumerators)
            if (BaseString::matchWholeRegex(cast<BaseString>(name), pattern))
                accepted->addObject(cast<BaseNumber>(number));
        return accepted;
    });
}

// Moves each range into "filtmap", where it replaces a criterion on the same field. Has to follow
// `compileCriteria`, which accepts no range objects.
bool StyleCompiler::compileRanges(BaseDictionary* keys) {
    auto* ranges = keys->objectForKey<BaseDictionary>("range"_S);
    if (!ranges) return true;
    if (!keys->objectForKey<BaseDictionary>("filtmap"_S)) keys->setObjectForKey(Dict(), "filtmap"_S);
    for (const auto& [key, value] : *ranges) {
        auto* field = cast<BaseString>(key);
        if (!field) {
            logError("Unexpected Lua type in 'range' table key: expected string, got %s", key->getClass());
            return false;
        }
        if (cast<BaseNull>(value)) continue;
        auto* limits = cast<BaseDictionary>(value);
        if (!limits) {
            logError("Unexpected Lua type in 'range' table key '%s': expected dictionary, got %s", field,
                     value->getClass());
            return false;
        }
        // An end may be the name of an enumerator; otherwise it is read as a number. {from = 3}
        // gives 3 to infinity.
        const auto limit = [&](BaseString* end, double fallback) {
            auto* name = limits->objectForKey<BaseString>(end);
            return enumeratorsOf(field)->doubleForKey(orEmpty(name), limits->doubleForKey(end, fallback));
        };
        const BaseRangeT<double> range{limit("from"_S, -infinity), limit("to"_S, infinity)};
        keys->dictionaryForKey("filtmap"_S)->setObjectForKey(make<BaseObjectWrapper<BaseRangeT<double>>>(range), field);
    }
    keys->removeObjectForKey("range"_S);
    return true;
}

// Empty for a field that is no enumeration; callers test `count()` to find out.
BaseDictionary* StyleCompiler::enumeratorsOf(BaseString* field) const {
    return ProtobufEngine::sharedInstance()
        ->enumerationForName(formatted("%s.%s", className_, field))
        .values()
        ->valuesByName;
}
