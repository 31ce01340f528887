// The search that all fits share: models from a few random matches each, until one explains enough of them
// all.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <span>
#include <utility>

namespace tov {

/// (x, y) of the bright frame was found at (toX, toY).
struct FrameMatch {
    float x, y, toX, toY;
};

struct Vec2f {
    float x, y;
};

/// Within a degree of one line through a point, on either side of it.
inline bool aligned(Vec2f u, Vec2f v) {
    const double cross = double{u.y} * v.x - double{u.x} * v.y, dot = double{u.x} * v.x + double{u.y} * v.y;
    return std::fabs(cross) < std::fabs(dot) * 0.017444444444444446;
}

/// Shuffles matches with the same random numbers every time.
class Shuffle {
  public:
    /// `order` has an entry for each match.
    explicit Shuffle(std::span<uint32_t> order) : order_(order) { std::iota(order.begin(), order.end(), 0u); }

    /// Collects matches that `canJoin` those drawn before. False when there aren't enough.
    template <class Match, size_t size, class CanJoin>
    bool RansacDrawSample(std::span<const Match> matches, std::array<Match, size>& sample,
                          const CanJoin& canJoin) {
        size_t drawn = 0;
        for (size_t i = 0; i < matches.size() && drawn < size; ++i) {
            std::swap(order_[i], order_[i + next() % (matches.size() - i)]);
            const Match& candidate = matches[order_[i]];
            if (canJoin(std::span<const Match>(sample.data(), drawn), candidate)) sample[drawn++] = candidate;
        }
        return drawn == size;
    }

  private:
    /// Multiply with carry; the low half counts as signed.
    uint32_t next() {
        const int64_t low = static_cast<int32_t>(static_cast<uint32_t>(state_));
        state_ = static_cast<uint64_t>(low) * 4164903690u + (state_ >> 32);
        return static_cast<uint32_t>(state_);
    }

    std::span<uint32_t> order_;
    uint64_t state_ = ~uint64_t{0};
};

inline constexpr int kMostTries = 1000;

/// How many tries find a sample without a wrong match with a probability of 99 %, when `agreeing` of `count`
/// matches are right. The ratio counts in steps of 1/200.
inline int triesFor(int agreeing, int count, int sampleSize) {
    const int step = static_cast<int>(static_cast<double>(agreeing) / count * 200 + 0.5);
    if (step < (sampleSize == 5 ? 69 : 53)) return kMostTries;
    if (step >= 200) return 0;
    return static_cast<int>(std::log(0.01) / std::log(1 - std::pow(step / 200.0, sampleSize)));
}

enum class FitEnd { done, noSample, degenerate };

/// What a search is for:
///
///     struct Rules {
///         using Match = ..., Model = ...;
///         static constexpr size_t kSample;  // matches that make a model
///         static constexpr int kTries;      // until the first model is found
///         bool canJoin(std::span<const Match> sample, const Match& candidate) const;
///         bool solve(std::span<const Match> matches, Model& model) const;  // false: degenerate
///         bool explains(const Model& model, const Match& match) const;
///         bool plausible(const Model& model) const;
///     };
template <class Rules>
struct ModelSearch {
    typename Rules::Model best{};  ///< the one that explains most
    int agreeing = 0;              ///< how many those are
    typename Rules::Model last{};
    std::array<typename Rules::Match, Rules::kSample> sample{};  ///< what `last` was made from

    FitEnd run(const Rules& rules, std::span<const typename Rules::Match> matches,
               std::span<uint32_t> order) {
        const int count = static_cast<int>(matches.size());
        Shuffle shuffle(order);
        for (int i = 0, limit = Rules::kTries; i < limit; ++i) {
            const auto canJoin = [&](auto drawn, const auto& m) { return rules.canJoin(drawn, m); };
            if (!shuffle.RansacDrawSample(matches, sample, canJoin)) return FitEnd::noSample;
            if (!rules.solve(sample, last)) return FitEnd::degenerate;
            const int explained = static_cast<int>(std::count_if(
                matches.begin(), matches.end(), [&](const auto& m) { return rules.explains(last, m); }));
            if (explained <= agreeing || !rules.plausible(last)) continue;
            best = last;
            agreeing = explained;
            limit = triesFor(agreeing, count, static_cast<int>(Rules::kSample));
        }
        return FitEnd::done;
    }
};

/// Moves the matches that the model explains to the front, in their order.
template <class Rules>
std::span<const typename Rules::Match> keepExplained(const Rules& rules, const typename Rules::Model& model,
                                                     std::span<typename Rules::Match> matches) {
    const auto end = std::remove_if(matches.begin(), matches.end(),
                                    [&](const auto& m) { return !rules.explains(model, m); });
    return {matches.begin(), end};
}

/// The distance that matches of one sample keep in both frames, in a frame of width x height.
class Spacing {
  public:
    Spacing(int width, int height) {
        const int side = std::min(width, height);
        distance_ = side > 79 ? side / 16 : 4;
    }

    /// Also not when three were to lie on a line.
    bool allows(std::span<const FrameMatch> sample, const FrameMatch& p) const {
        for (const FrameMatch& a : sample) {
            if (near(between(a, p)) || near(betweenFound(a, p))) return false;
        }
        for (size_t a = 0; a < sample.size(); ++a) {
            for (size_t b = a + 1; b < sample.size(); ++b) {
                if (aligned(between(sample[a], p), between(sample[a], sample[b])) ||
                    aligned(betweenFound(sample[a], p), betweenFound(sample[a], sample[b]))) {
                    return false;
                }
            }
        }
        return true;
    }

  private:
    static Vec2f between(const FrameMatch& a, const FrameMatch& b) { return {b.x - a.x, b.y - a.y}; }
    static Vec2f betweenFound(const FrameMatch& a, const FrameMatch& b) {
        return {b.toX - a.toX, b.toY - a.toY};
    }
    bool near(Vec2f v) const { return double{std::fabs(v.x) + std::fabs(v.y)} <= distance_; }

    double distance_;
};

}  // namespace tov
