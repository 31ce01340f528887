/*
 * Tones samples through two tables: the first turns a sample into the light it stood for before
 * the shoulder, the second turns that light, after its gain, into an output level. create has to
 * succeed before the call operator is used.
 */
#include "hdr/light/bright_tone.h"

#include "hdr/light/shoulder.h"

namespace tov {

Status BrightTone::create(double mostLight, int leastGain, const uint8_t* levels) {
    constexpr int kSamples = 16384, kMost = 65535;
    light_ = Buf<uint16_t>::alloc(kSamples);
    levels_ = Buf<uint8_t>::alloc(kMost + 1);
    if (!light_ || !levels_) return Status::noMemory;
    const Shoulder merged(mostLight), left(mostLight * leastGain / 1024);
    for (int i = 0; i < kSamples; ++i) {
        const double light = merged.open(static_cast<double>(i) / (kSamples - 4));  // white is 4 * 4095
        light_[i] = static_cast<uint16_t>(std::min(light / mostLight, 1.0) * kMost + 0.5);
    }
    for (int i = 0; i <= kMost; ++i)
        levels_[i] = levels[static_cast<int>(left.close(i * mostLight / kMost) * 4095 + 0.5)];
    return Status::ok;
}

void BrightTone::operator()(const uint16_t* src, uint8_t* dst, int step, int count,
                            const uint16_t* gain) const {
    for (int x = 0; x < count; ++x) {
        const uint32_t light = light_[std::min<int>(src[x * step], 16383)];
        // A gain of 1024 leaves the light unchanged. The product can't overflow, since 65535 *
        // 65535 still fits 32 bits; what exceeds the table takes its last level.
        dst[x * step] = levels_[std::min(light * gain[x] >> 10, 65535u)];
    }
}

}  // namespace tov
