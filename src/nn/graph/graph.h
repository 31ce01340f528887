// The buffer that is a network: a converter writes it, the engine runs it in place. Its records refer to each
// other by offsets from the buffer's start; 0 is none. Records are packed, as files have them.
//
//     const auto& op = *at<PoolingOp>(net, opOffset);
//     const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
#pragma once

#include <cstddef>
#include <cstdint>

#include "nn/graph/status.h"

namespace tov::nn {

/// Element types. The low four bits are the size in bytes.
enum DataType : uint32_t { kNone = 0, kFloat32 = 20, kFloat16 = 34, kU8 = 49, kI32 = 68, kU16 = 82 };
constexpr uint32_t elementBytes(uint32_t type) { return type & 15; }

/// How the elements of a tensor or of a caller's buffer follow each other.
enum DataLayout : uint32_t {
    TOVN_LAYOUT_NCHW = 0,
    TOVN_LAYOUT_NHWC = 4,
    TOVN_LAYOUT_NV21 = 16,  ///< luma, then V, U pairs
    TOVN_LAYOUT_NV12 = 17,  ///< luma, then U, V pairs
    TOVN_LAYOUT_NCDHW = 18,
    TOVN_LAYOUT_NDHWC = 19,
    TOVN_LAYOUT_YV12 = 23,
    TOVN_LAYOUT_I420 = 24,
    TOVN_LAYOUT_YUV422P = 25,
    TOVN_LAYOUT_YUYV = 26  ///< rows of bytes, such as packed YUYV
};

enum Device : uint32_t { kHost = 1, kNeon = 2, kOpenCl = 3, kDsp = 4, kVulkan = 13 };

#pragma pack(push, 1)

/// A growing array of offsets inside the buffer.
struct TovN_Vec {
    uint32_t capacity, count, offset;
};

/// Up to one offset in place, more of them in an array: see listAt().
struct TovN_List {
    uint32_t value, count;
};

struct TovN_Net_Stru {
    uint32_t working_size;  ///< bytes of the whole buffer
    uint32_t free_count;    ///< entries of the free list at its end
    uint64_t net_methods;   ///< run time: the front end's table
    uint32_t version[4];
    uint64_t model_id;
    uint32_t used_end;
    uint32_t device_type;
    uint64_t env;             ///< run time: the device's state
    uint64_t weight_base;     ///< run time: 8 bytes before the weights
    uint64_t workspace_base;  ///< run time: 8 bytes before the workspace, 0 without one
    uint32_t weight_size;
    TovN_Vec weight_heap;
    uint32_t workspace_size;
    TovN_Vec workspace_heap;
    TovN_Vec blobs, inputs, layers, outputs;
    uint32_t pool;
    uint32_t flags;
};
static_assert(sizeof(TovN_Net_Stru) == 160);

enum NetFlag : uint32_t {
    kInputsChanged = 1u << 0,
    kOutputsChanged = 1u << 1,
    kShapesStale = 1u << 2,
    kOwnsWorkspace = 1u << 5,
    kHasMemory = 1u << 8,   ///< run time: the pool has its block
    kHasScratch = 1u << 9,  ///< run time: see scratch.h
    kReady = 1u << 10,      ///< run time: the net can run
    kExtended = 1u << 28    ///< TovN_NetExtension follows the header
};

struct TovN_NetExtension {
    uint64_t forward_arg;
    uint32_t reserved0;
    TovN_Vec param_ids, param_values;
    uint32_t reserved1;
};
static_assert(sizeof(TovN_NetExtension) == 40);

/// A tensor.
struct TovN_Blob_Stru {
    uint32_t role;
    uint32_t use_count;
    uint32_t
        location;  ///< activations: slot of the memory pool, from 1; constants: place from weight_base on
    uint32_t reserved0;
    uint32_t data_type;
    uint32_t layout;  ///< a DataLayout; of constants of devices, the kind of memory that they take there
    /// Vector back end: units that rows and planes are padded to, see tensor(); all 1 on the portable one.
    /// OpenCL: how many columns, rows and planes there is room for.
    uint32_t device_dims[5];
    int32_t dims[5];  ///< N, C, H, W, D
    float scale;
    int32_t zero_point;
    uint32_t reserved1[2];
    uint64_t data;          ///< run time: the elements of an activation
    uint32_t planned_size;  ///< run time: bytes that are there for them, 0 until a net was made
    uint32_t reserved2[5];
};
static_assert(sizeof(TovN_Blob_Stru) == 112);

/// What every operator's record begins with.
struct TovN_Op_Stru {
    uint32_t class_ref;
    uint32_t openv;  ///< the back end's state for this operator
    TovN_List tops, bottoms, consts;
};
static_assert(sizeof(TovN_Op_Stru) == 32);

/// What a back end's state begins with.
struct TovN_OpEnv_Stru {
    uint32_t class_ref;
};

#pragma pack(pop)

template <class T>
T* at(TovN_Net_Stru* net, uint32_t offset) {
    return reinterpret_cast<T*>(reinterpret_cast<uint8_t*>(net) + offset);
}
template <class T>
const T* at(const TovN_Net_Stru* net, uint32_t offset) {
    return reinterpret_cast<const T*>(reinterpret_cast<const uint8_t*>(net) + offset);
}

/// Entry `i` of a list; 0 beyond its end.
inline uint32_t listAt(const TovN_Net_Stru* net, const TovN_List& list, uint32_t i) {
    if (i >= list.count) return 0;
    return list.count == 1 ? list.value : at<uint32_t>(net, list.value)[i];
}

/// The operator's tensors, null beyond the end of their list.
inline TovN_Blob_Stru* blobAt(TovN_Net_Stru* net, const TovN_List& list, uint32_t i) {
    const uint32_t offset = listAt(net, list, i);
    return offset ? at<TovN_Blob_Stru>(net, offset) : nullptr;
}
inline TovN_Blob_Stru* top(TovN_Net_Stru* net, const TovN_Op_Stru& op, uint32_t i = 0) {
    return blobAt(net, op.tops, i);
}
inline TovN_Blob_Stru* bottom(TovN_Net_Stru* net, const TovN_Op_Stru& op, uint32_t i = 0) {
    return blobAt(net, op.bottoms, i);
}
inline TovN_Blob_Stru* constant(TovN_Net_Stru* net, const TovN_Op_Stru& op, uint32_t i = 0) {
    return blobAt(net, op.consts, i);
}

/// A tensor's elements with their distances, counted in elements. The portable back end stores tensors
/// densely. The vector one pads float planes to 4 elements and 8-bit rows to 8; those elements exist, and
/// kernels may run over them.
template <class T>
struct Tensor {
    T* data = nullptr;
    int n = 0, c = 0, h = 0, w = 0, d = 1;
    ptrdiff_t row = 0, plane = 0, volume = 0, item = 0;

