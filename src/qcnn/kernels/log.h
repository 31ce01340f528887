// Where the second network engine says what went wrong: in the system's log. A host's output is its own.
#pragma once

#define QCNN_LOG(...) ::tov::logQcnn(__VA_ARGS__)

namespace tov {

[[gnu::format(printf, 1, 2)]] void logQcnn(const char* format, ...);

/// Takes messages in place of the log; for tests, and before anything runs. Null gives them back.
void readQcnnLog(void (*reader)(const char* message));

}  // namespace tov
