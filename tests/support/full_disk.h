// A disk without room for more than a few bytes of each file, while one of these exists. Files that tests
// themselves write meet it, too.
#pragma once

#include <sys/resource.h>

#include <csignal>

namespace tov::test {

class FullDisk {
  public:
    explicit FullDisk(rlim_t room = 0) : signal_(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit full{room, before_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, signal_);
    }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

  private:
    void (*signal_)(int);
    rlimit before_{};
};

}  // namespace tov::test
