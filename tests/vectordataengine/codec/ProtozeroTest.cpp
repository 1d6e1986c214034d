// The codec against an encoder that was written elsewhere.

#include <protozero/pbf_writer.hpp>
#include <random>

#include "vectordataengine/codec/ProtobufTest.h"

namespace {

// Fills a message and a protozero writer with the same random values and expects the same bytes
// from both.
class Protozero : public ProtobufTest {
protected:
    /// Of any length and either sign, and never 0, which we would not write.
    template <class T>
    T any() {
        // The shift by 0 to 63 bits makes short and long numbers about equally frequent, and the
        // XOR with all ones flips half of them to negative for signed types. The cast to a narrow
        // type may leave 0, as 256 does for uint8_t, and then 1 is taken.
        const auto value = static_cast<T>(random() >> random() % 64 ^ (random() % 2 ? ~uint64_t{0} : 0));
        return value ? value : 1;
    }

    template <class T>
    std::vector<T> several() {
        // Never empty, as an empty run would not be told from an absent one. Zeros are mixed in,
        // about one in eight, because inside a run they must be written.
        std::vector<T> values(1 + random() % 200);
        for (T& value : values) value = random() % 8 ? any<T>() : 0;
        return values;
    }

    template <class Element, class T>
    static void fill(Retained<DynamicArray<Element>>& field, const std::vector<T>& values) {
        // The size is in bytes: three int16_t make 6. T therefore needs the same width as Element.
        field = make<DynamicArray<Element>>(values.data(), values.size() * sizeof(T));
    }

    // Compares three ways: our encoding with their bytes, their bytes decoded into an object, and
    // their bytes through a dictionary and back. Since bytes are compared, callers must write to
    // protozero in the order in which our encoder writes the fields.
    void expectSame(ProtobufMessage* message, const std::string& theirs) {
        BaseString* name = str(message->getClass().text);
        EXPECT_EQ(serializeProtobufMessage(message)->view(), theirs);
        EXPECT_TRUE(codec->parseNewObject(bytesOf(theirs), name)->isEqual(message));
        EXPECT_EQ(codec->serializeDictionary(codec->parse(name, bytesOf(theirs)), name)->view(), theirs);
    }

    // Seeded by default, so every run draws the same numbers.
    std::mt19937_64 random;
};

TEST_F(Protozero, AgreesOnEveryType) {
    // Stops at the first round that fails instead of repeating the failure hundreds of times.
    for (int round = 0; round < 300 && !HasFailure(); ++round) {
        auto* ours = make<Trial::Scalars>();
        std::string theirs;
        protozero::pbf_writer writer(theirs);
        // The assignment inside the argument hands both sides the same value, already converted to
        // the member's type.
        writer.add_int32(1, ours->i32 = any<int32_t>());
        writer.add_int64(2, ours->i64 = any<int64_t>());
        writer.add_uint32(3, ours->u32 = any<uint32_t>());
        writer.add_uint64(4, ours->u64 = any<uint64_t>());
        writer.add_sint32(5, ours->s32 = any<int32_t>());
        writer.add_sint64(6, ours->s64 = any<int64_t>());
        writer.add_bool(7, ours->flag = true);
        // A negative number, which as a varint is extended to 64 bits and takes ten bytes.
        writer.add_enum(8, static_cast<int32_t>(ours->colour = Trial::Colour::green));
        writer.add_fixed64(9, ours->f64 = any<uint64_t>());
        writer.add_sfixed64(10, ours->sf64 = any<int64_t>());
        writer.add_double(11, ours->real = static_cast<double>(any<int64_t>()) / 7);
        // The ü takes two bytes in UTF-8, so the length must count 7 bytes and not 6 characters.
        writer.add_string(12, (ours->text = "Zürich"_S)->utf8());
        // Zero bytes show that the length comes from the buffer and not from a terminator. Beyond
        // 127 bytes the length itself takes two.
        writer.add_bytes(13, std::string((ours->data = bytesOf(std::string(1 + random() % 300, '\0')))->view()));
        ours->inner = make<VectorTile::Point>();
        // The temporary writer is destroyed at the end of this statement, which fills in the
        // length of the inner message. It has to be gone before the outer writer goes on.
        protozero::pbf_writer(writer, 14).add_sint32(2, ours->inner->y = any<int32_t>());
        writer.add_fixed32(15, ours->f32 = any<uint32_t>());
        writer.add_sfixed32(16, ours->sf32 = any<int32_t>());
        writer.add_float(17, ours->metres = static_cast<float>(any<int32_t>()) / 7);
        writer.add_uint32(18, ours->u8 = any<uint8_t>());
        writer.add_sint32(19, ours->s8 = any<int8_t>());
        writer.add_uint32(20, ours->u16 = any<uint16_t>());
        writer.add_sint32(1000, ours->s16 = any<int16_t>());
        expectSame(ours, theirs);

        // The bytes alone do not prove the values: -1 in sf32, kept as 4294967295, would encode to
        // the same four bytes. So the numbers in the dictionary are compared with the members.
        BaseDictionary* values = codec->parse("Trial.Scalars"_S, bytesOf(theirs));
        EXPECT_EQ(
            textOf(Array(values->objectForKey("i32"_S), values->objectForKey("u32"_S), values->objectForKey("sf32"_S),
                         values->objectForKey("s8"_S), values->objectForKey("u16"_S), values->objectForKey("s16"_S))),
            textOf(Array(ours->i32, ours->u32, ours->sf32, ours->s8, ours->u16, ours->s16)));
    }
}

TEST_F(Protozero, AgreesOnPackedRuns) {
    for (int round = 0; round < 50 && !HasFailure(); ++round) {
        const auto i32 = several<int32_t>();
        const auto s64 = several<int64_t>();
        const auto s16 = several<int16_t>();
        // Bytes instead of bool, because a std::vector<bool> has no data() to copy from.
        const std::vector<uint8_t> flags = {1, 0, 1};
        const std::vector<double> reals(s64.begin(), s64.end());
        const std::vector<float> floats(i32.begin(), i32.end());

        auto* ours = make<Trial::Lists>();
        std::string theirs;
        protozero::pbf_writer writer(theirs);
        fill(ours->i32, i32);
        writer.add_packed_int32(1, i32.begin(), i32.end());
        fill(ours->s64, s64);
        writer.add_packed_sint64(2, s64.begin(), s64.end());
        fill(ours->flags, flags);
        writer.add_packed_bool(3, flags.begin(), flags.end());
        fill(ours->reals, reals);
        writer.add_packed_double(4, reals.begin(), reals.end());
        fill(ours->floats, floats);
        writer.add_packed_float(5, floats.begin(), floats.end());
        fill(ours->s16, s16);
        writer.add_packed_sint32(6, s16.begin(), s16.end());
        // The lists texts and children stay null, so neither side writes fields 7 and 8.
        expectSame(ours, theirs);
    }
}

}  // namespace
