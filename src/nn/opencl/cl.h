// Numbers and records of the OpenCL interface.
#pragma once

#include "tovalin/opencl.h"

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

enum : cl_int { kClSuccess = 0, kClBuildFailure = -11, kClInvalidValue = -30 };

enum : cl_bitfield {
    kClMapReadWrite = 3,
    kClReadOnly = 4,
    kClReadWriteHostMemory = 17,  ///< read and write, allocated where the host can map it
    kClDeviceGpu = 4,
    kClDeviceAll = 0xffffffff,
};

enum : cl_uint {
    kClDeviceName = 0x102b,
    kClDeviceVendor = 0x102c,
    kClDeviceVersion = 0x102f,
    kClBufferRegion = 0x1220,
    kClRgba = 0x10b5,
    kClHalfFloat = 0x10dd,
    kClFloat = 0x10de,
    kClImage2D = 0x10f1,
    kClImage3D = 0x10f3,
    kClBuildLog = 0x1183,
    kClKernelWorkGroupSize = 0x11b0,
    kClProfilingStart = 0x1282,
    kClProfilingEnd = 0x1283,
};

}  // namespace tov::nn::opencl
