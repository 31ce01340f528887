// A network of one operator, and what it must give: the size of its output and a formula for each element.
// Run through the public functions it holds the operator's sizes, the operator and a back end to one record.
//
//     const Case half{"Half", kMul, {{1, 3, 4, 5, 1}}, {vector(3)}, record<MulOp>([](MulOp&) {}), {{1, 3, 4,
//     5, 1}},
//                     [](const Tensors& t, const Place& p) { return t.a(p.c, p.y, p.x) * t.k(0, p.c); }};
//     half.run(kNeon);
#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <functional>
#include <vector>

#include "nn/env.h"
#include "nn/graph/lists.h"
#include "support/nn/operator_net.h"
#include "tools/make_model/graph_writer.h"
#include "tovalin/network.h"

namespace tov::nn::test {

// Describes one-operator networks as data and checks them against a formula. Cases stores them,
// and the CaseMaker that net() returns fills one in by chained calls. Case::run() then has build()
// write the model, feeds it made-up inputs through the public functions, and passes the unpacked
// outputs to compare(), which evaluates the formula element by element. The formula sees the same
// inputs and constants as the network, held in Tensors.
inline int64_t countOf(const Shape& s) { return int64_t{s[0]} * s[1] * s[2] * s[3] * s[4]; }

/// Quarters, so that some are equal and sums are exact.
inline std::vector<float> quarters(int64_t count, uint32_t seed, double low = -3, double high = 7) {
    // Whole numbers are drawn over four times the range and then divided: 5.7 becomes 5 and then
    // 1.25.
    std::vector<float> v = noise<float>(count, 4 * low, 4 * high, seed);
    for (float& x : v) x = std::floor(x) / 4;
    return v;
}

inline Constant weights(const Shape& dims, uint32_t seed = 7) {
    return Constant::floats(dims, quarters(countOf(dims), seed, -1, 1.25));
}
/// One number for each channel.
inline Constant vector(int32_t channels, uint32_t seed = 8) {
    // The channels take the first dimension, so a formula reads the number of channel c as t.k(i,
    // c), with c in the place of n.
    Constant c = weights({channels, 1, 1, 1, 1}, seed);
    c.layout = 2;
    return c;
}

/// Where an element lies. `output` counts the operator's outputs.
struct Place {
    int n, c, y, x, d, output;
};

/// Elements in the order N, C, D, H, W, with zeros around.
struct Values {
    Shape size;
    std::vector<float> all;

    // A place outside the tensor reads as 0, so formulas for padded windows need no bounds checks
    // of their own.
    double at(int n, int c, int y, int x, int d = 0) const {
        const int place[] = {n, c, y, x, d};
        for (size_t i = 0; i < 5; ++i)
            if (place[i] < 0 || place[i] >= size[i]) return 0;
        // Depth comes last in a Shape but lies outside the rows in memory. With sizes {1, 3, 4, 5,
        // 2}, channel 1, depth 1, row 2, column 3 is element ((1 * 2 + 1) * 4 + 2) * 5 + 3 = 73.
        return all[static_cast<size_t>((((n * size[1] + c) * size[4] + d) * size[2] + y) * size[3] + x)];
    }
};

struct Tensors {
    std::vector<Values> in, constants;

    /// Elements of the first and the second input.
    double a(const Place& p) const { return in[0].at(p.n, p.c, p.y, p.x, p.d); }
    double b(const Place& p) const { return in[1].at(p.n, p.c, p.y, p.x, p.d); }
    /// Of the first input, by its place in memory.
    double operator[](int i) const { return in[0].all[static_cast<size_t>(i)]; }
    // The short forms with separate indices read the first image of the batch only.
    double a(int c, int y, int x, int d = 0) const { return in[0].at(0, c, y, x, d); }
    double b(int c, int y, int x, int d = 0) const { return in[1].at(0, c, y, x, d); }
    /// Constant i.
    double k(size_t i, int n, int c = 0, int y = 0, int x = 0, int d = 0) const {
        return constants[i].at(n, c, y, x, d);
    }
};

/// What one of these networks is, and gives.
struct Case {
    const char* name = nullptr;
    uint32_t type = 0;
    std::vector<Shape> inputs, outputs;
    std::vector<std::vector<float>> given;  ///< elements of inputs, where any numbers won't do
    std::vector<Constant> weights;
    std::function<void(GraphWriter&, uint32_t op)> set = [](GraphWriter&, uint32_t) {};
    std::function<double(const Tensors&, const Place&)> expected;
    uint32_t inputType = kFloat32, outputType = kFloat32, layout = TOVN_LAYOUT_NCHW;
    std::vector<uint32_t> refusing;  ///< back ends that have the operator, but not with these numbers

