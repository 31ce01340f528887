#include <dlfcn.h>
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <regex>
#include <string>

extern "C" int tovHeadersAreC(void);

namespace {

/// The names that the public headers declare are the library's interface; each has to be found in it.
TEST(Exports, EveryDeclaredFunctionIsExported) {
    ASSERT_EQ(tovHeadersAreC(), 1);
    std::ifstream file(TOV_DECLARATIONS);
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    const std::regex declaration(R"(visibility\("default"\)\)\)\s[^;(]*?(\w+)\s*\()");
    int found = 0;
    for (std::sregex_iterator match(text.begin(), text.end(), declaration), end; match != end; ++match) {
        const std::string name = (*match)[1];
        EXPECT_NE(dlsym(RTLD_DEFAULT, name.c_str()), nullptr) << name;
        ++found;
    }
    EXPECT_GT(found, 1600);
}

/// Builds with a C++ runtime inside the libraries, as phones need them, keep it to themselves.
TEST(Exports, AreNothingOfTheCxxRuntime) {
    const std::regex runtime(R"(__(cxa|gxx|emutls).*|_Unwind.*|_Z[nd][wal].*|_Z.*(St\d|__cxxabi|__gnu).*)");
    std::ifstream file(TOV_EXPORTS);
    int own = 0;
    for (std::string line; std::getline(file, line);) {
        const std::string name = line.substr(line.rfind(' ') + 1);
        if (name.empty() || name.back() == ':') continue;  // which library the next lines are about
        EXPECT_FALSE(std::regex_match(name, runtime)) << name;
        own += name == "PlatMemAlloc" || name == "TOV_ZVKP_Process";
    }
    EXPECT_EQ(own, 2) << "one of each library";
}

}  // namespace
