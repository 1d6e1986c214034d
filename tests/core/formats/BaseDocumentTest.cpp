/*
 * Saves documents to a temporary folder and loads them again to check when a file is accepted,
 * refused or set aside. A document tracks whether it has unsaved changes, and what its last load
 * met decides what the next save does: a damaged file is renamed before it is replaced, while an
 * unreadable one blocks saving until it can be read and merged. Other tests cover the hash modes,
 * protected files and the restriction to allowed keys.
 */
#include "core/formats/BaseDocument.h"

#include <gtest/gtest.h>

#include "core/io/BaseFile.h"
#include "core/values/BaseMutableBuffer.h"
#include "core/values/BaseNumber.h"
#include "fixtures/TemporaryFolder.h"

namespace {

// Makes members of BaseDocument public so that the tests can set and inspect them directly.
class Notes : public BaseDocument {
public:
    using BaseDocument::allowedKeys;
    using BaseDocument::BaseDocument;
    using BaseDocument::content;
    using BaseDocument::passString;
    using BaseDocument::protection;
};

class BaseDocumentTest : public testing::Test {
protected:
    // Only sets the path. Nothing is read until a test calls load, so a test can change values
    // first.
    Retained<Notes> notesAt(BaseString* path, BaseDocument::HashMode mode = BaseDocument::HashRequired) {
        auto notes = makeRetained<Notes>(mode);
        notes->setFilePath(path);
        return notes;
    }
    // Gives "missing" for a file that can't be read, which keeps it apart from an empty one.
    std::string contents(BaseString* path) {
        BaseBuffer* bytes = BaseFile::contentsAtPath(path);
        return bytes ? std::string(bytes->view()) : "missing";
    }

    // Members are built in this order and destroyed in reverse, so the pool exists before the path
    // string is made and ends before the folder goes.
    const TemporaryFolder folder;
    const BaseAutoreleaseInstance pool;
    BaseString* const file = str(folder.path("notes.json"));
};

}  // namespace

TEST_F(BaseDocumentTest, LoadsWhatItSaved) {
    auto notes = notesAt(file);
    EXPECT_FALSE(notes->load()) << "there is no file";
    EXPECT_FALSE(notes->isModified() && notes->content->count());
    notes->setValueForKeyPath("Bern"_S, "legs.0.name"_S);
    // These read back as others than they were.
    notes->setValueForKey(BaseNumber::numberWithDouble(-0.0), "zero"_S);
    notes->setValueForKey(BaseNumber::numberWithFloat(12345678), "float"_S);
    EXPECT_TRUE(notes->isModified());
    EXPECT_TRUE(notes->save());
    EXPECT_FALSE(notes->isModified());

    // A second document is used so that the values can only come from the file.
    auto loaded = notesAt(file);
    ASSERT_TRUE(loaded->load());
    EXPECT_FALSE(loaded->isModified());
    EXPECT_EQ(loaded->content->count(), 3u) << "the checksum is no value";
    EXPECT_TRUE(objectsAreEqual(loaded->valueForKeyPath("legs.0.name"_S), "Bern"_S));
    // A float holds 12345678 exactly, but its text keeps seven digits and reads back as 12345680.
    // Loading must succeed all the same, so the hash has to agree with the values as they are
    // read, not as they were set.
    EXPECT_EQ(loaded->content->intForKey("float"_S), 12345680);
}

TEST_F(BaseDocumentTest, AChangedFileIsNotTakenButKept) {
    auto notes = notesAt(file);
    notes->setValueForKey("12"_S, "altitude"_S);
    ASSERT_TRUE(notes->save());
    std::string text = contents(file);
    // One changed character leaves the file readable as JSON, but its hash no longer fits.
    text[text.find("12")] = '9';
    ASSERT_TRUE(BaseFile::writeStringToFile(file, str(text)));

    EXPECT_FALSE(notes->load());
    EXPECT_EQ(notes->content->count(), 0u);
    // A refused load leaves the file untouched. Only the save that follows moves it to the
    // ".damaged" name, so its content is never lost.
    EXPECT_EQ(contents(file), text);
    EXPECT_TRUE(notes->save());
    EXPECT_EQ(contents(str(folder.path("notes.json.damaged"))), text);
    EXPECT_TRUE(notes->load());
}

TEST_F(BaseDocumentTest, ADamagedFileThatIsGoneDisturbsNoSave) {
    const auto notes = notesAt(file);
    // Brings the document into the state after a refused load, in which the next save would set
    // the old file aside.
    const auto failToLoad = [&] {
        BaseFile::writeStringToFile(file, "{"_S);
        ASSERT_FALSE(notes->load());
    };
    failToLoad();
    // With the file gone there is nothing to rename, and that must not make the save fail.
    BaseFile::deleteFile(file);
    EXPECT_TRUE(notes->save());

    failToLoad();
    BaseString* other = str(folder.path("other.json"));
    BaseFile::writeStringToFile(other, "{}"_S);
    // The failed load concerned the former path. The file at the new path was never found damaged,
    // so it gets no ".damaged" copy.
    notes->setFilePath(other);
    EXPECT_TRUE(notes->save());
    EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder.path("other.json.damaged"))));
}

