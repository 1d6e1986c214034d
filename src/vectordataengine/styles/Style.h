#pragma once

#include <string_view>

#include "core/containers/BaseDictionary.h"
#include "core/text/BaseString.h"
#include "vectordataengine/styles/styleValues.h"

class BaseBuffer;

namespace VEStyleFactory {

/// How one kind of feature is drawn: the keys of a leaf of the style sheet, with all that it inherits.
///
/// Never changes once `updateHash` has sealed it; from then on any thread may read it. Styles of equal content are
/// equal, also across reloads of the sheet. What the getters return lives as long as the style, and but for
/// `dictionary` and `misc` they read plain members: they are meant to be called for every feature.
class Style final : public Object<"VEStyleFactory::Style", BaseImmutableObject> {
public:
    /// The table's named entries over those of the parent, which may be null. Where both have a table under one key,
    /// the two are merged.
    Style(BaseDictionary* table, BaseDictionary* parent);
    /// Call once the dictionary is complete.
    void updateHash();

    /// All keys, also those without a getter.
    BaseDictionary* dictionary() const { return dictionary_.get(); }
    /// The table under "misc"; an empty one when there is none.
    BaseDictionary* misc() const { return dictionary_->dictionaryForKey("misc"_S); }
    BaseString* hashText() const { return hashText_.get(); }

    int64_t order() const { return read_.order; }
    uint32_t packedColor() const { return read_.color; }  ///< 0xTTRRGGBB; black by default
    ColorRGBA color() const { return colorFromTransparencyARGB(read_.color); }
    ColorRGBA outline() const { return colorFromTransparencyARGB(read_.outline); }  ///< white by default
    float width() const { return read_.width; }                                     ///< logical pixels; NaN by default
    bool isInteractive() const { return read_.interactive; }
    bool isOriented() const { return read_.oriented; }

    /// The resource of the icon or of the line's texture, or null.
    BaseString* file() const { return read_.file; }
    /// The file, and for a template ("@D" in its name) the two colours that it is painted with. Null without a file.
    BaseString* textureKey() const { return textureKey_.get(); }

    BaseString* font() const { return read_.font; }  ///< "OpenSans-Bold.ttf" by default
    float size() const { return read_.size; }        ///< of the text; 18 by default
    BaseVectorT<float> offset() const { return read_.offset; }
    BaseVectorT<VETextAlignment> align() const { return read_.align; }

    // Null where the sheet has no table under the key.
    Style* label() const { return read_.label; }
    Style* label2() const { return read_.label2; }
    Style* right() const { return read_.right; }
    Style* borders() const { return read_.borders; }
    Style* filling() const { return read_.filling; }
    /// One style for each colour of the list under "multicolors", or null.
    BaseTypedArray<Style>* multicolors() const { return read_.multicolors; }
    /// The mask of the fields that the style's filter looks at; null for a style that takes every feature.
    BaseBuffer* filterFields() const { return read_.filterFields; }

    bool isEqualTyped(BaseObject* other) override;
    BaseObject* copy(CopyMode mode) override;
    Style* mutableCopy() override;
    BaseObject* forwardingTarget() override { return dictionary_.get(); }
    uint32_t computeHash() override;

private:
    /// What was read from the dictionary, which owns the objects.
    struct Values {
        int64_t order = 0;
        uint32_t color = 0, outline = 0;
        float width = 0, size = 0;
        BaseVectorT<float> offset;
        BaseVectorT<VETextAlignment> align;
        bool interactive = false, oriented = false;
        BaseString *file = nullptr, *font = nullptr;
        Style *label = nullptr, *label2 = nullptr, *right = nullptr, *borders = nullptr, *filling = nullptr;
        BaseTypedArray<Style>* multicolors = nullptr;
        BaseBuffer* filterFields = nullptr;
    };

    void readValues();

    const Retained<BaseDictionary> dictionary_;
    Retained<BaseString> hashText_, textureKey_;
    Values read_;
};

}  // namespace VEStyleFactory
