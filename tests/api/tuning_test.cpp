/*
 * Drives handles through the calls that take tuning, dump folders and lists of faces, and checks
 * both the results and what is left on disk or in the process. The usual path is to make a handle,
 * measure depth from two photographs, and hand that depth back to render a picture. One rig and
 * one pair of photographs are made at first use and shared, so tests must write into a Picture of
 * their own. The last tests make handles fail or live many times over and look at what remains.
 */
#include "tovalin/tuning.h"

#include <cstring>
#include <filesystem>
#include <thread>

#include "api/handle.h"
#include "api/session.h"
#include "engine/context/context.h"
#include "support/fail.h"
#include "support/temp_folder.h"

namespace tov {
namespace {

using test::Picture;
using test::Session;
using Bytes = std::vector<uint8_t>;

const scene::Rig& rig() {
    static const scene::Rig once = test::rigOf(800, 600);
    return once;
}
const scene::Shot& shot() {
    static const scene::Shot once = test::photographOf(rig());
    return once;
}

TEST(Tuning, FilesReplaceWhatAHostWouldSet) {
    const test::TempFolder folder;
    const Bytes calibration = test::packedCalibration(rig());
    auto tuning = std::make_unique<Zorvane_Image_IQTuning>();
    // Taking the field as an array of exactly 4096 keeps other buffers out; strcpy itself checks
    // nothing, so the path has to be shorter than that.
    const auto name = [&](char(&field)[4096], const char* file, const std::string& content) {
        std::strcpy(field, folder.write(file, content).c_str());
    };
    tuning->useCalibrationFile = tuning->useCropSizeFile = tuning->useDistortionFiles = 1;
    // Building the content from two iterators keeps zero bytes, at which a C string would end.
    name(tuning->calibrationFile, "module", {calibration.begin(), calibration.end()});
    // This handle gets no call that sets image sizes; they come from this file and match the 800 x
    // 600 photographs.
    name(tuning->cropSizeFile, "crop",
         "[0]\ni32MainWidth_CropNoScale=800\ni32MainHeight_CropNoScale=600\n"
         "i32AuxWidth_CropNoScale=800\ni32AuxHeight_CropNoScale=600\n");
    name(tuning->mainDistortionFile, "main", "0,.5,1,1.5,2,2.5,3,3.5,4,4.5,5");
    // A file that can't be read doesn't stop the handle from being made: the second list stays
    // zero and distortion stays off.
    std::strcpy(tuning->auxDistortionFile, "/nowhere");
    // Half the photograph in each direction, so that the depth image's width of 400 can only come
    // from here.
    tuning->useDisparitySize = 1;
    tuning->disparityWidth = 400;
    tuning->disparityHeight = 300;
    tuning->overrideEffects = 1;
    tuning->vyrBokehDegree = 3;

    _tag_TOV_ZVKP_Handle* handle;
    ASSERT_EQ(TOV_ZVKP_Init_Inter(&handle, 1, tuning.get()), 0);
    // The eleven numbers of the file fill places 0 to 10, so the last one, 5, is at 10.
    EXPECT_EQ(handle->distortion.percent[0][10], 5);
    EXPECT_EQ(handle->distortion.percent[1][10], 0);
    EXPECT_EQ(handle->engine->refocus.vyrBokehDegree, 3);
    EXPECT_FALSE(handle->distortion.enabled);
    const _tag_TOV_ZVKP_METADATA metadata{};
    ASSERT_EQ(TOV_ZVKP_CalcDisparityData(handle, &shot().main.image, &shot().aux.image, &metadata), 0);
    _tagTOV_ZVK_GDepthData depth{};
    ASSERT_EQ(TOV_ZVKP_GetGDepthData(handle, &depth), 0);
    EXPECT_EQ(depth.image.width, 400);
    const auto level = [&](int x, int y) { return depth.image.planes[0][y * depth.image.pitches[0] + x]; };
    // Smaller levels are nearer. The map is half size, so (140, 180) is (280, 360) in the
    // photograph, and the wall has to be more than 30 levels behind it.
    EXPECT_LT(level(140, 180) + 30, level(200, 40)) << "the subject is nearer than the wall";
    EXPECT_EQ(TOV_ZVKP_Uninit_Inter(&handle), 0);
}

TEST(Tuning, RequestsWriteDownWhatHappened) {
    const Session session(rig());
    // Until SetDumpInfo gives another number, this one goes into the names of the files.
    static_cast<_tag_TOV_ZVKP_Handle*>(session)->created = 99;
    const test::TempFolder input, result, all;
    Zorvane_Param_Image params = kDefaultParams;
    _tag_TOV_ZVK_METADATA_INTER metadata{};
    metadata.faces.count = 3;
    metadata.faces.rects[0] = {1, 2, 30, 40};
    // In a photograph 800 wide the last column is 799, so a right edge of 800 is already too far.
    metadata.faces.rects[1] = {1, 2, 800, 40};  // beyond the image
    metadata.faces.rects[2] = {5, 6, 70, 80};
    metadata.faces.values[2] = 3;
    ASSERT_EQ(TOV_ZVKP_CalcDisparityData_Inter(session, &shot().main.image, &shot().aux.image, &params,
                                               &metadata, 1, input.path().c_str()),
              0);
    EXPECT_EQ(input.names().size(), 6u);
    EXPECT_TRUE(input.names().contains("TOVZVKP_99_cropsize.txt"));
    // The list is changed in place: the face in the middle is dropped and the third moves to index
    // 1 together with its value, so rectangles and values stay paired.
    EXPECT_EQ(metadata.faces.count, 2);
    EXPECT_EQ(metadata.faces.rects[1].right, 70);
    EXPECT_EQ(metadata.faces.values[1], 3);

    Bytes depth;
    ASSERT_EQ(session.fetch(depth), 0);
    ASSERT_EQ(TOV_ZVKP_SetDumpInfo(session, 1234, 0), 0);
    Picture out(shot().main);
    const auto process = [&](int dump, const test::TempFolder& folder) {
        return TOV_ZVKP_Process_Inter(session, &shot().main.image, depth.data(),
                                      static_cast<int32_t>(depth.size()), &params, &metadata, &out.image,
                                      dump, folder.path().c_str());
    };
    // A dump of 2 writes the three files of the result; a dump of 1 writes those and four more.
    ASSERT_EQ(process(2, result), 0);
    EXPECT_EQ(result.names().size(), 3u);
    for (const std::string& name : result.names()) EXPECT_TRUE(name.starts_with("TOVZVKP_1234_")) << name;
    ASSERT_EQ(process(1, all), 0);
    EXPECT_EQ(all.names().size(), 3u + 4u);
    // 800 x 600 is 480000, so the file has to hold more than one byte for each pixel.
    EXPECT_GT(std::filesystem::file_size(all / "TOVZVKP_1234_0_800X600.disp"), 480000u);
}

TEST(Tuning, FocusesOnARectangle) {
    const Session session(rig());
    Bytes depth;
    ASSERT_EQ(session.measure(shot(), depth), 0);
    // Gives every call fresh params, its own copy of the metadata and a new picture, because the
    // call may write to all three. Two results can then differ only through `given`.
    const auto render = [&](const _tag_TOV_ZVK_METADATA_INTER& given) {
        Zorvane_Param_Image params = kDefaultParams;
        _tag_TOV_ZVK_METADATA_INTER metadata = given;
        Picture out(shot().main);
        EXPECT_EQ(TOV_ZVKP_Process_Inter(session, &shot().main.image, depth.data(),
                                         static_cast<int32_t>(depth.size()), &params, &metadata, &out.image,
                                         0, nullptr),
                  0);
        return out.pixels;
    };
    _tag_TOV_ZVK_METADATA_INTER point{}, rectangle{};
    point.focus = {280, 360};
    rectangle.focusRectValid = 1;
    // The middle is ((260 + 300) / 2, (340 + 380) / 2) = (280, 360), the same place as the point,
    // so both pictures must match byte for byte.
    rectangle.focusRect = {260, 340, 300, 380};
    const Bytes focused = render(point);
    EXPECT_EQ(render(rectangle), focused);
    // The point in `rectangle` was left at (0, 0), so falling back to it focuses elsewhere and the
    // picture changes.
    rectangle.focusRect = {300, 380, 300, 380};  // empty: the point counts
    EXPECT_NE(render(rectangle), focused);
}

template <class Fail>
void failEverything() {
    // Round n lets the n-th attempt fail, so every place where making or releasing a handle can
    // fail gets its turn. The loop ends with the first n that is higher than the number of
    // attempts.
    for (int n = 1;; ++n) {
        const Fail fail(n);
        _tag_TOV_ZVKP_Handle* handle = nullptr;
        const int32_t status = TOV_ZVKP_Init(&handle, 1);
        if (status != 0) {
            // The detectors say that a model didn't load, whatever the reason.
            EXPECT_TRUE(status == TOV_NO_MEMORY || status == TOV_FAILED) << n << ' ' << status;
            EXPECT_EQ(handle, nullptr) << n;
        }
        // Called after failures too, when the handle is null. `fail` is still in force here, so
        // releasing is tried under the same condition.
        TOV_ZVKP_Uninit(&handle);
        if (!fail.happened()) break;
    }
}

TEST(Tuning, AHandleThatCannotBeMadeLeavesNothing) {
    failEverything<test::FailAnyAllocation>();
    failEverything<test::FailThread>();
    EXPECT_EQ(TOV_ZVKP_Init(nullptr, 1), TOV_INVALID);
}

TEST(Tuning, HandlesLeaveNoThreadAndNoFileBehind) {
    const scene::Rig small = test::rigOf(320, 240);
    const scene::Shot tiny = test::photographOf(small);
    const auto count = [](const char* what) {
        // Linux lists the process's threads and open files as directory entries. Listing
        // /proc/self/fd opens one file itself, which both counts include.
        return std::distance(std::filesystem::directory_iterator(what), {});
    };
    // One whole life: make, measure, take the depth, render and release. The handle is gone when
    // the lambda returns.
    const auto live = [&] {
        const Session session(small);
        const _tag_TOV_ZVKP_METADATA metadata{};
        EXPECT_EQ(TOV_ZVKP_CalcDisparityData(session, &tiny.main.image, &tiny.aux.image, &metadata), 0);
        const _tag_TOV_ZVKP_REFOCUS_PARAM request = {100, 100, 80};
        _tagTOV_ZVK_GDepthData depth{};
        EXPECT_EQ(TOV_ZVKP_GetGDepthData(session, &depth), 0);
        TOV_ZVKP_SetFilterMode(session, 2);
        Picture out(tiny.main);
        EXPECT_EQ(
            TOV_ZVKP_ProcessWithGDepth(session, &tiny.main.image, &depth, &request, nullptr, &out.image), 0);
    };
    // What is set up once at first use and kept is set up here, before counting, so that it
    // doesn't look like a leak.
    live();
    const auto threads = count("/proc/self/task"), files = count("/proc/self/fd");
    // One thread or file left by each life would raise the count by 20.
    for (int i = 0; i < 20; ++i) live();
    // A thread that has been joined may stay in the list for a moment.
    for (int i = 0; i < 200 && count("/proc/self/task") > threads; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // Fewer threads than before are fine, since the first count may have caught one that was just
    // ending.
    EXPECT_LE(count("/proc/self/task"), threads);
    EXPECT_EQ(count("/proc/self/fd"), files);
}

}  // namespace
}  // namespace tov
