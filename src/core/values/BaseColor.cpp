#include "core/values/BaseColor.h"

#include <algorithm>
#include <bit>
#include <mutex>
#include <unordered_map>

#include "core/text/Format.h"

namespace {

/// Of the four bytes of a component. Both zeros hash alike.
uint64_t hashOf(float component) {
    uint64_t hash = 0xcbf29ce484222325;
    const auto bits = std::bit_cast<uint32_t>(component == 0 ? 0 : component);
    for (unsigned shift = 0; shift < 32; shift += 8) hash = (hash ^ (bits >> shift & 0xFF)) * 0x100000001b3;
    return hash;
}

/// 0 to 255, cut off rather than rounded. NaN gives 0.
uint8_t byteOf(float component) {
    return component > 0 ? static_cast<uint8_t>(std::min(component * 255.0f, 255.0f)) : uint8_t{0};
}

float componentOf(double outOf255) { return static_cast<float>(outOf255 * (1 / 255.0)); }

}  // namespace

// One object for each colour

/// Finds the living colour of four components without keeping it alive. Shared out over several tables, since all
/// threads that draw ask for colours.
class BaseColor::Internalizer {
public:
    static Internalizer& forComponents(const Components& components) {
        static std::array<Internalizer, 16>& tables = *new std::array<Internalizer, 16>();
        return tables[Hash()(components) >> 16 & 15];
    }

    BaseColor* colorFor(const Components& components) {
        std::lock_guard lock(mutex_);
        BaseColor*& known = colors_[components];
        if (known && retainIfAlive(known)) return known;
        return known = new (AUTORELEASE) BaseColor(components);
    }
    /// A colour that was made while this one was dying keeps its place.
    void forget(BaseColor* color) {
        std::lock_guard lock(mutex_);
        const auto entry = colors_.find(color->components_);
        if (entry != colors_.end() && entry->second == color) colors_.erase(entry);
    }

    struct Hash {
        std::size_t operator()(const Components& c) const {
            return hashOf(c[0]) ^ hashOf(c[1]) ^ hashOf(c[2]) ^ hashOf(c[3]);
        }
    };

private:
    struct SameBits {
        bool operator()(const Components& a, const Components& b) const {
            using Bits = std::array<uint32_t, 4>;
            return std::bit_cast<Bits>(a) == std::bit_cast<Bits>(b);
        }
    };

    std::mutex mutex_;
    std::unordered_map<Components, BaseColor*, Hash, SameBits> colors_;
};

BaseColor::~BaseColor() { Internalizer::forComponents(components_).forget(this); }

uint32_t BaseColor::computeHash() { return static_cast<uint32_t>(Internalizer::Hash()(components_)); }

// Making colours

BaseColor* BaseColor::colorWithRGBA(float red, float green, float blue, float alpha) {
    const Components components = {red, green, blue, alpha};
    return Internalizer::forComponents(components).colorFor(components);
}

BaseColor* BaseColor::colorWith255Components(const float (&c)[4]) {
    return colorWithRGBA(componentOf(c[0]), componentOf(c[1]), componentOf(c[2]), componentOf(c[3]));
}

BaseColor* BaseColor::colorWithRGBValue(uint32_t value) {
    return colorWithRGBA(componentOf(value >> 16 & 0xFF), componentOf(value >> 8 & 0xFF), componentOf(value & 0xFF),
                         componentOf(255 - (value >> 24)));
}

BaseColor* BaseColor::colorWithABGRValue(uint32_t value) {
    return colorWithRGBA(componentOf(value & 0xFF), componentOf(value >> 8 & 0xFF), componentOf(value >> 16 & 0xFF),
                         componentOf(value >> 24));
}

BaseColor* BaseColor::blendedColor(BaseColor* other, float t) const {
    const float share = std::clamp(t, 0.0f, 1.0f);
    const auto blended = [&](unsigned i) { return (1 - share) * components_[i] + share * other->components_[i]; };
    return colorWithRGBA(blended(0), blended(1), blended(2), blended(3));
}

BaseColor* BaseColor::premultipliedColor() const {
    const auto& [red, green, blue, alpha] = components_;
    return colorWithRGBA(red * alpha, green * alpha, blue * alpha, alpha);
}

// Reading

void BaseColor::getComponents(float& red, float& green, float& blue, float& alpha) const {
    red = components_[0];
    green = components_[1];
    blue = components_[2];
    alpha = components_[3];
}

uint32_t BaseColor::rgbaBytesValue() const {
    uint32_t value = 0;
    for (unsigned i = 4; i-- > 0;) value = value << 8 | byteOf(components_[i]);
    return value;
}

BaseString* BaseColor::description(uint32_t flags) {
    const auto& [red, green, blue, alpha] = components_;
    BaseString* text = formatted("#%02x%02x%02x", byteOf(red), byteOf(green), byteOf(blue));
    if (!isOpaque()) text = formatted("%S%02x", text, byteOf(alpha));
    return text->description(flags);
}
