// Judges many windows side by side: while one waits for a table, the next ones are under way, and what a
// feature says is read once for all of them.
#pragma once

#include "tovalin/faces.h"

struct KfdSparseCascade;

namespace tov {

/// The most that go together.
inline constexpr int kBatch = 256;

struct Judgement {
    int32_t result;      ///< 1, or minus the stage that rejected the window
    int32_t confidence;  ///< 0 for a rejected one
    bool operator==(const Judgement&) const = default;
};

/// Judges each window as runSparseClassifier_32shift does, by the stages from `start` up to `end` only.
void judgeTogether(const KfdSparseCascade& cascade, const KfdWindow* windows, int count, int direction,
                   int start, int end, Judgement* out);

}  // namespace tov
