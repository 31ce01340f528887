/*
 * Checks that writeFile reports success only when all bytes arrive and otherwise leaves no partial
 * file, while something that isn't a regular file stays.
 */
#include "base/file.h"

#include <gtest/gtest.h>

#include "support/full_disk.h"
#include "support/temp_folder.h"

namespace tov {
namespace {

TEST(File, StaysOnlyWhenItIsWhole) {
    const test::TempFolder folder;
    const std::string bytes(100000, 'x');  // more than a C file holds back
    const auto write = [&](const char* name, size_t count) {
        return writeFile((folder / name).c_str(), bytes.data(), count);
    };
    // The results are kept and checked after the block, so that no message has to be written while
    // the disk is full.
    bool fitted, cut, held;
    {
        const test::FullDisk disk(1000);
        fitted = write("fitted", 1000);
        cut = write("cut", bytes.size());
        // One byte over the limit, but little enough to wait in the buffer, so the error shows up
        // late.
        held = write("held", 1001);  // written when it is closed
    }
    EXPECT_TRUE(fitted);
    EXPECT_FALSE(cut);
    EXPECT_FALSE(held);
    EXPECT_EQ(folder.names(), std::set<std::string>{"fitted"});
    EXPECT_EQ(folder.read("fitted"), bytes.substr(0, 1000));
    EXPECT_FALSE(write("nowhere/at/all", 1));

    // Linux answers writes to /dev/full with "no space left"; the failed write must not remove the
    // link.
    std::filesystem::create_symlink("/dev/full", folder / "device");
    EXPECT_FALSE(write("device", 1));
    EXPECT_EQ(folder.names().count("device"), 1u);
}

}  // namespace
}  // namespace tov
