// The GPU programs that the library carries, by name. A name says which operator a program runs, how that
// device stores tensors, in which precision, and for which devices it is tuned:
//
//     conv_k3x3_s2x2_d1x1 _buffer _half _arm64_mali_g77_ros
//
// A program is the beginning of a source text: definitions that the back end puts before its kernels.
// programs.def lists them all.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace tov::nn::gpu {

/// How many elements a work item computes along each of the five extents of a kernel's work: width, height,
/// depth, channels, images.
struct Parallelism {
    int32_t unit[5];
};

struct StringPack {
    const char* bytes;  ///< not copied
    int64_t size;
    std::vector<Parallelism> kernels;  ///< of kernel 0, 1, ... of the program
};

/// Filled when the library loads, and only read afterwards.
class StringRegistry {
  public:
    static StringRegistry& Registry();

    /// The first program of a name stays.
    void AddStringPack(const char* name, const char* bytes, int64_t size,
                       const std::vector<Parallelism>& kernels);
    /// Null if there is none.
    const StringPack* GetStringPack(std::string_view name) const;
    size_t size() const { return packs_.size(); }

  private:
    std::map<std::string, StringPack, std::less<>> packs_;
};

/// Registers a program while the library loads.
class StringRegisterer {
  public:
    StringRegisterer(const char* name, const char* bytes, int64_t size, const Parallelism& k0);
    StringRegisterer(const char* name, const char* bytes, int64_t size, const Parallelism& k0,
                     const Parallelism& k1);
    StringRegisterer(const char* name, const char* bytes, int64_t size, const Parallelism& k0,
                     const Parallelism& k1, const Parallelism& k2);
    void StoreParallelism(const Parallelism& kernel);

  private:
    std::vector<Parallelism> kernels_;
};

}  // namespace tov::nn::gpu
