// Where the time of a whole request goes: a 12-megapixel pair to depth, and the depth to a refocused picture.
// The engine's log says when a stage ends. Then what the library does with single pictures and exposures.
//
//     bench_request [width] [rounds]
#include <malloc.h>
#include <time.h>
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

#include "support/scene/exposure.h"
#include "support/scene/scene.h"
#include "tovalin/bodies.h"
#include "tovalin/calibration.h"
#include "tovalin/faces.h"
#include "tovalin/hdr.h"
#include "tovalin/hdr_frames.h"
#include "tovalin/refocus.h"
#include "tovalin/segmentation.h"
#include "tovalin/toolkit/engine.h"

/// Where the counter of scripts/arm.sh tells one request from the next.
extern "C" [[gnu::noinline]] void requestDone() { asm volatile(""); }

namespace {

using Clock = std::chrono::steady_clock;
using Image = __tag_PXFR_OFFSCREEN;

// One line of the report with its samples; both vectors get an entry each time the mark is logged.
struct Stage {
    const char* mark;  ///< what the engine logs at its end
    const char* name;
    std::vector<double> times{}, processor{};
};
// In the order of printing. A log line counts when it begins with a mark, so no mark may be the
// beginning of another, here or in refocusStages. A stage is measured from the mark before it, so
// the time of a stage that isn't listed goes to the next one that is.
Stage depthStages[] = {{"CCD end", "rectification maps"},
                       {"RSR end", "working images, rectified"},
                       {"EPRT end", "self-calibration"},
                       {"CDM end", "stereo matching"},
                       {"CSD end", "back into the main picture's view"},
                       {"SDRF end", "corrections around people and thin things"},
                       {"DBF end", "refinement along the picture's edges"},
                       {"DDRF end", "range"},
                       {"CD all end", "turning back"}};
Stage refocusStages[] = {{"RFIN end", "depth levels of the picture"},
                         {"SSMS end", "search for lights, kernels"},
                         {"MNDS end", "blur levels"},
                         {"DFDS end", "blur, lights, grain"},
                         {"DF all end", "output"}};

/// How much time has gone by, and how much of it all threads together have worked or looked for work.
struct Mark {
    Clock::time_point time = Clock::now();
    // Runs whenever a Mark is made, so declaring one reads both clocks. This clock adds up the
    // threads of the process and can therefore run faster than the time gone by.
    timespec processor = [] {
        timespec t;
        clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &t);
        return t;
    }();
};
double milliseconds(const Mark& from, const Mark& to) {
    return std::chrono::duration<double, std::milli>(to.time - from.time).count();
}
double processorMilliseconds(const Mark& from, const Mark& to) {
    // The nanosecond part may be negative and the sum still comes out right: from 1.9 s to 2.1 s
    // it is 1000 - 800 = 200 ms.
    return static_cast<double>(to.processor.tv_sec - from.processor.tv_sec) * 1e3 +
           static_cast<double>(to.processor.tv_nsec - from.processor.tv_nsec) * 1e-6;
}

// The thread that makes the requests; onLog listens to no other.
std::thread::id caller;
// Where the current stage began: `row` sets it at the start of a round, and onLog moves it on to
// each mark it finds.
Mark lastMark;

int onLog(const char*, const char* format, va_list arguments) {
    // Dropping the lines of other threads also keeps lastMark and the stages' vectors to one
    // thread, without a lock.
    if (std::this_thread::get_id() != caller) return 0;
    // A longer line is cut, which doesn't matter, as the marks are looked for at its beginning.
    char buffer[200];
    std::vsnprintf(buffer, sizeof buffer, format, arguments);
    const std::string text = buffer;
    for (const auto& stages : {std::pair{std::begin(depthStages), std::end(depthStages)},
                               {std::begin(refocusStages), std::end(refocusStages)}})
        for (Stage* s = stages.first; s != stages.second; ++s)
            if (text.rfind(s->mark, 0) == 0) {
                // One reading ends this stage and begins the next, so the stages join without
                // gaps.
                const Mark now;
                s->times.push_back(milliseconds(lastMark, now));
                s->processor.push_back(processorMilliseconds(lastMark, now));
                lastMark = now;
            }
    return 0;
}

/// In megabytes; a line of /proc/self/status such as "VmHWM:   12345 kB".
double memory(const std::string& field) {
    std::ifstream status("/proc/self/status");
    // The name and its colon are skipped; atof passes over the blanks and stops at the unit, so
    // 12345 kB gives 12.06.
    for (std::string line; std::getline(status, line);)
        if (line.rfind(field, 0) == 0) return std::atof(line.c_str() + field.size() + 1) / 1024;
    return 0;
}

// Takes a copy because nth_element reorders. An even number of values gives the upper of the
// middle two, 3 for 1, 2, 3, 4. An empty list, as of a stage never logged, gives 0.
double median(std::vector<double> v) {
    if (v.empty()) return 0;
    std::nth_element(v.begin(), v.begin() + v.size() / 2, v.end());
    return v[v.size() / 2];
}

