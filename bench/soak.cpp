// Proof under load: random requests of all kinds on handles that live on, from several threads at once, now
// and then short of memory; and every so often the question whether a handle with a past still answers like a
// new one.
//
//     soak [requests] [threads] [seed]
//
// Ends with 1 at the first wrong answer.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "support/fail.h"
#include "support/scene/exposure.h"
#include "support/scene/scene.h"
#include "tovalin/calibration.h"
#include "tovalin/hdr.h"
#include "tovalin/refocus.h"

namespace {

using Image = __tag_PXFR_OFFSCREEN;
using namespace tov::scene;

// One rendered stereo shot with the rig that took it and its packed calibration. It is filled
// before the threads start and only read afterwards, so requests on several threads may point to
// the same one.
struct Pair {
    Rig rig;
    std::vector<uint8_t> calibration;
    Shot shot;
};

// With 0 people the room stands empty of portraits. The world is turned before the shot is taken,
// so main and auxiliary picture show the same turn.
Pair takePair(int width, int height, int people, int quarters) {
    Pair p{phoneRig(width, height), std::vector<uint8_t>(2048), {}};
    World world = people ? portraitRoom(people) : livingRoom();
    world.turn(quarters);
    p.shot = photograph(world, p.rig);
    const std::vector<uint8_t> module = moduleCalibration(p.rig);
    TOV_GEOMKIT_Encode4QZ(module.data(), static_cast<int32_t>(module.size()), 1, p.calibration.data(), 2048);
    return p;
}

// Requests keep pointers to its elements, so it must not grow once the first request is drawn.
std::vector<Pair> pairs;
// Both the verdict and the signal to stop: the loops that send requests test it, so a complaint on
// one thread soon ends the others.
std::atomic<int> wrong{0};
std::atomic<int64_t> failures{0}, depths{0}, pictures{0}, fusions{0}, compared{0};

void complain(const char* what, int status) {
    std::fprintf(stderr, "%s: %d\n", what, status);
    ++wrong;
}

/// What belongs to one request, drawn at random.
struct Request {
    const Pair* pair;
    std::vector<__tag_rect> faces;
    std::vector<int32_t> heads;
    int32_t degree;
    _tag_TOV_ZVKP_REFOCUS_PARAM refocus;
    uint32_t look, shine;
    int iso;

    explicit Request(std::mt19937& random) {
        // Both ends are included. The draws follow one another in a fixed order, so a generator in
        // the same state gives the same request.
        const auto in = [&](int from, int to) {
            return std::uniform_int_distribution<int>(from, to)(random);
        };
        pair = &pairs[static_cast<size_t>(in(0, static_cast<int>(pairs.size()) - 1))];
        const int width = pair->rig.main.width, height = pair->rig.main.height;
        // Six of ten requests have no face, the others one to six.
        for (int i = in (0, 9) < 6 ? 0 : in(1, 6); i > 0; --i) {
            // Corners may lie outside the picture, and the far corner up to 5 pixels before the
            // near one, so that empty and inverted rectangles come up too. For a width of 640, x
            // runs from -160 to 640.
            const int x = in(-width / 4, width), y = in(-height / 4, height);
            faces.push_back({x, y, x + in(-5, width / 2), y + in(-5, height / 2)});
            heads.push_back(in(0, 5));
        }
        // Seven of ten are upright for certain; the others draw one of the four quarter turns,
        // which may again be 0.
        degree = 90 * (in(0, 9) < 7 ? 0 : in(0, 3));
        refocus = {in(0, width - 1), in(0, height - 1), in(0, 100)};
        // Only one request in four has a look other than 0.
        look = in(0, 3) ? 0 : static_cast<uint32_t>(in(1, 12));
        shine = static_cast<uint32_t>(in(0, 5));
        iso = in(0, 1) ? 0 : in(50, 3200);
    }
    // The result points into the vectors of this request, which must outlive it.
    _tag_TOV_ZVKP_METADATA metadata() const {
        return {degree, faces.data(), heads.data(), static_cast<int32_t>(faces.size())};
    }
};

/// An application with its two handles.
class Host {
  public:
    Host() {
        if (TOV_ZVKP_Init(&zvkp_, 1) || TOV_HDR_Init(&hdr_, 0)) complain("start", 0);
    }
    ~Host() {
        TOV_ZVKP_Uninit(&zvkp_);
        TOV_HDR_Uninit(&hdr_);
    }
    // The destructor releases the handles, so a copy would release them a second time.
    Host(const Host&) = delete;
    Host& operator=(const Host&) = delete;

