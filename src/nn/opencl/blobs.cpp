/*
 * Creates the memory behind blobs, copies pictures in and out of it and tells how it's laid out. A
 * blob's kind is first mapped to a form of storage, and the context's `images` then decides
 * whether planes and weights become OpenCL images or plain buffers. Pitches follow the same
 * choice, so code that walks mapped memory has to ask for them and not work them out from the
 * sizes. The functions without a namespace are the interface to the rest of the engine and mostly
 * report failure as null or a number.
 */
#include "nn/opencl/blobs.h"

#include <sys/stat.h>

#include <chrono>
#include <cstdio>
#include <cstring>
#include <new>

#include "base/file.h"
#include "nn/gpu/half.h"

namespace tov::nn::opencl {
namespace {

// What a blob needs, not what it gets: planes and weights are images or buffers depending on the
// context, a vector is always a buffer.
enum class Storage { none, planes, weights, vector };

Storage storageOf(uint32_t kind) {
    switch (kind) {
        case 0:
        case 4:
        case 16:
        case 17:
        case 18:
        case 19:
            return Storage::planes;
        case 1:
        case 3:
        case 15:
        case 20:
            return Storage::weights;
        case 2:
            return Storage::vector;
        // Callers answer an unknown kind with null or a pitch of 0.
        default:
            return Storage::none;
    }
}

template <class T>
OclData* made(uint32_t type, const Extent& extent) {
    OclData* const data = new (std::nothrow) T;
    // Create returns true on success. A failed allocation leaves by this line too, as null.
    if (!data || data->Create(type, extent)) return data;
    delete data;
    return nullptr;
}

bool images() { return OclContext::Global().images != 0; }

Extent weightExtent(uint32_t x, uint32_t y, uint32_t z) {
    // Depth is always padded to a multiple of 4, width only for images and only if it isn't 1. So
    // 3 x 3 x 10 takes 4 x 3 x 12 as an image and 3 x 3 x 12 as a buffer.
    return {x, y, z, images() && x != 1 ? 4u : 1u, 1, 4};
}

// Calls f(slice, y, x) with x running fastest. Batches, channels and `planes` are counted through
// in one slice number, which is in 64 bits because it's a product of three sizes.
template <class F>
void forElements(const TovN_Blob_Stru& blob, uint32_t planes, F f) {
    const int32_t* const d = blob.dims;
    for (int64_t slice = 0; slice < int64_t{d[0]} * d[1] * planes; ++slice) {
        for (int32_t y = 0; y < d[2]; ++y) {
            for (int32_t x = 0; x < d[3]; ++x) f(slice, y, x);
        }
    }
}

}  // namespace

// Width, height and channels are each rounded up to a multiple of 4. One picture of 3 channels, 30
// rows and 50 columns gets 52 x 32 x 4.
void setExtents(TovN_Blob_Stru& blob) {
    const auto size = [&](int i) { return static_cast<uint32_t>(blob.dims[i]); };
    blob.device_dims[0] = up4(size(3));
    blob.device_dims[1] = up4(size(2));
    blob.device_dims[2] = size(0) * size(4) * up4(size(1));
}

// Tells whether the blob's present sizes still fit the extents set earlier, so that its memory can
// stay. It multiplies in 64 bits, so that a large count isn't cut off before it's compared.
bool withinExtents(const TovN_Blob_Stru& blob) {
    const auto size = [&](int i) { return static_cast<uint64_t>(blob.dims[i]); };
    return size(3) <= blob.device_dims[0] && size(2) <= blob.device_dims[1] &&
           size(0) * size(1) * size(4) <= blob.device_dims[2];
}

}  // namespace tov::nn::opencl

using namespace tov::nn;
using namespace tov::nn::opencl;

OclData* TovN_Ocl_NewBlobData(uint32_t kind, uint32_t type, uint32_t x, uint32_t y, uint32_t z) {
    switch (storageOf(kind)) {
        case Storage::planes:
            return TovN_Ocl_NewImage3D(type, x, y, z, 4, 4, 4);
        case Storage::weights:
            // Zeros leave the alignment to weightExtent.
            return TovN_Ocl_NewImage2D(type, x, y, z, 0, 0, 0);
        case Storage::vector:
            return TovN_Ocl_NewBuffer(type, x, y, z, 1, 1, 4);
        default:
            return nullptr;
    }
}