    void run(uint32_t device) const;

  private:
    Model build(uint32_t device, bool& has) const;
    void compare(const Tensors& tensors, TovN_NetHandle* net,
                 const std::vector<std::vector<float>>& out) const;
};

/// The record of each type of operator.
template <uint32_t kType>
struct RecordOf;
// Each entry of the list becomes a specialisation that names its record. A type that is not listed
// has no definition, so using with() on it fails to compile.
#define OP(type, id, name, record, ...) \
    template <>                         \
    struct RecordOf<type> {             \
        using Op = record;              \
    };
#include "nn/graph/op_classes.def"
#undef OP

// Knows the operator's type at compile time, so that with() can hand its callback the right
// record.
template <uint32_t kType>
class CaseMaker {
  public:
    explicit CaseMaker(Case& c) : case_(c) {}
    CaseMaker& takes(std::vector<Shape> sizes, std::vector<std::vector<float>> elements = {}) {
        case_.inputs = std::move(sizes), case_.given = std::move(elements);
        return *this;
    }
    CaseMaker& constants(std::vector<Constant> all) {
        case_.weights = std::move(all);
        return *this;
    }
    template <class F>
    CaseMaker& with(F set) {
        // Stored now and called in build(), once the operator exists. with(), withInput() and
        // withOutput() share this one slot, so the last of them called replaces the others.
        case_.set = [set](GraphWriter& w, uint32_t op) { set(w.record<typename RecordOf<kType>::Op>(op)); };
        return *this;
    }
    /// Sets more of a tensor than its sizes.
    template <class F>
    CaseMaker& withInput(F set) {
        case_.set = [set](GraphWriter& w, uint32_t op) { set(*bottom(w.net(), w.record<TovN_Op_Stru>(op))); };
        return *this;
    }
    template <class F>
    CaseMaker& withOutput(F set) {
        // build() sets the layout of the outputs after this has run, so a layout chosen here is
        // overwritten; other fields stay.
        case_.set = [set](GraphWriter& w, uint32_t op) { set(w.tensor(w.top(op))); };
        return *this;
    }
    CaseMaker& gives(std::vector<Shape> sizes, std::function<double(const Tensors&, const Place&)> element) {
        case_.outputs = std::move(sizes), case_.expected = std::move(element);
        return *this;
    }
    /// Bytes, for instance, and how a picture in the first input lies.
    CaseMaker& types(uint32_t in, uint32_t out, uint32_t layout = TOVN_LAYOUT_NCHW) {
        case_.inputType = in, case_.outputType = out, case_.layout = layout;
        return *this;
    }
    CaseMaker& butNotOn(std::vector<uint32_t> devices) {
        case_.refusing = std::move(devices);
        return *this;
    }

  private:
    Case& case_;
};

struct Cases {
    // A deque leaves its elements in place when it grows at the end, so the reference in a
    // CaseMaker stays good while more cases are added.
    std::deque<Case> all;