// Ends the program at the first failure, so the code after a checked call may rely on its results.
void check(int32_t status, const char* what) {
    if (status == TOV_OK) return;
    std::fprintf(stderr, "%s: status %d\n", what, status);
    std::exit(1);
}

/// Runs a request several times and prints the median of its times; returns it. `prepare` isn't counted.
template <class Prepare, class Call>
double row(const char* title, int rounds, Prepare prepare, Call call) {
    std::vector<double> times, processor;
    // Called ahead of `before`, so memory that it takes for the first round isn't counted on top.
    // The loop leaves it out at i = 0, which makes one call per round.
    prepare();
    malloc_trim(0);                               // what earlier rows freed
    std::ofstream("/proc/self/clear_refs") << 5;  // the peak starts anew
    // Has to follow the trim: memory still held from earlier rows would count as there already and
    // hide what this one takes.
    const double before = memory("VmRSS");
    for (int i = 0; i < rounds; ++i) {
        if (i > 0) prepare();
        const Mark start;
        // The first stage of the round is measured from here.
        lastMark = start;
        check(call(), title);
        requestDone();
        const Mark end;
        times.push_back(milliseconds(start, end));
        processor.push_back(processorMilliseconds(start, end));
    }
    // The high-water mark covers all rounds, so this is the greatest, while the times are medians.
    const double peak = std::max(memory("VmHWM") - before, 0.0);
    std::printf("| **%s** | **%.0f** | %.0f | | **%.0f MB** |\n", title, median(times), median(processor),
                peak);
    return median(times);
}

template <class Call>
double row(const char* title, int rounds, Call call) {
    return row(
        title, rounds, [] {}, call);
}

/// The same with its stages.
template <size_t N, class Call>
void report(const char* title, Stage (&stages)[N], int rounds, Call call) {
    // Has to come first: its calls make the engine log, and onLog then fills the stages that are
    // printed below.
    const double total = row(title, rounds, call);
    for (const Stage& s : stages) {
        std::printf("| %s | %.1f | %.0f |", s.name, median(s.times), median(s.processor));
        // A stage gets a share if it was logged as often as there were rounds. With one mark in 9
        // rounds its time belongs to a single round, and a part of the median round would mean
        // nothing.
        if (static_cast<int>(s.times.size()) == rounds)
            std::printf(" %.0f %% | |\n", 100 * median(s.times) / total);
        else
            std::printf(" once | |\n");
    }
}

// The engines are opened outside `row`, so their start is neither in the times nor in the memory
// on top.
void findPeople(const Image& picture, int rounds) {
    KfdFaceHandle* faces;
    check(KFD_InitialFaceEngine(nullptr, &faces, KFD_ALL_DIRECTIONS, 16, 5), "face detector");
    // Room for five, the number that the engine was given above; `found` points to these arrays.
    __tag_rect rects[5];
    int32_t codes[5];
    KfdFaceResult found = {rects, 0, codes};
    row("Faces in a picture", rounds,
        [&] { return KFD_StillImageFaceDetection(nullptr, faces, &picture, &found, nullptr, nullptr); });
    KFD_UninitialFaceEngine(nullptr, faces);

    TovBodyDetector* bodies;
    check(Tovalin_HBD_InitEngine(nullptr, &bodies), "body detector");
    HbdResult people;
    row("Bodies in a picture", rounds,
        [&] { return Tovalin_HBD_Detection(nullptr, bodies, &picture, HBD_FIND, &people); });
    Tovalin_HBD_UinitEngine(nullptr, &bodies);

    SegEngine* engine = nullptr;
    int32_t width, height, channels;
    check(KSEG_Init(nullptr, 60, &engine), "segmentation");
    check(KSEG_GetSegWHC(engine, &width, &height, &channels), "segmentation");
    // At the network's own size, three bytes a pixel go in and one comes out; `whole` has the size
    // of the picture.
    std::vector<uint8_t> input(size_t{3} * width * height), mask(size_t{1} * width * height);
    std::vector<uint8_t> whole(size_t{1} * picture.width * picture.height);
    // Three calls make one request. The first that fails ends it, and its status reaches `check`
    // through `row`.
    row("Mask of a person, as large as the picture", rounds, [&] {
        int32_t status = KSEG_PreProcess(engine, &picture, nullptr, 0, input.data());
        if (status == TOV_OK) status = KSEG_DoSegment(engine, input.data(), mask.data());
        // The picture's height goes before its width in this call.
        if (status == TOV_OK)
            status = KSEG_PostProcess(engine, mask.data(), nullptr, 0, whole.data(), picture.height,
                                      picture.width);
        return status;
    });
    KSEG_Uninit(&engine);
}

