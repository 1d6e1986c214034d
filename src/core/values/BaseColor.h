#pragma once

#include <array>

#include "core/objects/BaseAutoreleaseInstance.h"

/// A colour by four components from 0 to 1, the last of which tells how opaque it is.
///
/// Equal colours are one object as long as it lives, so that they can be told apart by address.
class BaseColor final : public Object<"BaseColor", BaseImmutableObject> {
public:
    static BaseColor* colorWithRGBA(float red, float green, float blue, float alpha);
    static BaseColor* colorWithComponents(const float (&c)[4]) { return colorWithRGBA(c[0], c[1], c[2], c[3]); }
    /// Components from 0 to 255.
    static BaseColor* colorWith255Components(const float (&components)[4]);
    /// 0xRRGGBB; the byte above tells how transparent the colour is.
    static BaseColor* colorWithRGBValue(uint32_t value);
    /// 0xAABBGGRR: a pixel as its bytes lie in memory, red first.
    static BaseColor* colorWithABGRValue(uint32_t value);

    static BaseColor* blackColor() { return colorWithRGBA(0, 0, 0, 1); }
    static BaseColor* translucentBlackColor() { return colorWithRGBA(0, 0, 0, 0.65f); }
    static BaseColor* clearColor() { return colorWithRGBA(0, 0, 0, 0); }
    static BaseColor* whiteColor() { return colorWithRGBA(1, 1, 1, 1); }
    static BaseColor* translucentWhiteColor() { return colorWithRGBA(1, 1, 1, 0.85f); }
    static BaseColor* grayColor() { return colorWithRGBA(0.6f, 0.6f, 0.6f, 1); }
    static BaseColor* lightGrayColor() { return colorWithRGBA(0.9f, 0.9f, 0.9f, 1); }
    static BaseColor* redColor() { return colorWithRGBA(1, 0, 0, 1); }
    static BaseColor* greenColor() { return colorWithRGBA(0, 1, 0, 1); }
    static BaseColor* blueColor() { return colorWithRGBA(0, 0, 1, 1); }
    static BaseColor* yellowColor() { return colorWithRGBA(1, 1, 0, 1); }
    static BaseColor* orangeColor() { return colorWithRGBA(1, 0.5f, 0, 1); }
    static BaseColor* purpleColor() { return colorWithRGBA(0.5f, 0, 0.5f, 1); }
    static BaseColor* brownColor() { return colorWithRGBA(0.6f, 0.4f, 0.2f, 1); }

    void getComponents(float& red, float& green, float& blue, float& alpha) const;
    /// As `colorWithABGRValue` takes it. Components outside of 0 to 1 count as the nearest end.
    uint32_t rgbaBytesValue() const;
    bool isOpaque() const { return components_[3] == 1; }
    bool isTranslucent() const { return components_[3] < 1; }
    bool isClear() const { return components_[3] == 0; }

    /// This colour at 0, the other one at 1 and beyond.
    BaseColor* blendedColor(BaseColor* other, float t) const;
    BaseColor* premultipliedColor() const;

    ~BaseColor() override;
    bool isEqualTyped(BaseObject* other) override { return this == other; }
    BaseObject* copy(CopyMode) override { return retainAutorelease(this); }
    BaseString* description(uint32_t flags) override;
    BaseImmutableObject* mutableCopy() override { return nullptr; }
    uint32_t computeHash() override;

private:
    using Components = std::array<float, 4>;
    class Internalizer;

    explicit BaseColor(const Components& components) : components_(components) { markWeaklyKnown(); }

    const Components components_;  ///< red, green, blue, alpha
};
