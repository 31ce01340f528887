/*
 * Turns images and numbers into lines of text and compares these with a stored list. The add
 * methods gather lines, and for 8-bit images the pixels too; compare comes last and uses both.
 * When the lines agree, the pixels are saved in a folder of their own. When they don't, and that
 * folder still matches the stored list, its pixels serve as the state before, and a bitmap shows
 * them beside the new ones.
 */
#include "pictures/pictures.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <numeric>

namespace tov::test {
namespace {

namespace fs = std::filesystem;
using Lines = std::vector<std::string>;

// A file that can't be opened gives no lines, so a test without a stored list reports each of its
// lines as new.
Lines readLines(const fs::path& path) {
    Lines lines;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) lines.push_back(line);
    return lines;
}

void writeLines(const fs::path& path, const Lines& lines) {
    std::ofstream file(path);
    for (const std::string& line : lines) file << line << '\n';
}

std::string readBytes(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

/// As a bitmap, which every viewer opens.
void writeGray(const fs::path& path, int width, const std::string& pixels) {
    // Pixels start after 54 bytes of headers and 256 palette entries of 4 bytes, at 1078. The
    // width must be a multiple of 4, because rows are written without padding.
    const int height = static_cast<int>(pixels.size()) / width, start = 54 + 4 * 256;
    std::ofstream file(path, std::ios::binary);
    // Writes the lowest byte first, as the format wants, on any processor.
    const auto put = [&](int value) {
        for (int shift = 0; shift < 32; shift += 8) file.put(static_cast<char>(value >> shift));
    };
    file << "BM";
    // The negative height puts the top row first. 1 | 8 << 16 packs two fields of 16 bits: one
    // plane, 8 bits per pixel.
    for (const int v :
         {start + width * height, 0, start, 40, width, -height, 1 | 8 << 16, 0, 0, 0, 0, 256, 0})
        put(v);
    for (int gray = 0; gray < 256; ++gray) put(gray * 0x10101);
    file << pixels;
}

}  // namespace

void Pictures::add(const std::string& what, int width, const std::vector<int32_t>& pixels, bool drawn) {
    // FNV-1a with whole pixels in place of bytes, and a shift that brings high bits down. The
    // order of pixels counts, so a swap that leaves the mean alone is noticed.
    uint32_t checksum = 2166136261;
    for (const int32_t p : pixels) {
        checksum = (checksum ^ static_cast<uint32_t>(p)) * 16777619;
        checksum ^= checksum >> 15;
    }
    // At least 1, so an empty image has the mean 0 instead of a division by zero.
    const auto count = static_cast<double>(std::max<size_t>(pixels.size(), 1));
    // The 64-bit start value makes the whole sum 64 bits wide; large images of 16 or 32 bits could
    // overflow an int.
    const auto sum = static_cast<double>(std::accumulate(pixels.begin(), pixels.end(), int64_t{0}));
    // Longer lines are cut at 127 characters, so names must leave room for the checksum behind
    // them.
    char line[128];
    std::snprintf(line, sizeof line, "%s %dx%d %08x %.2f", what.c_str(), width,
                  static_cast<int>(pixels.size()) / std::max(width, 1), checksum, sum / count);
    lines_.push_back(line);
    if (drawn && !pixels.empty())
        drawings_.push_back({what, static_cast<size_t>(width), {pixels.begin(), pixels.end()}});
}

void Pictures::add(const std::string& what, const ImageMat& image) {
    switch (matDepth(image.type)) {
        case kU8:
            return add(what, image.plane<uint8_t>());
        case kS16:
            return add(what, image.plane<int16_t>());
        case kS32:
            return add(what, image.plane<int32_t>());
        default:
            FAIL() << what << ": no case has compared such pixels yet";
    }
}

void Pictures::add(const std::string& what, const __tag_PXFR_OFFSCREEN& image) {
    add(what, Plane<uint8_t>{image.planes[0], image.width, image.height, image.pitches[0]});
    // Pairs of chroma bytes at half the resolution fill the full width but half the rows.
    add(what + "-chroma", Plane<uint8_t>{image.planes[1], image.width, image.height / 2, image.pitches[1]});
}

void Pictures::add(const std::string& what, int64_t value) {
    lines_.push_back(what + ' ' + std::to_string(value));
}

/// Sheets need the images as they were, for which expected/ has no room.
void Pictures::keep(const fs::path& folder) const {
    // Nothing has changed since the last time, so the files needn't be written again.
    if (readLines(folder / "lines") == lines_) return;
    // A folder that can't be made doesn't fail a test whose images agree.
    std::error_code ignored;
    fs::create_directories(folder, ignored);
    // Names become file names here, so they must differ within a test, and none may be "lines".
    for (const Drawing& d : drawings_) std::ofstream(folder / d.what, std::ios::binary) << d.pixels;
    // Written after the images, since compare takes this list as proof of what the folder holds.
    writeLines(folder / "lines", lines_);
}

/// A row for each image that differs: before, now, and the difference, in which a single level shows.
void Pictures::drawChanges(const fs::path& kept, const fs::path& sheet) const {
    std::vector<std::pair<const Drawing*, std::string>> changed;
    size_t tile = 0;
    for (const Drawing& d : drawings_) {
        std::string before = readBytes(kept / d.what);
        // A missing image becomes black, and one of another size is cut or filled up, so the loops
        // below can index both alike.
        before.resize(d.pixels.size());
        if (before == d.pixels) continue;
        changed.emplace_back(&d, std::move(before));
        tile = std::max(tile, (d.width + 3) & ~size_t{3});  // as rows of a bitmap must be
    }
    if (changed.empty()) return;  // only what isn't drawn has changed
    std::string all;
    for (const auto& [now, before] : changed) {
        std::string difference(before.size(), '\0');
        for (size_t i = 0; i < before.size(); ++i) {
            // Plain char may be signed, hence the casts. A difference of 1 shows as 88, and from
            // 22 on it is 255.
            const int by = std::abs(uint8_t(before[i]) - uint8_t(now->pixels[i]));
            if (by) difference[i] = static_cast<char>(std::min(80 + 8 * by, 255));
        }
        // Each row is laid down three times, padded to the width of a tile, so images of different
        // widths can stand below one another.
        for (size_t row = 0; row < before.size(); row += now->width)
            for (const std::string_view part :
                 std::initializer_list<std::string_view>{before, now->pixels, difference})
                all.append(part, row, now->width).append(tile - now->width, '\0');
    }
    writeGray(sheet, static_cast<int>(3 * tile), all);
}

void Pictures::compare() const {
    const fs::path stored = fs::path(TOV_EXPECTED) / (name_ + ".txt"), kept = fs::path(TOV_KEPT) / name_;
    // Accepting comes before reading, so the list is read back from the file and a failed write
    // still shows up as a difference.
    if (std::getenv("TOV_ACCEPT")) writeLines(stored, lines_);
    const Lines expected = readLines(stored);
    if (lines_ == expected) return keep(kept);

    std::string changes;
    // Lines are compared by position: one that is inserted makes those after it differ too.
    for (size_t i = 0; i < std::max(lines_.size(), expected.size()); ++i) {
        const std::string was = i < expected.size() ? expected[i] : "",
                          is = i < lines_.size() ? lines_[i] : "";
        if (was != is) changes += "  " + was + "  ->  " + is + '\n';
    }
    std::string where = "To see it, run this test once without the change, and then again.";
    // The kept images are worth showing only if they belong to the list that was expected.
    if (readLines(kept / "lines") == expected) {
        drawChanges(kept, kept.string() + ".bmp");
        where = "Before, now, difference: " + kept.string() + ".bmp";
    }
    ADD_FAILURE() << name_ << " has changed:\n"
                  << changes << where << "\nIf this is meant: scripts/pictures.sh accept";
}

}  // namespace tov::test
