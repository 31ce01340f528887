// What hosts can read about a request that failed.
#include <cstdarg>
#include <cstdio>
#include <functional>
#include <string>

#include "api/handle.h"
#include "api/session.h"

namespace tov {
namespace {

std::string logged;

int keep(const char*, const char* format, va_list arguments) {
    char line[512];
    std::vsnprintf(line, sizeof line, format, arguments);
    if (std::string(line).find(": status ") != std::string::npos) logged += line;
    return 0;
}

TEST(Reasons, EveryFailureSaysOnceWhatIsWrong) {
    const scene::Rig camera = test::rigOf(400, 300);
    const scene::Shot shot = test::photographOf(camera);
    const test::Session handle(camera), viewer(camera, 2);
    ASSERT_EQ(TOVZVK_SetPrintf(static_cast<_tag_TOV_ZVKP_Handle*>(handle)->engine, keep), 0);

    const test::Image &main = shot.main.image, &aux = shot.aux.image;
    test::Picture blank(shot.main), out(shot.main);
    std::fill(blank.pixels.begin(), blank.pixels.end(), uint8_t{128});
    test::Image otherFormat = aux, planar = out.image;
    otherFormat.format = TOV_NV12;
    planar.format = TOV_I420;
    std::vector<uint8_t> depth;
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
        EXPECT_NE(logged.find(": status " + std::to_string(status) + ", "), std::string::npos) << logged;
        EXPECT_NE(logged.find(c.reason), std::string::npos) << logged;
        EXPECT_EQ(std::count(logged.begin(), logged.end(), '\n'), 1) << logged;
    }
    logged.clear();
    ASSERT_EQ(handle.measure(shot, depth), 0);
    ASSERT_EQ(render(handle, depth, out.image), 0);
    EXPECT_EQ(logged, "");
    TOVZVK_SetPrintf(static_cast<_tag_TOV_ZVKP_Handle*>(handle)->engine, nullptr);
}

}  // namespace
}  // namespace tov
