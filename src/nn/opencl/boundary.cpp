// Input and Output: the caller's buffers. Interleaved ones are turned into planes on the host; a kernel
// brings other types to the tensor's.
#include <cstdlib>
#include <cstring>

#include "nn/graph/user_buffer.h"
#include "nn/opencl/op.h"

namespace tov::nn::opencl {
namespace {

#pragma pack(push, 1)
// Moves a tensor between the caller's memory and the device by up to three steps: host planes, a
// transfer, and a kernel that converts types. reshape prepares the host planes, the staging object
// and the kernel, and run then uses them without looking at sizes or types again, so reshape has
// to follow each change of the caller's buffer. For Input the steps go from the caller inwards,
// for Output the other way round. This state keeps what reshape made, so that a later reshape can
// use it again, and unbind gives it back.
struct BoundaryState : TovN_OpEnv_Stru {
    Stage stage;
    TovN_Blob_Stru staging;  ///< as the tensor, in the caller's type
    uint8_t* host;           ///< planes of an interleaved buffer
    int32_t hostBytes;
    uint32_t converts;
    uint8_t unused[120];

    // Only clears the fields and releases nothing, so whoever calls it must have released them
    // first. With data and hostBytes at 0, the next reshape makes both anew.
    void forget() {
        stage.kernel = nullptr;
        staging.data = 0;
        host = nullptr;
        hostBytes = 0;
        converts = 0;
    }
};
// The records are packed and of fixed size, so a new field has to take its bytes from `unused`.
static_assert(sizeof(BoundaryState) == 324);
#pragma pack(pop)

bool interleaved(uint32_t layout) { return layout == TOVN_LAYOUT_NHWC || layout == TOVN_LAYOUT_NDHWC; }
bool semiPlanar(uint32_t layout) { return layout == TOVN_LAYOUT_NV21 || layout == TOVN_LAYOUT_NV12; }

/// The caller's planar buffer, or the host's planes of an interleaved one.
Pitches planarPitches(const int32_t* dims, const int32_t (&align)[4]) {
    // Each distance builds on the aligned one before it, so padding of rows is also counted in
    // planes. All are in elements. Where alignment adds nothing, 6 wide, 4 high and 2 deep gives
    // 6, 24 and 48. `batch` is thus the distance from one channel to the next, not from one image
    // to the next.
    const Alignment a(align);
    const ptrdiff_t row = a.up(dims[3], 0), plane = a.up(row * dims[2], 1);
    return {static_cast<uint64_t>(row), static_cast<uint64_t>(plane),
            static_cast<uint64_t>(a.up(plane * dims[4], 2))};
}

/// Whether planes are put together on the host.
template <class Op>
bool usesHost(const Op& op, const TovN_Blob_Stru& blob) {
    // Two semi-planar pictures go through the host even when their chroma order is the same.
    return interleaved(op.user_layout) || (semiPlanar(op.user_layout) && semiPlanar(blob.layout));
}

template <class Op, Direction kDirection>
struct Boundary : Operator {
    using State = BoundaryState;
    static constexpr bool kIn = kDirection == Direction::in;

    // The network's side of the boundary: what Input produces or what Output consumes.
    static TovN_Blob_Stru& blobOf(const Call& c) { return kIn ? c.out() : c.in(); }

    static NetStatus prepare(const Call& c) {
        const uint32_t type = blobOf(c).data_type;
        return type == kFloat32 || type == kFloat16 ? NetStatus::ok : NetStatus::invalid;
    }
    static NetStatus plan(const Call& c) {
        // Takes over the whole record. makeStaging later replaces its type, its object and dims 1
        // to 3.
        c.state<State>().staging = blobOf(c);
        return NetStatus::ok;
    }
    static NetStatus bind(const Call& c) {
        // The kernel's name depends on the caller's type, so makeStaging creates it during reshape
        // and not here.
        c.state<State>().stage.kernel = nullptr;
        return NetStatus::ok;
    }
    static NetStatus unbind(const Call& c) {
        State& s = c.state<State>();
        TovN_Ocl_ReleaseKernel(&s.stage);
        TovN_Ocl_DeleteData(dataOf(s.staging));
        std::free(s.host);
        // Comes last, since it overwrites the handles that the calls above need.
        s.forget();
        return NetStatus::ok;
    }