    /// Depth and picture; an empty picture when the library refuses.
    std::vector<uint8_t> answer(const Request& r) {
        const Rig& rig = r.pair->rig;
        const _tagTOV_REFOCUSCAMERAIMAGE_PARAM sizes = {rig.main.width, rig.main.height, rig.aux.width,
                                                        rig.aux.height};
        const _tagTOV_ZV_CALDATA calibration = {r.pair->calibration.data(), 2048};
        const _tag_TOV_ZVKP_METADATA metadata = r.metadata();
        const Shot& shot = r.pair->shot;
        uint32_t size = 0;
        // The chain runs from left to right and stops at the first refusal, so a request adds at
        // most one failure here, and size is read only after every step has succeeded. The reset
        // comes first, since the handle still holds what the previous request left.
        if (failed(TOV_ZVKP_Reset(zvkp_)) || failed(TOV_ZVKP_SetCameraImageInfo(zvkp_, &sizes)) ||
            failed(TOV_ZVKP_SetCaliData(zvkp_, &calibration)) ||
            failed(TOV_ZVKP_CalcDisparityData(zvkp_, &shot.main.image, &shot.aux.image, &metadata)) ||
            failed(TOV_ZVKP_GetDisparityDataSize(zvkp_, &size)))
            return {};
        std::vector<uint8_t> depth(size);
        if (failed(TOV_ZVKP_GetDisparityData(zvkp_, depth.data()))) return {};
        ++depths;

        // Set on every request, also where the value drawn is 0, so that the choice of an earlier
        // request on this handle does not carry over and spoil a comparison.
        TOV_ZVKP_SetFilterMode(zvkp_, r.look);
        TOV_ZVKP_SetShineParam(zvkp_, r.shine, 128);
        TOV_ZVKP_SetCurrentISO(zvkp_, r.iso);
        std::vector<uint8_t> pixels(shot.main.pixels.size());
        Image out = shot.main.image;
        out.planes[0] = pixels.data();
        // The output has the layout of the input in memory of its own, so the second plane keeps
        // its distance from the first.
        out.planes[1] = pixels.data() + (shot.main.image.planes[1] - shot.main.image.planes[0]);
        if (failed(TOV_ZVKP_Process(zvkp_, depth.data(), static_cast<int32_t>(size), &shot.main.image,
                                    &r.refocus, &out)))
            return {};
        ++pictures;
        return pixels;
    }

    // Fuses a bright and a dark exposure of the main picture, the dark one shifted by a few
    // pixels. The result is empty when the library refuses, as with answer().
    std::vector<uint8_t> fuse(const Request& r) {
        const Frame& scene = r.pair->shot.main;
        // Rounded down to a multiple of 8, then 16 less: a height of 540 becomes 536 and then 520.
        const int width = scene.image.width / 8 * 8 - 16, height = scene.image.height / 8 * 8 - 16;
        const Frame bright = expose(scene, width, height, {.light = 2}),
                    dark = expose(scene, width, height, {.light = 0.4, .dx = 3, .dy = -2});
        const Image frames[] = {bright.image, dark.image};
        const _tag_TOV_HDR_FACEINFO faces = {static_cast<int32_t>(r.faces.size()), r.faces.data(),
                                             r.heads.data()};
        // Exposed without light merely to get a buffer of the right size and layout for the
        // result.
        Frame out = expose(scene, width, height, {.light = 0});
        _tag_TOV_ZVKP_HDR_PARAM tone;
        TOV_HDR_GetDefaultParam(hdr_, &tone);
        if (failed(TOV_HDR_Process(hdr_, &tone, &faces, frames, 2, &out.image))) return {};
        ++fusions;
        return out.pixels;
    }

  private:
    // Counts a refusal but does not hold it against the library, since random requests may be
    // impossible and memory may run short. Only a status outside 0 to 40 is a wrong answer.
    static bool failed(int32_t status) {
        if (status == TOV_OK) return false;
        ++failures;
        if (status < 0 || status > 40) complain("unknown status", status);
        return true;
    }

    _tag_TOV_ZVKP_Handle* zvkp_ = nullptr;
    TovHdr* hdr_ = nullptr;
};

// Goes through the file word by word until the label, after which the number follows. Gives 0
// where the file or the entry does not exist.
int64_t residentKilobytes() {
    std::ifstream file("/proc/self/status");
    for (std::string word; file >> word;)
        if (word == "VmRSS:") {
            int64_t value;
            file >> value;
            return value;
        }
    return 0;
}

/// A handle with a past answers like a new one.
void compare(Host& old, std::mt19937& random) {
    // Both handles get the very same request. This runs on the main thread once the workers and
    // the thief have ended, so no allocation is made to fail for one handle and not for the other.
    const Request r(random);
    const bool fusion = random() % 3 == 0;
    Host fresh;
    const std::vector<uint8_t> wanted = fusion ? fresh.fuse(r) : fresh.answer(r);
    if ((fusion ? old.fuse(r) : old.answer(r)) != wanted) {
        std::fprintf(stderr, "%s of %d x %d, %d degrees, %zu faces, look %u:\n",
                     fusion ? "fusion" : "picture", r.pair->rig.main.width, r.pair->rig.main.height, r.degree,
                     r.faces.size(), r.look);
        complain("a handle with a past differs from a new one", 0);
    }
    // Two refusals are equal as well, but prove little, so only comparisons with a picture are
    // counted.
    compared += !wanted.empty();
}

/// A portrait's request again and again, each time with its next allocation failing. It is refused, or goes
/// on without what it can do without, such as the faces; the one after it is as good as ever.
void failEachAllocation(Host& host, std::mt19937& random) {
    Request r(random);
    // The last pair is the smallest picture, 400 x 300, which matters as every allocation costs
    // two full requests.
    r.pair = &pairs.back();
    // The metadata takes its count from faces, so it is enough to clear these and leave heads as
    // it is.
    r.faces.clear();
    const std::vector<uint8_t> wanted = Host().answer(r);
    int n = 0, same = 0, other = 0;
    // Each round lets a later allocation fail: the first, the second and so on. When a request
    // gets by with fewer than n, nothing fails and the loop ends; that last round is why n - 1 is
    // printed.
    for (bool happened = true; happened && !wrong;) {
        std::vector<uint8_t> picture;
        {
            // Lives only in this block, so that the host's second answer below runs with memory
            // again.
            const tov::test::FailAllocation fail(++n);
            picture = host.answer(r);
            happened = fail.happened();
        }
        // A refused request gives an empty picture and enters neither count.
        if (happened && !picture.empty()) ++(picture == wanted ? same : other);
        if (host.answer(r) != wanted) complain("the request after a failed one: allocation", n);
    }
    std::printf(
        "each of %d allocations of a portrait failed once: %d times the same picture, %d times another\n",
        n - 1, same, other);
}

}  // namespace

