/*
 * Runs the INI parser on small files in a temporary folder. The constructor's flag picks the role:
 * true opens a file for reading only, false for changing and saving it. Both go through Open(),
 * but a malformed file fails the reader, while the writer carries on with nothing in it.
 */
#include "api/ini.h"

#include <gtest/gtest.h>

#include "support/temp_folder.h"

namespace tov {
namespace {

TEST(Ini, ReadsSectionsAndKeysAndIgnoresTheRest) {
    const test::TempFolder folder;
    const std::string path =
        folder.write("a.ini", "\r\n  # note\r\n[0]\r\n a = 1 \r\nk=v=w\r\n\n[ s ]\na=\n[0]\na=7");
    MyINIParser ini(true);
    ASSERT_TRUE(ini.Open(path.c_str()));
    const INISection* const first = ini.find("0");
    ASSERT_NE(first, nullptr);
    // Blanks around keys and values are cut off, and the first = ends the key, so k=v=w gives v=w.
    EXPECT_STREQ(first->find("a"), "1");
    EXPECT_STREQ(first->find("k"), "v=w");
    EXPECT_EQ(first->find("A"), nullptr);
    // The second [0] isn't merged into the first, which find() returns with a still 1.
    EXPECT_EQ(first->keys.size(), 2u);
    EXPECT_EQ(ini.find("s"), nullptr);
    ASSERT_NE(ini.find(" s "), nullptr);
    EXPECT_STREQ(ini.find(" s ")->find("a"), "");
}

TEST(Ini, TakesMalformedFilesAsMissingOrEmpty) {
    const test::TempFolder folder;
    // A key before any section, an open bracket, a line without =, and no section at all.
    for (const char* text : {"a=1\n[0]\n", "[0\na=1\n", "[0]\na=1\nnonsense\n", "# only a comment\n"}) {
        const std::string path = folder.write("bad.ini", text);
        MyINIParser reader(true), writer(false);
        EXPECT_FALSE(reader.Open(path.c_str())) << text;
        EXPECT_EQ(reader.find("0"), nullptr) << text;
        ASSERT_TRUE(writer.Open(path.c_str())) << text;
        EXPECT_TRUE(writer.WriteInt("1", "x", -5));
        EXPECT_TRUE(writer.SaveINI());
        // Nothing old survives, not even the well-formed a=1 of the third text.
        EXPECT_EQ(folder.read("bad.ini"), "[1]\r\nx=-5\r\n") << text;
    }
    EXPECT_FALSE(MyINIParser(true).Open((folder / "none.ini").c_str()));
    EXPECT_FALSE(MyINIParser(false).Open((folder / "none/none.ini").c_str()));
    EXPECT_FALSE(MyINIParser(false).Open(nullptr));
    // A file of no bytes opens, unlike one with only a comment.
    EXPECT_TRUE(MyINIParser(true).Open(folder.write("empty.ini", "").c_str()));
}

TEST(Ini, ReplacesValuesInTheirPlaceAndAppendsNewOnes) {
    const test::TempFolder folder;
    const std::string path = folder.write("b.ini", "[a]\nx=1\ny=2\n# gone\n[b]\nx=3\n");
    MyINIParser ini(false);
    ASSERT_TRUE(ini.Open(path.c_str()));
    EXPECT_TRUE(ini.WriteInt("a", "x", 5));
    EXPECT_TRUE(ini.WriteInt("c", "n", 6));
    EXPECT_TRUE(ini.WriteText("a", "z", ""));
    EXPECT_FALSE(ini.WriteInt("a", nullptr, 1));
    EXPECT_FALSE(ini.WriteInt(nullptr, "x", 1));
    ASSERT_TRUE(ini.SaveINI());
    // New keys go to the end of their section and new sections to the end of the file; the comment
    // is dropped.
    EXPECT_EQ(folder.read("b.ini"), "[a]\r\nx=5\r\ny=2\r\nz=\r\n[b]\r\nx=3\r\n[c]\r\nn=6\r\n");

    MyINIParser again(true);
    EXPECT_TRUE(again.Open(path.c_str()));
    EXPECT_FALSE(again.SaveINI());
}

}  // namespace
}  // namespace tov