// Makes a blob inside the parent's memory, starting at `offset`. With images in use that works for
// vectors only, since planes and weights would have to be images there. The alignments are those
// that the blob would get in a buffer of its own.
OclData* TovN_Ocl_NewBlobDataIn(OclData* parent, uint64_t offset, uint32_t kind, uint32_t type, uint32_t x,
                                uint32_t y, uint32_t z) {
    const Storage storage = storageOf(kind);
    if (!parent || storage == Storage::none || (images() && storage != Storage::vector)) return nullptr;
    const Extent extent = storage == Storage::planes ? Extent{x, y, z, 4, 4, 4} : Extent{x, y, z, 1, 1, 4};
    OclData* const data = new (std::nothrow) OclDataBuffer;
    if (!data || data->Create(type, extent, offset, parent->GetData())) return data;
    delete data;
    return nullptr;
}

OclData* TovN_Ocl_NewBuffer(uint32_t type, uint32_t x, uint32_t y, uint32_t z, uint32_t alignX,
                            uint32_t alignY, uint32_t alignZ) {
    return made<OclDataBuffer>(type, {x, y, z, alignX, alignY, alignZ});
}

OclData* TovN_Ocl_NewImage2D(uint32_t type, uint32_t x, uint32_t y, uint32_t z, uint32_t alignX,
                             uint32_t alignY, uint32_t alignZ) {
    // One 0 among the three is enough to drop the other two as well.
    const bool given = alignX && alignY && alignZ;
    const Extent extent = given ? Extent{x, y, z, alignX, alignY, alignZ} : weightExtent(x, y, z);
    return images() ? made<OclDataImage2D>(type, extent) : made<OclDataBuffer>(type, extent);
}

OclData* TovN_Ocl_NewImage3D(uint32_t type, uint32_t x, uint32_t y, uint32_t z, uint32_t alignX,
                             uint32_t alignY, uint32_t alignZ) {
    const Extent extent{x, y, z, alignX, alignY, alignZ};
    return images() ? made<OclDataImage3D>(type, extent) : made<OclDataBuffer>(type, extent);
}

cl_mem TovN_Ocl_GetMem(const OclData* data) { return data ? data->GetData() : nullptr; }
void TovN_Ocl_DeleteData(OclData* data) { delete data; }

// Counted in elements, not bytes. Planes in a buffer have the padded width from setExtents, so 50
// columns give 52; anything else asks the data object. A blob without data or of an unknown kind
// gives 0.
uint32_t TovN_Ocl_BlobRowPitch(const TovN_Blob_Stru* blob) {
    if (!blob || !blob->data) return 0;
    const Storage storage = storageOf(blob->layout);
    if (storage == Storage::none) return 0;
    return storage == Storage::planes && !images() ? blob->device_dims[0] : dataOf(*blob)->GetRowPitch();
}

uint32_t TovN_Ocl_BlobSlicePitch(const TovN_Blob_Stru* blob) {
    if (!blob || !blob->data) return 0;
    const Storage storage = storageOf(blob->layout);
    if (storage == Storage::none) return 0;
    // Padded width times padded height, such as 52 * 32 = 1664 elements.
    return storage == Storage::planes && !images() ? blob->device_dims[0] * blob->device_dims[1]
                                                   : dataOf(*blob)->GetSlicePitch();
}

// Copies a picture from host memory to the device and changes its pitches on the way. Pitches
// count elements and are multiplied by elementBytes for each access. The result is 0 on success
// and 1 on failure.
uint32_t TovN_Ocl_UploadPadded(const HostBox* box, const void* source, const Pitches* from, OclData* data,
                               const Pitches* to) {
    // Nothing to copy counts as success.
    if (!source || !data) return 0;
    const HostBox& b = *box;
    // With equal pitches the padding lies in the same places on both sides, so the whole block can
    // be written at once without mapping.
    if (from->row == to->row && from->plane == to->plane && from->batch == to->batch) {
        return data->WriteData(source, b.elementBytes, b.c, b.n, from->batch) ? 0 : 1;
    }
    uint8_t* const start = data->Map();
    if (!start) return 1;
    // Checked before the first write; the memory has to be unmapped on this way out too.
    if (to->batch * b.n * b.elementBytes > data->GetSize()) {
        (void)data->Unmap();
        return 1;
    }
    const uint64_t width = uint64_t{b.w} * b.elementBytes;
    // Clears the padding as well, which the rows below don't reach. A row of 50 floats with a
    // pitch of 52 copies 200 bytes and leaves 8 at zero.
    std::memset(start, 0, to->batch * b.n * b.elementBytes);
    for (uint64_t n = 0; n < b.n; ++n) {
        for (uint64_t c = 0; c < b.c; ++c) {
            for (uint64_t y = 0; y < b.h; ++y) {
                const uint64_t at = n * from->batch + c * from->plane + y * from->row;
                const uint64_t there = n * to->batch + c * to->plane + y * to->row;
                std::memcpy(start + there * b.elementBytes,
                            static_cast<const uint8_t*>(source) + at * b.elementBytes, width);
            }
        }
    }
    return data->Unmap() ? 0 : 1;
}

