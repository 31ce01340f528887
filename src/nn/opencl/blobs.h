// Tensors on the device: objects for their records, copies from and to the host.
//
// What a record's `layout` says decides how its elements lie there: plain planes, weights, or a vector with
// one number for each channel. Its first three `device_dims` are the extents of the object.
#pragma once

#include "nn/graph/graph.h"
#include "nn/opencl/data.h"

namespace tov::nn::opencl {

enum MemoryKind : uint32_t { kPlanes = 0, kWeights = 1, kVector = 2 };

/// Rows, planes and images of elements, with their distances in elements.
struct Pitches {
    uint64_t row, plane, batch;
};
struct HostBox {
    uint32_t elementBytes;
    uint32_t w, h, c, n;
};

inline uint32_t up4(uint32_t x) { return (x + 3) / 4 * 4; }

inline OclData* dataOf(const TovN_Blob_Stru& blob) { return reinterpret_cast<OclData*>(blob.data); }

/// The extents that a tensor of planes needs.
void setExtents(TovN_Blob_Stru& blob);
/// Whether its sizes stay within them.
bool withinExtents(const TovN_Blob_Stru& blob);

}  // namespace tov::nn::opencl

TOV_C_BEGIN

/// All of these return null if the driver fails, or for a kind that isn't stored.
TOV_API tov::nn::opencl::OclData* TovN_Ocl_NewBlobData(uint32_t kind, uint32_t type, uint32_t x, uint32_t y,
                                                       uint32_t z);
/// Over a part of the parent, for buffers only.
TOV_API tov::nn::opencl::OclData* TovN_Ocl_NewBlobDataIn(tov::nn::opencl::OclData* parent, uint64_t offset,
                                                         uint32_t kind, uint32_t type, uint32_t x, uint32_t y,
                                                         uint32_t z);
TOV_API tov::nn::opencl::OclData* TovN_Ocl_NewBuffer(uint32_t type, uint32_t x, uint32_t y, uint32_t z,
                                                     uint32_t alignX, uint32_t alignY, uint32_t alignZ);
/// Images where the device stores tensors so. An alignment of 0 asks for that of weights.
TOV_API tov::nn::opencl::OclData* TovN_Ocl_NewImage2D(uint32_t type, uint32_t x, uint32_t y, uint32_t z,
                                                      uint32_t alignX, uint32_t alignY, uint32_t alignZ);
TOV_API tov::nn::opencl::OclData* TovN_Ocl_NewImage3D(uint32_t type, uint32_t x, uint32_t y, uint32_t z,
                                                      uint32_t alignX, uint32_t alignY, uint32_t alignZ);
TOV_API cl_mem TovN_Ocl_GetMem(const tov::nn::opencl::OclData* data);
TOV_API void TovN_Ocl_DeleteData(tov::nn::opencl::OclData* data);

/// 0 for a tensor without an object.
TOV_API uint32_t TovN_Ocl_BlobRowPitch(const tov::nn::TovN_Blob_Stru* blob);
TOV_API uint32_t TovN_Ocl_BlobSlicePitch(const tov::nn::TovN_Blob_Stru* blob);

/// What lies between the copied elements becomes 0. 1 if the object can't be written.
TOV_API uint32_t TovN_Ocl_UploadPadded(const tov::nn::opencl::HostBox* box, const void* source,
                                       const tov::nn::opencl::Pitches* from, tov::nn::opencl::OclData* data,
                                       const tov::nn::opencl::Pitches* to);
/// Waits for the kernels before it. 1 if the object can't be read.
TOV_API uint32_t TovN_Ocl_DownloadPadded(const tov::nn::opencl::HostBox* box, tov::nn::opencl::OclData* data,
                                         const tov::nn::opencl::Pitches* from, void* target,
                                         const tov::nn::opencl::Pitches* to);

TOV_API uint16_t TovN_Ocl_FloatToHalf(float x);
TOV_API float TovN_Ocl_HalfToFloat(uint16_t half);

TOV_API int TovN_Ocl_InitContext(void);
TOV_API int TovN_Ocl_UninitContext(void);
TOV_API int TovN_Ocl_IsBufferMode(void);
/// Waits for the queue.
TOV_API cl_int TovN_Ocl_Finish(void);
TOV_API void TovN_Ocl_NowMicros(uint64_t* time);
/// Writes a tensor's elements as text below ./brio_ocl_dump, for looking at networks by hand.
TOV_API void TovN_Ocl_DumpBlob(const tov::nn::TovN_Blob_Stru* blob, const char* name);

TOV_C_END
