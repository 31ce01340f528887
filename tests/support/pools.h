// Pools for tests: one that cleans up, one that refuses every task, and a runner that demands the same
// result however an operation is cut.
#pragma once

#include <gtest/gtest.h>

#include <atomic>

#include "tovalin/parallel.h"

namespace tov::test {

class Pool {
  public:
    explicit Pool(uint32_t workers = 4) : pool_(qcvParallelInit(nullptr, workers)) {}
    ~Pool() { qcvParallelUninit(pool_); }
    Pool(const Pool&) = delete;
    Pool& operator=(const Pool&) = delete;
    operator QcvParallelPool*() const { return pool_; }

  private:
    QcvParallelPool* pool_;
};

/// A pool whose workers are all busy and whose queue is full until this object goes.
class BusyPool {
  public:
    BusyPool() {
        for (uint32_t i = 0; i < qcvParallelEngineCores(pool_); ++i) add();
        while (running_ < static_cast<int>(qcvParallelEngineCores(pool_))) {
        }
        while (add()) {
        }
    }
    ~BusyPool() {
        released_ = true;
        for (int i = 0; i < count_; ++i) qcvWaitTask(pool_, ids_[i]);
    }
    operator QcvParallelPool*() const { return pool_; }

  private:
    bool add() {
        const int32_t id = qcvAddTask(
            pool_,
            [](void* p) -> void* {
                auto* self = static_cast<BusyPool*>(p);
                ++self->running_;
                while (!self->released_) {
                }
                return nullptr;
            },
            this);
        if (id >= 0) ids_[count_++] = id;
        return id >= 0;
    }

    std::atomic<int> running_{0};
    std::atomic<bool> released_{false};
    int32_t ids_[64] = {};
    int count_ = 0;
    Pool pool_{2};
};

/// Runs operation(pool, band count), which returns what it made, without a pool and with 1 to 8 bands, and
/// demands equal results.
template <class Operation>
void expectSameHoweverCut(Operation&& operation) {
    Pool pool;
    const auto expected = operation(static_cast<QcvParallelPool*>(nullptr), 1);
    for (int bands = 1; bands <= 8; ++bands) {
        EXPECT_TRUE(operation(static_cast<QcvParallelPool*>(pool), bands) == expected) << bands << " bands";
    }
}

}  // namespace tov::test
