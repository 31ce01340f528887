// Operators whose constants are matrices. The converter pads their rows to multiples of four.
#include "nn/graph/lists.h"
#include "nn/graph/op_classes.h"
#include "nn/opencl/constants.h"
#include "nn/opencl/padding.h"

namespace tov::nn::opencl {
namespace {

// Signed form of up4: 5 becomes 8, 8 stays 8. Weights are laid out by it and arguments are counted
// by it, so both sides must keep using it.
int32_t padded(int32_t x) { return static_cast<int32_t>(up4(static_cast<uint32_t>(x))); }

#pragma pack(push, 1)
struct InnerProductState : TovN_OpEnv_Stru {
    Stage stage;
    // Chosen in prepare from the shapes, then read by kernel, fits, arguments and work.
    uint32_t mode;  ///< see InnerProduct::kNames
    Fused fused;
    uint8_t unused[124];
    void forget() { stage.kernel = nullptr; }
};
static_assert(sizeof(InnerProductState) == 212);
#pragma pack(pop)

struct InnerProduct : SingleKernel<InnerProduct> {
    using State = InnerProductState;
    // The values index kNames, so both must keep the same order.
    enum Mode : uint32_t { kAll, kChannels, kRows };
    /// Every output from all inputs, or a matrix for each position or row.
    static constexpr const char* kNames[] = {"inner_product", "matmul_axis_c", "matmul_axis_w"};

    static void construct(void* state) { static_cast<State*>(state)->fused.most = FLT_MAX; }
    static const char* kernel(const Call& c) {
        const uint32_t mode = c.state<State>().mode;
        // A mode outside the table gives null instead of reading past its end.
        return mode < std::size(kNames) ? kNames[mode] : nullptr;
    }

    static NetStatus prepare(const Call& c) {
        const TovN_Blob_Stru &in = c.in(), &out = c.out();
        if (c.constants() < 2 || in.data_type != out.data_type) return NetStatus::invalid;
        TovN_Blob_Stru& w = *c.constant();
        if (w.dims[2] != 1 || w.dims[3] != 1 || w.data_type != kFloat32) return NetStatus::invalid;
        NN_TRY(ensureSlopes(c, 2, c.record<InnerProductOp>().activation));
        // Weights come as (outputs, inputs) with the other two extents equal to one, as checked
        // above.
        const int32_t *const i = in.dims, *const o = out.dims, outputs = w.dims[0], inputs = w.dims[1];
        uint32_t& mode = c.state<State>().mode;
        // The first match wins. An input of 16 channels and an output of 8, both 1x1, with an 8 by
        // 16 matrix would fit kChannels too, but becomes kAll.
        if (inputs == i[1] * i[2] * i[3] && outputs == o[1] * o[2] * o[3]) {
            mode = kAll;
            NN_TRY(padRows(c, w, outputs, i[1], i[2], i[3]));
        } else if (inputs == i[1] && outputs == o[1] && i[2] * i[3] == o[2] * o[3]) {
            // The matrix runs over channels at each position. Only the number of positions must
            // agree, so 4x6 may become 24x1.
            mode = kChannels;
            NN_TRY(padRows(c, w, outputs, 1, 1, inputs));
        } else if (inputs == i[3] && outputs == o[3] && i[2] == o[2] && i[1] == o[1]) {
            // The matrix runs along x, so channels and height must be the same on both sides.
            mode = kRows;
            NN_TRY(padRows(c, w, outputs, 1, 1, inputs));
        } else {
            return NetStatus::invalid;
        }
        // Comes after padRows, which works on floats.
        return convertConstants(c, 1);
    }
    // Tested against the mode that prepare stored: a new shape can't change the mode, because the
    // weights are already laid out for it.
    static bool fits(const Call& c) {
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        const bool planes =
            in[0] == out[0] && in[4] == 1 && out[4] == 1 && c.in().data_type == c.out().data_type;
        switch (c.state<State>().mode) {
            case kAll:
                return planes;
            case kChannels:
                return planes && in[2] * in[3] == out[2] * out[3];
            default:
                return planes && in[2] == out[2] && in[1] == out[1];
        }
    }
    static NetStatus plan(const Call& c) {
        c.state<State>().fused.plan(c.record<InnerProductOp>().activation);
        return NetStatus::ok;
    }

