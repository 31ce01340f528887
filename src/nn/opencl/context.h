// The one OpenCL context of the process: a device, its queue, and the programs built so far. Nets count their
// use of it. All their kernels run one after another in the one queue.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "nn/gpu/registry.h"
#include "nn/opencl/cl.h"

namespace tov::nn::opencl {

enum class Vendor : uint32_t { unknown, intel, nvidia, amd, qualcomm, arm, imagination, vivante };

/// A program as built for the device.
struct ProgramPack {
    std::string name;  ///< without the part that says for which device
    cl_program program;
    const gpu::StringPack* source;
    ProgramPack* next;
};

class OclContext {
  public:
    static OclContext& Global();

    /// Whether the context can be used. Call Uninit() in either case.
    bool Init();
    bool Uninit();

    /// Builds it at the first call. Null if there is no such program or it can't be built; then
    /// ./build_error.log says why.
    const ProgramPack* GetProgram(const std::string& name);

    // The steps of Init().
    bool GetPlatformID(uint32_t index);
    bool GetDeviceID(uint32_t index);
    bool GetDeviceInfo();
    bool CreateContext();
    bool CreateCommandQueue();
    bool CreateProgramPack();
    bool SetCpuAffinity() { return true; }

    cl_platform_id platform = nullptr;
    cl_device_id device = nullptr;
    cl_context context = nullptr;
    cl_command_queue queue = nullptr;
    Vendor vendor = Vendor::unknown;
    uint32_t images = 0;  ///< whether tensors are images here, or buffers
    std::string packSuffix;

  private:
    const ProgramPack* CreateProgram(const std::string& name);
    const gpu::StringPack* sourceOf(const std::string& name) const;
    /// Null if it can't be built.
    cl_program build(const gpu::StringPack& source) const;
    bool finish(cl_program program) const;
    void keepBinary(const ProgramPack& pack);
    void release();

    ProgramPack* programs_ = nullptr;
    /// What the driver made of sources. Nets may be there for one picture only, and compiling takes far
    /// longer than their run.
    std::map<const gpu::StringPack*, std::vector<unsigned char>> binaries_;
};

/// What a device says about itself.
struct DeviceIdentity {
    Vendor vendor;
    std::string name, version, board, release;  ///< the last two are the system's
};

/// By the vendor's name; `unknown` for others.
Vendor vendorOf(const std::string& name);
/// The end of the names of the programs that are tuned for a device.
std::string packSuffixFor(const DeviceIdentity& device);

}  // namespace tov::nn::opencl
