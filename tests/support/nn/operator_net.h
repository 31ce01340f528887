// A network of one operator, for running it alone. Each input and output has its own memory, so that
// sanitizers see every access beside one.
//
//     OperatorNet<ReLUOp> net(portable::classes());
//     net.input<float>({1, 1, 1, 3}, {-1, 0, 2});
//     net.output<float>({1, 1, 1, 3});
//     EXPECT_EQ(net.run(18), NetStatus::ok);
//     EXPECT_THAT(net.result<float>(), ElementsAre(...));
//
// Values go in and come out densely, in the order N, C, D, H, W. With Storage::padded tensors lie in memory
// as the vector back end has them.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <deque>
#include <vector>

#include "nn/graph/classes.h"
#include "nn/graph/move.h"
#include "nn/graph/ops.h"

namespace tov::nn::test {

template <class T>
constexpr DataType typeOf() {
    if constexpr (std::is_same_v<T, float>) return kFloat32;
    if constexpr (std::is_same_v<T, uint8_t>) return kU8;
    if constexpr (std::is_same_v<T, uint16_t>) return kU16;
    if constexpr (std::is_same_v<T, int32_t>) return kI32;
}

/// N, C, H, W, D
struct Dims {
    // Sizes left out at the end count as 1, so {1, 8} is one item of 8 channels. Depth comes last
    // here although values run N, C, D, H, W. The product is widened to 64 bits before the first
    // multiplication.
    int n = 1, c = 1, h = 1, w = 1, d = 1;
    int64_t count() const { return int64_t{n} * c * h * w * d; }
};

enum class Storage { dense, padded };

template <class Op>
class OperatorNet {
  public:
    explicit OperatorNet(ClassList classes, Storage storage = Storage::dense)
        : classes_(classes), storage_(storage) {}

    /// Set parameters here before run().
    Op op{};

    template <class T>
    TovN_Blob_Stru& input(Dims dims, const std::vector<T>& values) {
        return add(inputs_, dims, values);
    }
    template <class T>
    TovN_Blob_Stru& constant(Dims dims, const std::vector<T>& values) {
        return add(constants_, dims, values);
    }
    /// Starts as bytes of 0xA5, so that elements left alone show.
    template <class T>
    TovN_Blob_Stru& output(Dims dims) {
        std::vector<T> values(static_cast<size_t>(dims.count()));
        if (!values.empty()) std::memset(values.data(), 0xA5, values.size() * sizeof(T));
        return add(outputs_, dims, values);
    }

    /// Runs the class with this id.
    NetStatus run(uint32_t classId) {
        for (int i = 0; i < classes_.count; ++i) {
            if (classes_.classes[i].id == classId) {
                return run(*static_cast<const TovN_OpEnv_Stru_VTable*>(classes_.classes[i].record));
            }
        }
        ADD_FAILURE() << "no class " << classId;
        return NetStatus::invalid;
    }

    template <class T>
    std::vector<T> result(size_t i = 0) const {
        // Works on a copy of the header with a fresh address. The stored address is renewed only
        // by run(), and in a copied network it would still lead to the bytes of the original.
        TovN_Blob_Stru blob = outputs_[i].blob;
        blob.data = reinterpret_cast<uint64_t>(outputs_[i].bytes.data());
        std::vector<T> values(static_cast<size_t>(view(&blob).count()));
        if (!values.empty()) {
            EXPECT_EQ(reshape(view(&blob), denseView(blob, values)), NetStatus::ok);
        }
        return values;
    }
    /// The same network with its tensors stored otherwise.
    OperatorNet stored(Storage storage) const {
        OperatorNet other(classes_, storage);
        other.op = op;
        other.state = state;
        // Constants are taken over unchanged, because add() lays them out densely whatever the
        // storage is. Parameters and state go along too, so that both networks start a run alike.
        other.constants_ = constants_;
        for (const Entry& e : inputs_) other.inputs_.push_back(stored(e, storage));
        for (const Entry& e : outputs_) other.outputs_.push_back(stored(e, storage));
        return other;
    }
    /// Whether all outputs have the same elements, bit by bit.
    bool sameResults(const OperatorNet& other) const {
        for (size_t i = 0; i < outputs_.size(); ++i) {
            // Both sides are made dense first, so bytes in the gaps of padded tensors play no
            // part. Comparing bytes takes equal NaN patterns as equal but tells 0 from -0. The
            // other network needs at least as many outputs as this one.
            if (stored(outputs_[i], Storage::dense).bytes !=
                stored(other.outputs_[i], Storage::dense).bytes) {
                return false;
            }
        }
        return true;
    }
    /// Words behind the reference of the object that holds the back end's state.
    std::array<uint32_t, 2> state{};

