#include "core/settings/WindowsRegistry.h"

#include <gtest/gtest.h>

#include "core/objects/Description.h"

TEST(WindowsRegistry, ValuesBecomeObjects) {
    const struct {
        uint32_t type;
        std::vector<uint8_t> data;
        const char* json;
    } cases[] = {
        {1, {'a', 0, 0xE9, 0, 0, 0}, "\"aé\""},
        {1, {'a', 0, 'b', 0}, "\"ab\""},  // without the NUL at the end
        {1, {}, "\"\""},
        {3, {'a', 'b'}, "\"ab\""},
        {4, {0xFF, 0xFF, 0xFF, 0xFF}, "4294967295"},
        {4, {1, 0}, "null"},
        {7, {'a', 0, 0, 0, 'b', 0, 0, 0, 0, 0}, "[\"a\",\"b\"]"},
        {7, {0, 0}, "[]"},
        {11, {0, 0, 0, 0, 1, 0, 0, 0}, "4294967296"},
        {99, {1}, "null"},
    };
    for (const auto& c : cases) {
        BaseObject* value = WindowsRegistry::valueFromBuffer(c.type, c.data);
        EXPECT_STREQ(BaseObject::toString(value, describe::JSON | describe::Compact)->utf8(), c.json);
    }
}

TEST(WindowsRegistry, WhatIsNotThereReadsAsNull) {
    for (auto* path : {"user"_S, "nowhere/x"_S, "user/Software/Not There/x"_S, "user/Software/Not There/"_S})
        EXPECT_EQ(makeRetained<WindowsRegistry>(path)->readTree(), nullptr) << path->utf8();
}
