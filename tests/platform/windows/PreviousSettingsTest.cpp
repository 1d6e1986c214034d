/*
 * Checks how settings are read from the Windows registry and taken over into the configuration.
 * RegistryKey writes real entries for the current user with the reg command and deletes them at
 * the end. treeAt reads a path back as compact JSON with sorted keys, so that a whole tree can be
 * compared as text.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "core/objects/Description.h"
#include "core/settings/ConfigurationManager.h"
#include "core/settings/WindowsRegistry.h"
#include "fixtures/TemporaryFolder.h"
#include "platform/process.h"

namespace {

/// A key of the current user that goes away with the test.
class RegistryKey {
public:
    explicit RegistryKey(std::string path) : path(std::move(path)) {}
    ~RegistryKey() { run("delete \"HKCU\\" + path + "\" /f"); }

    // The subkey starts with a backslash, or is empty for the key itself. Name and value are not
    // quoted, so they can't contain spaces.
    void add(const std::string& subkey, const std::string& name, const std::string& type, const std::string& value) {
        run("add \"HKCU\\" + path + subkey + "\" /v " + name + " /t " + type + " /d " + value + " /f");
    }

private:
    // A separate function, because an ASSERT can't stand directly in a destructor.
    static void run(const std::string& command) { ASSERT_EQ(std::system(("reg " + command + " >NUL").c_str()), 0); }
    const std::string path;
};

std::string treeAt(BaseString* path) {
    BaseObject* tree = makeRetained<WindowsRegistry>(path)->readTree();
    return BaseObject::toString(tree, describe::JSON | describe::Compact | describe::SortKeys)->utf8();
}

}  // namespace

TEST(WindowsRegistry, ReadsKeysAndSingleValues) {
    RegistryKey key("Software\\Vendramix Test");
    key.add("\\view", "zoom", "REG_DWORD", "9");
    key.add("\\view", "style", "REG_SZ", "night");
    // This entry makes the key a list: 0 and 1 become its elements, and the entry itself does not
    // show in the result.
    key.add("\\layers", "__index_max__", "REG_DWORD", "2");
    key.add("\\layers", "0", "REG_SZ", "roads");
    key.add("\\layers", "1", "REG_SZ", "names");
    EXPECT_EQ(treeAt("USER/Software/Vendramix Test"_S),
              R"({"layers":["roads","names"],"view":{"style":"night","zoom":9}})");
    // The root may be in small letters too. A path that ends in the name of a value gives that
    // value alone, and one that ends in a slash asks for the default value.
    EXPECT_EQ(treeAt("user/Software/Vendramix Test/view/zoom"_S), "9");
    EXPECT_EQ(treeAt("user/Software/Vendramix Test/"_S), "null") << "the key has no default value";
}

TEST(ConfigurationManager, TakesOverTheSettingsOfTheEarlierVersionOnce) {
    const std::string program = platform::executablePath();
    const std::string name = program.substr(program.rfind('/') + 1);
    // The key contains the program's name without folder and extension, so C:/bin/tests.exe leads
    // to tests.
    RegistryKey key("Software\\Orbelk\\" + name.substr(0, name.rfind('.')) + "\\Settings");
    key.add("", "camera.zoom", "REG_DWORD", "9");
    const TemporaryFolder folder;
    BaseAutoreleaseInstance pool;
    EXPECT_EQ(makeRetained<ConfigurationManager>(str(folder.path()))->getIntValue("camera.zoom"_S), 9);

    key.add("", "camera.zoom", "REG_DWORD", "12");
    // The first manager has left its 9 in the same folder, so the 12 in the registry must no
    // longer count.
    EXPECT_EQ(makeRetained<ConfigurationManager>(str(folder.path()))->getIntValue("camera.zoom"_S), 9);
}
