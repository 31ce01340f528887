/*
 * Checks which class an operator gets for its type and its tensors' types, and that each class has
 * the functions its slots name. Chosen lays out a minimal net in its own memory, and choose fills
 * in types and lists before it asks classFor. That call also sets how the blobs are padded, which
 * the second test reads back through tensor. The last test includes the slot list itself and
 * compares it with the registered records.
 */
#include "nn/vector/classes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "nn/vector/slots.h"

namespace tov::nn {
namespace {

/// A net with room for an operator that has two outputs.
struct Chosen {
    // The header is followed by two offsets of 4 bytes and then three blobs, the first for the
    // input.
    uint8_t memory[sizeof(TovN_Net_Stru) + 3 * sizeof(TovN_Blob_Stru) + 8]{};
    // Points into this very object, so a copy would still use the original's memory.
    TovN_Net_Stru* net = reinterpret_cast<TovN_Net_Stru*>(memory);
    TovN_Op_Stru op{};
    uint32_t id = 0;

    static constexpr uint32_t kOffsets = sizeof(TovN_Net_Stru), kBlobs = kOffsets + 8;
    TovN_Blob_Stru& blob(uint32_t i) { return *at<TovN_Blob_Stru>(net, kBlobs + i * sizeof(TovN_Blob_Stru)); }

    // Takes two output types at most, as there are only two places for offsets and two blobs left.
    NetStatus choose(uint32_t type, DataType in, std::vector<DataType> outs) {
        blob(0).data_type = in;
        op.bottoms = {kBlobs, 1};
        for (uint32_t i = 0; i < outs.size(); ++i) {
            blob(i + 1).data_type = outs[i];
            at<uint32_t>(net, kOffsets)[i] = kBlobs + (i + 1) * uint32_t{sizeof(TovN_Blob_Stru)};
        }
        // A list of one holds the blob's offset itself, a longer one the offset of the array
        // filled above.
        op.tops = {outs.size() == 1 ? at<uint32_t>(net, kOffsets)[0] : kOffsets,
                   static_cast<uint32_t>(outs.size())};
        return vector::classFor(net, op, type, &id);
    }
};

TEST(VectorClasses, AreChosenByOperatorAndOutputs) {
    struct Case {
        uint32_t type;
        std::vector<DataType> outs;
        uint32_t id;  ///< 0 if there is none
    };
    // For type 60 the first output decides: float then bytes gives 620, bytes alone nothing.
    for (const Case& c : {
             Case{0, {}, 108},
             Case{1, {kU8}, 107},
             Case{2, {kFloat32}, 109},
             Case{2, {kU8}, 109},
             Case{60, {kFloat32}, 620},
             Case{60, {kU8}, 0},
             Case{60, {kFloat32, kU8}, 620},
             Case{17, {kI32}, 255},
             Case{42, {kFloat32}, 0},
             Case{12, {kFloat32}, 0},
         }) {
        Chosen chosen;
        // Finding no class is reported as noMemory, and id keeps the 0 it started with.
        EXPECT_EQ(chosen.choose(c.type, kFloat32, c.outs), c.id ? NetStatus::ok : NetStatus::noMemory)
            << c.type;
        EXPECT_EQ(chosen.id, c.id) << c.type;
    }
}

TEST(VectorClasses, SetHowOutputsLieInMemory) {
    Chosen split;
    ASSERT_EQ(split.choose(17, kFloat32, {kFloat32, kU8}), NetStatus::ok);
    // Sizes are set after the choice, because the steps are worked out from them when tensor is
    // called.
    split.blob(1).dims[2] = split.blob(1).dims[3] = 5;
    split.blob(2).dims[2] = 2, split.blob(2).dims[3] = 13;
    // 5 * 5 = 25 floats are padded to 28 as a whole plane, while byte rows are padded one by one:
    // 13 becomes 16, and two rows 32.
    EXPECT_EQ(tensor<float>(&split.blob(1)).plane, 28);
    EXPECT_EQ(tensor<uint8_t>(&split.blob(2)).row, 16);
    EXPECT_EQ(tensor<uint8_t>(&split.blob(2)).plane, 32);

    // An output operator has none; what it reads is stored for it.
    Chosen output;
    ASSERT_EQ(output.choose(0, kU8, {}), NetStatus::ok);
    EXPECT_EQ(output.blob(0).device_dims[3], 8u);
}

/// What an operator's names stand for.
struct Slots {
    const TovN_OpEnv_Stru_VTable& record;
    Run run;
    Construct cntor;
    Run reshape;
};
// The list uses both macros; only SLOTS contributes here, one initialiser for each class.
#define BIND(bind)
#define SLOTS(record, run, cntor, reshape) {record, run, cntor, reshape},
const Slots kSlots[] = {
#include "nn/vector/slots.def"
};
#undef BIND

TEST(VectorClasses, HaveTheFunctionsOfTheirNames) {
    const ClassList all = vector::classes();
    for (const Slots& s : kSlots) {
        const auto* const listed = std::find_if(all.classes, all.classes + all.count,
                                                [&](const ListedClass& c) { return c.record == &s.record; });
        // Stops the test if the record is not registered, as listed is dereferenced below.
        ASSERT_NE(listed, all.classes + all.count);
        const auto run = s.record.run;  // the record is packed
        EXPECT_EQ(run, s.run) << listed->id;
        // Filled with 7, so that every word the constructor fails to clear shows. Only the first
        // may differ from 0: it holds the class id with its flag.
        std::vector<uint32_t> object(s.record.object_size / 4, 7), fresh(object.size(), 0);
        fresh[0] = kClassId | listed->id;
        s.cntor(nullptr, object.data());
        EXPECT_EQ(object, fresh) << listed->id;
        EXPECT_EQ(s.reshape(nullptr, 0, 0), NetStatus::ok);
    }
}

}  // namespace
}  // namespace tov::nn
