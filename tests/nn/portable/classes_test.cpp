/*
 * Checks how an operator type and the data types of its blobs lead to a class id, and that each
 * listed class builds an object carrying its id. The first test asks classFor() with blobs that
 * are blank but for their type; the second walks the list and runs the constructors on raw words.
 */
#include "nn/portable/classes.h"

#include "one_operator.h"

namespace tov::nn {
namespace {

struct Case {
    uint32_t type;
    DataType in, out;
    NetStatus status;
    uint32_t id;
};

TEST(PortableClasses, AreChosenByOperatorAndOutput) {
    for (const Case& c : {
             Case{2, kFloat32, kFloat32, NetStatus::ok, 12},
             Case{2, kFloat32, kNone, NetStatus::ok, 12},
             Case{2, kU8, kU8, NetStatus::ok, 13},
             Case{2, kU16, kU16, NetStatus::ok, 13},
             Case{0, kU8, kI32, NetStatus::ok, 11},
             Case{1, kNone, kU8, NetStatus::ok, 10},
             Case{15, kFloat32, kI32, NetStatus::invalid, 0},
             Case{27, kU8, kU8, NetStatus::noMemory, 0},
             Case{24, kFloat32, kFloat32, NetStatus::noMemory, 0},
             // From pictures: bytes on both sides, or floats.
             Case{38, kU8, kFloat32, NetStatus::ok, 269},
             Case{38, kU8, kU8, NetStatus::ok, 270},
             Case{42, kFloat32, kU8, NetStatus::ok, 272},
             Case{42, kU8, kU8, NetStatus::ok, 273},
         }) {
        TovN_Blob_Stru in{}, out{};
        // Both types matter: with bytes in, type 38 gives 269 or 270 by its output; with bytes
        // out, type 42 gives 272 or 273 by its input.
        in.data_type = c.in, out.data_type = c.out;
        // Refused cases expect this 0 to remain.
        uint32_t id = 0;
        EXPECT_EQ(portable::classFor(c.type, &in, &out, &id), c.status) << c.type;
        EXPECT_EQ(id, c.id) << c.type;
    }
}

TEST(PortableClasses, ConstructObjectsThatNameThem) {
    const ClassList list = portable::classes();
    for (int i = 0; i < list.count; ++i) {
        const ListedClass& c = list.classes[i];
        if (i > 0) {
            // Strictly rising, so duplicates fail too.
            EXPECT_LT(list.classes[i - 1].id, c.id);
        }
        // One word more than the object needs. An object of 40 bytes gets 11 words: word 9, its
        // last, must be cleared, and word 10 must keep the pattern.
        std::vector<uint32_t> object(c.record->object_size / 4 + 1, 0xA5A5A5A5u);
        c.record->ctor(nullptr, object.data());
        EXPECT_EQ(object.front(), 0x80000000u + c.id);
        EXPECT_EQ(object[object.size() - 2], 0u);
        EXPECT_EQ(object.back(), 0xA5A5A5A5u);
    }
}

}  // namespace
}  // namespace tov::nn