/// Exposures of a room by a hand that moves.
void fuse(const tov::scene::Frame& room, int rounds) {
    // Smaller than the room's picture, which leaves a margin for the shifts below, up to 7 columns
    // and 6 rows, and for the turn.
    const int width = room.image.width - 64, height = room.image.height - 48;
    // One exposure as it is, one with a quarter of the light and one with four times as much. The
    // arrays below pick them by this order: `two` has the bright one and then the first.
    const tov::scene::Exposure shots[] = {
        {.light = 1}, {.light = 0.25, .degrees = 0.3, .dx = 7, .dy = -4}, {.light = 4, .dx = -5, .dy = 6}};
    std::vector<tov::scene::Frame> taken;
    for (const auto& shot : shots) taken.push_back(expose(room, width, height, shot));

    TovHdr* hdr;
    check(TOV_HDR_Init(&hdr, 0), "HDR");
    _tag_TOV_ZVKP_HDR_PARAM tone;
    check(TOV_HDR_GetDefaultParam(hdr, &tone), "tone");
    const Image two[] = {taken[2].image, taken[0].image};
    tov::scene::Frame out = expose(room, width, height, {});
    row("Two exposures fused", rounds,
        [&] { return TOV_HDR_Process(hdr, &tone, nullptr, two, 2, &out.image); });
    TOV_HDR_Uninit(&hdr);

    // The run writes into its frames.
    const std::vector<tov::scene::Frame> fresh = taken;
    const Image three[] = {taken[0].image, taken[1].image, taken[2].image};
    KmeExpContext* context;
    check(KME_EXP_Init(nullptr, 0, &context), "HDR from many frames");
    row(
        "Three exposures fused", rounds,
        [&] {
            // The pixels are copied into the old buffers, since `three` was filled from `taken`
            // once and isn't renewed between rounds.
            for (size_t i = 0; i < fresh.size(); ++i)
                std::copy(fresh[i].pixels.begin(), fresh[i].pixels.end(), taken[i].pixels.begin());
        },
        [&] {
            // Both calls are timed as one request; if the first fails, the second isn't made.
            const int32_t status = KME_PostProcessFrames(nullptr, context, three, 3, nullptr);
            if (status != TOV_OK) return status;
            return RunHDR(nullptr, context, three, 0, 3, nullptr, 0, 0, 0, nullptr, nullptr);
        });
    KME_EXP_Uninit(nullptr, context);
}

}  // namespace

int main(int argc, char** argv) {
    // Holds the width between 400 and 16000 and rounds it down to a multiple of 8, so 1003 becomes
    // 1000. Text that isn't a number reads as 0 and ends up as 400.
    const int width = argc > 1 ? std::clamp(std::atoi(argv[1]), 400, 16000) & ~7 : 4000;
    // A width of 4000 gives 3000 rows, the 12 megapixels. At least one round is made, as there is
    // no median of none.
    const int height = width * 3 / 4 & ~1, rounds = argc > 2 ? std::max(std::atoi(argv[2]), 1) : 9;
    const tov::scene::Rig rig = tov::scene::phoneRig(width, height);
    tov::scene::Shot shot = photograph(tov::scene::livingRoom(), rig);
    const std::vector<uint8_t> module = moduleCalibration(rig);
    std::vector<uint8_t> container(2048);
    check(
        TOV_GEOMKIT_Encode4QZ(module.data(), static_cast<int32_t>(module.size()), 1, container.data(), 2048),
        "calibration");

    // Set before onLog is installed, which compares with it; the requests have to come from this
    // thread.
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
    // Five columns, which the lines of `row` and `report` have to fill; they leave blank what
    // doesn't apply.
    std::printf("| stage | ms | processor | share | memory on top, at most |\n|---|---:|---:|---:|---:|\n");
    const _tag_TOV_ZVKP_METADATA metadata = {};
    report("Depth of a pair", depthStages, rounds,
           [&] { return TOV_ZVKP_CalcDisparityData(handle, &shot.main.image, &shot.aux.image, &metadata); });

    uint32_t size;
    // Asks about the depth that the last round above left in the handle; the refocusing below
    // reads it from `depth`.
    check(TOV_ZVKP_GetDisparityDataSize(handle, &size), "depth size");
    std::vector<uint8_t> depth(size), pixels = shot.main.pixels;
    check(TOV_ZVKP_GetDisparityData(handle, depth.data()), "depth");
    Image out = shot.main.image;
    // `out` began as a copy of the record, so its planes point into the main picture. The same
    // offsets are now taken from `pixels`, so the output doesn't go over the source that the next
    // round reads.
    for (int i = 0; i < 2; ++i) out.planes[i] = pixels.data() + (out.planes[i] - shot.main.pixels.data());
    // Multiplied before dividing, as 35 / 100 is 0 in whole numbers; 4000 x 3000 gives 1400 and
    // 1800.
    const _tag_TOV_ZVKP_REFOCUS_PARAM request = {width * 35 / 100, height * 60 / 100, 90};
    const auto refocus = [&] {
        return TOV_ZVKP_Process(handle, depth.data(), static_cast<int32_t>(size), &shot.main.image, &request,
                                &out);
    };
    report("Refocused picture", refocusStages, rounds, refocus);
    // Given back before the rows below, which no longer need the depth engine.
    TOV_ZVKP_Uninit(&handle);

    // Of this pair the main picture is enough; `fuse` also uses it as the room that it exposes.
    const tov::scene::Frame portrait = photograph(tov::scene::portraitRoom(), rig).main;
    findPeople(portrait.image, rounds);
    fuse(portrait, rounds);
}
