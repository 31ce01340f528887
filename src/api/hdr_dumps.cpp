/*
 * Writes the frames of an HDR run and its result into a folder, with the parameters and faces as
 * INI text beside them. DumpFrames can run before the engine does, while DumpResult needs the
 * finished picture. Both take the same DumpTarget, whose timestamp and first index tie the files
 * together. The text files are filled through updateINI, with a callback that sets the values.
 */
#include "api/hdr_dumps.h"

#include "api/dump_files.h"
#include "api/ini.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

// Holds the parameters in one file and the number of faces in the other; each face has a section
// of its own.
constexpr char kSection[] = "0";

// Timestamp 5, index 2 and a size of 640 x 480 give "TOVZVQPI_5_2_640X480" and the ending.
FileName nameOf(const IQUtils_HDR::DumpTarget& to, int32_t index, const Image& image, const char* ending) {
    return FileName("%s/TOVZVQPI_%lld_%d_%dX%d%s", to.folder, static_cast<long long>(to.timestamp), index,
                    image.width, image.height, ending);
}

void SaveIQParams(const char* path, const IQUtils_HDR::RunParams& run) {
    const __tag_KHDR_Param& p = run.param;
    // The keys are what readers of the file look up, so renaming one breaks them. Apart from the
    // constant first entry, the values are those of the run.
    const std::pair<const char*, int64_t> values[] = {{"nUseIQParam", 0},
                                                      {"lToneLength", p.lToneLength},
                                                      {"lBrightness", p.lBrightness},
                                                      {"lToneSaturation", p.lToneSaturation},
                                                      {"lCurveContrast", p.lCurveContrast},
                                                      {"lCurveShadow", p.lCurveShadow},
                                                      {"lCurveMid", p.lCurveMid},
                                                      {"lCurveHighlight", p.lCurveHighlight},
                                                      {"lPerformance", run.performance},
                                                      {"lGhostLevel", run.ghostLevel},
                                                      {"CameraType", run.cameraType}};
    updateINI(path, [&](MyINIParser& ini) {
        for (const auto& [key, value] : values) ini.WriteInt(kSection, key, static_cast<int>(value));
    });
}

void SaveFaceInfoToFile(const char* path, const _tag_TOV_HDR_FACEINFO& faces) {
    updateINI(path, [&](MyINIParser& ini) {
        // The count is the host's own, not the number that the engine accepted, and it is written
        // even when the arrays are missing.
        ini.WriteInt(kSection, "facenum", faces.count);
        // Both arrays are tested before an entry is read, so a count without arrays writes no face
        // sections.
        for (int i = 0; faces.rects && faces.orientations && i < faces.count; ++i) {
            char name[24];
            // Faces count from 0: "face_0", "face_1". The buffer has room for the largest int.
            std::snprintf(name, sizeof name, "face_%d", i);
            ini.WriteRect(name, "", faces.rects[i]);
            ini.WriteInt(name, "orient", faces.orientations[i]);
        }
    });
}

}  // namespace

// With a first index of 4, three frames get the numbers 4, 6 and 7; 5 stays free. A count below 1
// writes nothing.
void IQUtils_HDR::DumpFrames(const Image* frames, int32_t count, const DumpTarget& to) {
    // Tools expect a gap behind the first frame's number.
    for (int i = 0; i < count; ++i)
        saveImage(frames[i],
                  nameOf(to, to.firstIndex + i + (i > 0), frames[i], Extension(frames[i].format).text));
}

void IQUtils_HDR::DumpResult(const Image& output, const RunParams& run, const _tag_TOV_HDR_FACEINFO* faces,
                             const DumpTarget& to) {
    const __tag_KHDR_Param& p = run.param;
    // Each number takes a dash and up to 20 characters, as in "--9223372036854775808", hence 21,
    // and one byte for the closing zero.
    char values[9 * 21 + 1];  // nine numbers of up to 20 characters
    int length = 0;
    // The order is part of the file name and matches the keys in SaveIQParams, without the first
    // and the camera type. A tone length of 20 and a brightness of -10 start it with "-20--10".
    for (const int64_t value :
         {p.lToneLength, p.lBrightness, p.lToneSaturation, p.lCurveContrast, p.lCurveShadow, p.lCurveMid,
          p.lCurveHighlight, run.performance, run.ghostLevel})
        length += std::snprintf(values + length, sizeof values - static_cast<size_t>(length), "-%lld",
                                static_cast<long long>(value));
    // This name has no index, so results are told apart by timestamp, size and values.
    saveImage(output, FileName("%s/RES_HDR_%lld_%dX%d%s-CamType=%lld%s", to.folder,
                               static_cast<long long>(to.timestamp), output.width, output.height, values,
                               static_cast<long long>(run.cameraType), Extension(output.format).text));
    // Takes the first index, so the two text files go with the first frame's number, but with the
    // size of the result.
    SaveIQParams(nameOf(to, to.firstIndex, output, "_hdr_param.txt"), run);
    // Without a list an empty one is written: the file then says 0 faces instead of being absent.
    SaveFaceInfoToFile(nameOf(to, to.firstIndex, output, "_hdr_metadata.txt"),
                       faces ? *faces : _tag_TOV_HDR_FACEINFO{});
}

}  // namespace tov