  private:
    struct Entry {
        TovN_Blob_Stru blob{};
        std::vector<uint8_t> bytes;
    };

    static void setStorage(TovN_Blob_Stru& blob, Storage storage) {
        std::fill(std::begin(blob.device_dims), std::end(blob.device_dims), 1u);
        // All ones mean no gaps. Padded storage sets the fourth entry to 8 for elements of one
        // byte, and the second entry to 4 for wider ones.
        if (storage == Storage::dense) return;
        (elementBytes(blob.data_type) == 1 ? blob.device_dims[3] = 8 : blob.device_dims[1] = 4);
    }

    static Entry stored(const Entry& from, Storage storage) {
        Entry to{from.blob, {}};
        setStorage(to.blob, storage);
        const size_t bytes = elementBytes(from.blob.data_type);
        // The size comes from the new layout: `item` elements for each of the N items, times the
        // bytes of an element. Whatever the copy below leaves alone, such as gaps, keeps the 0xA5.
        to.bytes.resize(static_cast<size_t>(tensor<uint8_t>(&to.blob).item * to.blob.dims[0]) * bytes, 0xA5);
        TovN_Blob_Stru source = from.blob;
        source.data = reinterpret_cast<uint64_t>(from.bytes.data());
        to.blob.data = reinterpret_cast<uint64_t>(to.bytes.data());
        if (!to.bytes.empty()) {
            EXPECT_EQ(copy(view(&source), view(&to.blob)), NetStatus::ok);
        }
        return to;
    }

    /// `values` as a tensor without gaps.
    template <class T>
    static View denseView(const TovN_Blob_Stru& blob, const std::vector<T>& values) {
        // Only the copied header changes; the view leads to the memory of `values`, which must
        // outlive it. result() writes through such a view although the parameter is const, which
        // is allowed because its own vector is not.
        TovN_Blob_Stru dense = blob;
        std::fill(std::begin(dense.device_dims), std::end(dense.device_dims), 1u);
        dense.data = reinterpret_cast<uint64_t>(values.data());
        return view(&dense);
    }

    template <class T>
    TovN_Blob_Stru& add(std::deque<Entry>& list, Dims dims, const std::vector<T>& values) {
        // A wrong number of values is reported but does not stop the test, so the elements copied
        // below then no longer match the list.
        EXPECT_EQ(static_cast<int64_t>(values.size()), dims.count());
        Entry& e = list.emplace_back();
        e.blob.data_type = typeOf<T>();
        const int32_t sizes[] = {dims.n, dims.c, dims.h, dims.w, dims.d};
        std::copy(std::begin(sizes), std::end(sizes), e.blob.dims);
        // The address of the list tells what is being added: constants stay dense, while inputs
        // and outputs follow the storage of the network.
        setStorage(e.blob, &list == &constants_ ? Storage::dense : storage_);
        e.blob.scale = 1;
        // Exactly as many bytes as the layout needs, so that the first access past the end leaves
        // the allocation.
        e.bytes.resize(static_cast<size_t>(tensor<T>(&e.blob).item * dims.n) * sizeof(T), 0xA5);
        if (!values.empty()) {
            e.blob.data = reinterpret_cast<uint64_t>(e.bytes.data());
            EXPECT_EQ(reshape(denseView(e.blob, values), view(&e.blob)), NetStatus::ok);
        }
        return e.blob;
    }