    static NetStatus reshape(const Call& c) {
        const auto& op = c.record<Op>();
        State& s = c.state<State>();
        const TovN_Blob_Stru& blob = blobOf(c);
        // Without a caller's buffer, both reshape and run succeed and do nothing.
        if (!op.user_data) return NetStatus::ok;
        const bool picture = semiPlanar(blob.layout);
        // Only one image is handled: the pitches and the box have no place for a second one.
        if (!blob.data || blob.dims[0] > 1 || !withinExtents(blob)) return NetStatus::invalid;
        // Bytes go with either kind of tensor, floats only with one that isn't a picture. Half
        // floats from the caller are refused, even for a tensor of that type.
        if (op.user_data_type != kU8 && (op.user_data_type != kFloat32 || picture)) return NetStatus::invalid;
        if (picture && !semiPlanar(op.user_layout)) return NetStatus::invalid;
        if (usesHost(op, blob)) NN_TRY(growHost(s, blob, op));
        // With the types that prepare lets through, this is float32 on both sides, which needs no
        // kernel.
        if (op.user_data_type == blob.data_type) {
            s.converts = 0;
            return NetStatus::ok;
        }
        // Has to come before the arguments are set, since it may replace the kernel that they
        // belong to.
        NN_TRY(makeStaging(s, blob, op.user_data_type));
        Arguments a(c, s.stage);
        const auto staged = [&] {
            a.memory(dataOf(s.staging))
                .numbers(dataOf(s.staging)->GetRowPitch(), dataOf(s.staging)->GetSlicePitch());
        };
        const auto tensor = [&] {
            a.memory(dataOf(blob)).numbers(TovN_Ocl_BlobRowPitch(&blob), TovN_Ocl_BlobSlicePitch(&blob));
        };
        // The kernel takes its source first: staging then tensor for Input, tensor then staging
        // for Output.
        if (kIn) staged();
        tensor();
        if (!kIn) staged();
        return a.work(blob);
    }

    static NetStatus run(const Call& c) {
        const auto& op = c.record<Op>();
        State& s = c.state<State>();
        const TovN_Blob_Stru& blob = blobOf(c);
        if (!op.user_data) return NetStatus::ok;
        if (kIn) {
            // The host's planes must be filled before the upload reads them, and the kernel comes
            // last because it reads the staging object.
            NN_TRY(turn(s, op, blob));
            NN_TRY(transferPlanes(s, op, blob));
            return s.converts ? runKernels({&s.stage}) : NetStatus::ok;
        }
        if (s.converts) NN_TRY(runKernels({&s.stage}));
        NN_TRY(transferPlanes(s, op, blob));
        return turn(s, op, blob);
    }

  private:
    static NetStatus growHost(State& s, const TovN_Blob_Stru& blob, const Op& op) {
        const Pitches p = planarPitches(blob.dims, op.align);
        const uint64_t bytes =
            p.batch * static_cast<uint64_t>(blob.dims[1]) * elementBytes(op.user_data_type);
        // The buffer only grows. Three channels of 224 x 224 bytes without padding take 150528
        // bytes, and a smaller tensor later keeps that buffer.
        if (bytes <= static_cast<uint64_t>(s.hostBytes)) return NetStatus::ok;
        // hostBytes is an int32_t, so larger sizes count as out of memory. The old buffer is freed
        // only once the new one exists, which keeps host and hostBytes in agreement after a
        // failure. Its contents needn't be copied, as each run fills it again.
        auto* const larger = bytes <= INT32_MAX ? static_cast<uint8_t*>(std::malloc(bytes)) : nullptr;
        if (!larger) return NetStatus::noMemory;
        std::free(s.host);
        s.host = larger;
        s.hostBytes = static_cast<int32_t>(bytes);
        return NetStatus::ok;
    }

    /// The object stays while it is large enough and of the caller's type.
    static NetStatus makeStaging(State& s, const TovN_Blob_Stru& blob, uint32_t type) {
        // Each extent is compared by itself, with depth folded into the channels. An object for
        // 224 x 224 serves 112 x 200, but not 300 x 100, though that has fewer elements.
        const bool fits = s.staging.data && s.staging.data_type == type &&
                          blob.dims[3] <= s.staging.dims[3] && blob.dims[2] <= s.staging.dims[2] &&
                          blob.dims[1] * blob.dims[4] <= s.staging.dims[1];
        s.converts = 0;
        if (!fits) {
            TovN_Ocl_DeleteData(dataOf(s.staging));
            TovN_Ocl_ReleaseKernel(&s.stage);
            // Cleared at once, so that a failure below leaves no deleted object behind for unbind
            // or the next reshape.
            s.staging.data = 0;
            // Equal types don't get here, so a caller's type other than bytes means float32
            // against a float16 tensor.
            const char* const name =
                type == kU8 ? (kIn ? "uchar2dt" : "dt2uchar") : (kIn ? "float2half" : "half2float");
            NN_TRY(createKernel(s.stage, name, blob.data_type));
            const auto size = [&](int i) { return static_cast<uint32_t>(blob.dims[i]); };
            s.staging.data_type = type;
            s.staging.dims[1] = blob.dims[1] * blob.dims[4];
            std::copy(blob.dims + 2, blob.dims + 4, s.staging.dims + 2);
            // Bytes lie in a buffer and floats may lie in an image, so the pitches are later asked
            // of the object and not computed.
            OclData* const data =
                type == kU8 ? TovN_Ocl_NewBuffer(type, size(3), size(2), size(1) * size(4), 4, 4, 4)
                            : TovN_Ocl_NewImage3D(type, size(3), size(2), size(1) * size(4), 4, 4, 4);
            if (!data) return kNoObject;
            s.staging.data = reinterpret_cast<uint64_t>(data);
        }
        s.converts = 1;
        return NetStatus::ok;
    }

