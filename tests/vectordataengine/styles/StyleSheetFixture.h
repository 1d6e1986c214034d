/*
 * Gives each test a style engine that runs a Lua sheet written in the test itself. section turns a
 * table expression into a complete sheet, loads it and returns the styles, and stylesOf encodes a
 * dictionary and hands the bytes to stylesOfBytes, which collects what the matcher reports. A
 * sheet must be loaded before either of these is called. The theme settings belong to a shared
 * manager, so the fixture sets them first and removes them at the end.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/settings/ConfigurationManager.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/messages/Aero.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"

/// A style engine of the test's own, in the light theme.
class StyleSheetFixture : public testing::Test {
protected:
    using Style = VEStyleFactory::Style;

    StyleSheetFixture() {
        ensureAeroMessagesRegistered();
        chooseTheme(false, 0);
    }
    ~StyleSheetFixture() override {
        // The manager outlives the fixture. These are the two keys that chooseTheme writes, and a
        // value left behind would reach the next test.
        settings->removeValue(setting::darkMode);
        settings->removeValue("map.maptype"_S);
    }

    void chooseTheme(bool dark, int mapType) {
        settings->setValue(setting::darkMode, dark);
        settings->setValue("map.maptype"_S, mapType);
    }
    void loadSheet(std::string_view chunkKey) { engine = make<VectorEngineLuaStyle>(str(chunkKey)); }
    /// The styles of a sheet that answers every name with that table.
    StyleList* section(const std::string& table, BaseString* className = "Aero.Waypoint"_S) {
        // The text is pasted into the function body, so it may be any Lua expression and runs when
        // a section is asked for. That is how a test can raise an error from inside a section.
        loadSheet("return {getSectionStyle = function() return " + table + " end}");
        return engine->stylesForClass(className);
    }

    /// All that take the feature, in their order.
    std::vector<Style*> stylesOfBytes(BaseString* className, BaseBuffer* feature, uint8_t lod) {
        StyleList* styles = engine->stylesForClass(className);
        std::vector<Style*> found;
        engine->forEachStyleOfObject(lod, styles, feature, className, [&](Style* style) { found.push_back(style); });
        return found;
    }
    std::vector<Style*> stylesOf(BaseString* className, BaseDictionary* fields, uint8_t lod = 8) {
        return stylesOfBytes(className, ProtobufEngine::sharedInstance()->serializeDictionary(fields, className), lod);
    }

    // Declared first, so that it is constructed before the other members and destroyed after them.
    BaseAutoreleaseInstance pool;
    ConfigurationManager* const settings = ConfigurationManager::sharedInstance();
    // Null until loadSheet or section is called, and each call replaces it.
    VectorEngineLuaStyle* engine = nullptr;
};