    template <class T>
    uint32_t append(const T* values, size_t count) {
        const size_t at = buffer_.size();
        // Rounds each piece up to 8 bytes, so that the next one starts aligned: 12 bytes take up
        // (12 + 7) / 8 * 8 = 16. The caller gets an offset, not a pointer, since a later append
        // may move the buffer.
        buffer_.resize(at + (count * sizeof(T) + 7) / 8 * 8);
        std::memcpy(buffer_.data() + at, values, count * sizeof(T));
        return static_cast<uint32_t>(at);
    }

    TovN_List appendBlobs(std::deque<Entry>& list) {
        std::vector<uint32_t> offsets;
        for (Entry& e : list) {
            // Set anew before each run, because the header is copied into the buffer with this
            // address and the entry may itself have been copied since.
            e.blob.data = reinterpret_cast<uint64_t>(e.bytes.data());
            offsets.push_back(append(&e.blob, 1));
        }
        if (offsets.empty()) return {};
        // With one blob the list holds the offset of that blob itself; with more it holds the
        // offset of a table of offsets, which is appended behind the blobs.
        const uint32_t value = offsets.size() == 1 ? offsets[0] : append(offsets.data(), offsets.size());
        return {value, static_cast<uint32_t>(offsets.size())};
    }

    /// Constants lie one after another, 8 bytes behind what their places count from.
    void gatherWeights() {
        weights_.assign(8, 0);
        for (Entry& e : constants_) {
            // The place counts the 8 leading bytes: the first constant is at 8, and if it has 5
            // bytes, the end at 13 is rounded up to 16, where the second begins.
            e.blob.location = static_cast<uint32_t>(weights_.size());
            weights_.insert(weights_.end(), e.bytes.begin(), e.bytes.end());
            weights_.resize((weights_.size() + 3) / 4 * 4);
        }
    }

    NetStatus run(const TovN_OpEnv_Stru_VTable& record) {
        const TovN_Net_Stru header{};
        buffer_.clear();
        // Has to come before appendBlobs(constants_), which copies the headers including the
        // places set here.
        gatherWeights();
        // The header goes first, so it lies at offset 0 and no blob, object or operator can have
        // that offset.
        append(&header, 1);
        op.tops = appendBlobs(outputs_);
        op.bottoms = appendBlobs(inputs_);
        op.consts = appendBlobs(constants_);
        std::vector<uint32_t> object(record.object_size / 4);
        op.openv = append(object.data(), object.size());
        // The operator is copied in last, once its lists and the object's offset are filled in.
        // Pointers into the buffer are taken only after this, since appending may move it.
        const uint32_t offset = append(&op, 1);
        auto* const net = reinterpret_cast<TovN_Net_Stru*>(buffer_.data());
        record.ctor(net, buffer_.data() + op.openv);
        // After the constructor, so that it cannot overwrite the state. The words go in 4 bytes
        // behind the start of the object, which therefore needs at least 12 bytes.
        std::memcpy(buffer_.data() + op.openv + 4, state.data(), sizeof state);
        net->weight_base = reinterpret_cast<uint64_t>(weights_.data());
        // The 8 bytes in front are not counted, although the base address includes them.
        net->weight_size = static_cast<uint32_t>(weights_.size() - 8);
        const NetStatus status = record.run(net, op.openv, offset);
        // Brings back what the run changed in the operator. The state words are not read back, so
        // each run starts from the same ones.
        op = *at<Op>(net, offset);
        return status;
    }

    ClassList classes_;
    Storage storage_;
    std::vector<uint8_t> buffer_, weights_;
    // Deques, because input(), constant() and output() hand out references into them, which must
    // stay valid while more entries are added at the end.
    std::deque<Entry> outputs_, inputs_, constants_;
};

/// Numbers between low and high, always the same ones for a seed.
template <class T>
std::vector<T> noise(int64_t count, double low, double high, uint32_t seed = 1) {
    std::vector<T> values(static_cast<size_t>(count));
    for (T& v : values) {
        // Unsigned overflow is wanted here: the seed wraps at 32 bits. Its upper 24 bits give a
        // fraction from 0 up to but not including 1, so 2^23 lies halfway between low and high.
        // Integer types cut the result towards zero.
        seed = seed * 1664525u + 1013904223u;
        v = static_cast<T>(low + (high - low) * (seed >> 8) / double{1 << 24});
    }
    return values;
}

}  // namespace tov::nn::test