    static void arguments(const Call& c, Arguments& a) {
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        a.planes(c.in()).tensor(c.out());
        int64_t outputs = 0;
        switch (c.state<State>().mode) {
            case kAll:
                outputs = int64_t{out[1]} * out[2] * out[3];
                // Rows are counted with their padding, as padRows stored them: an input 3 high and
                // 5 wide gives 3 * 8 = 24 for each plane.
                a.constant(c.constant(), outputs, in[1], int64_t{in[2]} * padded(in[3]));
                break;
            case kChannels:
                outputs = out[1];
                a.constant(c.constant(), outputs, 1, in[1]);
                break;
            default:
                outputs = out[3];
                a.constant(c.constant(), outputs, 1, in[3]);
        }
        // The biases have one value for each output of the matrix, whichever axis that is, while
        // the activation is always given the output's channels.
        a.constant(c.constant(1), outputs).activation(c.state<State>().fused, c.constant(2), out[1]);
        a.numbers(c.out().dims[3], c.out().dims[2]);
    }
    static NetStatus work(const Call& c, Arguments& a) {
        State& s = c.state<State>();
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        // Only kAll sets its own work group; the other modes run over the output's extents.
        if (s.mode != kAll) return a.work(c.out());
        // Pixels of images are written as a whole.
        if (!TovN_Ocl_IsBufferMode() && out[3] > 1) return NetStatus::invalid;
        // A work group for each few outputs.
        const int64_t elements = int64_t{in[2]} * padded(in[3]) * in[1];
        const uint32_t items = itemsToAdd(s.stage, elements, 64);
        // The same count is the group's size and the first extent passed to a.work, so the two
        // must change together.
        s.stage.local[0] = items;
        s.stage.local[1] = s.stage.local[2] = 1;
        return a.work(static_cast<int32_t>(items), out[1] * out[2] * out[3], 1, 1, out[0]);
    }

  private:
    /// Each output's weights as planes of rows, both padded.
    static NetStatus padRows(const Call& c, TovN_Blob_Stru& w, int32_t outputs, int32_t planes, int32_t rows,
                             int32_t width) {
        // A single plane stays single; more are padded, so 3 become 4.
        const int32_t pitch = padded(width), allPlanes = planes > 1 ? padded(planes) : planes;
        // Floats from one output's weights to the next: 3 planes of 2 rows, 5 wide, take 4 * 2 * 8
        // = 64.
        const int64_t each = int64_t{allPlanes} * rows * pitch;
        // Room is made for a padded number of outputs: 6 of them at 64 floats each take 8 * 64 =
        // 512.
        NN_TRY(rearrange<float>(c, w, static_cast<uint64_t>(each * padded(outputs)),
                                [&](const float* from, float* to) {
                                    for (int32_t o = 0; o < outputs; ++o) {
                                        // The source is dense and advances by the width, the
                                        // target by the pitch. Planes follow each other without
                                        // gaps, so padding planes end up behind the last real one.
                                        for (int32_t row = 0; row < planes * rows; ++row, from += width) {
                                            std::copy_n(from, width, to + o * each + int64_t{row} * pitch);
                                        }
                                    }
                                }));
        // The first extent keeps the true number of outputs, though the memory covers the padded
        // number.
        const int32_t dims[] = {outputs, allPlanes, rows, pitch, 1};
        std::copy(std::begin(dims), std::end(dims), w.dims);
        return NetStatus::ok;
    }
};

#pragma pack(push, 1)
struct LstmState : TovN_OpEnv_Stru {
    Stage stages[3];
    TovN_Blob_Stru inputs, gates, cells;  ///< what the inputs add to all gates; a step's gates and cells
    // The pool's node for inputs alone; gates and cells have buffers of their own.
    int32_t node;
    uint8_t unused[124];
    void forget() {
        for (Stage& s : stages) s.kernel = nullptr;
        // Clears the handles without deleting the data behind them.
        for (TovN_Blob_Stru* const b : {&inputs, &gates, &cells}) b->data = 0;
    }
};
static_assert(sizeof(LstmState) == 684);
#pragma pack(pop)

// The first kernel projects the whole sequence at once into inputs. The other two then alternate,
// once for each time step, and share the gates and cells buffers. Twelve constants are merged into
// three by prepare, and the later methods count on that order: input weights, recurrent weights,
// biases.
struct LSTM : Operator {
    using State = LstmState;
    static constexpr int32_t kGates = 4;
    static constexpr uint32_t kBiases = 8;  ///< constants before them are matrices

    static void construct(void* state) { static_cast<State*>(state)->node = -1; }

