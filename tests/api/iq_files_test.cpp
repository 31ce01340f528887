/*
 * Writes the text files that record parameters, camera sizes and metadata, and compares them with
 * the expected lines or reads them back through the matching getter. Each test works in its own
 * temporary folder. The last one covers the plain file reader, which has to tell an empty file
 * from one that can't be read.
 */
#include "api/iq_files.h"

#include <gtest/gtest.h>

#include "support/temp_folder.h"

namespace tov {
namespace {

TEST(IqFiles, ParametersAreWrittenByName) {
    const test::TempFolder folder;
    Zorvane_Param_Image p = kDefaultParams;
    p.i32BlurIntensity = 50;
    // Floats are written as whole numbers with the fraction cut off, so 0.9 becomes 0 and not 1.
    p.fRandomNoiseAcceptTh = 0.9f;
    IQUtils_Image::SaveIQParams((folder / "iq.txt").c_str(), &p);
    const std::string text = folder.read("iq.txt");
    EXPECT_TRUE(text.starts_with("[0]\r\nnUseIQParam=0\r\nbAntiCornerDistortion=0\r\n")) << text;
    EXPECT_TRUE(text.ends_with("\r\nnRefocusMethod=-1\r\ndump=0\r\ndumpfolder=\r\n")) << text;
    for (const char* line :
         {"i32BlurIntensity=50", "fBokehCurveParam=1400", "nShineLevel=35", "fRandomNoiseIntensity=1500",
          "fRandomNoiseAcceptTh=0", "bAddedToFullImg=1", "fSetDepthLowTh2=4000", "nIntensityDepthLow1=15"})
        EXPECT_NE(text.find(std::string("\r\n") + line + "\r\n"), std::string::npos) << line;

    // Without parameters the file still gets its frame: the section, nUseIQParam and the two dump
    // keys.
    IQUtils_Image::SaveIQParams((folder / "none.txt").c_str(), nullptr);
    EXPECT_EQ(folder.read("none.txt"), "[0]\r\nnUseIQParam=0\r\ndump=0\r\ndumpfolder=\r\n");
}

TEST(IqFiles, CameraSizesComeBack) {
    const test::TempFolder folder;
    const std::string path = folder / "crop.txt";
    const _tagTOV_REFOCUSCAMERAIMAGE_PARAM sizes{4000, 3000, 1600, 1200};
    IQUtils_Base::SaveCameraImageParams(path.c_str(), &sizes);
    _tagTOV_REFOCUSCAMERAIMAGE_PARAM read{};
    // Starts away from 0, so the 0 found below must have come from the call. The call before it
    // shows that the degree may be left out.
    int32_t degree = 5;
    IQUtils_Base::GetCameraImageParams(path.c_str(), &read, nullptr);
    IQUtils_Base::GetCameraImageParams(path.c_str(), &read, &degree);
    EXPECT_EQ(read.mainWidth, 4000);
    EXPECT_EQ(read.mainHeight, 3000);
    EXPECT_EQ(read.auxWidth, 1600);
    EXPECT_EQ(read.auxHeight, 1200);
    EXPECT_EQ(degree, 0);

    IQUtils_Base::GetCameraImageParams((folder / "none").c_str(), &read, &degree);
    // A missing file or one without section [0] leaves the record as it was, here with 4000 from
    // the first file.
    IQUtils_Base::GetCameraImageParams(folder.write("other", "[1]\nx=1\n").c_str(), &read, &degree);
    EXPECT_EQ(read.mainWidth, 4000);
    IQUtils_Base::GetCameraImageParams(
        folder
            .write("part",
                   "[0]\ni32MainWidth_CropNoScale=12px\ni32MainHeight_CropNoScale=99999999999\n"
                   "i32ImageDegree=90\n")
            .c_str(),
        &read, &degree);
    // Once the section exists, every size is overwritten: 12px counts as 12, a number too large
    // for 32 bits as 0, and a missing key as 0, which replaces the 1600 read before.
    EXPECT_EQ(read.mainWidth, 12);
    EXPECT_EQ(read.mainHeight, 0);
    EXPECT_EQ(read.auxWidth, 0);
    EXPECT_EQ(degree, 90);
}

TEST(IqFiles, MetadataListsTheFaces) {
    const test::TempFolder folder;
    _tag_TOV_ZVK_METADATA_INTER m{};
    m.focus = {11, 22};
    m.focusRect = {1, 2, 3, 4};
    m.faces.count = 1;
    m.faces.rects[0] = {5, 6, 7, 8};
    m.faces.values[0] = 3;
    const int32_t blur = 70;
    IQUtils_Base::SaveMetadata((folder / "m.txt").c_str(), &m, "0", &blur);
    EXPECT_EQ(
        folder.read("m.txt"),
        "[0]\r\nptFocus_x=11\r\nptFocus_y=22\r\nbFocusRectValid=0\r\nrtFocus_left=1\r\nrtFocus_top=2\r\n"
        "rtFocus_right=3\r\nrtFocus_bottom=4\r\ni32SceneMode=0\r\ni32BlurIntensity=70\r\nfacenum=1\r\n"
        "[0_face_0]\r\nleft=5\r\ntop=6\r\nright=7\r\nbottom=8\r\norient=3\r\n");
    // The list is cut to 16 faces, numbered 0 to 15, whatever the count says.
    m.faces.count = 1000;  // damaged
    IQUtils_Base::SaveMetadata((folder / "m.txt").c_str(), &m, "0", nullptr);
    EXPECT_NE(folder.read("m.txt").find("[0_face_15]"), std::string::npos);
    EXPECT_EQ(folder.read("m.txt").find("[0_face_16]"), std::string::npos);
}

TEST(IqFiles, WholeFilesAreRead) {
    const test::TempFolder folder;
    // The length is given because the text holds a zero byte, where a plain C string would end.
    const std::string bytes("a\0b\r\n", 5);
    const Buf<uint8_t> data = CMyUtils::ReadFileStream(folder.write("f", bytes).c_str());
    EXPECT_EQ(std::string(data.begin(), data.end()), bytes);
    // An empty file still yields a buffer that tests true; a missing file, a folder and a null
    // path don't.
    EXPECT_TRUE(CMyUtils::ReadFileStream(folder.write("e", "").c_str()));
    EXPECT_FALSE(CMyUtils::ReadFileStream((folder / "none").c_str()));
    EXPECT_FALSE(CMyUtils::ReadFileStream(folder.path().c_str()));
    EXPECT_FALSE(CMyUtils::ReadFileStream(nullptr));
}

}  // namespace
}  // namespace tov
