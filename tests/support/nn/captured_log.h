// What the network engine logs while one of these exists.
//
//     CapturedLog log;
//     EXPECT_EQ(net.run(18), NetStatus::invalid);
//     EXPECT_EQ(log.text(), "...\n");
#pragma once

#include <string>
#include <utility>

#include "nn/graph/log.h"

namespace tov::nn::test {

class CapturedLog {
  public:
    CapturedLog() {
        text_.clear();
        readLog([](const char* message) { text_ += message; });
    }
    ~CapturedLog() { readLog(nullptr); }
    CapturedLog(const CapturedLog&) = delete;
    CapturedLog& operator=(const CapturedLog&) = delete;

    const std::string& text() const { return text_; }
    /// What came since the last call.
    std::string take() { return std::exchange(text_, {}); }

  private:
    static inline std::string text_;
};

}  // namespace tov::nn::test
