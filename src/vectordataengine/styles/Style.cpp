/*
 * Lays a style's table over that of its parent, writes the result out as text that depends on
 * content alone, and hashes it. Equality and hash code rest on that MD5 text, not on the
 * dictionary. The constructor sets neither the hash nor the values in `read_`; `updateHash` does
 * both, and has to run again after a change to the dictionary. Nested styles need their hash
 * first, because it stands for them in the text of the outer one.
 */
#include "vectordataengine/styles/Style.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "core/containers/BaseSet.h"
#include "core/formats/BaseMD5.h"
#include "core/objects/BaseObjectWrapper.h"
#include "core/text/Format.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseNumber.h"

namespace VEStyleFactory {
namespace {

using Offset = BaseObjectWrapper<BaseVectorT<float>>;
using Alignment = BaseObjectWrapper<BaseVectorT<VETextAlignment>>;
using Range = BaseObjectWrapper<BaseRangeT<double>>;

std::string joined(char kind, const std::vector<std::string>& items) {
    std::string text{kind, '('};
    for (const std::string& item : items) text.append(item).push_back(',');
    return text + ')';
}

// For dictionaries and sets, whose iteration order says nothing about their content. Arrays use
// `joined` directly, as their order matters.
std::string sorted(char kind, std::vector<std::string> items) {
    std::ranges::sort(items);
    return joined(kind, items);
}

// The length in front keeps separators inside the bytes from being taken for structure: an array
// of "a,b" gives a(s3:a,b,), one of "a" and "b" gives a(s1:a,s1:b,).
std::string counted(char kind, std::string_view bytes) {
    return std::string{kind}.append(std::to_string(bytes.size())).append(":").append(bytes);
}

/// Equal for equal content and for no other, wherever the objects lie in memory.
std::string contentOf(BaseObject* value) {
    std::vector<std::string> items;
    if (auto* text = cast<BaseString>(value)) return counted('s', text->view());
    if (auto* number = cast<BaseNumber>(value)) return number->text();
    if (auto* dictionary = cast<BaseDictionary>(value)) {
        for (const auto& [key, item] : *dictionary) items.push_back(contentOf(key) + '=' + contentOf(item));
        return sorted('d', std::move(items));
    }
    if (auto* array = cast<BaseArray>(value)) {
        for (BaseObject* item : *array) items.push_back(contentOf(item));
        return joined('a', items);
    }
    if (auto* set = cast<BaseSet>(value)) {
        for (BaseObject* member : *set) items.push_back(contentOf(member));
        return sorted('m', std::move(items));
    }
    if (auto* style = cast<Style>(value)) return counted('h', style->hashText()->view());
    if (auto* mask = cast<BaseBuffer>(value)) return counted('b', mask->view());
    // Nine significant digits tell any two floats apart, and the 17 used for ranges do so for
    // doubles.
    if (auto* offset = cast<Offset>(value)) return formatted("o(%.9g,%.9g)", offset->value.x, offset->value.y)->utf8();
    if (auto* align = cast<Alignment>(value)) return formatted("l(%d,%d)", +align->value.x, +align->value.y)->utf8();
    if (auto* range = cast<Range>(value))
        return formatted("r(%.17g,%.17g)", range->value.from, range->value.to)->utf8();
    return value->getClass().text;
}

}  // namespace

// Own entries win over inherited ones, but where both hold a dictionary the two are merged, one
// level deep. A parent's {a: 1, b: 2} under a key and an own {b: 3} give {a: 1, b: 3}.
Style::Style(BaseDictionary* table, BaseDictionary* parent)
    : dictionary_(makeRetained<BaseDictionary>(orEmpty(table)->count() + orEmpty(parent)->count())) {
    dictionary_->addEntriesFromDictionary(orEmpty(parent));
    for (const auto& [key, value] : *orEmpty(table)) {
        auto* own = cast<BaseDictionary>(value);
        auto* inherited = own ? dictionary_->objectForKey<BaseDictionary>(key) : nullptr;
        if (inherited) {
            // Merged into a copy, because the inherited dictionary still belongs to the parent,
            // which would change with it.
            auto* merged = static_cast<BaseDictionary*>(inherited->copy(ShareValues));
            merged->addEntriesFromDictionary(own);
            dictionary_->setObjectForKey(merged, key);
        } else {
            dictionary_->setObjectForKey(value, key);
        }
    }
    // Runs after the merge, so inherited entries with a number as key go too, and none of them
    // reaches the hash.
    dictionary_->removeObjectsPassingTest([](BaseImmutableObject* key, BaseObject*) { return cast<BaseNumber>(key); });
}

void Style::updateHash() {
    const std::string content = contentOf(dictionary_);
    hashText_ = BaseMD5::md5HexOfBytes(content.data(), content.size());
    readValues();
}

void Style::readValues() {
    BaseDictionary& keys = *dictionary_;
    read_.order = keys.longLongForKey("order"_S);
    read_.color = static_cast<uint32_t>(keys.longLongForKey("color"_S));
    read_.outline = static_cast<uint32_t>(keys.longLongForKey("outline"_S, 0xFFFFFF));
    // A missing width becomes NaN, which equals nothing, not even itself; ask with `std::isnan`.
    read_.width = static_cast<float>(keys.doubleForKey("width"_S, std::nan("")));
    read_.size = static_cast<float>(keys.doubleForKey("size"_S, 18));
    if (auto* offset = keys.objectForKey<Offset>("offset"_S)) read_.offset = offset->value;
    if (auto* align = keys.objectForKey<Alignment>("align"_S)) read_.align = align->value;
    read_.interactive = keys.boolForKey("interactive"_S);
    read_.oriented = keys.boolForKey("oriented"_S);
    read_.file = keys.objectForKey<BaseString>("file"_S);
    read_.font = keys.objectForKey<BaseString>("font"_S);
    if (!read_.font) read_.font = "OpenSans-Bold.ttf"_S;
    read_.label = keys.objectForKey<Style>("label"_S);
    read_.label2 = keys.objectForKey<Style>("label2"_S);
    read_.right = keys.objectForKey<Style>("right"_S);
    read_.borders = keys.objectForKey<Style>("borders"_S);
    read_.filling = keys.objectForKey<Style>("filling"_S);
    read_.multicolors = keys.objectForKey<BaseTypedArray<Style>>("multicolors"_S);
    read_.filterFields = keys.objectForKey<BaseBuffer>("filtfields"_S);

    // A template looks different for each pair of colours, so they become part of the key: color
    // 0xFF0000 without an outline adds "|00ff0000,00ffffff". For other files the name alone is the
    // key, and styles of different colours share it.
    const bool isTemplate = BaseString::containsString(read_.file, "@D"_S);
    textureKey_ = isTemplate ? formatted("%s|%08x,%08x", read_.file, read_.color, read_.outline) : read_.file;
}

bool Style::isEqualTyped(BaseObject* other) {
    return objectsAreEqual(hashText_, static_cast<Style*>(other)->hashText_);
}

// Agrees with `isEqualTyped`, as both use the hash text. The value changes when `updateHash` gives
// the style a new text, so a style should not be a key in a hashed container before that.
uint32_t Style::computeHash() { return orEmpty(hashText_.get())->hash(); }

BaseObject* Style::copy(CopyMode) { return mutableCopy(); }

Style* Style::mutableCopy() {
    // The own dictionary goes in as the parent, with no table to merge, so the copy gets a
    // dictionary of its own with the same entries. That is why the hash can be taken over without
    // computing it; once the copy is changed, it needs `updateHash`.
    auto* result = make<Style>(nullptr, dictionary_.get());
    result->hashText_ = hashText_;
    result->readValues();
    return result;
}

}  // namespace VEStyleFactory
