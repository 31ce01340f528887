// Numbers and records of the OpenCL interface.
#pragma once

#include "tovalin/toolkit/opencl.h"

// The driver reads these records by position, so the fields must keep the order and width of the
// standard's own structs.
struct _cl_image_format {
    cl_uint order, type;
};

struct _cl_image_desc {
    cl_uint type;
    size_t width, height, depth, arraySize, rowPitch, slicePitch;
    cl_uint mipLevels, samples;
    cl_mem buffer;
};

namespace tov::nn::opencl {

enum : cl_int { CL_SUCCESS = 0, CL_BUILD_PROGRAM_FAILURE = -11, CL_INVALID_VALUE = -30 };

// The values serve different parameters of the interface, so equal ones don't clash: 4 is a
// read-only buffer among the memory flags and a GPU among the device types. Within one parameter
// they are bits to be joined with |.
enum : cl_bitfield {
    CL_MAP_READ = 1,
    CL_MAP_WRITE = 2,
    CL_MEM_READ_WRITE = 1,
    CL_MEM_READ_ONLY = 4,
    CL_MEM_ALLOC_HOST_PTR = 16,  ///< where the host can map it
    CL_DEVICE_TYPE_GPU = 4,
    CL_DEVICE_TYPE_ALL = 0xffffffff,
};

enum : cl_uint {
    CL_DEVICE_NAME = 0x102b,
    CL_DEVICE_VENDOR = 0x102c,
    CL_DEVICE_VERSION = 0x102f,
    CL_BUFFER_CREATE_TYPE_REGION = 0x1220,
    CL_RGBA = 0x10b5,
    CL_HALF_FLOAT = 0x10dd,
    CL_FLOAT = 0x10de,
    CL_MEM_OBJECT_IMAGE2D = 0x10f1,
    CL_MEM_OBJECT_IMAGE3D = 0x10f3,
    CL_PROGRAM_BINARY_SIZES = 0x1165,
    CL_PROGRAM_BINARIES = 0x1166,
    CL_PROGRAM_BUILD_LOG = 0x1183,
    CL_KERNEL_WORK_GROUP_SIZE = 0x11b0,
    CL_PROFILING_COMMAND_START = 0x1282,
    CL_PROFILING_COMMAND_END = 0x1283,
};

/// Qualcomm's properties of a context.
enum : intptr_t {
    // Property lists are keys and values in turn, ended by 0, all as intptr_t.
    CL_CONTEXT_PERF_HINT_QCOM = 0x40c2,
    CL_PERF_HINT_HIGH_QCOM = 0x40c3,
    CL_CONTEXT_PRIORITY_HINT_QCOM = 0x40c9,
    CL_PRIORITY_HINT_LOW_QCOM = 0x40cc,
};

}  // namespace tov::nn::opencl
