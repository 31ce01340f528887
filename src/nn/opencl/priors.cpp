// The boxes that single-shot detectors start from.
#include <cmath>

#include "nn/opencl/constants.h"

namespace tov::nn::opencl {
namespace {

// Makes the prior boxes for the cells of a feature map with one kernel. Preparing turns the
// record's minimum sizes, maximum sizes and aspect ratios into three constant vectors, in that
// order. The arguments later fetch them by index and pass their true counts beside them, so the
// order and the way of counting ratios must agree in both places.
struct Priorbox : SingleKernel<Priorbox> {
    static constexpr const char* kKernel = "priorbox";
    static constexpr uint32_t kMost = 30;

    // Ratios within 1e-6 of 1 are left out, as the square boxes are counted apart from the ratios.
    static bool stretched(float ratio) { return std::abs(double{ratio} - 1) >= 1e-6; }
    static uint32_t ratios(const PriorboxOp& op) {
        uint32_t count = 0;
        for (uint32_t i = 0; i < std::min(op.aspect_ratio_count, kMost); ++i)
            count += stretched(op.aspect_ratios[i]);
        return count;
    }
    static bool fits(const Call& c) {
        const auto& op = c.record<PriorboxOp>();
        const bool known = op.min_size_count <= kMost && op.aspect_ratio_count <= kMost &&
                           (op.max_size_count == 0 || op.max_size_count == op.min_size_count);
        const uint32_t squares = op.max_size_count == 0 ? 1 : 2;
        // One minimum and one maximum size with ratios 2 and 0.5 give 1 * (2 + 2) = 4 boxes; two
        // minimum sizes without maxima and the same ratios give 2 * (1 + 2) = 6.
        return known && static_cast<uint32_t>(op.num_priors) == op.min_size_count * (squares + ratios(op));
    }
    static NetStatus prepare(const Call& c) {
        const auto& op = c.record<PriorboxOp>();
        // There must be no constants yet, or the vectors appended below wouldn't have the indices
        // 0 to 2.
        if (!fits(c) || c.constants()) return NetStatus::invalid;
        // A vector has at least one element even if its list is empty; the kernel still gets the
        // count 0 from arguments.
        const auto count = [](uint32_t x) { return static_cast<int32_t>(std::max(x, 1u)); };
        NN_TRY(appendVector(c, count(op.min_size_count), [](const Call& call, int32_t i) {
            return float{call.record<PriorboxOp>().min_sizes[i]};
        }));
        NN_TRY(appendVector(c, count(op.max_size_count), [](const Call& call, int32_t i) {
            return float{call.record<PriorboxOp>().max_sizes[i]};
        }));
        NN_TRY(appendVector(c, count(ratios(op)), rootOfRatio));
        return convertConstants(c);
    }
    static void arguments(const Call& c, Arguments& a) {
        const auto& op = c.record<PriorboxOp>();
        const int32_t *const map = c.in().dims, *const image = c.in(1).dims;
        // The record's image size counts only if both sides are set, else the second input gives
        // both. The steps follow the same rule: 300 pixels over 38 cells make about 7.89.
        const bool own = op.img_w != 0 && op.img_h != 0;
        const int32_t w = own ? op.img_w : image[3], h = own ? op.img_h : image[2];
        const bool steps = op.step_w != 0 && op.step_h != 0;
        const auto step = [](int32_t size, int32_t cells) {
            return static_cast<float>(size) / static_cast<float>(cells);
        };
        const uint32_t counts[] = {op.min_size_count, op.max_size_count, ratios(op)};
        for (uint32_t i = 0; i < 3; ++i) a.list(c.constant(i), counts[i]);
        a.planes(c.out()).numbers(map[3], map[2], w, h);
        a.numbers(steps ? float{op.step_w} : step(w, map[3]), steps ? float{op.step_h} : step(h, map[2]));
        a.numbers(float{op.offset}, c.word(112), op.clip, op.num_priors);
        // A single variance is repeated for all four numbers.
        for (int i = 0; i < 4; ++i) a.numbers(float{op.variance[op.variance_count == 1 ? 0 : i]});
    }
    static NetStatus work(const Call& c, Arguments& a) {
        return a.work(c.in().dims[3], c.in().dims[2], 1, 1, 1);
    }

  private:
    /// Of the i-th ratio that isn't 1.
    static float rootOfRatio(const Call& c, int32_t i) {
        const auto& op = c.record<PriorboxOp>();
        for (uint32_t k = 0; k < op.aspect_ratio_count; ++k) {
            // The index goes down only at ratios that aren't 1: of 1, 2 and 0.5, index 0 finds the
            // root of 2 and index 1 that of 0.5. Without such a ratio the placeholder element
            // becomes 0.
            if (stretched(op.aspect_ratios[k]) && i-- == 0) return std::sqrt(op.aspect_ratios[k]);
        }
        return 0;
    }
};

}  // namespace
}  // namespace tov::nn::opencl

OCL_OPERATOR(Priorbox, 0x11b)
