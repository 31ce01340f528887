#include "nn/vector/pooling.h"

#include "nn/graph/pooling_pads.h"
#include "nn/vector/images.h"
#include "nn/vector/plane_sums.h"
#include "nn/vector/pooling_kernels.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;
using namespace tov::nn::vector::pooling;

namespace {

/// Runs a kernel on a record.
template <class T, class Record>
NetStatus runKernel(const Record& p, const Kernel<T>& kernel) {
    if (!p.in || !p.out || p.inChannels != p.outChannels) return NetStatus::invalid;
    const auto axis = [](int source, int size, int window, int stride, int before, int countedBefore,
                         int countedAfter) {
        return Windows{source, window, stride, 0, before - countedBefore, before + size + countedAfter};
    };
    Job<T> job{p.in,         p.sourceWidth, p.sourcePlane, {},         {},        p.out,
               p.inChannels, p.outHeight,   p.outWidth,    p.outWidth, p.outPlane};
    if constexpr (sizeof(T) == 1) job.inRow = p.sourceRow, job.outRow = p.outRow;
    job.y =
        axis(p.sourceHeight, p.inHeight, kernel.height, kernel.stride, p.top, p.countedTop, p.countedBottom);
    job.x =
        axis(p.sourceWidth, p.inWidth, kernel.width, kernel.stride, p.left, p.countedLeft, p.countedRight);
    kernel.run(job);
    return NetStatus::ok;
}

/// The pads that place an operator's windows, and those that count.
struct Pads {
    int32_t left, right, top, bottom, countedLeft, countedRight, countedTop, countedBottom;

    bool any() const { return left > 0 || right > 0 || top > 0 || bottom > 0; }
    bool negative() const { return left < 0 || right < 0 || top < 0 || bottom < 0; }
};

Pads padsOf(TovN_Net_Stru* net, uint32_t op) {
    Pads p;
    TovN_GetPoolingPads(net, op, &p.left, &p.right, &p.top, &p.bottom, &p.countedLeft, &p.countedRight,
                        &p.countedTop, &p.countedBottom);
    return p;
}

/// The operator on image n. Kernels see the input as it is; what they would find in its pads they know.
template <class T>
Job<T> jobOf(const PoolingOp& op, const Pads& pads, const Tensor<T>& in, const Tensor<T>& out, int n) {
    return {in.planeAt(n, 0),
            in.row,
            in.plane,
            {in.h, static_cast<int>(op.kernel_h), static_cast<int>(op.stride_h), -pads.top, -pads.countedTop,
             in.h + pads.countedBottom},
            {in.w, static_cast<int>(op.kernel_w), static_cast<int>(op.stride_w), -pads.left,
             -pads.countedLeft, in.w + pads.countedRight},
            out.planeAt(n, 0),
            out.c,
            out.h,
            out.w,
            out.row,
            out.plane,
            sizeof(T) == 1 ? op.pad_value : 0};
}

/// Whole planes have routines of their own.
NetStatus poolPlanes(const Job<float>& job, uint32_t type) {
    const TovN_PoolingParam_Stru p{job.in,
                                   job.y.size,
                                   job.x.size,
                                   job.channels,
                                   job.y.size,
                                   job.x.size,
                                   static_cast<int32_t>(job.inPlane),
                                   job.out,
                                   job.channels,
                                   job.outHeight,
                                   job.outWidth,
                                   static_cast<int32_t>(job.outPlane),
                                   static_cast<int32_t>(type)};
    return mf_TovN_GlobalPooling_Neon_FL(&p);
}
NetStatus poolPlanes(const Job<uint8_t>& job, uint32_t type) {
    const TovN_PoolingParamQua_Stru p{job.y.size,
                                      job.x.size,
                                      job.channels,
                                      job.y.size,
                                      job.x.size,
                                      static_cast<int32_t>(job.inRow),
                                      static_cast<int32_t>(job.inPlane),
                                      job.channels,
                                      job.outHeight,
                                      job.outWidth,
                                      static_cast<int32_t>(job.outRow),
                                      static_cast<int32_t>(job.outPlane),
                                      job.in,
                                      job.out};
    return type == kGreatest ? mf_TovN_GlobalMaxPooling_Neon_Qua(&p) : mf_TovN_GlobalAvePooling_Neon_Qua(&p);
}

struct Message {
    int line;
    const char* text;
};

/// What the drivers for floats and for bytes say differently.
struct Messages {
    const char* routine;
    Message mixedPads, type, greatestOfPlane, meanOfPlane, plane;