TEST_F(BaseDocumentTest, TheHashModeSaysWhichFilesAreTaken) {
    // The columns follow the numeric values of HashMode, as the loop casts 0 to 3. A missing hash
    // is refused only where one is required, a wrong one also where it is checked if present. A
    // byte order mark is skipped, while an array at the top level or broken text fails in every
    // mode.
    const struct {
        const char* text;
        bool isTaken[4];  // by NoHash, HashRequired, HashIfPresent and HashIgnored
    } cases[] = {
        {"{\"a\":1}", {true, false, true, true}},
        {"{\"a\":1,\"hash\":\"0\"}", {true, false, false, true}},
        {"{\"a\":1,\"hash\":\"bb6cb5c68df4652941caf652a366f2d8\"}", {true, true, true, true}},
        {"\xEF\xBB\xBF{}", {true, false, true, true}},
        {"[]", {false, false, false, false}},
        {"{", {false, false, false, false}},
    };
    for (const auto& c : cases)
        for (const int mode : {0, 1, 2, 3}) {
            BaseFile::writeStringToFile(file, str(c.text));
            EXPECT_EQ(notesAt(file, static_cast<BaseDocument::HashMode>(mode))->load(), c.isTaken[mode])
                << c.text << " with mode " << mode;
        }
}

TEST_F(BaseDocumentTest, ProtectedFilesHideTheirText) {
    for (const auto protection : {BaseDocument::Scrambled, BaseDocument::Enciphered}) {
        auto notes = notesAt(file);
        notes->setValueForKey("Bern"_S, "name"_S);
        // Protection and pass string must be set before saving, and the same document loads the
        // file again because it still has both.
        notes->protection = protection;
        notes->passString = "secret"_S;
        ASSERT_TRUE(notes->save());
        EXPECT_EQ(contents(file).find("Bern"), std::string::npos);
        EXPECT_TRUE(notes->load());
        EXPECT_TRUE(notes->content->containsKey("name"_S));
    }
}

TEST_F(BaseDocumentTest, StaysModifiedUntilItIsOnDisk) {
    auto notes = notesAt(str(folder.path("missing/notes.json")));
    notes->setValueForKey("1"_S, "a"_S);
    // The folder "missing" does not exist, so writing fails and the change must stay marked as
    // unsaved.
    EXPECT_FALSE(notes->save());
    EXPECT_TRUE(notes->isModified());
    notes->setFilePath(file);
    EXPECT_TRUE(notes->save());
    EXPECT_FALSE(notes->isModified());
}

TEST_F(BaseDocumentTest, OnlyAllowedKeysCanBeUsed) {
    auto notes = notesAt(file);
    notes->allowedKeys = Array("a"_S);
    EXPECT_EQ(notes->setValueForKey("x"_S, "a"_S), KeyValueSetResult::Added);
    EXPECT_EQ(notes->setValueForKey("x"_S, "b"_S), KeyValueSetResult::Invalid);
    // Null is refused even for an allowed key, and the value set before stays in place.
    EXPECT_EQ(notes->setValueForKey(nullptr, "a"_S), KeyValueSetResult::Invalid);
    EXPECT_TRUE(notes->valueForKey("a"_S));
    EXPECT_FALSE(notes->valueForKey("b"_S));
}

TEST_F(BaseDocumentTest, AFileThatCannotBeReadForATimeIsNeverReplaced) {
    ASSERT_TRUE(BaseFile::createDirectoryAtPath(file, false)) << "what can't be read either";
    auto notes = notesAt(file, BaseDocument::NoHash);
    EXPECT_FALSE(notes->load());
    // Something lies at the path but can't be read, which is not the same as a missing or damaged
    // file. Saving is refused, since it could overwrite data that nobody has seen.
    EXPECT_TRUE(notes->isOutOfReach());
    notes->setValueForKey("new"_S, "a"_S);
    EXPECT_FALSE(notes->save());
    EXPECT_TRUE(notes->isModified());

    BaseFile::deleteFile(file);
    BaseFile::writeStringToFile(file, "{\"a\": \"old\", \"b\": \"old\"}"_S);
    // Now that the file can be read, save first takes in its values and lets the unsaved ones win:
    // "a" becomes "new", while "b", which this document never had, stays "old".
    EXPECT_TRUE(notes->save());
    EXPECT_FALSE(notes->isOutOfReach());
    auto loaded = notesAt(file, BaseDocument::NoHash);
    ASSERT_TRUE(loaded->load());
    EXPECT_STREQ(loaded->content->stringForKey("a"_S)->utf8(), "new");
    EXPECT_STREQ(loaded->content->stringForKey("b"_S)->utf8(), "old");
}
