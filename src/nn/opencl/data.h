// Memory of the device that holds a tensor: x by y by z elements, x fastest, each extent rounded up to a
// power of two. Kernels get its handle and two distances, counted in elements.
#pragma once

#include <cstdint>

#include "nn/opencl/context.h"

namespace tov::nn::opencl {

/// Extents, and what they are rounded up to.
struct Extent {
    uint32_t x, y, z;
    uint32_t alignX = 1, alignY = 1, alignZ = 1;
};

class OclData {
  public:
    virtual ~OclData();
    OclData(const OclData&) = delete;
    OclData& operator=(const OclData&) = delete;

    /// Does nothing to an object that has memory. `type` as tensors have it.
    virtual bool Create(uint32_t type, const Extent& extent) = 0;
    /// The same over a part of a buffer, which must begin where the device allows it.
    virtual bool Create(uint32_t type, const Extent& extent, uint64_t offset, cl_mem parent) = 0;
    /// Waits for what uses the object. Null if that fails.
    virtual uint8_t* Map() = 0;
    bool Unmap();
    /// To zeros, while mapped.
    bool Clear();
    bool Release();
    /// Copies batches that lie as the object's own. Nothing if they are too large.
    virtual bool WriteData(const void* source, uint32_t elementBytes, uint32_t planes, uint32_t batches,
                           uint64_t batchStride) = 0;

    cl_mem GetData() const { return memory_; }
    uint32_t GetSize() const { return static_cast<uint32_t>(size_); }
    uint32_t GetRowPitch() const { return static_cast<uint32_t>(rowPitch_); }
    uint32_t GetSlicePitch() const { return static_cast<uint32_t>(slicePitch_); }

  protected:
    OclData() : context_(OclContext::Global()) {}

    OclContext& context_;
    cl_mem memory_ = nullptr;
    uint8_t* mapped_ = nullptr;
    uint64_t size_ = 0, rowPitch_ = 0, slicePitch_ = 0;
};

class OclDataBuffer final : public OclData {
  public:
    bool Create(uint32_t type, const Extent& extent) override;
    bool Create(uint32_t type, const Extent& extent, uint64_t offset, cl_mem parent) override;
    uint8_t* Map() override;
    bool WriteData(const void* source, uint32_t elementBytes, uint32_t planes, uint32_t batches,
                   uint64_t batchStride) override;

  private:
    bool measure(uint32_t type, const Extent& extent);
};

/// Four neighbours along x are a pixel.
class OclDataImage : public OclData {
  public:
    bool Create(uint32_t type, const Extent& extent) override;
    bool Create(uint32_t, const Extent&, uint64_t, cl_mem) override { return false; }
    uint8_t* Map() override;
    bool WriteData(const void* source, uint32_t elementBytes, uint32_t planes, uint32_t batches,
                   uint64_t batchStride) override;

  protected:
    explicit OclDataImage(bool flat) : flat_(flat) {}

  private:
    const bool flat_;
    size_t region_[3] = {};
    uint32_t elementBytes_ = 4;
};

/// A row of the image for each z.
class OclDataImage2D final : public OclDataImage {
  public:
    OclDataImage2D() : OclDataImage(true) {}
};

class OclDataImage3D final : public OclDataImage {
  public:
    OclDataImage3D() : OclDataImage(false) {}
};

}  // namespace tov::nn::opencl