// The way back, with the same units and results as TovN_Ocl_UploadPadded. It always goes row by
// row, so the padding in the target keeps what it had.
uint32_t TovN_Ocl_DownloadPadded(const HostBox* box, OclData* data, const Pitches* from, void* target,
                                 const Pitches* to) {
    if (!data || !target) return 0;
    const HostBox& b = *box;
    const uint8_t* const start = data->Map();
    if (!start) return 1;
    // If the data is too small, the loops are skipped but the memory is still unmapped below.
    const bool inside = from->batch * b.n * b.elementBytes <= data->GetSize();
    const uint64_t width = uint64_t{b.w} * b.elementBytes;
    for (uint64_t n = 0; inside && n < b.n; ++n) {
        for (uint64_t c = 0; c < b.c; ++c) {
            for (uint64_t y = 0; y < b.h; ++y) {
                const uint64_t at = n * from->batch + c * from->plane + y * from->row;
                const uint64_t there = n * to->batch + c * to->plane + y * to->row;
                std::memcpy(static_cast<uint8_t*>(target) + there * b.elementBytes,
                            start + at * b.elementBytes, width);
            }
        }
    }
    // Unmap stands first because && would otherwise skip it when `inside` is false.
    return data->Unmap() && inside ? 0 : 1;
}

uint16_t TovN_Ocl_FloatToHalf(float x) { return gpu::floatToHalf(x); }
float TovN_Ocl_HalfToFloat(uint16_t half) { return gpu::halfToFloat(half); }

int TovN_Ocl_InitContext(void) { return OclContext::Global().Init(); }
int TovN_Ocl_UninitContext(void) { return OclContext::Global().Uninit(); }
int TovN_Ocl_IsBufferMode(void) { return !images(); }

cl_int TovN_Ocl_Finish(void) {
    const cl_command_queue queue = OclContext::Global().queue;
    const cl_int status = clFinishBrio(queue);
    // A failed wait is tried once more, and the caller gets the status of the second try.
    return status == CL_SUCCESS ? status : clFinishBrio(queue);
}

// This is the wall clock, which can be set while the program runs, so a difference of two times
// may be wrong or even negative.
void TovN_Ocl_NowMicros(uint64_t* time) {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    *time = static_cast<uint64_t>(std::chrono::duration_cast<std::chrono::microseconds>(now).count());
}

// Writes a blob's elements as text, one number to a line and without padding, to look at while
// debugging. It gives up silently if there is no data or it can't be mapped.
void TovN_Ocl_DumpBlob(const TovN_Blob_Stru* blob, const char* name) {
    static int number = 0;
    if (!blob || !blob->data) return;
    OclData* const data = dataOf(*blob);
    const uint8_t* const start = data->Map();
    if (!start) return;
    char path[256];
    (void)mkdir("brio_ocl_dump", 0700);
    // The running number keeps dumps with the same name apart and in order within one run. A long
    // name is cut to fit the path.
    std::snprintf(path, sizeof path, "./brio_ocl_dump/%d_%s.data", number++, name);
    const uint64_t row = TovN_Ocl_BlobRowPitch(blob), slice = TovN_Ocl_BlobSlicePitch(blob);
    // These two layouts have a slice for each channel, and the fifth dimension is left out of the
    // count. In the others it multiplies the number of slices.
    const bool flat = blob->layout == 0 || blob->layout == 4;
    if (tov::File file = tov::openFile(path, "wb")) {
        forElements(*blob, flat ? 1 : static_cast<uint32_t>(blob->dims[4]),
                    [&](int64_t z, int32_t y, int32_t x) {
                        const uint64_t i = static_cast<uint64_t>(z) * slice + static_cast<uint64_t>(y) * row +
                                           static_cast<uint64_t>(x);
                        // Elements of types other than the two floats leave no line, so such a
                        // dump is an empty file.
                        if (blob->data_type == kFloat16) {
                            std::fprintf(file.get(), "%f\n",
                                         gpu::halfToFloat(reinterpret_cast<const uint16_t*>(start)[i]));
                        } else if (blob->data_type == kFloat32) {
                            std::fprintf(file.get(), "%f\n", reinterpret_cast<const float*>(start)[i]);
                        }
                    });
        tov::finishFile(std::move(file), path);
    }
    (void)data->Unmap();
}
