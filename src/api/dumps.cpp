/*
 * Writes the pictures, depth data and settings of depth and refocus requests into a folder, one
 * file for each item. A name is put together from the target's folder, camera prefix and
 * timestamp, and for picture-related files also the picture's number and size, so the files of one
 * run can be matched by name. Pictures go through saveImage, settings through the IQUtils_Base
 * writers, and the raw depth and the calibration text through the file helpers. A missing main
 * picture, result or folder ends a function before it writes. Nothing is reported back to the
 * caller, and no state is kept between calls.
 */
#include "api/dumps.h"

#include "api/dump_files.h"
#include "base/file.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;
using Params = Zorvane_Param_Image;

/// Folder, prefix, timestamp, number of the image, its size, ending.
FileName imagePath(const IQUtils_Image::DumpTarget& to, const char* prefix, int number, const Image& image,
                   const char* ending) {
    // Folder "/d", prefix "TOVZVKP", timestamp 5, number 0, size 640 x 480 and ending ".disp" give
    // "/d/TOVZVKP_5_0_640X480.disp".
    return FileName("%s/%s_%lld_%d_%dX%d%s", to.folder, prefix, static_cast<long long>(to.timestamp), number,
                    image.width, image.height, ending);
}

// The prefix is what keeps the two cameras' files apart when they share a folder and a timestamp.
const char* prefixOf(const IQUtils_Image::DumpTarget& to) {
    return to.secondCamera ? "TOVZVKPRIGHT" : "TOVZVKP";
}

}  // namespace

// The pair is written as a whole: without either picture no file is made, not even the
// calibration. The main picture has number 0, the auxiliary one number 1.
void IQUtils_Image::DumpInputDataAndParams(const Image* main, const Image* aux,
                                           const _tag_TOV_ZVK_METADATA_INTER* metadata,
                                           const _tagCALIBRATIONDATA& calibration,
                                           const _tagTOV_REFOCUSCAMERAIMAGE_PARAM& sizes,
                                           const DumpTarget& to) {
    if (!main || !aux || !to.folder) return;
    const char* const prefix = prefixOf(to);
    const auto time = static_cast<long long>(to.timestamp);
    // The temporary FileName and Extension live until the end of this statement, so their text is
    // still there while saveImage runs. Kept as a plain pointer for a later statement, it would
    // dangle.
    saveImage(*main, imagePath(to, prefix, 0, *main, Extension(main->format).text));
    if (metadata)
        IQUtils_Base::SaveMetadata(imagePath(to, prefix, 0, *main, "_disparity_metadata.txt"), metadata, "0",
                                   nullptr);
    saveImage(*aux, imagePath(to, prefix, 1, *aux, Extension(aux->format).text));
    // Calibration and sizes belong to the pair, so their names carry neither a picture number nor
    // a size.
    IQUtils_Base::SaveCalibrationDataDecoded(
        FileName("%s/%s_%lld_zorva_cali_decoded.txt", to.folder, prefix, time), calibration);
    IQUtils_Base::SaveCameraImageParams(FileName("%s/%s_%lld_cropsize.txt", to.folder, prefix, time), &sizes);
}

void IQUtils_Image::DumpRefocusInputData(const Image* main, const _tag_TOV_ZVK_METADATA_INTER* metadata,
                                         const uint8_t* depth, int32_t depthSize, const Params& params,
                                         const DumpTarget& to) {
    if (!main || !to.folder) return;
    const char* const prefix = prefixOf(to);
    // The extra "_Refocus" keeps this picture from overwriting the main picture that
    // DumpInputDataAndParams saves under the same timestamp, number and size. The metadata and
    // depth below keep the plain prefix.
    saveImage(*main, imagePath(to, to.secondCamera ? "TOVZVKPRIGHT_Refocus" : "TOVZVKP_Refocus", 0, *main,
                               Extension(main->format).text));
    if (metadata)
        IQUtils_Base::SaveMetadata(imagePath(to, prefix, 0, *main, "_metadata.txt"), metadata, "0",
                                   &params.i32BlurIntensity);
    // A size below 1 must end here, since the cast below would turn a negative one into a huge
    // size_t.
    if (!depth || depthSize < 1) return;
    writeFile(imagePath(to, prefix, 0, *main, ".disp"), depth, static_cast<size_t>(depthSize));
}

void IQUtils_Image::DumpResultData(const Image* depth, const Image* result, const Params& params,
                                   const DumpTarget& to) {
    if (!result || !to.folder) return;
    const char* const prefix = prefixOf(to);
    // The ending is fixed rather than taken from the plane's format, which also keeps the name
    // apart from that of a picture.
    if (depth) saveImage(*depth, imagePath(to, prefix, 0, *depth, ".GRAY"));
    char path[4096];
    GetDumpResPath(result->width, result->height, result->format, prefix, to.timestamp, params, to.folder,
                   path);
    saveImage(*result, path);
    SaveIQParams(imagePath(to, prefix, 0, *result, ".txt"), &params);
}

void IQUtils_Image::GetDumpResPath(int32_t width, int32_t height, uint32_t format, const char* prefix,
                                   int64_t timestamp, const Params& params, const char* folder,
                                   char path[4096]) {
    if (!folder || !prefix || !path) return;
    // "-%d" takes at most 12 characters, as in "--2147483648"; the one more is for the closing
    // zero.
    char values[kFileEntries * 12 + 1];
    // snprintf returns the length without the closing zero, so each entry starts on the zero of
    // the one before. Entries 50 and -3 give "-50--3": the first dash separates, the second is the
    // sign.
    for (int i = 0, at = 0; i < kFileEntries; ++i)
        at +=
            std::snprintf(values + at, sizeof values - static_cast<size_t>(at), "-%d", fileEntry(params, i));
    // With timestamp 5, size 640 x 480 and the values "-50--3", the name is
    // "TOVZVKP_5_640X480-50--3_res" and the format's ending.
    std::snprintf(path, 4096, "%s/%s_%lld_%dX%d%s_res%s", folder, prefix, static_cast<long long>(timestamp),
                  width, height, values, Extension(format).text);
}

// Takes the handle's creation time and a fixed prefix, so repeated calls for one handle write to
// the same name.
void IQUtils_Base::DumpCropSizes(const char* folder, int64_t created,
                                 const _tagTOV_REFOCUSCAMERAIMAGE_PARAM& sizes) {
    if (folder)
        SaveCameraImageParams(
            FileName("%s/TOVZVKP_%lld_cropsize.txt", folder, static_cast<long long>(created)), &sizes);
}

void IQUtils_Base::SaveCalibrationDataDecoded(const char* path, const _tagCALIBRATIONDATA& calibration) {
    File file = openFile(path, "w");
    if (!file) return;
    // The line break goes before each number but the first, so the text doesn't end with an empty
    // line.
    const char* between = "";
    for (const float value : calibration.v) {
        std::fprintf(file.get(), "%s%f", between, static_cast<double>(value));
        between = "\r\n";
    }
    finishFile(std::move(file), path);
}

}  // namespace tov
