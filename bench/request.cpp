// Where the time of a whole request goes: a 12-megapixel pair to depth, and the depth to a refocused picture.
// The engine's log says when a stage ends.
//
//     bench_request [width] [rounds]
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "support/scene/scene.h"
#include "tovalin/calibration.h"
#include "tovalin/engine.h"
#include "tovalin/refocus.h"

namespace {

using Clock = std::chrono::steady_clock;
using Image = __tag_PXFR_OFFSCREEN;

struct Stage {
    const char* mark;  ///< what the engine logs at its end
    const char* name;
    std::vector<double> times{};
};
Stage depthStages[] = {{"CCD end", "rectification maps"},
                       {"RSR end", "working images, rectified"},
                       {"EPRT end", "self-calibration"},
                       {"CDM end", "stereo matching"},
                       {"CSD end", "back into the main picture's view"},
                       {"SDRF end", "wait for the solver of the refinement"},
                       {"DBF end", "refinement along the picture's edges"},
                       {"DDRF end", "range"},
                       {"CD all end", "turning back"}};
Stage refocusStages[] = {{"RFIN end", "depth levels of the picture"},
                         {"SSMS end", "search for lights, kernels"},
                         {"MNDS end", "blur levels"},
                         {"DFDS end", "blur, lights, grain"},
                         {"DF all end", "output"}};

std::thread::id caller;
Clock::time_point lastMark;

double millisecondsSince(Clock::time_point start) {
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

int onLog(const char*, const char* format, va_list arguments) {
    if (std::this_thread::get_id() != caller) return 0;
    char buffer[200];
    std::vsnprintf(buffer, sizeof buffer, format, arguments);
    const std::string text = buffer;
    for (const auto& stages : {std::pair{std::begin(depthStages), std::end(depthStages)},
                               {std::begin(refocusStages), std::end(refocusStages)}})
        for (Stage* s = stages.first; s != stages.second; ++s)
            if (text.rfind(s->mark, 0) == 0) {
                s->times.push_back(millisecondsSince(lastMark));
                lastMark = Clock::now();
            }
    return 0;
}

/// In megabytes; a line of /proc/self/status such as "VmHWM:   12345 kB".
double memory(const std::string& field) {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.rfind(field, 0) == 0) return std::atof(line.c_str() + field.size() + 1) / 1024;
    return 0;
}

double median(std::vector<double> v) {
    if (v.empty()) return 0;
    std::nth_element(v.begin(), v.begin() + v.size() / 2, v.end());
    return v[v.size() / 2];
}

void check(int32_t status, const char* what) {
    if (status == TOV_OK) return;
    std::fprintf(stderr, "%s: status %d\n", what, status);
    std::exit(1);
}

/// Runs a request several times and prints its stages with the medians of their times.
template <size_t N, class Call>
void report(const char* title, Stage (&stages)[N], int rounds, Call call) {
    std::vector<double> totals;
    std::ofstream("/proc/self/clear_refs") << 5;  // the peak starts anew
    const double before = memory("VmRSS");
    for (int i = 0; i < rounds; ++i) {
        const Clock::time_point start = lastMark = Clock::now();
        check(call(), title);
        totals.push_back(millisecondsSince(start));
    }
    const double total = median(totals), peak = memory("VmHWM") - before;
    std::printf("| **%s** | **%.0f** | | **%.0f MB** |\n", title, total, peak);
    for (const Stage& s : stages) {
        std::printf("| %s | %.1f |", s.name, median(s.times));
        if (static_cast<int>(s.times.size()) == rounds)
            std::printf(" %.0f %% | |\n", 100 * median(s.times) / total);
        else
            std::printf(" once | |\n");
    }
}

}  // namespace

int main(int argc, char** argv) {
    const int width = argc > 1 ? std::clamp(std::atoi(argv[1]), 400, 16000) & ~7 : 4000;
    const int height = width * 3 / 4 & ~1, rounds = argc > 2 ? std::max(std::atoi(argv[2]), 1) : 9;
    const tov::scene::Rig rig = tov::scene::phoneRig(width, height);
    tov::scene::Shot shot = photograph(tov::scene::livingRoom(), rig);
    const std::vector<uint8_t> module = moduleCalibration(rig);
    std::vector<uint8_t> container(2048);
    check(
        TOV_GEOMKIT_Encode4QZ(module.data(), static_cast<int32_t>(module.size()), 1, container.data(), 2048),
        "calibration");

    caller = std::this_thread::get_id();
    TovZvkContext* anyContext;  // the log belongs to the process, not to a context
    check(TOVZVK_Init(&anyContext, 2), "engine");
    check(TOVZVK_SetPrintf(anyContext, onLog), "log");
    check(TOVZVK_Uninit(&anyContext), "engine");
    _tag_TOV_ZVKP_Handle* handle;
    check(TOV_ZVKP_Init(&handle, 1), "start");
    const _tagTOV_REFOCUSCAMERAIMAGE_PARAM sizes = {width, height, width, height};
    const _tagTOV_ZV_CALDATA calibration = {container.data(), 2048};
    check(TOV_ZVKP_SetCameraImageInfo(handle, &sizes), "camera sizes");
    check(TOV_ZVKP_SetCaliData(handle, &calibration), "calibration");

    std::printf("%d x %d, %u processors, medians of %d\n\n", width, height,
                std::thread::hardware_concurrency(), rounds);
    std::printf("| stage | ms | share | memory on top, at most |\n|---|---:|---:|---:|\n");
    const _tag_TOV_ZVKP_METADATA metadata = {};
    report("Depth of a pair", depthStages, rounds,
           [&] { return TOV_ZVKP_CalcDisparityData(handle, &shot.main.image, &shot.aux.image, &metadata); });

    uint32_t size;
    check(TOV_ZVKP_GetDisparityDataSize(handle, &size), "depth size");
    std::vector<uint8_t> depth(size), pixels = shot.main.pixels;
    check(TOV_ZVKP_GetDisparityData(handle, depth.data()), "depth");
    Image out = shot.main.image;
    for (int i = 0; i < 2; ++i) out.planes[i] = pixels.data() + (out.planes[i] - shot.main.pixels.data());
    const _tag_TOV_ZVKP_REFOCUS_PARAM request = {width * 35 / 100, height * 60 / 100, 90};
    const auto refocus = [&] {
        return TOV_ZVKP_Process(handle, depth.data(), static_cast<int32_t>(size), &shot.main.image, &request,
                                &out);
    };
    report("Refocused picture", refocusStages, rounds, refocus);
    TOV_ZVKP_Uninit(&handle);
}
