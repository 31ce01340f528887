// Kernels: OclKernel is one of a program; operators reach theirs through a slot in their record in the graph.
//
//     TovN_Ocl_CreateKernel(&slot, "relu", kFloat32);
//     TovN_Ocl_SetArg(&slot, sizeof memory, &memory);   // argument 0, then 1, ...
//     if (TovN_Ocl_SetWorkSize(&slot, w, h, d, c, n) != 0) ...
//     if (TovN_Ocl_RunKernel(&slot) != 0) ...
#pragma once

#include <string>
#include <vector>

#include "nn/opencl/context.h"
#include "tovalin/export.h"

namespace tov::nn::opencl {

class OclKernel {
  public:
    explicit OclKernel(bool half);
    ~OclKernel() { (void)Release(); }
    OclKernel(const OclKernel&) = delete;
    OclKernel& operator=(const OclKernel&) = delete;

    /// Kernel `index` of the program for an operator.
    bool Create(const char* operatorName, uint32_t index);
    bool SetArg(uint32_t index, size_t size, const void* value);
    /// Sizes along width, height, depth, channels, images. False also after an argument that the device
    /// refused: the kernel would run with the one before.
    bool SetGlobalSize(const int32_t work[5]);
    /// With a 0 the driver chooses, and where the size doesn't divide the global one or is too large for it.
    bool SetLocalSize(const int32_t local[3]);
    /// That the device lets a work group of this kernel have.
    size_t mostItems() const;
    /// Behind everything in the queue. Does nothing before there is a size.
    bool Enqueue();
    bool Release();

    /// Creates the kernels that Profile() compares: all of the program.
    bool PrepareTuning();
    /// The best local size of kernel `index` and its time in microseconds. The context's queue must measure
    /// times. False beyond the last kernel.
    bool Profile(uint32_t index, const int32_t work[5], int32_t local[3], uint64_t* time);
    /// Runs the kernel once, and waits for it.
    bool Profile();

    bool created() const { return kernel_ != nullptr; }
    const std::string& name() const { return name_; }

  private:
    struct Argument {
        size_t size;
        uint8_t value[8];
    };
    bool timed(cl_kernel kernel, const size_t* global, const size_t* local, uint64_t* nanoseconds);

    OclContext& context_;
    std::string name_, suffix_;
    cl_kernel kernel_ = nullptr;
    const ProgramPack* program_ = nullptr;
    const gpu::Parallelism* unit_ = nullptr;
    size_t global_[3] = {}, local_[3] = {};
    bool sized_ = false, ownLocal_ = false, refused_ = false;
    std::vector<cl_kernel> variants_;
    Argument arguments_[48] = {};  ///< for the variants
};

/// Part of the operators' records in a graph.
#pragma pack(push, 1)
struct KernelSlot {
    OclKernel* kernel;  ///< run time
    uint32_t x, y, z1;  ///< the first work that the kernel had, for tuning
    uint32_t local[3];  ///< 0: the driver's choice
    uint32_t variant;   ///< kernel of the program
    uint32_t next;      ///< argument
    uint32_t z0, z2;
};
#pragma pack(pop)
static_assert(sizeof(KernelSlot) == 48);

}  // namespace tov::nn::opencl

TOV_C_BEGIN

/// Leaves a null kernel if there is none. `type` is that of the tensors.
TOV_API void TovN_Ocl_CreateKernel(tov::nn::opencl::KernelSlot* slot, const char* name, uint32_t type);
TOV_API void TovN_Ocl_SetArg(tov::nn::opencl::KernelSlot* slot, uint32_t size, const void* value);
/// Width, height, depth, channels, images; 0 for depth and images is 1. -1 without a kernel or for an empty
/// work.
TOV_API int32_t TovN_Ocl_SetWorkSize(tov::nn::opencl::KernelSlot* slot, uint32_t x, uint32_t y, uint32_t z0,
                                     uint32_t z1, uint32_t z2);
/// -1 if the device refuses it. Without a kernel there is nothing to do.
TOV_API int32_t TovN_Ocl_RunKernel(tov::nn::opencl::KernelSlot* slot);
TOV_API void TovN_Ocl_ReleaseKernel(tov::nn::opencl::KernelSlot* slot);
/// Chooses the fastest variant and local size for the first work that the slot had.
TOV_API void TovN_Ocl_TuneKernel(tov::nn::opencl::KernelSlot* slot);
/// Null without a kernel.
TOV_API const char* TovN_Ocl_KernelName(const tov::nn::opencl::KernelSlot* slot);

TOV_C_END
