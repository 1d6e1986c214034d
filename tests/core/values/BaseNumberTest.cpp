/*
 * Checks number objects that hold a boolean, integer, float or double along with an id for a unit
 * or enumeration. The tests cover which objects are shared, how values of different types compare,
 * convert and round, and how they are described. Pointer comparisons test sharing, while isEqual
 * and compare test values, and the two must not be mixed up.
 */
#include "core/values/BaseNumber.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "core/objects/Description.h"
#include "core/values/KnownEnumerationsTypes.h"

namespace {

BaseNumber* integer(int64_t value, uint8_t enumeration = 0) {
    return BaseNumber::numberWithInteger(value, enumeration);
}
BaseNumber* real(double value, uint8_t kind = 0) { return BaseNumber::numberWithDouble(value, kind); }
BaseNumber* narrow(float value) { return BaseNumber::numberWithFloat(value); }

constexpr double infinity = std::numeric_limits<double>::infinity();

}  // namespace

TEST(BaseNumber, SmallIntegersAndBooleansAreShared) {
    BaseAutoreleaseInstance pool;
    // Integers from -10 to 100 are shared per enumeration id; 101 and -11 just outside get a new
    // object on each call.
    EXPECT_EQ(integer(-10), integer(-10));
    EXPECT_EQ(integer(100, 3), integer(100, 3));
    EXPECT_NE(integer(100, 3), integer(100, 4));
    EXPECT_NE(integer(101), integer(101));
    EXPECT_NE(integer(-11), integer(-11));
    EXPECT_EQ(BaseNumber::numberWithBool(true), BaseNumber::numberWithBool(true));
    EXPECT_NE(BaseNumber::numberWithBool(true), integer(1));
}

TEST(BaseNumber, EqualityAndOrderLookThroughTheTypes) {
    BaseAutoreleaseInstance pool;
    BaseNumber* yes = BaseNumber::numberWithBool(true);
    EXPECT_TRUE(integer(1)->isEqual(real(1)));
    EXPECT_TRUE(yes->isEqual(narrow(1)));
    // Widened to double, 0.1f differs from 0.1, so a float and a double have to be compared at
    // float precision.
    EXPECT_TRUE(narrow(0.1f)->isEqual(real(0.1)));
    EXPECT_FALSE(integer(7, 3)->isEqual(integer(7, 4)));
    // An integer without an enumeration equals one that has it, although two different
    // enumerations keep equal values apart.
    EXPECT_TRUE(integer(7, 3)->isEqual(integer(7)));
    EXPECT_FALSE(real(NAN)->isEqual(real(NAN)));

    EXPECT_EQ(integer(2)->compare(real(2.5)), -1);
    // The enumeration id is compared before the value, so 2 with id 4 comes after 9 with id 3.
    EXPECT_EQ(integer(2, 4)->compare(integer(9, 3)), 1);
    // A result of 0 doesn't imply equality: NaN gives 0 here but isn't equal to anything.
    EXPECT_EQ(real(NAN)->compare(integer(1)), 0);
}

TEST(BaseNumber, ReadsAsAnyType) {
    BaseAutoreleaseInstance pool;
    // A wide integer keeps its low 32 bits, whereas doubles out of range, as below, stop at the
    // nearest limit.
    EXPECT_EQ(integer(0x100000002)->intValue(), 2);
    EXPECT_EQ(real(-2.9)->longLongValue(), -2);
    EXPECT_EQ(real(1e300)->longLongValue(), std::numeric_limits<int64_t>::max());
    EXPECT_EQ(real(-1e10)->intValue(), std::numeric_limits<int32_t>::min());
    EXPECT_EQ(real(NAN)->intValue(), 0);
    // NaN is not zero and so counts as true, although it reads as the integer 0.
    EXPECT_TRUE(real(NAN)->boolValue());
    EXPECT_EQ(BaseNumber::numberWithBool(true)->doubleValue(), 1);
}

