// Reads and writes the small text files of tuning and fault reports:
//
//     # a comment
//     [section]
//     key=value
//
// Sections and keys keep their order. Writing a file back loses its comments.
#pragma once

#include <cstdio>
#include <string>
#include <vector>

#include "tovalin/types.h"

namespace tov {

struct INIKey {
    std::string name, value;
};

struct INISection {
    std::string name;
    std::vector<INIKey> keys;

    /// The value of the first key with this name, or null.
    const char* find(const char* key) const;
    /// The whole number that its value begins with; 0 when there is none.
    int number(const char* key) const;
};

class MyINIParser {
  public:
    explicit MyINIParser(bool readOnly) : readOnly_(readOnly) {}

    /// Loads the file. False when it can't be opened; and for a read-only parser also when it is malformed or
    /// has no section, where a writing one starts anew and creates a missing file.
    bool Open(const char* path);

    /// The first section with this name, or null.
    const INISection* find(const char* section) const;

    /// Sets a value, in its place when the key exists. False for null names and without memory.
    bool WriteInt(const char* section, const char* key, int value);
    bool WriteText(const char* section, const char* key, const char* value);
    /// Four values, named left, top, right and bottom behind `prefix`.
    void WriteRect(const char* section, const char* prefix, const __tag_rect& rect);

    /// Writes the file anew when something has been set. False when that fails; there is none then.
    bool SaveINI();

  private:
    bool ParseINI(std::FILE* file);

    std::string path_;
    std::vector<INISection> sections_;
    bool readOnly_;
    bool modified_ = false;
};

/// Lets `fill` set values in a file that keeps what else it holds.
template <class Fill>
void updateINI(const char* path, Fill fill) {
    MyINIParser ini(false);
    if (!ini.Open(path)) return;
    fill(ini);
    ini.SaveINI();
}

}  // namespace tov
