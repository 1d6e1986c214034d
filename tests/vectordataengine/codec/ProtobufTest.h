/*
 * Gives the codec tests a common fixture, along with message classes that cover types and shapes
 * the two real families lack. Constructing the fixture makes sure that all of these are registered
 * before a test body runs. Its helpers turn results and thrown errors into strings, so that tests
 * can compare them with literals.
 */
#pragma once

#include <gtest/gtest.h>

#include "core/logging/BaseException.h"
#include "core/objects/Description.h"
#include "fixtures/bytesOf.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/codec/ensureRegistered.h"
#include "vectordataengine/messages/Aero.h"
#include "vectordataengine/messages/VectorTile.h"

/// Classes with the types and shapes that no family has.
namespace Trial {

using namespace protobuf::vocabulary;

// clang-format off
PROTOBUF_ENUM(Trial, Colour, none, red, green=-4);

// Field numbers from 16 on need a tag of two bytes; 1000 gives c0 3e for a varint.
struct Scalars final : Message<Scalars, "Trial.Scalars"> {
    PROTOBUF_FIELDS(
        (i32, int32, 1) (i64, int64, 2) (u32, uint32, 3) (u64, uint64, 4) (s32, sint32, 5) (s64, sint64, 6)
        (flag, bool, 7) (colour, Colour, 8) (f64, fixed64, 9) (sf64, sfixed64, 10) (real, double, 11)
        (text, string, 12) (data, bytes, 13) (inner, VectorTile::Point, 14) (f32, fixed32, 15) (sf32, sfixed32, 16)
        (metres, float_m, 17) (u8, uint8, 18) (s8, sint8, 19) (u16, uint16, 20) (s16, sint16, 1000)
    );
};

// The class contains a list of itself, so messages can nest to any depth.
struct Lists final : Message<Lists, "Trial.Lists"> {
    PROTOBUF_FIELDS(
        (i32, Repeated<int32>, 1) (s64, Repeated<sint64>, 2) (flags, Repeated<bool>, 3) (reals, Repeated<double>, 4)
        (floats, Repeated<float>, 5) (s16, Repeated<sint16>, 6) (texts, Repeated<string>, 7)
        (children, Repeated<Lists>, 8)
    );
};
// clang-format on

inline void registerMessages(ProtobufEngine& engine) {
    engine.registerEnumerations<Colour>();
    engine.registerClasses<Scalars, Lists>();
}

}  // namespace Trial

/// Tests that use the codec, with the classes above and two families.
class ProtobufTest : public testing::Test {
protected:
    ProtobufTest() {
        ensureVectorTileMessagesRegistered();
        ensureAeroMessagesRegistered();
        protobuf::ensureRegistered<Trial::registerMessages>();
    }

    // Sorted keys make the text independent of the order in a dictionary. The result is a
    // std::string and so holds its own copy.
    static std::string textOf(BaseObject* object) {
        return BaseObject::toString(object, describe::JSON | describe::Relaxed | describe::Compact | describe::SortKeys)
            ->utf8();
    }

    /// The text of what the work throws.
    template <class Work>
    static std::string errorOf(Work work) {
        // An empty string means that nothing was thrown. Exceptions of other types pass through
        // and fail the test.
        try {
            work();
            return "";
        } catch (const BaseException& exception) {
            return exception.info->stringForKey("error"_S)->utf8();
        }
    }

    // A member, so it exists before the constructor's body registers the classes.
    BaseAutoreleaseInstance pool;
    ProtobufEngine* const codec = ProtobufEngine::sharedInstance();
};