TEST(BaseNumber, RoundsHalvesUp) {
    BaseAutoreleaseInstance pool;
    // Halves go toward positive infinity, so 1250 becomes 1300 but -1250 becomes -1200. The float
    // nearest 0.145 lies just below it and must still give 0.15. At the ends of the 64-bit range
    // the nearest ten doesn't fit, so the result is the next one toward zero.
    const struct {
        BaseNumber* number;
        int decimals;
        BaseNumber* rounded;
    } cases[] = {
        {real(3.14159), 2, real(3.14)},
        {real(-1250), -2, real(-1200)},
        {narrow(0.145f), 2, narrow(0.15f)},
        {integer(1234), -2, integer(1200)},
        {integer(1250), -2, integer(1300)},
        {integer(-1299), -2, integer(-1300)},
        {integer(-1250), -2, integer(-1200)},
        {integer(1234), 2, integer(1234)},
        {integer(std::numeric_limits<int64_t>::max()), -1, integer(9223372036854775800)},
        {integer(std::numeric_limits<int64_t>::min()), -1, integer(-9223372036854775800)},
    };
    for (const auto& c : cases) {
        BaseNumber* rounded = BaseNumber::numberRoundedToDecimals(c.number->value(), c.decimals);
        // Type and text are compared because isEqual would accept a double in place of an integer.
        EXPECT_EQ(rounded->value().type, c.rounded->value().type) << c.number->text();
        EXPECT_EQ(rounded->text(), c.rounded->text()) << c.number->text();
    }
}

TEST(BaseNumber, DescribesItsUnitWhereTheSyntaxHasRoomForIt) {
    BaseAutoreleaseInstance pool;
    BaseNumber* distance = real(1852, unitKind::Distance);
    // Strict JSON has no place for a unit and no infinity or NaN, so the unit is dropped, infinity
    // becomes a number too large for a double, and NaN becomes null. A float is written with its
    // own shortest digits, 0.1, not those of its widened value.
    const struct {
        BaseNumber* number;
        uint32_t flags;
        std::string_view text;
    } cases[] = {
        {distance, describe::Text, "1852 m"},
        {distance, describe::Source, "NBR(1852_m)"},
        {distance, describe::JSON, "1852"},
        {distance, describe::JSON | describe::Relaxed, "1852_m"},
        {real(infinity), describe::JSON, "9e9999"},
        {real(-infinity), describe::JSON | describe::Relaxed, "-Infinity"},
        {real(NAN), describe::JSON, "null"},
        {real(0.1), describe::Text, "0.1"},
        {narrow(0.1f), describe::Text, "0.1"},
        {narrow(2), describe::PropertyList, "<real>2</real>"},
        {integer(1234567890123), describe::PropertyList, "<integer>1234567890123</integer>"},
        {BaseNumber::numberWithBool(false), describe::PropertyList, "<false />"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.number->description(c.flags)->view(), c.text);
}

TEST(BaseMutableNumber, HashesWhatItHoldsNow) {
    BaseAutoreleaseInstance pool;
    auto* number = static_cast<BaseMutableNumber*>(real(1, unitKind::Distance)->mutableCopy());
    const uint32_t before = number->hash();
    number->setDoubleValue(2000);
    EXPECT_NE(number->hash(), before);
    BaseNumber* fixed = number->immutableCopy();
    // The copy has a unit and the other number has none, yet the hashes agree, so the hash leaves
    // the unit out.
    EXPECT_EQ(fixed->hash(), real(2000)->hash());
    EXPECT_EQ(fixed->value().typeId, unitKind::Distance);
    number->setIntValue(7);
    // 7 is in the shared range, so the immutable copy is the shared object itself; the unit has
    // survived both changes of value.
    EXPECT_EQ(number->immutableCopy(), integer(7, unitKind::Distance));
    // Copying by value drops the unit id, unlike immutableCopy.
    EXPECT_EQ(static_cast<BaseNumber*>(number->copy(CopyValues))->value().typeId, 0);
}

TEST(KnownEnumerationsTypes, OneTypeHasOneIdUnderEachOfItsNames) {
    enum class Colour {};
    const uint8_t id = KnownEnumerationsTypes::typeIdForName("Waypoint_Type");
    // A name with "enum " in front, as some compilers write type names, must find the same id.
    EXPECT_EQ(KnownEnumerationsTypes::typeIdForName("enum Waypoint_Type"), id);
    EXPECT_NE(KnownEnumerationsTypes::typeIdForType(typeid(Colour)), id);
    EXPECT_NE(id, 0);
    // Id 0 stands for no type, so a named type must never get it.
    EXPECT_EQ(KnownEnumerationsTypes::typeIdForName(""), 0);
}