    static NetStatus prepare(const Call& c) {
        constexpr uint32_t kConstants = 12;
        const int32_t inputs = c.in().dims[3], units = c.out().dims[3];
        if (c.in().data_type != c.out().data_type || c.constants() != kConstants) return NetStatus::invalid;
        for (uint32_t i = 0; i < kConstants; ++i) {
            // With 10 inputs and 6 units, the first four constants hold 60 values each, the next
            // four 36 and the last four 6. The gathering below reads by these counts.
            const int64_t count = units * int64_t{i < 4 ? inputs : i < 8 ? units : 1};
            if (c.constant(i)->data_type != kFloat32 || elementsOf(*c.constant(i)) != count)
                return NetStatus::invalid;
        }
        // Each set of four becomes one constant, in the place of its first.
        NN_TRY(gather(c, 0, units, inputs));
        NN_TRY(gather(c, 4, units, units));
        // A bias vector is treated as a single row as wide as the units.
        NN_TRY(gather(c, kBiases, 1, units));
        TovN_List& list = c.record<TovN_Op_Stru>().consts;
        TovN_List kept{};
        TovN_CompactListInit(c.net, &kept, 3);
        if (!kept.value) return NetStatus::noMemory;
        // Entries 0, 4 and 8 now hold the merged data and become constants 0, 1 and 2.
        for (uint32_t i = 0; i < 3; ++i) *entry(c.net, kept, i) = listAt(c.net, list, 4 * i);
        for (uint32_t i = 0; i < kConstants; ++i) {
            // These blobs live on in the new list, so only the nine others are freed, after gather
            // has copied their values.
            if (i % 4 == 0) continue;
            const TovN_Blob_Stru& old = *c.constant(i);
            TovN_ParamHeapFree(c.net, kParameterHeap, old.location,
                               static_cast<uint32_t>(elementsOf(old)) * 4);
            TovN_FreeBlob(c.net, listAt(c.net, list, i));
        }
        // The old list is needed until here, as both c.constant and listAt look entries up in it.
        TovN_CompactListFree(c.net, &list);
        list = kept;
        return convertConstants(c, 2);
    }

    static NetStatus plan(const Call& c) {
        State& s = c.state<State>();
        const int32_t steps = c.in().dims[2], units = c.out().dims[3], images = c.in().dims[0];
        const auto shape = [&](TovN_Blob_Stru& b, int32_t channels, int32_t rows) {
            // Takes over the input's type and remaining fields; only the extents are replaced.
            b = c.in();
            const int32_t dims[] = {images, channels, rows, units, 1};
            std::copy(std::begin(dims), std::end(dims), b.dims);
            setExtents(b);
        };
        // One channel for each time step and one row for each gate, as wide as the units.
        shape(s.inputs, steps, kGates);
        shape(s.gates, kGates, 1);
        shape(s.cells, 1, 1);
        return planBetween(c, s.inputs, &s.node);
    }

    static NetStatus bind(const Call& c) {
        State& s = c.state<State>();
        constexpr const char* kNames[] = {"lstm_step0", "lstm_step1", "lstm_step2"};
        for (int i = 0; i < 3; ++i) NN_TRY(createKernel(s.stages[i], kNames[i], c.type()));
        // These two are sized by the units and not by the number of steps, so a longer sequence
        // needs no new buffers. The state owns them until unbind.
        for (TovN_Blob_Stru* const b : {&s.gates, &s.cells}) {
            const auto channels = static_cast<uint32_t>(b->dims[1]);
            OclData* const data = TovN_Ocl_NewBuffer(b->data_type, b->device_dims[0], 1, channels, 4, 1, 1);
            if (!data) return kNoObject;
            b->data = reinterpret_cast<uint64_t>(data);
        }
        return NetStatus::ok;
    }
    static NetStatus unbind(const Call& c) {
        State& s = c.state<State>();
        for (Stage& stage : s.stages) TovN_Ocl_ReleaseKernel(&stage);
        for (TovN_Blob_Stru* const b : {&s.gates, &s.cells}) {
            TovN_Ocl_DeleteData(dataOf(*b));
            b->data = 0;
        }
        // Only forgotten here, not deleted: its memory was placed through the pool's node.
        s.inputs.data = 0;
        return NetStatus::ok;
    }

