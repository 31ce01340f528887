// What the second network engine says, for as long as this lives.
#pragma once

#include <string>
#include <utility>

#include "qcnn/kernels/log.h"

namespace tov::test {

class QcnnLog {
  public:
    QcnnLog() {
        text_.clear();
        readQcnnLog([](const char* message) { text_ += message; });
    }
    ~QcnnLog() { readQcnnLog(nullptr); }
    QcnnLog(const QcnnLog&) = delete;
    QcnnLog& operator=(const QcnnLog&) = delete;

    /// What was said since the last call.
    std::string take() { return std::exchange(text_, {}); }

  private:
    static inline std::string text_;
};

}  // namespace tov::test
