/*
 * Checks small services of the platform layer against the real system: resources, stack traces,
 * dates, the screen and shared libraries. The tests share no state. Where a result depends on the
 * machine or its locale, they compare only a fragment or a range.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>

#include "platform/dynamic_library.h"
#include "platform/locale_dates.h"
#include "platform/module_resources.h"
#include "platform/screen.h"
#include "platform/stack_trace.h"

TEST(ModuleResources, AreFoundByFileNameInAnyCase) {
    const struct {
        const char *name, *begins, *ends;
    } files[] = {
        {"CssColors.lua", "-- The named colours", "}\n"},
        {"COUNTRIES.DB", "SQLite format 3", ""},
        {"placeholder_for_missing.png", "\x89PNG\r\n", "\xAE\x42\x60\x82"},
    };
    for (const auto& file : files) {
        const auto bytes = platform::moduleResource(file.name);
        // The size is passed along because binary content may contain zero bytes, at which a plain
        // C string would end.
        const std::string_view content(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        EXPECT_TRUE(content.starts_with(file.begins)) << file.name;
        EXPECT_TRUE(content.ends_with(file.ends)) << file.name;
    }
    // The extension is part of the name. Null data, not just a size of 0, tells that nothing was
    // found.
    EXPECT_FALSE(platform::moduleResource("CssColors").data());
}

// Must keep a frame of its own, or its name couldn't appear in the trace. The check after the
// capture also keeps that call from being the last thing done here, which could let the frame go
// early.
__attribute__((noinline)) std::vector<void*> stackOfThisTest() {
    auto addresses = platform::captureStack();
    EXPECT_GT(addresses.size(), 2U);
    return addresses;
}

TEST(StackTrace, NamesTheFunctionsThatWereActive) {
    EXPECT_EQ(platform::captureStack(1).size(), 1U);
    const auto addresses = stackOfThisTest();
    // Compares the beginning only, since a demangled name may go on with its parameter list.
    EXPECT_TRUE(std::ranges::any_of(addresses, [](const void* address) {
        return platform::symbolise(address).function.starts_with("stackOfThisTest");
    }));
    EXPECT_EQ(platform::symbolise(nullptr).function, "");
    EXPECT_EQ(platform::demangled(typeid(std::string_view).name()).substr(0, 5), "std::");
    // Text that isn't a mangled name comes back as it is.
    EXPECT_EQ(platform::demangled("no such type"), "no such type");
}

TEST(LocaleDate, ExistsForDatesThatExist) {
    const std::string shortForm = platform::localeDate(2024, 2, 29, false);
    const std::string longForm = platform::localeDate(2024, 2, 29, true);
    // Order, separators and the month's name are up to the locale, so only the day and the year
    // are looked for.
    EXPECT_NE(shortForm.find("29"), shortForm.npos) << shortForm;
    EXPECT_NE(longForm.find("2024"), longForm.npos) << longForm;
    EXPECT_GT(longForm.size(), shortForm.size());
    // 2024 is a leap year and 2023 isn't, so the same day gives an empty string here.
    EXPECT_EQ(platform::localeDate(2023, 2, 29, false), "");
}

TEST(Screen, HasAPlausibleResolution) {
    const platform::NativeWindow window = platform::createWindow("Host", {});
    if (!window) GTEST_SKIP() << "There is no display";
    EXPECT_GE(platform::screenDotsPerInch(window), 48);
    EXPECT_LE(platform::screenDotsPerInch(window), 960);
    platform::destroyWindow(window);
}

TEST(DynamicLibrary, FindsFunctionsOfASystemLibraryAlone) {
#ifdef _WIN32
    const platform::DynamicLibrary library("winmm.dll");
    const char* const function = "timeGetTime";
#else
    const platform::DynamicLibrary library("libm.so.6");
    const char* const function = "cos";
#endif
    ASSERT_TRUE(library.isLoaded());
    EXPECT_TRUE(library.function<void()>(function));
    EXPECT_FALSE(library.function<void()>("noSuchFunction"));

    // A name with a slash is a path to the loader, so the system's folders aren't searched for it.
    const platform::DynamicLibrary missing("no-such-library.so"), elsewhere("./libm.so.6");
    EXPECT_FALSE(missing.isLoaded());
    EXPECT_FALSE(elsewhere.isLoaded());
    // On Linux a null handle can mean a search through the whole program, which might well find
    // "cos". A library that isn't loaded must still give nothing.
    EXPECT_FALSE(missing.function<void()>("cos"));
}
