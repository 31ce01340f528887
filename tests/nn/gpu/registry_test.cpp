/*
 * Looks up GPU programs by name, in the shared registry that comes filled and in an empty one of
 * the test's own. The lookup gives a pack with the program's text and the work units of its
 * kernels, or null for an unknown name.
 */
#include "nn/gpu/registry.h"

#include <gtest/gtest.h>

#include <string_view>

namespace tov::nn::gpu {
namespace {

TEST(StringRegistry, HasTheProgramsWithTheirWork) {
    const StringRegistry& registry = StringRegistry::Registry();
    EXPECT_EQ(registry.size(), 1470u);
    const auto work = [&](std::string_view name) {
        std::string all;
        const StringPack* const pack = registry.GetStringPack(name);
        if (!pack) return std::string("none");
        for (const Parallelism& k : pack->kernels) {
            // Digits are joined without a separator and a space ends each kernel, so "44121 22121
            // 12111 " stands for three kernels of five units.
            for (const int32_t unit : k.unit) all += std::to_string(unit);
            all += ' ';
        }
        return all;
    };
    EXPECT_EQ(work("clamp_image_arm64_adreno_640"), "41111 ");
    EXPECT_EQ(work("conv_k3x3_s1x1_d1x1_buffer_arm64_mali_g77_ros"), "44121 22121 12111 ");
    EXPECT_EQ(work("conv_k3x3_s1x1_d1x1_buffer_half_arm64_mali_g77_ros"), "44121 22121 12111 ");
    EXPECT_EQ(work("eltwise_matrix_matrix_image_half_arm64_adreno_640"), "42111 42121 ");
    EXPECT_EQ(work("relu_image_arm64_mali_g76_pos"), "none");
    EXPECT_EQ(work("relu_buffer_arm64_adreno_640"), "none");

    const StringPack& pack = *registry.GetStringPack("conv_k1x5_s1x1_d1x1_buffer_half_arm64_mali_g76_pos");
    // The length comes from the pack, so the text needs no terminating zero.
    const std::string_view text(pack.bytes, static_cast<size_t>(pack.size));
    // The line break keeps a longer macro name that starts with HALF from matching.
    EXPECT_NE(text.find("#define HALF\n"), text.npos);
    EXPECT_NE(text.find("#define KERNEL_H 1\n#define KERNEL_W 5\n"), text.npos);
}

TEST(StringRegistry, KeepsTheFirstOfAName) {
    StringRegistry own;
    EXPECT_EQ(own.GetStringPack("a"), nullptr);
    own.AddStringPack("a", "first", 5, {{{1, 2, 3, 4, 5}}});
    // The second text has another length and no kernels, so either check below would notice a
    // replacement.
    own.AddStringPack("a", "second", 6, {});
    ASSERT_NE(own.GetStringPack("a"), nullptr);
    EXPECT_EQ(own.GetStringPack("a")->size, 5);
    EXPECT_EQ(own.GetStringPack("a")->kernels.size(), 1u);
}

}  // namespace
}  // namespace tov::nn::gpu
