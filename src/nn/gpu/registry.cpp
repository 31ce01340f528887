/*
 * Expands the list in programs.def twice: first to define each source text as an exported array,
 * then to build a table of names, texts, sizes and kernel parallelism. During static
 * initialisation a lambda walks that table and passes each row through a StringRegisterer into the
 * one StringRegistry, where GetStringPack finds it by name. The second expansion takes `sizeof` of
 * the arrays, so it has to follow the first.
 */
#include "nn/gpu/registry.h"

#include <iterator>

#include "tovalin/export.h"

namespace tov::nn::gpu {

// The registry is built on the first call, so it exists for registrations made during static
// initialisation, whatever order the source files are initialised in.
StringRegistry& StringRegistry::Registry() {
    static StringRegistry g_registry_;
    return g_registry_;
}

void StringRegistry::AddStringPack(const char* name, const char* bytes, int64_t size,
                                   const std::vector<Parallelism>& kernels) {
    packs_.try_emplace(name, StringPack{bytes, size, kernels});
}

const StringPack* StringRegistry::GetStringPack(std::string_view name) const {
    const auto found = packs_.find(name);
    return found == packs_.end() ? nullptr : &found->second;
}

void StringRegisterer::StoreParallelism(const Parallelism& kernel) { kernels_.push_back(kernel); }

StringRegisterer::StringRegisterer(const char* name, const char* bytes, int64_t size, const Parallelism& k0) {
    // AddStringPack copies `kernels_`, so each kernel has to be stored before that call; one
    // stored later wouldn't reach the registry.
    StoreParallelism(k0);
    StringRegistry::Registry().AddStringPack(name, bytes, size, kernels_);
}
StringRegisterer::StringRegisterer(const char* name, const char* bytes, int64_t size, const Parallelism& k0,
                                   const Parallelism& k1) {
    StoreParallelism(k0);
    StoreParallelism(k1);
    StringRegistry::Registry().AddStringPack(name, bytes, size, kernels_);
}
StringRegisterer::StringRegisterer(const char* name, const char* bytes, int64_t size, const Parallelism& k0,
                                   const Parallelism& k1, const Parallelism& k2) {
    StoreParallelism(k0);
    StoreParallelism(k1);
    StoreParallelism(k2);
    StringRegistry::Registry().AddStringPack(name, bytes, size, kernels_);
}

}  // namespace tov::nn::gpu

// Each program is a symbol of its own name.
#define DEFINE(name, value) "#define " name " " #value "\n"
#define WINDOW(h, w, sh, sw, dh, dw) \
    DEFINE("KERNEL_H", h)            \
    DEFINE("KERNEL_W", w)            \
    DEFINE("STRIDE_H", sh) DEFINE("STRIDE_W", sw) DEFINE("DILATION_H", dh) DEFINE("DILATION_W", dw)
#define PADS(left, right, top, bottom) DEFINE("PAD_LEFT", left) DEFINE("PAD_TOP", top)
#define VOLUME(d, h, w, sd, sh, sw, dd, dh, dw) \
    DEFINE("KERNEL_D", d) DEFINE("STRIDE_D", sd) DEFINE("DILATION_D", dd) WINDOW(h, w, sh, sw, dh, dw)

// One use makes ten programs, a plain and a HALF one for each of five packs: the name `a` gives
// a_image_arm64_adreno_640, a_image_half_arm64_adreno_640 and so on.
#define PACKS(name, kernel, geometry, images, buffers)                                                 \
    BOTH(name, _image, _arm64_adreno_640, "#define IMAGE\n" DEFINE("OP_" #kernel, 1) geometry, images) \
    BOTH(name, _buffer, _arm64_mali_g76_pos, DEFINE("OP_" #kernel, 1) geometry, buffers)               \
    BOTH(name, _buffer, _arm64_mali_g76_qos, DEFINE("OP_" #kernel, 1) geometry, buffers)               \
    BOTH(name, _buffer, _arm64_mali_g77_qos, DEFINE("OP_" #kernel, 1) geometry, buffers)               \
    BOTH(name, _buffer, _arm64_mali_g77_ros, DEFINE("OP_" #kernel, 1) geometry, buffers)
#define BOTH(name, storage, pack, text, kernels) \
    ONE(name##storage##pack, text, kernels)      \
    ONE(name##storage##_half##pack, "#define HALF\n" text, kernels)
#define PROGRAM PACKS

// A const array at namespace scope would have internal linkage; the extern declaration ahead of it
// makes the symbol visible outside.
#define ONE(name, text, kernels)          \
    extern "C" TOV_API const char name[]; \
    constinit const char name[] = text;
#include "nn/gpu/programs.def"
#undef ONE

namespace tov::nn::gpu {
namespace {

struct Program {
    const char *name, *bytes;
    int64_t size;
    Parallelism kernels[3];  ///< unused ones are 0
};

#define P(...)          \
    {                   \
        { __VA_ARGS__ } \
    }
// `kernels` arrives in parentheses, which hold its commas together as one macro argument; WORK
// takes them off.
#define WORK(...) __VA_ARGS__
// The size leaves out the terminating zero.
#define ONE(name, text, kernels) {#name, name, sizeof name - 1, {WORK kernels}},
constexpr Program kPrograms[] = {
#include "nn/gpu/programs.def"
};

[[maybe_unused]] const auto registered = [] {
    std::vector<StringRegisterer> all;
    all.reserve(std::size(kPrograms));
    for (const Program& p : kPrograms) {
        const Parallelism* const k = p.kernels;
        // A kernel counts as used if its first unit isn't 0. Testing from the last one down finds
        // how many there are: first units 4, 1, 0 register two kernels.
        if (k[2].unit[0]) {
            all.emplace_back(p.name, p.bytes, p.size, k[0], k[1], k[2]);
        } else if (k[1].unit[0]) {
            all.emplace_back(p.name, p.bytes, p.size, k[0], k[1]);
        } else {
            all.emplace_back(p.name, p.bytes, p.size, k[0]);
        }
    }
    return all;
}();

}  // namespace
}  // namespace tov::nn::gpu
