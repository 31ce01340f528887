// Whole requests, compared byte by byte with what they gave when somebody last looked at them.
//
//     Pictures made("person");
//     made.add("map", depth.disparityMap8);
//     made.compare();
//
// expected/person.txt holds a line for each image: name, size, checksum, mean. Compilers, processors and
// mathematical libraries all give the same bytes, so what differs has been changed by the code. The first
// line that differs names the stage.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "mat/image_mat.h"
#include "tovalin/types.h"

namespace tov::test {

class Pictures {
  public:
    explicit Pictures(std::string name) : name_(std::move(name)) {}

    template <class T>
    void add(const std::string& what, const Plane<T>& plane) {
        std::vector<int32_t> pixels;
        for (int y = 0; y < plane.height; ++y)
            pixels.insert(pixels.end(), plane.row(y), plane.row(y) + plane.width);
        add(what, plane.width, pixels, sizeof(T) == 1);
    }
    /// Channels lie side by side.
    void add(const std::string& what, const ImageMat& image);
    /// Luma and chroma of a two-plane image.
    void add(const std::string& what, const __tag_PXFR_OFFSCREEN& image);
    void add(const std::string& what, int64_t value);

    /// Fails when anything differs, and says where to look at it. With TOV_ACCEPT in the environment, what
    /// there is now becomes what is expected.
    void compare() const;

  private:
    struct Drawing {
        std::string what;
        size_t width;
        std::string pixels;
    };
    void add(const std::string& what, int width, const std::vector<int32_t>& pixels, bool drawn);
    void keep(const std::filesystem::path& folder) const;
    void drawChanges(const std::filesystem::path& kept, const std::filesystem::path& sheet) const;

    std::string name_;
    std::vector<std::string> lines_;
    std::vector<Drawing> drawings_;  ///< of images with 8 bits
};

}  // namespace tov::test
