/*
 * Creates, maps, fills and releases OpenCL memory for tensors, either as a buffer or as an image
 * of four-element pixels. Create rounds the extents up and fixes size and pitches, which the
 * getters then report in 32 bits; images learn part of theirs by being mapped once. Map and Unmap
 * share one pointer, so a second Map returns the first one's address and a single Unmap ends both.
 * Calls that can fail report it through their result, and a handle or mapping that could not be
 * given back is kept.
 */
#include "nn/opencl/data.h"

#include <cstring>

#include "nn/graph/graph.h"

namespace tov::nn::opencl {
namespace {

// Sizes and pitches are kept in 64 bits but handed out as uint32_t, so buffers above this are
// refused.
constexpr uint64_t kMostBytes = UINT32_MAX;

// The unit must be a power of two for the mask to work: 5 with unit 4 gives (5 + 3) & ~3 = 8. Zero
// stays zero, which callers reject. In 64 bits the sum can't wrap.
uint64_t roundedUp(uint32_t x, uint32_t unit) { return (uint64_t{x} + unit - 1) & ~(uint64_t{unit} - 1); }

}  // namespace

OclData::~OclData() {
    (void)Unmap();
    if (memory_) (void)clReleaseMemObjectBrio(memory_);
}

bool OclData::Unmap() {
    if (!mapped_) return true;
    // On failure the pointer stays, so a later call tries again.
    if (clEnqueueUnmapMemObjectBrio(context_.queue, memory_, mapped_, 0, nullptr, nullptr) != CL_SUCCESS)
        return false;
    mapped_ = nullptr;
    return true;
}

bool OclData::Clear() {
    if (mapped_) std::memset(mapped_, 0, size_);
    return true;
}

bool OclData::Release() {
    (void)Unmap();
    // The handle is cleared only after success; from then on Create allocates anew.
    if (memory_ && clReleaseMemObjectBrio(memory_) != CL_SUCCESS) return false;
    memory_ = nullptr;
    return true;
}

// Pitches count elements, the size counts bytes. With x = 5 aligned to 4, y = 3, z = 2 and
// four-byte elements, the row pitch is 8, the slice pitch 24 and the size 192.
bool OclDataBuffer::measure(uint32_t type, const Extent& e) {
    rowPitch_ = roundedUp(e.x, e.alignX);
    const uint64_t rows = roundedUp(e.y, e.alignY), slices = roundedUp(e.z, e.alignZ);
    // Dividing the limit instead of multiplying the extents keeps the test itself from
    // overflowing. The zero checks stand first because rows, slices and element size are divisors
    // here and below.
    if (!rowPitch_ || !rows || !slices || !elementBytes(type) || rowPitch_ > kMostBytes / rows) return false;
    slicePitch_ = rowPitch_ * rows;
    if (slicePitch_ > kMostBytes / slices / elementBytes(type)) return false;
    size_ = slicePitch_ * slices * elementBytes(type);
    return true;
}

bool OclDataBuffer::Create(uint32_t type, const Extent& extent) {
    if (memory_) return true;
    if (!measure(type, extent)) return false;
    cl_int error = CL_INVALID_VALUE;
    memory_ = clCreateBufferBrio(context_.context, CL_MEM_READ_WRITE | CL_MEM_ALLOC_HOST_PTR, size_, nullptr,
                                 &error);
    return memory_ && error == CL_SUCCESS;
}

bool OclDataBuffer::Create(uint32_t type, const Extent& extent, uint64_t offset, cl_mem parent) {
    if (memory_) return true;
    if (!parent || !measure(type, extent)) return false;
    // Laid out as cl_buffer_region: origin, then size, both in bytes.
    const size_t region[] = {offset, size_};
    cl_int error = CL_INVALID_VALUE;
    memory_ = clCreateSubBufferBrio(parent, CL_MEM_READ_ONLY, CL_BUFFER_CREATE_TYPE_REGION, region, &error);
    return memory_ && error == CL_SUCCESS;
}

uint8_t* OclDataBuffer::Map() {
    if (mapped_ || !memory_) return mapped_;
    cl_int error = CL_INVALID_VALUE;
    void* const start = clEnqueueMapBufferBrio(context_.queue, memory_, 1, CL_MAP_READ | CL_MAP_WRITE, 0,
                                               size_, 0, nullptr, nullptr, &error);
    mapped_ = error == CL_SUCCESS ? static_cast<uint8_t*>(start) : nullptr;
    return mapped_;
}

bool OclDataBuffer::WriteData(const void* source, uint32_t elementBytes, uint32_t, uint32_t batches,
                              uint64_t batchStride) {
    const uint64_t bytes = elementBytes * batchStride * batches;
    if (bytes == 0 || !memory_ || bytes > size_) return true;
    return clEnqueueWriteBufferBrio(context_.queue, memory_, 1, 0, bytes, source, 0, nullptr, nullptr) ==
           CL_SUCCESS;
}

bool OclDataImage::Create(uint32_t type, const Extent& e) {
    if (memory_) return true;
    const uint64_t x = roundedUp(e.x, e.alignX), y = roundedUp(e.y, e.alignY), z = roundedUp(e.z, e.alignZ);
    if (!x || !y || !z || x > kMostBytes / y) return false;
    elementBytes_ = type == kFloat16 ? 2 : 4;
    // Rounded up to whole pixels. A flat image puts a full slice in one row: 8 by 3 elements are
    // 24, so 6 pixels.
    region_[0] = ((flat_ ? x * y : x) + 3) / 4;
    region_[1] = flat_ ? z : y;
    region_[2] = flat_ ? 1 : z;
    const _cl_image_format format{CL_RGBA, type == kFloat16 ? CL_HALF_FLOAT : CL_FLOAT};
    _cl_image_desc shape{};
    shape.type = flat_ ? CL_MEM_OBJECT_IMAGE2D : CL_MEM_OBJECT_IMAGE3D;
    shape.width = region_[0];
    shape.height = region_[1];
    shape.depth = flat_ ? 0 : region_[2];
    // It means nothing for a single image, but a software driver takes its memory by it.
    shape.arraySize = region_[2];
    cl_int error = CL_INVALID_VALUE;
    memory_ = clCreateImageBrio(context_.context, CL_MEM_READ_WRITE | CL_MEM_ALLOC_HOST_PTR, &format, &shape,
                                nullptr, &error);
    if (!memory_ || error != CL_SUCCESS) return false;
    rowPitch_ = x;
    // Only a mapped image tells how it lies in memory.
    return Map() && Unmap();
}

uint8_t* OclDataImage::Map() {
    if (mapped_ || !memory_) return mapped_;
    constexpr size_t kOrigin[3] = {};
    size_t row = 0, slice = 0;
    cl_int error = CL_INVALID_VALUE;
    void* const start = clEnqueueMapImageBrio(context_.queue, memory_, 1, CL_MAP_READ | CL_MAP_WRITE, kOrigin,
                                              region_, &row, &slice, 0, nullptr, nullptr, &error);
    if (error != CL_SUCCESS || !start) return nullptr;
    // The driver reports pitches in bytes. A row of a flat image is a whole slice, so there it
    // sets the slice pitch, and the row pitch stays the x that Create stored.
    if (!flat_) rowPitch_ = row / elementBytes_;
    slicePitch_ = (flat_ ? row : slice) / elementBytes_;
    size_ = slicePitch_ * (flat_ ? region_[1] : region_[2]) * elementBytes_;
    mapped_ = static_cast<uint8_t*>(start);
    return mapped_;
}

bool OclDataImage::WriteData(const void* source, uint32_t elementBytes, uint32_t planes, uint32_t batches,
                             uint64_t) {
    uint8_t* const to = Map();
    if (!to) return false;
    // Uses the slice pitch that Map has just refreshed. In a flat image each batch takes one row,
    // whatever the number of planes.
    const uint64_t bytes = slicePitch_ * (flat_ ? 1 : planes) * batches * elementBytes;
    if (bytes <= size_) std::memcpy(to, source, bytes);
    return Unmap();
}

}  // namespace tov::nn::opencl
