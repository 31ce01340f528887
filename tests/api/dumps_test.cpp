/*
 * Checks which files the dump functions leave behind, by listing a temporary folder and reading
 * some of the files back. Small NV21 frames go in together with a folder and a number, and the
 * exact set of names is compared. The cases are a depth request, a refocus request with its
 * result, a full disk, and calls without a usable folder.
 */
#include "api/dumps.h"

#include <gtest/gtest.h>

#include "support/full_disk.h"
#include "support/guarded_nv21.h"
#include "support/temp_folder.h"

namespace tov {
namespace {

// One buffer holds both planes: for 8 by 6 pixels it has 72 bytes, with the chroma from byte 48.
// `image` points into `bytes`, which therefore has to be declared first, and a copied Frame would
// still point at the original's buffer.
struct Frame {
    Frame(int width, int height) : bytes(static_cast<size_t>(width * height * 3 / 2), 'p') {
        image = {TOV_NV21, width, height, {bytes.data(), bytes.data() + width * height}, {width, width}};
    }
    std::vector<uint8_t> bytes;
    __tag_PXFR_OFFSCREEN image{};
};

TEST(Dumps, ADepthRequestLeavesItsInput) {
    const test::TempFolder folder;
    const Frame main(8, 6), aux(4, 2);
    const _tag_TOV_ZVK_METADATA_INTER metadata{};
    const _tagCALIBRATIONDATA calibration{};
    IQUtils_Image::DumpInputDataAndParams(&main.image, &aux.image, &metadata, calibration, {1, 2, 3, 4},
                                          {folder.path().c_str(), 1234});
    EXPECT_EQ(folder.names(),
              (std::set<std::string>{"TOVZVKP_1234_0_8X6.NV21", "TOVZVKP_1234_0_8X6_disparity_metadata.txt",
                                     "TOVZVKP_1234_1_4X2.NV21", "TOVZVKP_1234_zorva_cali_decoded.txt",
                                     "TOVZVKP_1234_cropsize.txt"}));
    EXPECT_EQ(folder.read("TOVZVKP_1234_0_8X6.NV21").size(), main.bytes.size());
    std::string zeros = "0.000000";
    // One value stands before the loop and 29 follow, so 30 lines are expected, with no line break
    // after the last.
    for (int i = 1; i < 30; ++i) zeros += "\r\n0.000000";
    EXPECT_EQ(folder.read("TOVZVKP_1234_zorva_cali_decoded.txt"), zeros);
}

TEST(Dumps, ARefocusRequestLeavesInputAndResult) {
    const test::TempFolder folder;
    const Frame main(8, 6);
    const _tag_TOV_ZVK_METADATA_INTER metadata{};
    const uint8_t blob[] = {1, 0, 3};
    const IQUtils_Image::DumpTarget target{folder.path().c_str(), 5};
    IQUtils_Image::DumpRefocusInputData(&main.image, &metadata, blob, 3, kDefaultParams, target);
    EXPECT_EQ(folder.names(),
              (std::set<std::string>{"TOVZVKP_Refocus_5_0_8X6.NV21", "TOVZVKP_5_0_8X6_metadata.txt",
                                     "TOVZVKP_5_0_8X6.disp"}));
    // The length is given because the string would otherwise end at its zero byte.
    EXPECT_EQ(folder.read("TOVZVKP_5_0_8X6.disp"), std::string("\1\0\3", 3));
    EXPECT_NE(folder.read("TOVZVKP_5_0_8X6_metadata.txt").find("i32BlurIntensity=70"), std::string::npos);

    // A second folder keeps the files of the request out of the list of results.
    const test::TempFolder results;
    std::vector<uint8_t> depth(6, 9);
    const __tag_PXFR_OFFSCREEN map{TOV_GRAY8, 3, 2, {depth.data()}, {3}};
    IQUtils_Image::DumpResultData(&map, &main.image, kDefaultParams, {results.path().c_str(), 5});
    // The values are joined with hyphens, so a negative one shows two in a row: `0--1` is 0
    // followed by -1.
    EXPECT_EQ(results.names(), (std::set<std::string>{"TOVZVKP_5_0_3X2.GRAY", "TOVZVKP_5_0_8X6.txt",
                                                      "TOVZVKP_5_8X6-0-0-70-1400-13-0--1-100-21-7-3-35-1-5-"
                                                      "15-20-3000-3000-450-0-1500-100-1-0-3200-4000-0-"
                                                      "0-0-0-15-0--1_res.NV21"}));
}

TEST(Dumps, AFullDiskLeavesNoPartsOfFiles) {
    const test::TempFolder folder;
    const Frame main(8, 6);
    const _tag_TOV_ZVK_METADATA_INTER metadata{};
    const uint8_t blob[] = {1, 0, 3};
    const IQUtils_Image::DumpTarget target{folder.path().c_str(), 5};
    {
        // The inner block ends the shortage before the folder is listed. A file that was opened
        // but could not be filled must be gone by then.
        const test::FullDisk disk;
        IQUtils_Image::DumpInputDataAndParams(&main.image, &main.image, &metadata, {}, {1, 2, 3, 4}, target);
        IQUtils_Image::DumpRefocusInputData(&main.image, &metadata, blob, 3, kDefaultParams, target);
        IQUtils_Image::DumpResultData(&main.image, &main.image, kDefaultParams, target);
    }
    EXPECT_EQ(folder.names(), std::set<std::string>{});
}

TEST(Dumps, NothingHappensWithoutAFolder) {
    const Frame main(8, 6);
    IQUtils_Image::DumpRefocusInputData(&main.image, nullptr, nullptr, 0, kDefaultParams, {nullptr, 5});
    IQUtils_Image::DumpResultData(nullptr, &main.image, kDefaultParams, {"/nowhere/at/all", 5});
    char path[4096] = "as it was";
    IQUtils_Image::GetDumpResPath(1, 1, TOV_NV21, "a", 5, kDefaultParams, nullptr, path);
    EXPECT_STREQ(path, "as it was");
}

}  // namespace
}  // namespace tov
