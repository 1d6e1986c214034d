#pragma once

#include "core/containers/BaseDictionary.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseNumber.h"

/// The names and values of one enumeration, read from its declaration. Never changed afterwards.
class SmartEnumValues final : public Object<"SmartEnumValues"> {
public:
    explicit SmartEnumValues(BaseString* declaration);

    Retained<BaseDictionary> valuesByName;
    /// A string for each value, or an array of them in the order of the declaration.
    Retained<BaseDictionary> namesByValue;
    /// How a value is stored, in the language of `IOAbstract::readStructure`.
    Retained<BaseString> storageFormat;
    /// Every value once, in `storageFormat`.
    Retained<BaseBuffer> packedValues;

private:
    void add(BaseString* name, BaseNumber* value);
};

/// An enumeration whose names and values are written once, as a text of static storage:
///
///     constexpr SmartEnumBase logLevels("error, warning, info, debug, DEFAULT=3, verbose,U8");
///
/// Values count from 0, or on from the last one given; the last item tells how they are stored.
class SmartEnumBase {
public:
    constexpr explicit SmartEnumBase(const char* declaration) : declaration_{declaration} {}

    /// The name of a value; where it has several, `variant` chooses one of them, or the last. Throws for an unknown
    /// value.
    template <class V>
    requires(std::is_integral_v<V> || std::is_enum_v<V>) BaseString* convert(V value, uint32_t variant = 0) const {
        return nameOfValue(static_cast<int64_t>(value), variant);
    }
    /// The value of a name, in its exact case. Throws for an unknown name.
    int64_t convert(BaseString* name) const;
    BaseNumber* numberForName(BaseString* name) const;  ///< null for an unknown name

    SmartEnumValues* values() const { return valuesForDeclaration(BaseString::stringWithLiteral(declaration_)); }
    /// Read when first asked for, and kept.
    static SmartEnumValues* valuesForDeclaration(BaseString* declaration);

private:
    BaseString* nameOfValue(int64_t value, uint32_t variant) const;

    LiteralString declaration_;
};

namespace enumStorage {
using U8 = uint8_t;
using S8 = int8_t;
using S32 = int32_t;
}  // namespace enumStorage

/// An `enum class` and its `SmartEnumBase`, from one list:
///
///     NAMED_ENUM(Colour, U8, kRed, kGreen = 4, kBlue);  // ColourNames.convert(Colour::kBlue) is "kBlue"
#define NAMED_ENUM(name, storage, ...)                      \
    enum class name : enumStorage::storage { __VA_ARGS__ }; \
    static constexpr SmartEnumBase name##Names { #__VA_ARGS__ "," #storage }
