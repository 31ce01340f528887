#include "nn/opencl/kernel.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <new>
#include <utility>

#include "nn/graph/graph.h"

namespace tov::nn::opencl {
namespace {

cl_kernel createKernel(cl_program program, size_t index) {
    cl_int error = CL_INVALID_VALUE;
    const std::string entry = "encrypted_kernel_name_" + std::to_string(index);
    const cl_kernel kernel = clCreateKernelBrio(program, entry.c_str(), &error);
    return error == CL_SUCCESS ? kernel : nullptr;
}

/// Items that a work group may have. 0 if the device doesn't say.
size_t groupLimit(cl_kernel kernel, cl_device_id device) {
    size_t most = 0;
    const cl_int status =
        clGetKernelWorkGroupInfoBrio(kernel, device, CL_KERNEL_WORK_GROUP_SIZE, sizeof most, &most, nullptr);
    return status == CL_SUCCESS ? most : 0;
}

void spread(const int32_t work[5], const gpu::Parallelism& by, size_t global[3]) {
    const auto items = [&](int i) { return (int64_t{work[i]} + by.unit[i] - 1) / by.unit[i]; };
    global[0] = static_cast<size_t>(items(0));
    global[1] = static_cast<size_t>(items(1));
    global[2] = static_cast<size_t>(items(2) * items(3) * items(4));
}

}  // namespace

OclKernel::OclKernel(bool half) : context_(OclContext::Global()) {
    suffix_ = context_.images ? "_image" : "_buffer";
    if (half) suffix_ += "_half";
}

bool OclKernel::Create(const char* operatorName, uint32_t index) try {
    if (kernel_) return true;
    name_ = operatorName + suffix_;
    program_ = context_.GetProgram(name_);
    // Graphs store the index, for programs that may have been others.
    if (!program_ || index >= program_->source->kernels.size()) return false;
    unit_ = &program_->source->kernels[index];
    kernel_ = createKernel(program_->program, index);
    return kernel_ != nullptr;
} catch (const std::bad_alloc&) {
    return false;
}

bool OclKernel::SetArg(uint32_t index, size_t size, const void* value) {
    if (!kernel_) return true;
    if (index < std::size(arguments_) && size <= sizeof(Argument::value)) {
        arguments_[index].size = size;
        std::memcpy(arguments_[index].value, value, size);
    }
    const bool taken = clSetKernelArgBrio(kernel_, index, size, value) == CL_SUCCESS;
    refused_ = refused_ || !taken;
    return taken;
}

bool OclKernel::SetGlobalSize(const int32_t work[5]) {
    if (std::exchange(refused_, false) || !unit_ ||
        std::any_of(work, work + 5, [](int32_t w) { return w <= 0; }))
        return false;
    spread(work, *unit_, global_);
    sized_ = true;
    return true;
}

bool OclKernel::SetLocalSize(const int32_t local[3]) {
    constexpr size_t kQualcomm = 4;
    const bool given = std::all_of(local, local + 3, [](int32_t l) { return l > 0; });
    ownLocal_ = given || context_.vendor == Vendor::qualcomm;
    for (int i = 0; i < 3; ++i) {
        local_[i] = given ? std::min(static_cast<size_t>(local[i]), global_[i]) : kQualcomm;
        // Drivers refuse groups that don't divide the work evenly.
        ownLocal_ = ownLocal_ && global_[i] % local_[i] == 0;
    }
    // Graphs may come with sizes that suited another device.
    ownLocal_ = ownLocal_ && local_[0] * local_[1] * local_[2] <= mostItems();
    return true;
}

size_t OclKernel::mostItems() const { return std::max<size_t>(groupLimit(kernel_, context_.device), 1); }

bool OclKernel::Enqueue() {
    if (!kernel_ || !sized_) return true;
    return clEnqueueNDRangeKernelBrio(context_.queue, kernel_, 3, nullptr, global_,
                                      ownLocal_ ? local_ : nullptr, 0, nullptr, nullptr) == CL_SUCCESS &&
           clFlushBrio(context_.queue) == CL_SUCCESS;
}

bool OclKernel::Release() {
    for (const cl_kernel k : variants_) (void)clReleaseKernelBrio(k);
    variants_.clear();
    if (!kernel_) return true;
    const bool released = clReleaseKernelBrio(kernel_) == CL_SUCCESS;
    kernel_ = nullptr;
    return released;
}

bool OclKernel::PrepareTuning() try {
    if (!program_) return false;
    for (size_t i = variants_.size(); i < program_->source->kernels.size(); ++i) {
        const cl_kernel kernel = createKernel(program_->program, i);
        if (!kernel) return false;
        variants_.push_back(kernel);
    }
    for (const cl_kernel kernel : variants_) {
        for (cl_uint i = 0; i < std::size(arguments_) && arguments_[i].size > 0; ++i) {
            if (clSetKernelArgBrio(kernel, i, arguments_[i].size, arguments_[i].value) != CL_SUCCESS)
                return false;
        }
    }
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

bool OclKernel::timed(cl_kernel kernel, const size_t* global, const size_t* local, uint64_t* nanoseconds) {
    cl_event event = nullptr;
    if (clEnqueueNDRangeKernelBrio(context_.queue, kernel, 3, nullptr, global, local, 0, nullptr, &event) !=
        CL_SUCCESS) {
        return false;
    }
    cl_ulong begin = 0, end = 0;
    const bool measured =
        clFlushBrio(context_.queue) == CL_SUCCESS && clWaitForEventsBrio(1, &event) == CL_SUCCESS &&
        clGetEventProfilingInfoBrio(event, CL_PROFILING_COMMAND_START, sizeof begin, &begin, nullptr) ==
            CL_SUCCESS &&
        clGetEventProfilingInfoBrio(event, CL_PROFILING_COMMAND_END, sizeof end, &end, nullptr) == CL_SUCCESS;
    (void)clReleaseEventBrio(event);
    *nanoseconds = end - begin;
    return measured;
}

bool OclKernel::Profile(uint32_t index, const int32_t work[5], int32_t local[3], uint64_t* time) {
    if (index >= variants_.size() || !sized_) return false;
    const cl_kernel kernel = variants_[index];
    size_t global[3];
    spread(work, program_->source->kernels[index], global);
    uint64_t best = 0;
    if (!timed(kernel, global, nullptr, &best)) return false;
    const size_t most = groupLimit(kernel, context_.device);
    if (most == 0) return false;
    std::fill_n(local, 3, 0);
    size_t size[3];
    for (size[2] = 1; size[2] <= global[2]; size[2] *= 2) {
        for (size[1] = 1; size[1] <= global[1]; size[1] *= 2) {
            for (size[0] = 1; size[0] <= global[0]; size[0] *= 2) {
                uint64_t t = 0;
                if (size[0] * size[1] * size[2] > most || !timed(kernel, global, size, &t) || t >= best)
                    continue;
                best = t;
                std::copy_n(size, 3, local);
            }
        }
    }
    *time = best / 1000;
    return true;
}

bool OclKernel::Profile() {
    uint64_t time;
    return kernel_ && sized_ && timed(kernel_, global_, ownLocal_ ? local_ : nullptr, &time);
}

}  // namespace tov::nn::opencl

using namespace tov::nn;
using namespace tov::nn::opencl;

void TovN_Ocl_CreateKernel(KernelSlot* slot, const char* name, uint32_t type) {
    if (!slot || !name) return;
    auto* kernel = new (std::nothrow) OclKernel(type == kFloat16);
    if (kernel && !kernel->Create(name, slot->variant)) {
        delete kernel;
        kernel = nullptr;
    }
    slot->kernel = kernel;
}

void TovN_Ocl_SetArg(KernelSlot* slot, uint32_t size, const void* value) {
    if (slot && slot->kernel) (void)slot->kernel->SetArg(slot->next++, size, value);
}

int32_t TovN_Ocl_SetWorkSize(KernelSlot* slot, uint32_t x, uint32_t y, uint32_t z0, uint32_t z1,
                             uint32_t z2) {
    if (!slot || !slot->kernel || x == 0 || y == 0 || z1 == 0) return -1;
    z0 = z0 ? z0 : 1;
    z2 = z2 ? z2 : 1;
    if (!slot->x && !slot->y && !slot->z1 && !slot->z0 && !slot->z2) {
        slot->x = x;
        slot->y = y;
        slot->z1 = z1;
    }
    if (!slot->z0) slot->z0 = z0;
    if (!slot->z2) slot->z2 = z2;
    const uint32_t given[] = {x, y, z0, z1, z2};
    int32_t work[5], local[3];
    std::copy(std::begin(given), std::end(given), work);
    std::copy_n(slot->local, 3, local);
    return slot->kernel->SetGlobalSize(work) && slot->kernel->SetLocalSize(local) ? 0 : -1;
}

int32_t TovN_Ocl_RunKernel(KernelSlot* slot) {
    return !slot || !slot->kernel || slot->kernel->Enqueue() ? 0 : -1;
}

void TovN_Ocl_ReleaseKernel(KernelSlot* slot) {
    if (!slot) return;
    delete slot->kernel;
    slot->kernel = nullptr;
}

void TovN_Ocl_TuneKernel(KernelSlot* slot) {
    if (!slot || !slot->kernel || !slot->kernel->PrepareTuning()) return;
    const uint32_t first[] = {slot->x, slot->y, slot->z0, slot->z1, slot->z2};
    int32_t work[5], local[3];
    std::copy(std::begin(first), std::end(first), work);
    uint64_t time = 0, best = ~uint64_t{0};
    for (uint32_t i = 0; slot->kernel->Profile(i, work, local, &time); ++i) {
        if (time >= best) continue;
        best = time;
        slot->variant = i;
        std::copy_n(local, 3, slot->local);
    }
}

const char* TovN_Ocl_KernelName(const KernelSlot* slot) {
    return slot && slot->kernel ? slot->kernel->name().c_str() : nullptr;
}