    /// The rows of a picture whose chroma pairs may be in the other order.
    static NetStatus turnPicture(State& s, const Op& op, const TovN_Blob_Stru& blob) {
        const int32_t w = blob.dims[3];
        const bool beside = blob.dims[1] > 1;
        // With one channel, the chroma rows lie below the luma in the same plane: 720 rows are 480
        // of luma and 240 of chroma. With two channels, dims[2] is the luma's height alone and the
        // chroma starts one channel further on.
        const int32_t h = beside ? blob.dims[2] : blob.dims[2] * 2 / 3;
        const Pitches p = planarPitches(blob.dims, op.align);
        const auto row = static_cast<ptrdiff_t>(p.row);
        const Picture user = userPlanes(op.user_layout, h, w, Alignment(op.align));
        const Picture inside{
            {{0, h, w, row}, {beside ? static_cast<ptrdiff_t>(p.batch) : row * h, h / 2, w, row}}, 0};
        auto* const data = reinterpret_cast<uint8_t*>(op.user_data);
        // Luma is copied byte by byte. Chroma goes in pairs, which change order only if the two
        // layouts differ.
        NN_TRY(transfer(planeView(data, user, 0, 1), planeView(s.host, inside, 0, 1), kDirection));
        return transfer(pairs(planeView(data, user, 1, 1), op.user_layout != blob.layout),
                        pairs(planeView(s.host, inside, 1, 1), false), kDirection);
    }

    /// Between the caller's buffer and the host's planes.
    static NetStatus turn(State& s, const Op& op, const TovN_Blob_Stru& blob) {
        if (!usesHost(op, blob)) return NetStatus::ok;
        if (!interleaved(op.user_layout)) return turnPicture(s, op, blob);
        const auto bytes = static_cast<int>(elementBytes(op.user_data_type));
        const Alignment a(op.align);
        // Sizes come from the tensor, while data, element size and steps are replaced by the
        // host's.
        View planes = view(&blob);
        planes.elementBytes = bytes;
        planes.data = s.host;
        const Pitches p = planarPitches(blob.dims, op.align);
        const auto step = [](uint64_t x) { return static_cast<ptrdiff_t>(x); };
        // In the order of dims. Three channels of 6 x 4 with depth 1 and no padding give 72, 24,
        // 6, 1 and 24.
        planes.step = {step(p.batch) * blob.dims[1], step(p.batch), step(p.row), 1, step(p.plane)};
        return transfer(userTensor(op.user_data, op.user_layout, a, planes), planes, kDirection);
    }

    static NetStatus transferPlanes(State& s, const Op& op, const TovN_Blob_Stru& blob) {
        const auto size = [&](int i) { return static_cast<uint32_t>(blob.dims[i]); };
        const TovN_Blob_Stru& device = s.converts ? s.staging : blob;
        // The box's c is the depth and its n the channels, because the depth planes of a channel
        // lie together. The element size is the caller's, which the device object shares in both
        // cases.
        const HostBox box{elementBytes(op.user_data_type), size(3), size(2), size(4), size(1)};
        const Pitches host = planarPitches(blob.dims, op.align);
        const uint64_t slice =
            s.converts ? dataOf(device)->GetSlicePitch() : TovN_Ocl_BlobSlicePitch(&device);
        const Pitches there{s.converts ? dataOf(device)->GetRowPitch() : TovN_Ocl_BlobRowPitch(&device),
                            slice, slice * size(4)};
        void* const user = usesHost(op, blob) ? s.host : reinterpret_cast<void*>(op.user_data);
        const uint32_t failed = kIn ? TovN_Ocl_UploadPadded(&box, user, &host, dataOf(device), &there)
                                    : TovN_Ocl_DownloadPadded(&box, dataOf(device), &there, user, &host);
        return failed ? kNoObject : NetStatus::ok;
    }
};

using Input = Boundary<InputOp, Direction::in>;
using Output = Boundary<OutputOp, Direction::out>;

template <class Op, uint32_t kId>
constexpr BoundaryClass boundaryClassOf() {
    return {classOfOperator<Op, kId>(), TovN_ReturnZero};
}

}  // namespace

// A const at namespace scope would be local to this file without this earlier extern declaration.
extern const Conversion conversionOfInput, conversionOfOutput;
constinit const Conversion conversionOfInput = conversionOf<Input>(),
                           conversionOfOutput = conversionOf<Output>();

}  // namespace tov::nn::opencl

using namespace tov::nn;
using namespace tov::nn::opencl;

// Declared first to give the constants external linkage and unmangled names.
extern "C" TOV_API const BoundaryClass g_TovN_Input_OpEnv_Ocl_Stru_VTable,
    g_TovN_Output_OpEnv_Ocl_Stru_VTable;
constinit const BoundaryClass g_TovN_Input_OpEnv_Ocl_Stru_VTable = boundaryClassOf<Input, 0x7c>();
constinit const BoundaryClass g_TovN_Output_OpEnv_Ocl_Stru_VTable = boundaryClassOf<Output, 0x7d>();
