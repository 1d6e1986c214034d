#include "corelua/LuaWrapper.h"

#include <gmock/gmock.h>

#include <cmath>

#include "core/objects/BaseNull.h"
#include "core/text/Format.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseNumber.h"
#include "fixtures/Countable.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/bytesOf.h"
#include "fixtures/inParallel.h"

using testing::HasSubstr;

namespace {

class LuaWrapperTest : public testing::Test {
protected:
    LuaWrapperTest() { lua->setRethrows(true); }

    void run(std::string_view chunk, std::initializer_list<LuaArgument> arguments = {}) {
        LuaWrapper::execute(lua, str(chunk), arguments);
    }
    template <class T>
    T result(std::string_view chunk) {
        T value{};
        run(chunk, {&value});
        return value;
    }
    std::string errorOf(std::string_view chunk, std::initializer_list<LuaArgument> arguments = {}) {
        try {
            run(chunk, arguments);
        } catch (const LuaException& exception) {
            return exception.info->stringForKey("error"_S)->utf8();
        }
        return "no error";
    }

    BaseAutoreleaseInstance pool;
    Retained<LuaWrapper> lua = makeRetained<LuaWrapper>(true);
};

}  // namespace

TEST_F(LuaWrapperTest, InputsArriveAsTheirLuaValues) {
    run(R"(local yes, small, large, real, text, none, string, flag, bytes, date, list, record = ...
           assert(yes == true and small == -3 and math.type(small) == "integer" and large == 0xFFFFFFFF and real == 2.5)
           assert(text == "text" and none == nil and string == "é" and flag == false and bytes == "a\0b" and date == 60)
           assert(#list == 2 and list[2][1] == "inner" and record.key == 1.5 and record[7] == true and record.null == nil))",
        {true, -3, 0xFFFFFFFFu, 2.5, "text", nullptr, "é"_S, boxed(false), bytesOf({"a\0b", 3}), make<BaseDate>(60.0),
         Array(1, Array("inner"_S)), Dict("key"_S, 1.5, 7, true, "null"_S, BaseNull::sharedInstance())});
}

TEST_F(LuaWrapperTest, OutputsTakeTheTypesOfTheirVariables) {
    EXPECT_TRUE(result<bool>("return 0"));
    EXPECT_EQ(result<uint8_t>("return 0x1FF"), 0xFF);
    EXPECT_EQ(result<int16_t>("return -2"), -2);
    EXPECT_EQ(result<uint32_t>("return 0xFF000000"), 0xFF000000);
    EXPECT_EQ(result<int64_t>("return 1 << 62 | 1"), (int64_t{1} << 62) + 1);
    EXPECT_EQ(result<float>("return '0.5'"), 0.5f);
    EXPECT_EQ(result<BaseString*>("return 'a\\0b'")->length(), 3u);
    EXPECT_EQ(result<BaseBuffer*>("return 12")->view(), "12");
    EXPECT_EQ(result<BaseBuffer*>("return {}")->length(), 0u);
    EXPECT_EQ(result<BaseDate*>("return 90.5")->seconds(), 90.5);
    EXPECT_EQ(result<BaseNumber*>("return true")->value().type, BaseNumberValue::Bool);
    EXPECT_EQ(result<BaseNumber*>("return 1")->value().type, BaseNumberValue::Integer);
    EXPECT_EQ(result<BaseNumber*>("return 1.0")->value().type, BaseNumberValue::Double);
    EXPECT_EQ(result<BaseTypedArray<BaseString>*>("return {'a', 'b'}")->objectAtIndex(1)->view(), "b");
    EXPECT_EQ(result<BaseTypedArray<BaseNumber>*>("return {4, 5}")->intAtIndex(1), 5);
    EXPECT_TRUE(result<BaseDictionary*>("return {'a'}")->isEqual(Dict(1, "a"_S)));
    EXPECT_EQ(result<BaseObject*>("return"), BaseNull::sharedInstance());
    EXPECT_EQ(result<LuaObject*>("return"), nullptr);
}

TEST_F(LuaWrapperTest, ATableIsAnArrayWhenItsKeysAreOneToN) {
    const struct {
        const char* table;
        BaseObject* expected;
    } cases[] = {
        {"{}", Array()},
        {"{10, 20}", Array(10, 20)},
        {"{[1]='a', [2]='b', [3]='c', [4]='d'}", Array("a"_S, "b"_S, "c"_S, "d"_S)},
        {"{1, 2, x=3}", Dict(1, 1, 2, 2, "x"_S, 3)},
        {"{[1]=1, [3]=3}", Dict(1, 1, 3, 3)},
        {"{[0]=0}", Dict(0, 0)},
        {"{['1']=1}", Dict("1"_S, 1)},
        {"{a={{b=1}}}", Dict("a"_S, Array(Dict("b"_S, 1)))},
    };
    for (const auto& c : cases)
        EXPECT_TRUE(result<BaseObject*>(std::string("return ") + c.table)->isEqual(c.expected)) << c.table;
    EXPECT_EQ(result<BaseDictionary*>("return {[{}]=1, [print]=2}")->count(), 2u);
}

TEST_F(LuaWrapperTest, AResultOfTheWrongTypeIsNamedAndThoseBeforeItAreWritten) {
    int32_t first = 0, second = 7;
    EXPECT_EQ(errorOf("return 1, 1.5", {&first, &second}),
              "[string \"return 1, 1.5\"]: Output #2: number expected, got number");
    EXPECT_EQ(first, 1);
    EXPECT_EQ(second, 7);

    BaseArray* array = nullptr;
    BaseTypedArray<BaseString>* strings = nullptr;
    BaseObject* object = nullptr;
    EXPECT_THAT(errorOf("return 1", {&array}), HasSubstr("Output #1: table expected, got number"));
    EXPECT_THAT(errorOf("return {x=1}", {&array}), HasSubstr("Non numeric key found in table, expected an array"));
    EXPECT_THAT(errorOf("return {'a', {}}", {&strings}), HasSubstr("Output #1: string expected, got table"));
    EXPECT_THAT(errorOf("return io.stdout", {LuaArgument::userdata(&object)}), HasSubstr("got userdata"));
    EXPECT_THAT(errorOf("return", {&first, 1}), HasSubstr("Intput argument found while expecting output one"));
}

TEST_F(LuaWrapperTest, HostileValuesAreErrorsAndLeaveTheInterpreterUsable) {
    BaseObject* object = nullptr;
    LuaObject* handle = nullptr;
    BaseArray* endless = Array();
    endless->addObject(endless);
    EXPECT_THAT(errorOf("local t = {}; t.self = t; return t", {&object}), HasSubstr("nested too deeply"));
    EXPECT_THAT(errorOf("return", {endless}), HasSubstr("nested too deeply"));
    EXPECT_THAT(errorOf("return 0/0", {&handle}), HasSubstr("NaN"));
    EXPECT_THAT(errorOf("return", {Dict(std::nan(""), 1)}), HasSubstr("NaN"));
    EXPECT_THAT(errorOf("error({})"), HasSubstr("a table value"));
    EXPECT_THAT(errorOf("local function f() return 1 + f() end; f()"), HasSubstr("stack overflow"));
    EXPECT_THAT(errorOf("\x1BLua"), HasSubstr("binary chunk"));
    endless->removeAllObjects();
    EXPECT_EQ(result<int>("return 1 + 1"), 2);
}

TEST_F(LuaWrapperTest, ErrorsAreLoggedUnlessTheyAreWanted) {
    LoggedMessages log;
    lua->setRethrows(false);
    EXPECT_FALSE(LuaWrapper::execute(lua, "error('out of fuel')"_S));
    EXPECT_EQ(log.count("out of fuel"), 1);
    EXPECT_TRUE(LuaWrapper::execute(lua, "return"_S));
    EXPECT_FALSE(LuaWrapper::execute(nullptr, "return"_S));
}

TEST_F(LuaWrapperTest, AnObjectTravelsAsUserdataThatKeepsItAlive) {
    {
        BaseAutoreleaseInstance inner;
        auto* object = make<Countable>();
        BaseObject *same = nullptr, *alsoSame = nullptr;
        run("kept = ...; return kept, kept", {object, &same, LuaArgument::userdata(&alsoSame)});
        EXPECT_EQ(same, object);
        EXPECT_EQ(alsoSame, object);
    }
    EXPECT_THAT(result<BaseString*>("return tostring(kept)")->utf8(), HasSubstr("Object of class Countable at "));
    EXPECT_EQ(Countable::alive, 1);
    run("getmetatable(kept).__gc(kept); assert(tostring(kept) == 'NULL BaseObject*')");
    EXPECT_EQ(Countable::alive, 0);
    run("assert(type(...) == 'userdata')", {LuaArgument::userdata("text"_S)});
}

TEST_F(LuaWrapperTest, AHandleKeepsItsValueAndOutlivesTheWrapper) {
    Retained<LuaObject> function;
    {
        BaseAutoreleaseInstance inner;
        LuaObject *table = nullptr, *again = nullptr;
        run("seen = setmetatable({{}}, {__mode = 'v'}); return seen[1], seen[1]", {&table, &again});
        EXPECT_EQ(table, again);
        run("collectgarbage(); assert(seen[1] == ...)", {table});
        function = result<LuaObject*>("return function(x) return 2 * x end");
    }
    run("collectgarbage(); assert(seen[1] == nil)");

    int doubled = 0;
    LuaWrapper::execute(lua, function, {21, &doubled});
    EXPECT_EQ(doubled, 42);
    EXPECT_THAT(BaseObject::toString(function)->utf8(), HasSubstr("LuaObject:function: "));
    pool.drain();
    lua = nullptr;
    EXPECT_EQ(BaseObject::toString(function)->view(), "Orphan LuaObject");
}

TEST_F(LuaWrapperTest, FilesAndResourcesAreCompiledOnce) {
    TemporaryFolder folder;
    const std::string good = folder.path("Zoë.lua"), broken = folder.path("broken.lua");
    writeBytesToFile(bytesOf("\xEF\xBB\xBF#!lua\nreturn 5"), str(good));
    writeBytesToFile(bytesOf("#!lua\n\nreturn return"), str(broken));
    EXPECT_EQ(result<int>(good), 5);
    EXPECT_THAT(errorOf(broken), HasSubstr("broken.lua:3:"));
    writeBytesToFile(bytesOf("return"), str(broken));
    EXPECT_THAT(errorOf(broken), HasSubstr("broken.lua:3:"));

    EXPECT_THAT(errorOf(folder.path("missing.lua")), HasSubstr("cannot open"));
    EXPECT_EQ(result<BaseDictionary*>("RES:CssColors.lua")->count(), 148u);
    EXPECT_THAT(errorOf("RES:missing.lua"), HasSubstr("'missing.lua'"));
}

TEST_F(LuaWrapperTest, ModulesComeFromTheResourcesAlone) {
    run("assert(require('CssColors').Chocolate == 0xD2691E and require('Utilities').inverse_table{a = 'b'}.b == 'a')");
    run("Assert(package.path == '' and package.cpath == '' and lfs.currentdir())");
    EXPECT_THAT(errorOf("require 'absent'"), HasSubstr("Cannot find 'absent.lua' in resources"));
    EXPECT_THAT(errorOf("lfs.dir({})"), HasSubstr("bad argument"));
    lua = makeRetained<LuaWrapper>(false);
    EXPECT_FALSE(result<bool>("return require or os or lfs"));
}

TEST_F(LuaWrapperTest, PublishedFunctionsGetArgumentsAndGiveResults) {
    run("number = 5; existing = {kept = true}");
    for (const char* name : {"greet", "number.greet", "existing.greet"})
        lua->registerFunction(name, [held = Retained(make<Countable>())](LuaCallbackContext& call) {
            call.pushResult(boxed(call.argumentCount));
            call.pushResult(call.optString(1, "nobody"_S));
        });
    run(R"(local count, name = greet("hello")
           assert(count == 1 and name == "nobody" and select(2, number.greet(1, "Ada")) == "Ada")
           assert(existing.kept and existing.greet(table.unpack({}, 1, 300)) == 300))");
    EXPECT_EQ(errorOf("greet(1, {})"), "bad argument #2: string expected, got table");

    run("finalized = setmetatable({}, {__gc = function() greet() end})");
    pool.drain();
    lua = nullptr;
    EXPECT_EQ(Countable::alive, 0);
}

TEST_F(LuaWrapperTest, WhatAPublishedFunctionThrowsIsALuaError) {
    lua->registerFunction("ours", [](LuaCallbackContext&) { throwException("no runway"_S); });
    lua->registerFunction("standard", [](LuaCallbackContext&) { throw std::runtime_error("no fuel"); });
    EXPECT_THAT(errorOf("ours()"), HasSubstr("no runway"));
    EXPECT_EQ(result<BaseString*>("return select(2, pcall(standard))")->view(), "no fuel");
}

TEST_F(LuaWrapperTest, APublishedFunctionMayRunChunksItself) {
    lua->registerFunction("evaluate", [](LuaCallbackContext& call) {
        BaseObject* value = nullptr;
        LuaWrapper::execute(&call.wrapper, call.optString(0, nullptr), {&value});
        call.pushResult(value);
        call.pushResult(call.toObject(1));
    });
    run(R"(local inner, own = evaluate("return evaluate('return 3') + 1", "mine")
           assert(inner == 4 and own == "mine")
           assert(coroutine.wrap(function() return evaluate("return 5") end)() == 5))");
    EXPECT_THAT(errorOf("evaluate [[error 'inner']]"), HasSubstr("inner"));
}

TEST_F(LuaWrapperTest, ThreadsTakeTurnsWhileHandlesAndChunksComeAndGo) {
    run("count = 0; shared = {}");
    inParallel(4, [&](int thread) {
        for (int i = 0; i < 200; ++i) {
            BaseAutoreleaseInstance turn;
            auto* shared =
                result<LuaObject*>(formatted("count = count + 1; return shared -- %d", (thread + i) % 12)->view());
            run("assert(... == shared)", {shared});
        }
    });
    EXPECT_EQ(result<int>("return count"), 800);
}
