// Any file is a tuning file or is refused, and what a parser writes it also reads.
#include <cstdlib>

#include "api/ini.h"
#include "api/iq_files.h"
#include "fuzz/memory_file.h"

namespace {

// Aborts in every build, where assert would vanish under NDEBUG, and libFuzzer reports the abort
// as a crash.
void require(bool holds) {
    if (!holds) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace tov;
    const MemoryFile file(data, size);
    _tagTOV_REFOCUSCAMERAIMAGE_PARAM info{};
    int32_t degree = 0;
    IQUtils_Base::GetCameraImageParams(file.path(), &info, &degree);
    // Has to come before SaveINI, after which the file no longer need have the input's size.
    require(CMyUtils::ReadFileStream(file.path()).size() == static_cast<int64_t>(size));

    MyINIParser writer(false), reader(true);
    require(writer.Open(file.path()));
    require(writer.WriteInt("ours", "a number", -7) && writer.WriteText("ours", "a text", "x = y"));
    require(writer.SaveINI());
    require(reader.Open(file.path()));
    const INISection *const before = writer.find("ours"), *const after = reader.find("ours");
    // At least two, not exactly two, because the input may already hold a section of this name
    // with other keys.
    require(after && after->keys.size() >= 2);
    require(after->number("a number") == before->number("a number"));
    return 0;
}
