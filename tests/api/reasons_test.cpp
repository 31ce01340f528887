// What hosts can read about a request that failed.
#include <cstdarg>
#include <cstdio>
#include <functional>
#include <string>

#include "api/handle.h"
#include "api/session.h"
#include "support/captured_log.h"

namespace tov {
namespace {

// Collects what keep receives. The callback has no argument for a test's own data, so the text has
// to live outside the test, which clears it before each case.
std::string logged;

int keep(const char*, const char* format, va_list arguments) {
    char line[512];
    // A line longer than 511 characters is cut here, and a reason standing behind the cut would
    // not be found.
    std::vsnprintf(line, sizeof line, format, arguments);
    // Only lines that carry a status are kept. Other output of the library neither adds to the
    // count of lines nor breaks the silence expected after a success.
    if (std::string(line).find(": status ") != std::string::npos) logged += line;
    return 0;
}

// The cases run in order on the same two handles, and the order matters: the measurements that
// fail first leave the handle without a usable depth, which is what the case about flat depth then
// reports.
TEST(Reasons, EveryFailureSaysOnceWhatIsWrong) {
    const scene::Rig camera = test::rigOf(400, 300);
    const scene::Shot shot = test::photographOf(camera);
    const test::Session handle(camera), viewer(camera, 2);
    // The hook is set through the engine of one handle, yet the last case expects a line of viewer
    // in the same text, so it has to serve both.
    ASSERT_EQ(TOVZVK_SetPrintf(static_cast<_tag_TOV_ZVKP_Handle*>(handle)->engine, keep), 0);

    const test::Image &main = shot.main.image, &aux = shot.aux.image;
    test::Picture blank(shot.main), out(shot.main);
    std::fill(blank.pixels.begin(), blank.pixels.end(), uint8_t{128});
    test::Image otherFormat = aux, planar = out.image;
    // Only the declared format changes in these two copies; size, pitches and plane pointers stay
    // those of valid images, so nothing else can be the reason for a refusal.
    otherFormat.format = TOV_NV12;
    planar.format = TOV_I420;
    std::vector<uint8_t> depth;
    // The same bytes serve as calibration and as stored depth. The reason differs by handle: the
    // measuring one complains about its own flat depth, viewer about the 2048 bytes it was given.
    const std::vector<uint8_t> junk(2048, 7);
    const _tagTOV_REFOCUSCAMERAIMAGE_PARAM none{}, sizes{400, 300, 400, 300};
    const _tagTOV_ZV_CALDATA undecodable{junk.data(), 2048};
    const auto measure = [&](const test::Image& first, const test::Image& second, int degree = 0) {
        const _tag_TOV_ZVKP_METADATA metadata = {degree, nullptr, nullptr, 0};
        return TOV_ZVKP_CalcDisparityData(handle, &first, &second, &metadata);
    };
    const auto render = [&](const test::Session& by, const std::vector<uint8_t>& data,
                            const test::Image& to) {
        const _tag_TOV_ZVKP_REFOCUS_PARAM request = {140, 180, 80};
        return TOV_ZVKP_Process(by, data.data(), static_cast<int32_t>(data.size()), &main, &request, &to);
    };

    const struct {
        const char* reason;
        std::function<int32_t()> request;
    } cases[] = {
        {"can't be decoded", [&] { return TOV_ZVKP_SetCaliData(handle, &undecodable); }},
        {"sizes of the camera images",
         [&] {
             // Takes the sizes away for one measurement and puts them back before returning.
             // Otherwise the later cases would fail for this reason instead of their own.
             TOV_ZVKP_SetCameraImageInfo(handle, &none);
             const int32_t status = measure(main, aux);
             TOV_ZVKP_SetCameraImageInfo(handle, &sizes);
             return status;
         }},
        {"onto equal rows", [&] { return measure(main, aux, 60); }},
        {"formats 0x802 and 0x801", [&] { return measure(main, otherFormat); }},
        {"0 matches found, 0 of them agree, 9 needed", [&] { return measure(blank.image, blank.image); }},
        {"the depth is flat", [&] { return render(handle, junk, out.image); }},
        {"of format 0x601", [&] { return render(handle, junk, planar); }},
        {"stored depth of 2048 bytes is damaged", [&] { return render(viewer, junk, out.image); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.reason);
        logged.clear();
        const int32_t status = c.request();
        // The log must show the very number that the call returned. Whether that number is an
        // error is left open here, since a picture can also be returned unblurred with status 0.
        EXPECT_NE(logged.find(": status " + std::to_string(status) + ", "), std::string::npos) << logged;
        EXPECT_NE(logged.find(c.reason), std::string::npos) << logged;
        // Exactly one line end means one line: a failure reported by an inner step and again by
        // the outer call would give 2.
        EXPECT_EQ(std::count(logged.begin(), logged.end(), '\n'), 1) << logged;
    }
    // The same handle must work again after all the failures, and a success must log no status at
    // all.
    logged.clear();
    ASSERT_EQ(handle.measure(shot, depth), 0);
    ASSERT_EQ(render(handle, depth, out.image), 0);
    EXPECT_EQ(logged, "");
    // Takes the hook out again, as the next test looks for its lines in the system's log.
    TOVZVK_SetPrintf(static_cast<_tag_TOV_ZVKP_Handle*>(handle)->engine, nullptr);
}

/// What a host can get wrong in one call, and what the system's log says then.
TEST(Reasons, EveryRefusedArgumentIsNamed) {
    const scene::Rig camera = test::rigOf(400, 300);
    const scene::Shot shot = test::photographOf(camera);
    const test::Session handle(camera), viewer(camera, 2);
    test::Picture out(shot.main);
    const test::Image& main = shot.main.image;
    test::Image none = main, half = main, gray = main;
    // Each copy is spoiled in one respect: no width, a missing second plane, a format of one
    // plane. The pixels still belong to shot, which therefore has to outlive them.
    none.width = 0;
    half.planes[1] = nullptr;
    gray.format = TOV_GRAY8;
    std::vector<uint8_t> depth;
    ASSERT_EQ(handle.measure(shot, depth), 0);
    std::vector<uint8_t> damaged = depth;
    // One flipped bit is enough; the length stays right, so the damage has to be noticed from the
    // content.
    damaged[20] ^= 1;
    const auto size = static_cast<int32_t>(depth.size());
    // Read as a little-endian 32-bit number, the first four bytes are 0x80000000, which is
    // -2147483648.
    const uint8_t noBlob[16] = {0, 0, 0, 0x80};  // of a negative width

    const _tag_TOV_ZVKP_REFOCUS_PARAM request = {140, 180, 80};
    _tagTOV_ZVK_GDepthData record{};
    ASSERT_EQ(TOV_ZVKP_GetGDepthData(handle, &record), 0);
    const auto fromRecord = [&](auto damage) {
        // Works on a copy of the record, so the damage of one case never reaches the next. The
        // copy is shallow, which suffices because the cases change only numbers in it and not the
        // data behind its pointers.
        _tagTOV_ZVK_GDepthData bad = record;
        damage(bad);
        return TOV_ZVKP_ProcessWithGDepth(viewer, &main, &bad, &request, nullptr, &out.image);
    };
    // The byte count is passed apart from the data, so that a case can claim a wrong length for a
    // good buffer.
    const auto mask = [&](const std::vector<uint8_t>& data, int32_t bytes, const test::Image& to) {
        const _tag_TOV_ZVK_METADATA_INTER metadata{};
        return TOV_ZVKP_GetDepthMaskForNLX(viewer, data.data(), bytes, &main, &kDefaultParams, &metadata,
                                           &to);
    };
    const auto calibrate = [&](int32_t bytes) {
        const _tagTOV_ZV_CALDATA data{depth.data(), bytes};
        return TOV_ZVKP_SetCaliData(handle, &data);
    };
    const auto decode = [&](const std::vector<uint8_t>& data, int32_t bytes) {
        // The outputs start without values, and nothing here reads them, because these calls are
        // expected to be refused.
        uint8_t* blob;
        int32_t blobSize;
        int64_t owned;
        return TOV_ZVKP_DecodeDepthmap(data.data(), bytes, &blob, &blobSize, &owned);
    };

    TovHdr* hdr = nullptr;
    ASSERT_EQ(TOV_HDR_Init(&hdr, 0), 0);
    // Builds a request that would be valid, with two equal frames and default parameters, and lets
    // change spoil one thing just before the call. A count of 3 exceeds the array of two, so it
    // has to be refused before a third frame is read.
    const auto fuse = [&](auto change, int32_t count = 2) {
        test::Image frames[] = {main, main}, output = out.image;
        change(frames, output);
        _tag_TOV_ZVKP_HDR_PARAM param{};
        TOV_HDR_GetDefaultParam(hdr, &param);
        return TOV_HDR_Process(hdr, &param, nullptr, frames, count, &output);
    };
    // Here the count travels inside the struct. With 7 it claims more frames than the two that are
    // set, so again the count has to be checked first.
    const auto fuseHere = [&](int64_t count, const std::vector<uint8_t>& data, int32_t bytes) {
        const _tag_TOV_ZVKP_EHINPUTINFO frames{count, {&main, &main}};
        const _tag_TOV_ZVKP_HDR_PARAM param{};
        return TOV_ZVKP_HDRProcess(viewer, &frames, data.data(), bytes, &param, nullptr, &out.image, nullptr);
    };
    using Frames = test::Image*;
    using Output = test::Image&;

    // Each reason is a piece of the expected line, not the whole of it. Several cases pass a good
    // buffer with a false length, such as 142 * 142 + 1 = 20165 bytes, so the length must be
    // judged before the data are touched.
    const struct {
        const char* reason;
        std::function<int32_t()> request;
    } cases[] = {
        {"modes are 1, 2 and 17",
         [] {
             _tag_TOV_ZVKP_Handle* other;
             return TOV_ZVKP_Init(&other, 3);
         }},
        {"it has no bytes", [&] { return calibrate(0); }},
        {"a frame is empty", [&] { return TOV_ZVKP_SetCaliTransParam(handle, &main, &none); }},
        {"only refocuses",
         [&] {
             const _tag_TOV_ZVKP_METADATA metadata{};
             return TOV_ZVKP_CalcDisparityData(viewer, &main, &main, &metadata);
         }},
        {"lacks pixels",
         [&] {
             const _tag_TOV_ZVKP_METADATA metadata{};
             return TOV_ZVKP_CalcDisparityData(handle, &half, &main, &metadata);
         }},
        {"wasn't asked for", [&] { return TOV_ZVKP_GetDisparityData(viewer, damaged.data()); }},
        {"there is none",
         [&] {
             uint32_t needed;
             // Both calls run, because | doesn't stop at the first failure. The loop below still
             // allows one status in the captured text, and it must equal the joined value.
             return TOV_ZVKP_GetDisparityDataSize(viewer, &needed) |
                    TOV_ZVKP_GetDisparityData(viewer, damaged.data());
         }},
        {"there are no data", [&] { return decode(depth, 0); }},
        {"the depth is damaged", [&] { return decode(damaged, size); }},
        {"the depth is damaged",
         [&] {
             test::Image image;
             // Ten bytes of a valid depth: the pointer is good and only the length is too short.
             return TOV_ZVKP_GetDepthmapPXFR(depth.data(), 10, &image);
         }},
        {"the depth is damaged",
         [&] {
             int32_t sizes[3];
             return TOV_ZVKP_GetHeaderSize(noBlob, sizes, sizes + 1, sizes + 2);
         }},
        {"the stored depth is empty",
         [&] { return TOV_ZVKP_Process(viewer, depth.data(), 0, &main, &request, &out.image); }},
        {"lacks pixels",
         [&] { return TOV_ZVKP_Process(viewer, depth.data(), size, &main, &request, &half); }},
        {"image is empty", [&] { return fromRecord([](auto& r) { r.image.width = 0; }); }},
        {"image isn't whole", [&] { return fromRecord([](auto& r) { r.image.pitches[0] = 1; }); }},
        {"header is damaged", [&] { return fromRecord([](auto& r) { r.headerSize = 9; }); }},
        {"the stored depth is empty", [&] { return mask(depth, 0, gray); }},
        {"the stored one is damaged", [&] { return mask(damaged, size, gray); }},
        {"the mask not whole",
         [&] {
             // The size is plausible but the planes and pitches are all zero, so there is no
             // memory to write the mask to.
             return mask(depth, size, {TOV_GRAY8, 400, 300, {}, {}});
         }},

        {"looks are 0 to 12", [&] { return TOV_ZVKP_SetFilterMode(handle, 13); }},
        {"level 1 or 2", [&] { return TOV_ZVKP_SetNoiseLevel(handle, 3); }},
        {"levels are 0 to 4", [&] { return TOV_ZVKP_SetFullWeakBlur(handle, 5); }},
        {"no mask of 71 x 71", [&] { return TOV_ZVKP_SetVyrBokehMask(handle, &gray); }},
        {"quarter turns are 0 to 3", [&] { return TOV_ZVKP_SetVyrBokehDegree(handle, 4); }},
        {"16 characters", [&] { return TOV_ZVKP_SetVyrBokehMaskKey(handle, "short"); }},
        {"there are no data", [&] { return TOV_ZVKP_SetEncodedVyrBokehMask(handle, depth.data(), 0); }},
        {"more data than",
         [&] { return TOV_ZVKP_SetEncodedVyrBokehMask(handle, depth.data(), 142 * 142 + 1); }},

        {"reserved", [] { return TOV_ZVKP_SetVyrBokehParams(); }},

        {"two frames are needed", [&] { return fuse([](Frames, Output) {}, 3); }},
        {"TOV_NV12 or TOV_NV21", [&] { return fuse([](Frames f, Output) { f[0].format = TOV_GRAY8; }); }},
        {"differ in size or format", [&] { return fuse([](Frames f, Output) { f[1].width -= 2; }); }},
        {"another format", [&] { return fuse([](Frames, Output o) { o.format = TOV_NV12; }); }},
        {"16 x 16", [&] { return fuse([](Frames f, Output) { f[0].height = f[1].height = 8; }); }},
        {"lacks pixels", [&] { return fuse([](Frames f, Output) { f[1].planes[1] = nullptr; }); }},
        {"two frames are needed", [&] { return fuseHere(7, depth, size); }},
        {"the stored depth is empty", [&] { return fuseHere(2, depth, 0); }},
        {"can't be unpacked", [&] { return fuseHere(2, damaged, size); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.reason);
        // A new capture for each case, begun before the request, keeps lines of earlier cases out.
        CapturedLog log;
        const int32_t status = c.request();
        // Unlike in the test above, each of these requests has to fail.
        EXPECT_NE(status, TOV_OK);
        const std::string line = log.take();
        const size_t at = line.find(": status " + std::to_string(status) + ", ");
        EXPECT_NE(at, std::string::npos) << line;
        // Searches on from behind the first hit, so that a second report of the same failure is
        // found even if it names another status.
        EXPECT_EQ(line.find(": status ", at + 1), std::string::npos) << line;
        EXPECT_NE(line.find(c.reason), std::string::npos) << line;
    }
    TOV_HDR_Uninit(&hdr);
}

}  // namespace
}  // namespace tov
