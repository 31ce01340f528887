/*
 * Sets up the shared OpenCL device, context and queue for the first user, builds programs on
 * demand, and tears all of it down after the last user. Init() runs its steps in a fixed order, as
 * each one uses handles or facts that earlier ones left in the object. GetProgram() looks in the
 * list of built programs, then tries a kept binary, then compiles source text put together from a
 * pack and the embedded kernels. Binaries are taken from the programs at teardown and outlive the
 * context. One mutex covers these entry points, and the private methods rely on their callers to
 * hold it.
 */
#include "nn/opencl/context.h"

#include <mutex>
#include <new>
#include <vector>

#include "base/file.h"
#include "nn/opencl/embedded.h"
#include "platform/device.h"

namespace tov::nn::opencl {
namespace {

/// Guards setting up, tearing down and building, never a kernel that runs.
std::mutex contextMutex;
uint32_t users = 0;

std::string deviceText(cl_device_id device, cl_uint what) {
    // Zeroed and one byte longer than the driver is told, so the text ends in 0 even if the answer
    // fills the room.
    char text[1024] = {};
    (void)clGetDeviceInfoBrio(device, what, sizeof text - 1, text, nullptr);
    return text;
}

/// All kernels of a program: one for each way to spread the work, with the same source.
std::string sourceText(const gpu::StringPack& pack) {
    constexpr const char* kUnits[] = {"UNIT_W", "UNIT_H", "UNIT_D", "UNIT_C", "UNIT_N"};
    const auto append = [](std::string& to, std::span<const uint8_t> text) {
        to.append(reinterpret_cast<const char*>(text.data()), text.size());
    };
    // The pack's text goes first, so that macros it defines hold in the shared sources behind it.
    std::string text(pack.bytes, static_cast<size_t>(pack.size));
    append(text, embedded::common);
    for (size_t i = 0; i < pack.kernels.size(); ++i) {
        // The sources are repeated for each kernel of the pack, so names need its number or they
        // would be defined twice: in the second round LOCAL(f) becomes f_1. The #undef lines are
        // there because the round before has left its own definitions.
        const std::string number = std::to_string(i);
        text += "\n#undef KERNEL\n#define KERNEL encrypted_kernel_name_" + number + "\n";
        text += "#undef LOCAL\n#define LOCAL(name) name##_" + number + "\n";
        // kUnits and `unit` go by the same index: unit[3] becomes UNIT_C.
        for (int k = 0; k < 5; ++k) {
            text += std::string("#undef ") + kUnits[k] + "\n#define " + kUnits[k] + " " +
                    std::to_string(pack.kernels[i].unit[k]) + "\n";
        }
        for (const auto& family :
             {embedded::convert, embedded::elementwise, embedded::conv, embedded::conv3d, embedded::deconv,
              embedded::padding, embedded::chain, embedded::layout, embedded::normalize,
              embedded::bilateral_slice, embedded::dense, embedded::pooling, embedded::priors,
              embedded::resample, embedded::winograd})
            append(text, family);
    }
    return text;
}

void writeBuildLog(cl_program program, cl_device_id device) {
    // The first query asks only for the length, the second fetches the text.
    size_t size = 0;
    (void)clGetProgramBuildInfoBrio(program, device, CL_PROGRAM_BUILD_LOG, 0, nullptr, &size);
    std::string log(size, '\0');
    (void)clGetProgramBuildInfoBrio(program, device, CL_PROGRAM_BUILD_LOG, size, log.data(), nullptr);
    writeFile("./build_error.log", log.data(), size);
}

}  // namespace

OclContext& OclContext::Global() {
    static OclContext g_context_;
    return g_context_;
}

bool OclContext::Init() try {
    const std::lock_guard lock(contextMutex);
    // Counted before anything can fail, so a failed Init() also needs its Uninit(), which releases
    // what was set up halfway. Later users don't retry: they go by the queue, the last handle that
    // the steps create.
    if (users++ > 0) return queue != nullptr;
    return LoadOpenCLLibraryBrio() && GetPlatformID(0) && GetDeviceID(0) && GetDeviceInfo() &&
           CreateContext() && CreateCommandQueue() && CreateProgramPack();
} catch (const std::bad_alloc&) {
    return false;
}

bool OclContext::Uninit() {
    const std::lock_guard lock(contextMutex);
    // A call without a user does nothing, and neither does one while others remain, apart from the
    // count.
    if (users == 0 || --users > 0) return true;
    release();
    UnloadOpenCLLibraryBrio();
    return true;
}

void OclContext::release() {
    while (programs_) {
        ProgramPack* const next = programs_->next;
        // The binary can only be read while the program exists. Pointers that GetProgram() gave
        // out are dead after this loop.
        keepBinary(*programs_);
        (void)clReleaseProgramBrio(programs_->program);
        delete programs_;
        programs_ = next;
    }
    if (queue) {
        (void)clFinishBrio(queue);
        (void)clReleaseCommandQueueBrio(queue);
    }
    if (context) (void)clReleaseContextBrio(context);
    if (device) (void)clReleaseDeviceBrio(device);
    // Cleared so that the next Init() starts anew and, should it stop halfway, nothing is released
    // twice. `binaries_` stays on purpose, for build() to use.
    queue = nullptr;
    context = nullptr;
    device = nullptr;
    platform = nullptr;
}

bool OclContext::GetPlatformID(uint32_t index) {
    cl_uint count = 0;
    if (clGetPlatformIDsBrio(0, nullptr, &count) != CL_SUCCESS || index >= count) return false;
    std::vector<cl_platform_id> all(count);
    if (clGetPlatformIDsBrio(count, all.data(), nullptr) != CL_SUCCESS) return false;
    platform = all[index];
    return true;
}

bool OclContext::GetDeviceID(uint32_t index) {
    for (const cl_bitfield type : {CL_DEVICE_TYPE_GPU, CL_DEVICE_TYPE_ALL}) {
        cl_uint count = 0;
        // Only a type without devices leads on to the next one. If there is one GPU and index is
        // 1, the method fails instead of searching among all devices.
        if (clGetDeviceIDsBrio(platform, type, 0, nullptr, &count) != CL_SUCCESS || count == 0) continue;
        std::vector<cl_device_id> all(count);
        if (index >= count || clGetDeviceIDsBrio(platform, type, count, all.data(), nullptr) != CL_SUCCESS) {
            return false;
        }
        device = all[index];
        return true;
    }
    return false;
}

bool OclContext::GetDeviceInfo() {
    vendor = vendorOf(deviceText(device, CL_DEVICE_VENDOR));
    // sourceOf() picks its fallback by this. A vendor that isn't known ends Init() here, before a
    // context exists.
    images = vendor == Vendor::qualcomm || vendor == Vendor::imagination;
    return vendor != Vendor::unknown;
}

bool OclContext::CreateContext() {
    // The screen comes first.
    constexpr intptr_t kHints[] = {CL_CONTEXT_PERF_HINT_QCOM, CL_PERF_HINT_HIGH_QCOM,
                                   CL_CONTEXT_PRIORITY_HINT_QCOM, CL_PRIORITY_HINT_LOW_QCOM, 0};
    // May run twice on Qualcomm: with the hints, then without properties if that failed. `error`
    // starts as a failure, so a driver that doesn't write it isn't taken for a success.
    const auto create = [&](const intptr_t* properties) {
        cl_int error = CL_INVALID_VALUE;
        context = clCreateContextBrio(properties, 1, &device, nullptr, nullptr, &error);
        return context && error == CL_SUCCESS;
    };
    // Old drivers don't know them, and refuse what they don't know.
    return (vendor == Vendor::qualcomm && create(kHints)) || create(nullptr);
}

bool OclContext::CreateCommandQueue() {
    cl_int error = CL_INVALID_VALUE;
    queue = clCreateCommandQueueBrio(context, device, 0, &error);
    return queue && error == CL_SUCCESS;
}

bool OclContext::CreateProgramPack() {
    packSuffix =
        packSuffixFor({vendor, deviceText(device, CL_DEVICE_NAME), deviceText(device, CL_DEVICE_VERSION),
                       systemProperty("ro.product.board"), systemProperty("ro.build.version.release")});
    return true;
}

const gpu::StringPack* OclContext::sourceOf(const std::string& name) const {
    const gpu::StringRegistry& registry = gpu::StringRegistry::Registry();
    // Devices that no pack is tuned for run one that stores tensors as they do.
    const char* const fallback = images ? "_arm64_adreno_640" : "_arm64_mali_g77_ros";
    // From the plain name to the tuned pack to the fallback; the first that has text wins. An
    // entry without bytes counts as absent.
    for (const std::string& suffix : {std::string(), packSuffix, std::string(fallback)}) {
        const gpu::StringPack* const pack = registry.GetStringPack(name + suffix);
        if (pack && pack->bytes) return pack;
    }
    return nullptr;
}

const ProgramPack* OclContext::GetProgram(const std::string& name) try {
    // Held while compiling too, so that two nets that want the same program don't build it twice.
    // Others wait meanwhile, even for programs that are ready. A failure isn't remembered: the
    // next call tries again.
    const std::lock_guard lock(contextMutex);
    for (const ProgramPack* p = programs_; p; p = p->next) {
        if (p->name == name) return p;
    }
    return CreateProgram(name);
} catch (const std::bad_alloc&) {
    return nullptr;
}

const ProgramPack* OclContext::CreateProgram(const std::string& name) {
    const gpu::StringPack* const source = sourceOf(name);
    const cl_program program = source ? build(*source) : nullptr;
    if (!program) return nullptr;
    // Becomes the new head of the list. `source` goes along because keepBinary() files the binary
    // under it.
    auto* const made = new (std::nothrow) ProgramPack{name, program, source, programs_};
    if (!made) {
        (void)clReleaseProgramBrio(program);
        return nullptr;
    }
    programs_ = made;
    return made;
}

cl_program OclContext::build(const gpu::StringPack& source) const {
    cl_int error = CL_INVALID_VALUE;
    // A binary still has to be built for the device, but that spares the compiler's work on the
    // source. If the driver refuses it, finish() has released the program, and the source is used
    // as if there were no binary.
    if (const auto kept = binaries_.find(&source); kept != binaries_.end()) {
        const size_t size = kept->second.size();
        const unsigned char* binary = kept->second.data();
        const cl_program program =
            clCreateProgramWithBinaryBrio(context, 1, &device, &size, &binary, nullptr, &error);
        if (program && finish(program)) return program;
    }
    const std::string text = sourceText(source);
    const char* start = text.c_str();
    const size_t length = text.size();
    const cl_program program = clCreateProgramWithSourceBrio(context, 1, &start, &length, &error);
    return program && finish(program) ? program : nullptr;
}

/// Builds it, or releases it.
bool OclContext::finish(cl_program program) const {
    const cl_int error = clBuildProgramBrio(program, 1, &device, "", nullptr, nullptr);
    if (error == CL_SUCCESS) return true;
    // The log belongs to the program and must be read before the release. After false the caller
    // must not touch the handle again.
    if (error == CL_BUILD_PROGRAM_FAILURE) writeBuildLog(program, device);
    (void)clReleaseProgramBrio(program);
    return false;
}

void OclContext::keepBinary(const ProgramPack& pack) try {
    size_t size = 0;
    // One size and one pointer are enough for the queries, since programs are built for a single
    // device. A source that already has a binary keeps it.
    if (binaries_.contains(pack.source) ||
        clGetProgramInfoBrio(pack.program, CL_PROGRAM_BINARY_SIZES, sizeof size, &size, nullptr) !=
            CL_SUCCESS ||
        size == 0) {
        return;
    }
    std::vector<unsigned char> binary(size);
    unsigned char* to = binary.data();
    if (clGetProgramInfoBrio(pack.program, CL_PROGRAM_BINARIES, sizeof to, &to, nullptr) == CL_SUCCESS)
        binaries_[pack.source] = std::move(binary);
} catch (const std::bad_alloc&) {
    // The next net compiles it again.
}

}  // namespace tov::nn::opencl