int main(int argc, char** argv) {
    // Rounded up to whole rounds of 200: 250 requests become two rounds, that is 400.
    const int requests = argc > 1 ? std::atoi(argv[1]) : 10000;
    const int threads = argc > 2 ? std::atoi(argv[2]) : 4;
    const unsigned seed = argc > 3 ? static_cast<unsigned>(std::atoi(argv[3])) : 1;

    struct {
        int width, height, people, quarters;
    } const shots[] = {{640, 480, 0, 0}, {640, 480, 1, 0}, {800, 600, 2, 0},  {960, 540, 1, 0},
                       {480, 640, 1, 0}, {640, 480, 1, 1}, {1200, 900, 0, 0}, {400, 300, 1, 2}};
    for (const auto& s : shots) pairs.push_back(takePair(s.width, s.height, s.people, s.quarters));

    // Rounds: all threads at once, half of the time with allocations that fail; then one thread compares.
    std::vector<std::unique_ptr<Host>> hosts;
    // One host for each worker, kept over all rounds so that its handles gather a past. No two
    // threads share one. A Host cannot be copied or moved, hence the pointers.
    for (int i = 0; i < threads; ++i) hosts.push_back(std::make_unique<Host>());
    std::mt19937 random(seed);
    failEachAllocation(*hosts[0], random);
    const auto start = std::chrono::steady_clock::now();
    constexpr int kRound = 200;
    int64_t first = 0;
    for (int done = 0; done < requests && !wrong; done += kRound) {
        std::atomic<int> left{kRound};
        std::atomic<bool> running{true};
        std::vector<std::thread> workers;
        for (int i = 0; i < threads; ++i) {
            // The seed is drawn on the main thread while the lambda is made, since a generator
            // must not be shared between threads. What a worker draws repeats with the program's
            // seed; how many requests it gets to depends on timing.
            workers.emplace_back([&, i, roundSeed = random()] {
                std::mt19937 own(roundSeed);
                // The workers share one count, so together they take 200 requests however fast
                // each is. The last decrements go below zero, which does no harm.
                while (left-- > 0 && !wrong) {
                    const Request r(own);
                    own() % 4 ? hosts[static_cast<size_t>(i)]->answer(r)
                              : hosts[static_cast<size_t>(i)]->fuse(r);
                }
            });
        }
        std::thread thief([&, roundSeed = random()] {
            std::mt19937 own(roundSeed);
            // Only odd rounds run short of memory; in the first, third and so on the loop ends at
            // once.
            while (running && done / kRound % 2) {
                // Every 5 ms the next failure is set anew, 1 to 400 allocations ahead.
                tov::test::detail::allocationsLeft = static_cast<int>(own() % 400 + 1);
                std::this_thread::sleep_for(std::chrono::milliseconds(5));
            }
            tov::test::detail::allocationsLeft = 0;
        });
        for (std::thread& w : workers) w.join();
        // The thief may stop only after the workers have, and must be joined before the
        // comparisons: its last act is to set the limit back to 0.
        running = false;
        thief.join();
        for (int i = 0; i < 4 && !wrong; ++i) compare(*hosts[random() % hosts.size()], random);
        const double seconds =
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        const int64_t memory = residentKilobytes() / 1024;
        // The memory after the first round is printed beside each later figure, so that a leak
        // shows as steady growth.
        if (done == 0) first = memory;
        std::printf(
            "%6d requests, %5.0f s: %ld depths, %ld pictures, %ld fusions, %ld refused; %ld compared; "
            "%ld MB, first %ld\n",
            done + kRound, seconds, long{depths}, long{pictures}, long{fusions}, long{failures},
            long{compared}, long{memory}, long{first});
        std::fflush(stdout);
    }
    return wrong != 0;
}