    NetStatus refuse(const Message& m) const {
        return fail({routine, m.line}, NetStatus::invalid, "%s", m.text);
    }
};

/// Null if windows of this size have none of their own.
template <class T>
const Kernel<T>* kernelFor(const PoolingOp& op) {
    for (const Kernel<T>& k : kKernels<T>) {
        const bool same = k.type == op.pool_method && k.height == static_cast<int>(op.kernel_h) &&
                          k.width == static_cast<int>(op.kernel_w) &&
                          k.stride == static_cast<int>(op.stride_h) && op.stride_h == op.stride_w;
        if (same) return &k;
    }
    return nullptr;
}

template <class T>
NetStatus poolImages(TovN_Net_Stru* net, const TovN_Blob_Stru* inBlob, const TovN_Blob_Stru* outBlob,
                     uint32_t offset, const Messages& messages) {
    const auto& op = *at<PoolingOp>(net, offset);
    const auto in = tensor<T>(inBlob), out = tensor<T>(outBlob);
    if (!holds<T>(inBlob) || !holds<T>(outBlob) || in.n != out.n) return NetStatus::invalid;
    if (in.n < 1) return NetStatus::ok;
    if (!in || !out || in.c != out.c || in.h < 1 || in.w < 1) return NetStatus::invalid;
    const Pads pads = padsOf(net, offset);
    if (pads.any() && pads.negative()) return messages.refuse(messages.mixedPads);
    if (op.pool_method > kMean) return messages.refuse(messages.type);

    const Kernel<T>* const kernel = kernelFor<T>(op);
    const bool plane = static_cast<int>(op.kernel_h) == in.h && static_cast<int>(op.kernel_w) == in.w;
    for (int n = 0; n < in.n; ++n) {
        const Job<T> job = jobOf(op, pads, in, out, n);
        if (kernel) {
            kernel->run(job);
        } else if (!plane) {
            poolAny(job, op.pool_method);
        } else if (pads.any()) {
            return messages.refuse(op.pool_method == kMean ? messages.meanOfPlane : messages.greatestOfPlane);
        } else if (poolPlanes(job, op.pool_method) != NetStatus::ok) {
            return messages.refuse(messages.plane);
        }
    }
    return NetStatus::ok;
}

constexpr Messages kFloatMessages{
    "mf_TovN_PoolingCommon_Neon_FL",       {1082, "[ERROR] mf_TovN_MakeBorder3D_Neon_FL in Pooling"},
    {1141, "[ERROR] The type of pooling"}, {1165, "Global MaxPooling Error"},
    {1183, "Global AvePooling Error"},     {1374, "[Error]: mf_TovN_GlobalPooling_Neon_FL."}};
constexpr Messages kByteMessages{"mf_TovN_PoolingCommon_Neon_Qua",
                                 {0, "[ERROR]: The pads of pooling are wrong."},
                                 {578, "[ERROR] The type of pooling is wrong."},
                                 {506, "[ERROR]: Global Pooling Max Error"},
                                 {552, "[ERROR]: Global Pooling Ave Error"},
                                 {506, "[ERROR]: Global Pooling Max Error"}};

/// The operator on bytes, whatever its window.
NetStatus poolAnyBytes(const TovN_Blob_Stru* inBlob, const TovN_Blob_Stru* outBlob, const PoolingOp& op,
                       const Pads& pads, uint32_t type) {
    const auto in = tensor<uint8_t>(inBlob), out = tensor<uint8_t>(outBlob);
    if (!holds<uint8_t>(inBlob) || in.n != out.n) return NetStatus::invalid;
    for (int n = 0; n < in.n; ++n) poolAny(jobOf(op, pads, in, out, n), type);
    return NetStatus::ok;
}

}  // namespace

#define KERNEL(floats, bytes, i)                                                                    \
    NetStatus floats(const TovN_PoolingParam_Stru* p) { return runKernel(*p, kKernels<float>[i]); } \
    NetStatus bytes(const TovN_PoolingParamQua_Stru* p) { return runKernel(*p, kKernels<uint8_t>[i]); }
KERNEL(mf_TovN_MaxPooling2x2S2_Neon_FL, mf_TovN_MaxPooling2x2S2_Neon_Qua, 0)
KERNEL(mf_TovN_MaxPooling3x3S1_Neon_FL, mf_TovN_MaxPooling3x3S1_Neon_Qua, 1)
KERNEL(mf_TovN_MaxPooling3x3S2_Neon_FL, mf_TovN_MaxPooling3x3S2_Neon_Qua, 2)
KERNEL(mf_TovN_MaxPooling5x5S1_Neon_FL, mf_TovN_MaxPooling5x5S1_Neon_Qua, 3)
KERNEL(mf_TovN_AvePooling2x2S2_Neon_FL, mf_TovN_AvePooling2x2S2_Neon_Qua, 4)
KERNEL(mf_TovN_AvePooling3x3S1_Neon_FL, mf_TovN_AvePooling3x3S1_Neon_Qua, 5)
KERNEL(mf_TovN_AvePooling3x3S2_Neon_FL, mf_TovN_AvePooling3x3S2_Neon_Qua, 6)
KERNEL(mf_TovN_AvePooling5x4S4_Neon_FL, mf_TovN_AvePooling5x4S4_Neon_Qua, 7)
#undef KERNEL

