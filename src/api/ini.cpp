/*
 * Parses INI text into an ordered list of sections with their keys, answers lookups by a linear
 * search for the first match, and writes the list back. Open records the path and fills the list
 * through ParseINI, the Write methods change it in memory and mark it modified, and SaveINI puts
 * it on disk. Open therefore has to come before the setters and SaveINI.
 */
#include "api/ini.h"

#include <algorithm>
#include <charconv>
#include <new>
#include <string_view>

#include "base/file.h"

namespace tov {
namespace {

// The result is a view into the caller's text. Blank text returns early because substr would throw
// for a start at npos.
std::string_view MyTrim(std::string_view text) {
    constexpr std::string_view blank = " \t\r\n";
    const size_t first = text.find_first_not_of(blank);
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(blank) - first + 1);
}

template <class List>
auto* findNamed(List& list, std::string_view name) {
    const auto it = std::find_if(list.begin(), list.end(), [=](const auto& x) { return x.name == name; });
    return it == list.end() ? nullptr : &*it;
}

}  // namespace

const char* INISection::find(const char* key) const {
    const INIKey* const found = findNamed(keys, key);
    return found ? found->value.c_str() : nullptr;
}

int INISection::number(const char* key) const {
    int value = 0;
    // from_chars leaves `value` at 0 when no number starts the text or it doesn't fit an int:
    // "12px" gives 12, "px" gives 0.
    if (const INIKey* const found = findNamed(keys, key))
        std::from_chars(found->value.data(), found->value.data() + found->value.size(), value);
    return value;
}

const INISection* MyINIParser::find(const char* section) const { return findNamed(sections_, section); }

bool MyINIParser::Open(const char* path) try {
    sections_.clear();
    const File file = openFile(path, readOnly_ ? "r" : "a+");
    if (!file) return false;
    path_ = path;
    // "a+" creates a missing file without emptying an existing one, but where reading starts then
    // isn't fixed by the C standard.
    std::rewind(file.get());
    if (ParseINI(file.get())) return true;
    // Drops what was parsed before the bad line, so a writing parser goes on from an empty list.
    sections_.clear();
    return !readOnly_;
} catch (const std::bad_alloc&) {
    sections_.clear();
    return false;
}

bool MyINIParser::ParseINI(std::FILE* file) {
    bool empty = true;
    // `empty` is cleared in the loop's step, which `continue` reaches too, so a file of comments
    // alone doesn't count as empty.
    for (char buffer[1024]; std::fgets(buffer, sizeof buffer, file); empty = false) {
        const std::string_view line = MyTrim(buffer);
        if (line.empty() || line[0] == '#') continue;
        if (line[0] == '[') {
            const size_t end = line.rfind(']');
            if (end == line.npos) return false;
            sections_.push_back({std::string(line.substr(1, end - 1)), {}});
            continue;
        }
        const size_t equals = line.find('=');
        if (equals == line.npos || sections_.empty()) return false;
        // Splits at the first equals sign: "a = b=c" gives the name "a" and the value "b=c".
        sections_.back().keys.push_back(
            {std::string(MyTrim(line.substr(0, equals))), std::string(MyTrim(line.substr(equals + 1)))});
    }
    return empty || !sections_.empty();
}

bool MyINIParser::WriteInt(const char* section, const char* key, int value) {
    char text[16];
    std::snprintf(text, sizeof text, "%d", value);
    return WriteText(section, key, text);
}

bool MyINIParser::WriteText(const char* section, const char* key, const char* value) try {
    if (!section || !key || !value) return false;
    INISection* s = findNamed(sections_, section);
    if (!s) s = &sections_.emplace_back(INISection{section, {}});
    // `s` stays valid here: from now on only its own key list can grow, not `sections_`.
    INIKey* k = findNamed(s->keys, key);
    if (!k) k = &s->keys.emplace_back(INIKey{key, {}});
    k->value = value;
    modified_ = true;
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

void MyINIParser::WriteRect(const char* section, const char* prefix, const __tag_rect& r) {
    const std::pair<const char*, int32_t> sides[] = {
        {"left", r.left}, {"top", r.top}, {"right", r.right}, {"bottom", r.bottom}};
    for (const auto& [side, value] : sides) {
        char key[32];
        std::snprintf(key, sizeof key, "%s%s", prefix, side);
        WriteInt(section, key, value);
    }
}

bool MyINIParser::SaveINI() {
    if (readOnly_) return false;
    // With nothing set the file isn't touched, so its comments survive.
    if (!modified_) return true;
    File file = openFile(path_.c_str(), "w");
    if (!file) return false;
    for (const INISection& s : sections_) {
        std::fprintf(file.get(), "[%s]\r\n", s.name.c_str());
        for (const INIKey& k : s.keys) std::fprintf(file.get(), "%s=%s\r\n", k.name.c_str(), k.value.c_str());
    }
    return finishFile(std::move(file), path_.c_str());
}

}  // namespace tov
