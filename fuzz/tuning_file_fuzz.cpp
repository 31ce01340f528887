// Any file is a tuning file or is refused, and what a parser writes it also reads.
#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "api/ini.h"
#include "api/iq_files.h"

namespace {

/// A file in memory, under a path.
class MemoryFile {
  public:
    MemoryFile(const uint8_t* data, size_t size) : fd_(memfd_create("tuning", 0)) {
        if (fd_ < 0 || write(fd_, data, size) != static_cast<ssize_t>(size)) std::abort();
        path_ = "/proc/self/fd/" + std::to_string(fd_);
    }
    ~MemoryFile() { close(fd_); }
    MemoryFile(const MemoryFile&) = delete;
    MemoryFile& operator=(const MemoryFile&) = delete;
    const char* path() const { return path_.c_str(); }

  private:
    int fd_;
    std::string path_;
};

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
    require(CMyUtils::ReadFileStream(file.path()).size() == static_cast<int64_t>(size));

    MyINIParser writer(false), reader(true);
    require(writer.Open(file.path()));
    require(writer.WriteInt("ours", "a number", -7) && writer.WriteText("ours", "a text", "x = y"));
    require(writer.SaveINI());
    require(reader.Open(file.path()));
    const INISection *const before = writer.find("ours"), *const after = reader.find("ours");
    require(after && after->keys.size() >= 2);
    require(after->number("a number") == before->number("a number"));
    return 0;
}