NetStatus mf_TovN_GlobalPooling_Neon_FL(const TovN_PoolingParam_Stru* p) {
    constexpr const char* kName = "mf_TovN_GlobalPooling_Neon_FL";
    const int size = p->sourceHeight * p->sourceWidth;
    if (p->inChannels != p->outChannels || p->sourceHeight < 1 || p->sourceWidth < 1) {
        return fail({kName, 197}, NetStatus::invalid,
                    "iInpHgt: %d, iInpWth: %d, size: %d, iInpChnl: %d, pstOutImg->iImgChnl: %d\n",
                    p->sourceHeight, p->sourceWidth, size, p->inChannels, p->outChannels);
    }
    if (!p->in || !p->out) {
        return fail({kName, 204}, NetStatus::invalid, "pfInpData: %p, pfOutData: %p\n",
                    static_cast<const void*>(p->in), static_cast<const void*>(p->out));
    }
    if (p->type == kMean) {
        forSums(p->in, p->sourcePlane, p->inChannels, size, 8, [&](int c, float sum) {
            p->out[ptrdiff_t{c} * p->outPlane] = sum / static_cast<float>(size);
        });
    }
    for (int c = 0; c < p->inChannels && p->type == kGreatest; ++c) {
        const float* const in = p->in + ptrdiff_t{c} * p->sourcePlane;
        float most = *in;
        for (int i = 0; i < size; ++i) most = most > in[i] ? most : in[i];
        p->out[ptrdiff_t{c} * p->outPlane] = most;
    }
    return NetStatus::ok;
}

NetStatus mf_TovN_GlobalMaxPooling_Neon_Qua(const TovN_PoolingParamQua_Stru* p) {
    for (int c = 0; c < p->inChannels; ++c) {
        uint8_t most = 0;
        for (int y = 0; y < p->sourceHeight; ++y) {
            const uint8_t* const in = p->in + ptrdiff_t{c} * p->sourcePlane + ptrdiff_t{y} * p->sourceRow;
            for (int x = 0; x < p->sourceWidth; ++x) most = std::max(most, in[x]);
        }
        p->out[ptrdiff_t{c} * p->outPlane] = most;
    }
    return NetStatus::ok;
}

NetStatus mf_TovN_GlobalAvePooling_Neon_Qua(const TovN_PoolingParamQua_Stru* p) {
    const auto count = static_cast<float>(p->sourceHeight * p->sourceWidth);
    for (int c = 0; c < p->inChannels; ++c) {
        uint32_t sum = 0;
        for (int y = 0; y < p->sourceHeight; ++y) {
            const uint8_t* const in = p->in + ptrdiff_t{c} * p->sourcePlane + ptrdiff_t{y} * p->sourceRow;
            for (int x = 0; x < p->sourceWidth; ++x) sum += in[x];
        }
        p->out[ptrdiff_t{c} * p->outPlane] = toByte(static_cast<float>(sum) / count + 0.5f);
    }
    return NetStatus::ok;
}

NetStatus mf_TovN_Pooling_C_FL(const float* in, int32_t inHeight, int32_t inWidth, int32_t inPlane,
                               float* out, int32_t outChannels, int32_t outHeight, int32_t outWidth,
                               int32_t outPlane, int32_t strideH, int32_t strideW, int32_t kernelH,
                               int32_t kernelW, uint32_t type, int32_t top, int32_t left, int32_t countedTop,
                               int32_t countedLeft, int32_t countedBottom, int32_t countedRight) {
    if (type > kMean) return NetStatus::invalid;
    const Windows y{inHeight, kernelH, strideH, -top, -countedTop, inHeight + countedBottom};
    const Windows x{inWidth, kernelW, strideW, -left, -countedLeft, inWidth + countedRight};
    poolAny<float>({in, inWidth, inPlane, y, x, out, outChannels, outHeight, outWidth, outWidth, outPlane},
                   type);
    return NetStatus::ok;
}

NetStatus mf_TovN_MaxPoolingCommon_C_Qua(const TovN_Blob_Stru* in, const TovN_Blob_Stru* out,
                                         const TovN_Op_Stru* header) {
    const auto& op = *static_cast<const PoolingOp*>(header);
    return poolAnyBytes(in, out, op, {op.pad_left, 0, op.pad_top, 0, 0, 0, 0, 0}, kGreatest);
}

NetStatus mf_TovN_AvePoolingCommon_C_Qua(TovN_Net_Stru* net, const TovN_Blob_Stru* in,
                                         const TovN_Blob_Stru* out, uint32_t offset) {
    return poolAnyBytes(in, out, *at<PoolingOp>(net, offset), padsOf(net, offset), kMean);
}

NetStatus mf_TovN_PoolingCommon_Neon_FL(TovN_Net_Stru* net, const TovN_Blob_Stru* in,
                                        const TovN_Blob_Stru* out, uint32_t op) {
    return poolImages<float>(net, in, out, op, kFloatMessages);
}

NetStatus mf_TovN_PoolingCommon_Neon_Qua(TovN_Net_Stru* net, const TovN_Blob_Stru* in,
                                         const TovN_Blob_Stru* out, uint32_t op) {
    return poolImages<uint8_t>(net, in, out, op, kByteMessages);
}

NetStatus mf_TovN_Pooling_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<PoolingOp>(net, offset);
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (holds<float>(in)) return mf_TovN_PoolingCommon_Neon_FL(net, in, out, offset);
    return holds<uint8_t>(in) ? mf_TovN_PoolingCommon_Neon_Qua(net, in, out, offset) : kSkipped;
}
