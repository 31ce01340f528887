/*
 * Turns a pair record around in place: the swap exchanges both camera blocks and negates the pose,
 * the flip mirrors principal points and changes the signs that go with them.
 */
#include "calib/pair_record.h"

#include <algorithm>

#include "calib/rotation.h"

namespace tov {

Vec3 angleToVector(const Vec3& degrees) { return vectorFromRotation(rotationFromAngles(degrees, kRecordPi)); }

void calDataSwapCamerasD(PairRecord& r) {
    std::swap_ranges(r.v.begin(), r.v.begin() + 10, r.v.begin() + 10);
    const Vec3 back = scaled(r.angles(), -1);
    // Some layouts have no angles, only the vector.
    const bool noAngles = back[0] == 0 && back[1] == 0 && back[2] == 0;
    r.setRotationVector(noAngles ? Vec3{-r[20], -r[21], -r[22]} : angleToVector(back));
    r.setAngles(back);
    for (size_t i = 26; i < 29; ++i) r[i] = -r[i];
}

void calDataSwapCamerasF(std::array<float, 29>& record) {
    PairRecord r;
    std::copy(record.begin(), record.end(), r.v.begin());
    calDataSwapCamerasD(r);
    for (size_t i = 0; i < record.size(); ++i) record[i] = static_cast<float>(r[i]);
}

void PairRecord::flip() {
    for (const size_t camera : {0, 10}) {
        // Entry 2 pairs with 8 and 3 with 9: a cx of 950 under a packed width of 192000.3 becomes
        // 1920 - 950 = 970.
        for (const size_t i : {camera + 2, camera + 3}) v[i] = Packed(v[i + 6]).size - v[i];
    }
    for (const size_t i : {20, 21, 23, 24, 26, 27}) v[i] = -v[i];
}

}  // namespace tov
