// What the library tells the system's log while one of these exists.
//
//     CapturedLog log;
//     EXPECT_EQ(net.run(18), NetStatus::invalid);
//     EXPECT_EQ(log.text(), "...\n");
#pragma once

#include <string>
#include <utility>

#include "platform/device.h"

namespace tov {

class CapturedLog {
  public:
    CapturedLog() {
        text_.clear();
        readSystemLog([](const char* message) { text_ += message; });
    }
    ~CapturedLog() { readSystemLog(nullptr); }
    CapturedLog(const CapturedLog&) = delete;
    CapturedLog& operator=(const CapturedLog&) = delete;

    const std::string& text() const { return text_; }
    /// What came since the last call.
    std::string take() { return std::exchange(text_, {}); }

  private:
    static inline std::string text_;
};

}  // namespace tov