    T* planeAt(int in, int ic, int id = 0) const { return data + in * item + ic * volume + id * plane; }
    T& at(int in, int ic, int y, int x, int id = 0) const { return planeAt(in, ic, id)[y * row + x]; }
    explicit operator bool() const { return data != nullptr; }
};

/// Bytes that the elements of a tensor take, -1 for sizes below 1 or a tensor beyond 2^32.
inline int64_t storedBytes(const TovN_Blob_Stru& blob) {
    constexpr int64_t kMost = UINT32_MAX;
    // A tensor without a type holds floats.
    int64_t n = blob.data_type == kNone ? 4 : elementBytes(blob.data_type);
    const auto grow = [&](int64_t count) { n = n > 0 && count > 0 && n <= kMost / count ? n * count : -1; };
    const auto padded = [](int64_t x, int64_t unit) { return unit > 1 ? (x + unit - 1) / unit * unit : x; };
    const int64_t row = padded(blob.dims[3], blob.device_dims[3]);
    if (row < 1 || row > kMost || blob.dims[2] < 1 || row > kMost / blob.dims[2]) return -1;
    grow(padded(row * blob.dims[2], blob.device_dims[1]));
    grow(blob.dims[0]);
    grow(blob.dims[1]);
    grow(blob.dims[4]);
    return n;
}

/// The elements of constant `i`. Null without it, and where it has fewer than `count` elements of this size;
/// an operator that doesn't say how many it reads wants one for each channel of its output. Weights aren't
/// aligned to more than their type.
template <class T>
const T* constantData(TovN_Net_Stru* net, const TovN_Op_Stru& op, uint32_t i = 0, int64_t count = -1) {
    const TovN_Blob_Stru *const blob = constant(net, op, i), *const out = top(net, op);
    if (!blob) return nullptr;
    if (count < 0) count = out ? out->dims[1] : 1;
    const bool sameElements = blob->data_type == kNone || elementBytes(blob->data_type) == sizeof(T);
    if (!sameElements || storedBytes(*blob) / static_cast<int64_t>(sizeof(T)) < count) return nullptr;
    return reinterpret_cast<const T*>(net->weight_base + blob->location);
}

template <class T>
Tensor<T> tensor(const TovN_Blob_Stru* blob) {
    if (!blob) return {};
    const auto up = [](ptrdiff_t x, uint32_t unit) {
        const ptrdiff_t u = unit > 1 ? unit : 1;
        return (x + u - 1) / u * u;
    };
    Tensor<T> t{reinterpret_cast<T*>(blob->data),
                blob->dims[0],
                blob->dims[1],
                blob->dims[2],
                blob->dims[3],
                blob->dims[4]};
    t.row = up(t.w, blob->device_dims[3]);
    t.plane = up(t.row * t.h, blob->device_dims[1]);
    t.volume = t.plane * t.d;
    t.item = t.volume * t.c;
    return t;
}

}  // namespace tov::nn
