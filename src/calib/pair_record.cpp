#include "calib/pair_record.h"

#include <algorithm>

#include "calib/rotation.h"

namespace tov {

Vec3 angleToVector(const Vec3& degrees) { return vectorFromRotation(rotationFromAngles(degrees, kRecordPi)); }

void PairRecord::swapCameras() {
    std::swap_ranges(v.begin(), v.begin() + 10, v.begin() + 10);
    const Vec3 back = scaled(angles(), -1);
    // Some layouts have no angles, only the vector.
    const bool noAngles = back[0] == 0 && back[1] == 0 && back[2] == 0;
    setRotationVector(noAngles ? Vec3{-v[20], -v[21], -v[22]} : angleToVector(back));
    setAngles(back);
    for (size_t i = 26; i < 29; ++i) v[i] = -v[i];
}

void PairRecord::flip() {
    for (const size_t camera : {0, 10}) {
        for (const size_t i : {camera + 2, camera + 3}) v[i] = Packed(v[i + 6]).size - v[i];
    }
    for (const size_t i : {20, 21, 23, 24, 26, 27}) v[i] = -v[i];
}

}  // namespace tov
