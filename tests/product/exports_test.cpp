#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <string>

extern "C" int tovHeadersAreC(void);

namespace {

/// The names that the public headers declare are the library's interface; each has to be found in it.
TEST(Exports, EveryDeclaredFunctionIsExported) {
    ASSERT_EQ(tovHeadersAreC(), 1);
    const std::regex declaration(R"(\bTOV_API\s[^;(#]*?(\w+)\s*\()");
    int found = 0;
    for (const auto& header : std::filesystem::directory_iterator(TOV_HEADERS)) {
        if (header.path().filename() == "export.h") continue;  // defines TOV_API
        std::ifstream file(header.path());
        const std::string text{std::istreambuf_iterator<char>(file), {}};
        for (std::sregex_iterator match(text.begin(), text.end(), declaration), end; match != end; ++match) {
            const std::string name = (*match)[1];
            EXPECT_NE(dlsym(RTLD_DEFAULT, name.c_str()), nullptr)
                << name << " of " << header.path().filename();
            ++found;
        }
    }
    EXPECT_GT(found, 50);
}

}  // namespace