    template <uint32_t kType>
    CaseMaker<kType> net(const char* name) {
        Case& c = all.emplace_back();
        // Only the pointer is kept, so the name must outlive the case, as a literal does.
        c.name = name, c.type = kType;
        return CaseMaker<kType>(c);
    }
};

inline Model Case::build(uint32_t device, bool& has) const {
    GraphWriter w(device, 1);
    const auto describe = [&](auto& end, uint32_t tensor, const Shape& size) {
        const uint32_t plain = size[4] > 1 ? TOVN_LAYOUT_NCDHW : TOVN_LAYOUT_NCHW;
        // The special layout goes to tensors of at most two channels, outputs among them; those
        // with more keep the plain one.
        const bool picture = layout != TOVN_LAYOUT_NCHW && size[1] <= 2;
        // The layout is written both to the network's end and to its tensor, so the two agree.
        end.user_layout = w.tensor(tensor).layout = picture ? layout : plain;
    };
    std::vector<uint32_t> in;
    for (const Shape& s : inputs) {
        in.push_back(w.input(s, inputType));
        describe(w.record<InputOp>(entries(w.net(), w.net()->inputs)[in.size() - 1]), in.back(), s);
    }
    const uint32_t op = w.op(type, in, weights, static_cast<uint32_t>(outputs.size()), outputType);
    set(w, op);
    for (uint32_t i = 0; i < outputs.size(); ++i)
        describe(w.record<OutputOp>(w.output(w.top(op, i))), w.top(op, i), outputs[i]);
    uint32_t id = 0;
    // Asked only after sizes, settings and outputs are in place, since the back end judges the
    // finished record. A device listed in `refusing` counts as not having the operator.
    has = backEndOf(device)->classFor(w.net(), w.record<TovN_Op_Stru>(op), type, &id) == NetStatus::ok &&
          std::find(refusing.begin(), refusing.end(), device) == refusing.end();
    return has ? w.finish(1 << 16) : Model{};
}

/// Elements as a caller has them, and back.
inline std::vector<uint8_t> packed(const std::vector<float>& v, uint32_t type) {
    std::vector<uint8_t> bytes(v.size() * elementBytes(type));
    for (size_t i = 0; i < v.size(); ++i) {
        if (type == kFloat32) std::memcpy(&bytes[4 * i], &v[i], 4);
        if (type == kU8) bytes[i] = static_cast<uint8_t>(v[i]);
    }
    return bytes;
}
inline std::vector<float> unpacked(const std::vector<uint8_t>& bytes, uint32_t type) {
    std::vector<float> v(bytes.size() / elementBytes(type));
    for (size_t i = 0; i < v.size(); ++i) {
        if (type == kFloat32) std::memcpy(&v[i], &bytes[4 * i], 4);
        if (type == kU8) v[i] = bytes[i];
        // Low byte first: 0x34, 0x12 gives 52 + 256 * 18 = 4660.
        if (type == kU16) v[i] = static_cast<float>(bytes[2 * i] + 256 * bytes[2 * i + 1]);
    }
    return v;
}

inline void Case::compare(const Tensors& tensors, TovN_NetHandle* net,
                          const std::vector<std::vector<float>>& out) const {
    for (uint32_t o = 0; o < outputs.size(); ++o) {
        const Shape& s = outputs[o];
        Shape size{1, 1, 1, 1, 1};
        TovN_GetOutputShape(net, o, size.data(), 5);
        // Without this, a shape that was cut short would not equal the five sizes of the case.
        std::replace(size.begin(), size.end(), 0, 1);  // ends a list whose other sizes are 1
        ASSERT_EQ(size, s) << "output " << o;
        const Values got{s, out[o]};
        for (int64_t i = 0; i < countOf(s); ++i) {
            // Undoes the order used in Values::at(), columns fastest. With sizes {1, 3, 4, 5, 2},
            // element 73 gives x = 3, y = 2 and plane 3, which is depth 1 of channel 1.
            const int x = static_cast<int>(i % s[3]), y = static_cast<int>(i / s[3] % s[2]);
            const int64_t plane = i / s[3] / s[2];
            const int d = static_cast<int>(plane % s[4]), c = static_cast<int>(plane / s[4] % s[1]);
            const int n = static_cast<int>(plane / s[4] / s[1]);
            const double wanted = expected(tensors, {n, c, y, x, d, static_cast<int>(o)});
            if (std::isnan(wanted)) continue;  // anything goes
            // Vector back ends round bytes otherwise.
            const double most = outputType == kFloat32 ? 1e-4 * std::max(1.0, std::abs(wanted)) : 1;
            ASSERT_NEAR(got.at(n, c, y, x, d), wanted, most)
                << "output " << o << ", image " << n << ", channel " << c << ", row " << y << ", column " << x
                << ", depth " << d;
        }
    }
}

/// Twice. Whatever the workspace holds between, the results are the same.
inline void Case::run(uint32_t device) const {
    bool has = false;
    const Model model = build(device, has);
    // The skip returns from here, so the empty model is not used.
    if (!has) GTEST_SKIP() << "no such operator there";

    Tensors tensors;
    std::vector<std::vector<uint8_t>> in, out;
    for (size_t i = 0; i < inputs.size(); ++i) {
        // A seed for each input, so that an operator that mixes up its inputs shows it.
        const auto seed = static_cast<uint32_t>(i + 1);
        tensors.in.push_back({inputs[i], i < given.size() && !given[i].empty() ? given[i]
                                         : inputType == kFloat32
                                             ? quarters(countOf(inputs[i]), seed)
                                             : noise<float>(countOf(inputs[i]), 0, 255.9, seed)});
        // Rounds down before packing, so the formula works with the very numbers that the bytes
        // hold. The range up to 255.9 lets 255 occur.
        for (float& v : tensors.in[i].all) v = inputType == kFloat32 ? v : std::floor(v);
        in.push_back(packed(tensors.in[i].all, inputType));
    }
    // Read back from the stored bytes, so the formula sees constants at the precision the network
    // gets.
    for (const Constant& c : weights) tensors.constants.push_back({c.dims, unpacked(c.bytes, c.type)});
    for (const Shape& s : outputs)
        out.emplace_back(static_cast<size_t>(countOf(s)) * elementBytes(outputType));

    std::vector<uint8_t> graph(model.graph);
    // The size is read from the header before the buffer grows to it. This works on a copy, as the
    // model is const.
    graph.resize(TovN_GetModelMemSize(graph.data(), TOVN_GRAPH_SIZE));
    // These two back ends work in memory that the caller gives; for the others the workspace stays
    // empty and the net is created without one.
    const bool ownMemory = device == kHost || device == kNeon;
    std::vector<uint8_t> workspace(ownMemory ? TovN_GetModelMemSize(graph.data(), TOVN_WORKSPACE_SIZE) + 16
                                             : 0);
    TovN_NetHandle* net = nullptr;
    const auto size = [](const std::vector<uint8_t>& v) { return static_cast<int64_t>(v.size()); };
    const uint32_t created =
        ownMemory ? TovN_CreateNet(&net, graph.data(), size(graph), model.weights.data(), size(model.weights),
                                   workspace.data(), size(workspace), nullptr)
                  : TovN_CreateNetNoWorkspace(&net, graph.data(), size(graph), model.weights.data(),
                                              size(model.weights), nullptr);
    ASSERT_EQ(created, 0u);
    // A failed assertion in compare() leaves only that function, so the loop checks for failures
    // itself and the net is still released below.
    for (int run = 0; run < 2 && !testing::Test::HasFailure(); ++run) {
        for (uint32_t i = 0; i < in.size(); ++i) TovN_SetInputData(net, i, in[i].data());
        for (uint32_t i = 0; i < out.size(); ++i) {
            // Wipes the results of the first run, so that the second cannot pass on what was left
            // there.
            std::fill(out[i].begin(), out[i].end(), uint8_t{0xA5});
            TovN_SetOutputData(net, i, out[i].data());
        }
        EXPECT_EQ(TovN_Forward(net, nullptr), 0u);
        std::vector<std::vector<float>> results;
        for (const auto& bytes : out) results.push_back(unpacked(bytes, outputType));
        compare(tensors, net, results);
        // Spoils the workspace before the second run, which fails if the net relied on anything
        // kept there. An empty workspace makes this do nothing.
        std::fill(workspace.begin(), workspace.end(), uint8_t{0xA5});
    }
    TovN_ReleaseNet(net);
}

}  // namespace tov::nn::test
