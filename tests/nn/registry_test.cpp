/*
 * Checks how class references are resolved, how a graph's objects return their memory and how
 * operator types are named. TovN_ResolveClass rewrites the reference it is given, so the tests
 * look both at the record returned and at the reference left behind. The memory test builds a
 * small graph through GraphWriter, destroys its objects and compares the net's counters with those
 * from before.
 */
#include "nn/registry.h"

#include <gtest/gtest.h>

#include "nn/graph/op_classes.h"
#include "nn/runtime.h"
#include "tools/make_model/graph_writer.h"

namespace tov::nn {
namespace {

TEST(Registry, ReplacesIdsByIndices) {
    struct Case {
        uint32_t id, index;
    };
    // Ids have gaps and indices have none: 28 is no class, so 29 gets index 28.
    for (const Case& c : {Case{7, 7}, {27, 27}, {29, 28}, {730, 314}, {731, 315}}) {
        uint32_t reference = kClassId | c.id;
        const ClassRecord* const record = TovN_ResolveClass(nullptr, &reference);
        EXPECT_NE(record, nullptr);
        EXPECT_EQ(reference, c.index);
        // A reference that is already an index resolves to the same record again.
        EXPECT_EQ(TovN_ResolveClass(nullptr, &reference), record);
        EXPECT_EQ(idOf(reference), c.id);
    }
    // Without the flag a number counts as an index; 316 is one past that of 731.
    for (const uint32_t unknown : {kClassId | 706, kClassId | 28, kClassId | 0, 316u, 0x7fffffffu}) {
        uint32_t reference = unknown;
        EXPECT_EQ(TovN_ResolveClass(nullptr, &reference), nullptr);
        // A failed lookup must leave the reference alone.
        EXPECT_EQ(reference, unknown);
    }
}

TEST(Registry, DeletingAGraphsObjectsGivesEverythingBack) {
    GraphWriter w(kHost, 1);
    TovN_Net_Stru* const net = w.net();
    const uint32_t* const top = at<uint32_t>(net, net->working_size - 8);
    // Copied, because top[0] itself moves as objects are made.
    const uint32_t before = top[0];
    const uint32_t in = w.input({1, 1, 1, 2, 1});
    const uint32_t other = w.input({1, 1, 1, 2, 1});
    const uint32_t prelu = w.op(16, {in}, {Constant::floats({1, 1, 1, 1, 1}, {0.5f})});
    w.output(w.top(w.op(9, {w.top(prelu), other})));  // joined
    EXPECT_NE(top[0], before);
    EXPECT_EQ(TovN_NewObject(net, kClassId | 706), 0u);
    EXPECT_EQ(TovN_DestroyGraphObjects(net), NetStatus::ok);
    // One free block, not several, means that the neighbours were merged.
    EXPECT_EQ(net->free_count, 1u);
    EXPECT_EQ(top[0], before);
}

TEST(OpClasses, KnowTheirNames) {
    EXPECT_STREQ(DQ_opType2Name(0), "Output");
    EXPECT_STREQ(DQ_opType2Name(22), "ReshapePermute");
    EXPECT_STREQ(DQ_opType2Name(70), "DataTypeConvert");
    EXPECT_STREQ(DQ_opType2Name(71), "unknown");
}

}  // namespace
}  // namespace tov::nn