    static NetStatus reshape(const Call& c) {
        State& s = c.state<State>();
        const TovN_Blob_Stru &in = c.in(), &out = c.out();
        const int32_t units = out.dims[3];
        // The buffers from bind fit one number of units, so that is fixed. The number of steps may
        // change, but must be equal in input and output.
        if (units != s.gates.dims[3] || out.dims[2] != in.dims[2]) return NetStatus::invalid;
        s.inputs.dims[1] = in.dims[2];
        setExtents(s.inputs);
        NN_TRY(placeBetween(c, s.inputs, s.node));

        Arguments project(c, s.stages[0]);
        project.memory(dataOf(in)).numbers(in.dims[3]).pitches(in);
        project.memory(dataOf(s.inputs))
            .numbers(units)
            .pitches(s.inputs)
            .constant(c.constant(), 4 * padded(units), in.dims[3])
            .constant(c.constant(2), 4 * padded(units));
        // One item for each unit, gate and time step.
        NN_TRY(project.work(units, kGates, out.dims[2], 1, 1));

        Arguments gate(c, s.stages[1]);
        // The zero only holds the place of the step's index, which run overwrites before each
        // launch.
        gate.numbers(0)
            .memory(dataOf(out))
            .numbers(units)
            .pitches(out)
            .memory(dataOf(s.gates))
            .numbers(units);
        gate.constant(c.constant(1), 4 * padded(units), units).tensor(s.inputs);
        NN_TRY(gate.work(units, kGates, 1, 1, 1));

        Arguments update(c, s.stages[2]);
        // The index comes first here too, since run sets it the same way for both kernels.
        update.numbers(0).memory(dataOf(s.gates)).tensor(out).memory(dataOf(s.cells));
        return update.work(units, 1, 1, 1, 1);
    }
    static NetStatus run(const Call& c) {
        State& s = c.state<State>();
        NN_TRY(runKernels({&s.stages[0]}));
        // Steps must run in order and can't be merged, because cells is one buffer that all of
        // them share.
        for (int32_t t = 0; t < c.in().dims[2]; ++t) {
            for (Stage* const stage : {&s.stages[1], &s.stages[2]}) {
                TovN_Ocl_SetArg(stage, sizeof t, &t);
                // Back to the first argument, so that the next step's index replaces this one
                // instead of landing in the following slot.
                stage->next = 0;
                NN_TRY(runKernels({stage}));
            }
        }
        return NetStatus::ok;
    }

  private:
    /// Constants first to first + 3 as one of four blocks of rows, with rows and, of matrices, blocks padded.
    static NetStatus gather(const Call& c, uint32_t first, int32_t rows, int32_t width) {
        // With 6 units and 10 inputs, the pitch is 12 and a block has 8 rows, so the whole takes 4
        // * 8 * 12 = 384 floats. Biases have blocks of one row, 4 * 8 = 32 floats in all.
        const int32_t pitch = padded(width), block = first < kBiases ? padded(rows) : 1;
        TovN_Blob_Stru& to = *c.constant(first);
        // Noted before rearrange works on the first constant, which is both a source and the
        // target.
        const uint32_t places[] = {to.location, c.constant(first + 1)->location,
                                   c.constant(first + 2)->location, c.constant(first + 3)->location};
        NN_TRY(rearrange<float>(
            c, to, uint64_t{4} * static_cast<uint64_t>(block) * static_cast<uint64_t>(pitch),
            [&](const float*, float* out) {
                for (int g = 0; g < kGates; ++g) {
                    const auto* from = reinterpret_cast<const float*>(c.net->weight_base + places[g]);
                    for (int32_t r = 0; r < rows; ++r, from += width) {
                        // In the example above, row 3 of gate 2 starts at (2 * 8 + 3) * 12 = 228.
                        std::copy_n(from, width, out + (g * block + r) * pitch);
                    }
                }
            }));
        // Stored as one matrix with the four blocks below each other, rows by pitch.
        const int32_t dims[] = {kGates * block, pitch, 1, 1, 1};
        std::copy(std::begin(dims), std::end(dims), to.dims);
        return NetStatus::ok;
    }
};

}  // namespace
}  // namespace tov::nn::opencl

OCL_OPERATOR(InnerProduct, 0x7f)
OCL_OPERATOR(LSTM, 0x2a6)

/// What objects of the class begin with in a stored graph.
extern "C" TOV_API const uint32_t g_id_TovN_LSTM_OpEnv_Ocl_Stru_VTable;
// The low part is the number LSTM is registered with above, so both must change together. The
// extern declaration before it gives the constant external linkage, which a const at namespace
// scope lacks by default.
constinit const uint32_t g_id_TovN_LSTM_OpEnv_Ocl_Stru_VTable = tov::nn::kClassId | 0x2a6;
