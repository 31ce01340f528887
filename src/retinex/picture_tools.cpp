// Measures of a picture, and threads for those who cut it into bands themselves.
#include <pthread.h>

#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "tovalin/toolkit/light_tools.h"

namespace KNS_FOR_BOKEH {

// Fills weights for one quarter of a picture, with entry 0 at the corner and the last one at the
// centre. Within the inner circle they are 1024, then fall in step with the squared distance.
// Radius 1 and strength 0.5 give inner 4096 and a corner of about 544. With enable 0 all are 1024.
int32_t compute_the_position_reduce(PlatMemHandle, int32_t width, int32_t height, const int32_t*,
                                    int32_t table[4098], float radius, float strength, int64_t enable) {
    constexpr int kSide = 64, kCorner = 8192;  // the squared distance of the corner
    const int64_t most = enable ? tov::truncSat<int32_t>(strength * 1024) : 0;
    const int64_t inner = tov::truncSat<int32_t>(radius * kCorner * radius * 0.5f);
    for (int i = 0; i < kSide; ++i) {
        for (int j = 0; j < kSide; ++j) {
            const int up = kSide - 1 - i, left = kSide - 1 - j;
            const int64_t beyond = std::max<int64_t>(up * up + left * left - inner, 0);
            table[i * kSide + j] = static_cast<int32_t>(1024 - tov::div0(beyond * most, kCorner - inner));
        }
    }
    // Pixels for each cell when 64 cells span half a side: 1920 gives 15.
    table[kSide * kSide] = width / 128;
    table[kSide * kSide + 1] = height / 128;
    return TOV_OK;
}

// Compares the width with 16/9 and 4/3 of the height. For 1920 x 1080 the distances are 0 and 480,
// so it is 16:9, which also wins a tie.
void imSize_W_H_rate(int32_t width, int32_t height, int32_t ratio[2]) {
    const int64_t wide = std::abs(int64_t{9} * width - int64_t{16} * height) / 9;
    const int64_t narrow = std::abs(int64_t{3} * width - int64_t{4} * height) / 3;
    ratio[0] = wide > narrow ? 4 : 16;
    ratio[1] = wide > narrow ? 3 : 9;
}

int32_t Img_Deep_Dark_Illum_Check(const _tag_KNSENHANCE*, const int64_t histogram[256]) {
    int64_t count = 0, sum = 0;
    for (int i = 0; i < 256; ++i) {
        count += histogram[i];
        sum += i * histogram[i];
    }
    const int64_t mean = tov::div0(sum + (count >> 1), count);
    // The mean is rounded, so 34.5 counts as 35 and gives 1.
    return mean < 35 ? 2 : mean < 60 ? 1 : 0;
}

// The thread is joinable, so a handle other than 0 has to go to MThreadExit or MThreadDestory,
// once and to one of them.
uint64_t MThreadCreate(void* (*run)(void*), void* argument) {
    pthread_t thread;
    if (!run || pthread_create(&thread, nullptr, run, argument) != 0) return 0;
    return static_cast<uint64_t>(thread);
}

// Waits for the thread to end and drops its result.
int32_t MThreadExit(uint64_t thread) {
    if (thread != 0) pthread_join(static_cast<pthread_t>(thread), nullptr);
    return TOV_OK;
}

int32_t MThreadDestory(uint64_t thread) { return MThreadExit(thread); }

}  // namespace KNS_FOR_BOKEH
