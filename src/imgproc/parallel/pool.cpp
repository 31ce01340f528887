// The task pool. Two kinds of work share its queue: tasks with an id that somebody will wait for, and
// invitations to help with the jobs of runJobs.
#include "imgproc/parallel/pool.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <new>

#include "base/buf.h"

namespace tov {
namespace {

constexpr int kQueueSlots = 32;
constexpr int kMaxWorkers = 16;
constexpr int32_t kIdAfterLast = 0x7FFFFFFF;
// A launch often follows the last one within microseconds; looking for it is cheaper than sleeping.
constexpr int kSpins = 2000;

struct Jobs {
    void (*job)(void*, int);
    void* context;
    int count;
    std::atomic<int> next{0};
    std::atomic<int> helpersDone{0};

    void help() {
        for (int i = next.fetch_add(1); i < count; i = next.fetch_add(1)) job(context, i);
    }
};

struct QcvTaskRecord {
    QcvTaskFunc run;
    void* argument;  // the Jobs, for an invitation
    int32_t id;      // -1 for an invitation
    MemorySource memory = WorkMemory::source();
};

inline void pauseSpin() {
#if defined(__x86_64__)
    __builtin_ia32_pause();
#elif defined(__aarch64__)
    asm volatile("yield");
#endif
}

/// The finished ids that nobody has collected. Room is made when a task is added, because a finished task
/// has nobody to report a failure to.
class FinishedIds {
  public:
    explicit FinishedIds(PlatMemHandle memory) : memory_(memory) {}

    bool reserve(int64_t count) {
        if (count <= ids_.size()) return true;
        Buf<int32_t> larger = Buf<int32_t>::alloc(std::max<int64_t>(2 * count, kQueueSlots), memory_);
        if (!larger) return false;
        std::copy_n(ids_.begin(), count_, larger.begin());
        ids_ = std::move(larger);
        return true;
    }
    void add(int32_t id) { ids_[count_++] = id; }
    bool take(int32_t id) {
        int32_t* const end = ids_.begin() + count_;
        int32_t* const found = std::find(ids_.begin(), end, id);
        if (found == end) return false;
        *found = end[-1];
        --count_;
        return true;
    }

  private:
    PlatMemHandle memory_;
    Buf<int32_t> ids_;
    int64_t count_ = 0;
};

}  // namespace
}  // namespace tov

struct QcvParallelPool {
    explicit QcvParallelPool(PlatMemHandle m) : memory(m), finished(m) {}

    PlatMemHandle memory;

    std::atomic<int> launches{0};  // idle workers sleep until it changes

    std::mutex taskMutex;  // guards everything up to `stopping`
    std::array<tov::QcvTaskRecord, tov::kQueueSlots> queue;
    int head = 0;
    int32_t nextId = 0;
    std::atomic<int> queued{0};  // written under the mutex, read by spinning workers
    std::atomic<bool> stopping{false};

    std::atomic<int> launchersAsleep{0};
    std::mutex finishedMutex;  // guards the two members below
    std::condition_variable taskFinished;
    tov::FinishedIds finished;
    int64_t uncollected = 0;  // added and not yet waited for

    std::array<uint64_t, tov::kMaxWorkers> threads{};
    uint32_t workers = 0;

    std::array<bool, tov::kMaxWorkers> savedOnline{};
    int savedCpus = 0;
    bool cpusSwitched = false;

    void push(const tov::QcvTaskRecord& task) {
        queue[(head + queued) % tov::kQueueSlots] = task;
        ++queued;
    }
    tov::QcvTaskRecord pop() {
        const tov::QcvTaskRecord task = queue[head];
        head = (head + 1) % tov::kQueueSlots;
        --queued;
        return task;
    }

    /// Removes the invitations to `jobs` that no worker has taken; returns how many there were.
    int withdraw(const tov::Jobs* jobs) {
        int kept = 0;
        const int before = queued;
        for (int i = 0; i < before; ++i) {
            const tov::QcvTaskRecord task = queue[(head + i) % tov::kQueueSlots];
            if (task.id == -1 && task.argument == jobs) continue;
            queue[(head + kept++) % tov::kQueueSlots] = task;
        }
        queued = kept;
        return before - kept;
    }

    void work() {
        while (!stopping) {
            const int seen = launches;
            for (int i = 0; i < tov::kSpins && queued.load(std::memory_order_relaxed) == 0; ++i) {
                tov::pauseSpin();
            }
            std::unique_lock lock = lockQueue();
            if (stopping) return;  // its launch may have come before `seen`, and no other one follows
            if (queued == 0) {
                lock.unlock();
                launches.wait(seen);
                continue;
            }
            const tov::QcvTaskRecord task = pop();
            lock.unlock();
            run(task);
        }
    }

    /// All workers see a launch at once, and each needs the queue for a few steps only: who waited for the
    /// mutex in the usual way would be put to sleep.
    std::unique_lock<std::mutex> lockQueue() {
        std::unique_lock lock(taskMutex, std::try_to_lock);
        for (int i = 0; i < tov::kSpins && !lock; ++i) {
            tov::pauseSpin();
            (void)lock.try_lock();
        }
        if (!lock) lock.lock();
        return lock;
    }

    void run(const tov::QcvTaskRecord& task) {
        const tov::WorkMemory launchers(task.memory);
        if (task.id == -1) {
            auto* jobs = static_cast<tov::Jobs*>(task.argument);
            jobs->help();
            ++jobs->helpersDone;  // the launcher may return now, and `jobs` is gone
            if (launchersAsleep == 0) return;
            const std::lock_guard lock(finishedMutex);  // it sleeps by now, or looks once more
        } else {
            task.run(task.argument);
            const std::lock_guard lock(finishedMutex);
            finished.add(task.id);
        }
        taskFinished.notify_all();
    }
};

namespace tov {

void runJobs(QcvParallelPool* pool, int count, void (*job)(void*, int), void* context) {
    Jobs jobs{job, context, count};
    if (!pool || count < 2) {
        jobs.help();
        return;
    }
    int invited = 0;
    {
        const std::unique_lock lock = pool->lockQueue();
        const int wanted = std::min<int>(count - 1, static_cast<int>(pool->workers));
        for (; invited < wanted && pool->queued < kQueueSlots; ++invited) pool->push({nullptr, &jobs, -1});
    }
    ++pool->launches;
    pool->launches.notify_all();
    jobs.help();
    if (pool->queued > 0) {
        const std::unique_lock lock = pool->lockQueue();
        invited -= pool->withdraw(&jobs);
    }
    for (int i = 0; i < kSpins && jobs.helpersDone < invited; ++i) pauseSpin();
    if (jobs.helpersDone < invited) {
        ++pool->launchersAsleep;
        std::unique_lock lock(pool->finishedMutex);
        pool->taskFinished.wait(lock, [&] { return jobs.helpersDone >= invited; });
        --pool->launchersAsleep;
    }
}

}  // namespace tov

void* qcvMemAlloc(PlatMemHandle memory, int32_t size) { return PlatMemAlloc(memory, size); }

void qcvMemFree(PlatMemHandle memory, void* block) { PlatMemFree(memory, block); }

namespace {

int configuredCpus() { return static_cast<int>(sysconf(_SC_NPROCESSORS_CONF)); }
int onlineCpus() { return static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN)); }

void* qcvParallelWorker(void* pool) {
    static_cast<QcvParallelPool*>(pool)->work();
    return nullptr;
}

void joinWorkers(QcvParallelPool* pool) {
    {
        const std::lock_guard lock(pool->taskMutex);
        pool->stopping = true;
    }
    ++pool->launches;
    pool->launches.notify_all();
    for (uint32_t i = 0; i < pool->workers; ++i) qcvThreadExit(pool->threads[i]);
}

void destroyPool(QcvParallelPool* pool) {
    PlatMemHandle memory = pool->memory;
    pool->~QcvParallelPool();
    PlatMemFree(memory, pool);
}

}  // namespace

QcvParallelPool* qcvParallelInit(PlatMemHandle memory, uint32_t workers) {
    void* block = PlatMemAlloc(memory, sizeof(QcvParallelPool));
    if (!block) return nullptr;
    auto* pool = new (block) QcvParallelPool(memory);
    const int limit = std::min(configuredCpus(), tov::kMaxWorkers);
    pool->savedCpus = std::max(limit, 0);
    const int wanted =
        workers == 0
            ? std::min(onlineCpus(), tov::kMaxWorkers)
            : static_cast<int>(std::min<uint32_t>(workers, static_cast<uint32_t>(std::max(limit, 1))));
    for (int i = 0; i < std::max(wanted, 1); ++i) {
        const uint64_t thread = qcvThreadCreate(qcvParallelWorker, pool);
        if (thread == 0) {
            joinWorkers(pool);
            destroyPool(pool);
            return nullptr;
        }
        // Workers don't read the count; a launch can only follow this function's return.
        pool->threads[pool->workers++] = thread;
    }
    return pool;
}

int32_t qcvParallelUninit(QcvParallelPool* pool) {
    if (!pool) return -1;
    {
        const std::lock_guard lock(pool->taskMutex);
        if (pool->stopping) return -3;
    }
    joinWorkers(pool);
    destroyPool(pool);
    return 0;
}

uint32_t qcvParallelEngineCores(QcvParallelPool* pool) { return pool->workers; }

int32_t qcvAddTask(QcvParallelPool* pool, QcvTaskFunc run, void* argument) {
    if (!pool) return -1;
    {
        const std::lock_guard lock(pool->finishedMutex);
        if (!pool->finished.reserve(pool->uncollected + 1)) return -4;
        ++pool->uncollected;
    }
    int32_t id = -4;
    {
        const std::lock_guard lock(pool->taskMutex);
        if (pool->queued < tov::kQueueSlots) {
            if (pool->nextId == tov::kIdAfterLast) pool->nextId = 0;
            id = pool->nextId++;
            pool->push({run, argument, id});
        }
    }
    if (id < 0) {
        const std::lock_guard lock(pool->finishedMutex);
        --pool->uncollected;
        return id;
    }
    ++pool->launches;
    pool->launches.notify_one();
    return id;
}

int32_t qcvWaitTask(QcvParallelPool* pool, int32_t id) {
    if (!pool) return -1;
    std::unique_lock lock(pool->finishedMutex);
    pool->taskFinished.wait(lock, [&] { return pool->finished.take(id); });
    --pool->uncollected;
    return 0;
}

namespace {

/// The kernel's switch for one processor. Returns false when it can't be opened, read or written.
class CpuSwitch {
  public:
    static bool read(int cpu, bool& online) {
        std::FILE* file = open(cpu, "rt");
        if (!file) return false;
        const int c = std::fgetc(file);
        std::fclose(file);
        online = c >= '1' && c <= '9';
        return c != EOF;
    }
    static bool write(int cpu, bool online) {
        std::FILE* file = open(cpu, "wt");
        if (!file) return false;
        const bool written = std::fputc(online ? '1' : '0', file) != EOF;
        return std::fclose(file) == 0 && written;
    }

  private:
    static std::FILE* open(int cpu, const char* mode) {
        char path[64];
        std::snprintf(path, sizeof path, "/sys/devices/system/cpu/cpu%d/online", cpu);
        return std::fopen(path, mode);
    }
};

}  // namespace

void qcvTryFireCpu(QcvParallelPool* pool) {
    if (!pool) return;
    std::array<bool, tov::kMaxWorkers> online{};
    for (int i = 0; i < pool->savedCpus; ++i) {
        if (!CpuSwitch::read(i, online[static_cast<size_t>(i)])) return;
    }
    pool->savedOnline = online;
    int missing = configuredCpus() - onlineCpus();
    if (missing <= 0) return;
    pool->cpusSwitched = true;
    for (int i = 0; i < pool->savedCpus && missing > 0; ++i) {
        if (online[static_cast<size_t>(i)]) continue;
        --missing;
        if (!CpuSwitch::write(i, true)) return;
    }
}

void qcvTryRestoreCpu(QcvParallelPool* pool) {
    if (!pool || !pool->cpusSwitched) return;
    for (int i = 0; i < pool->savedCpus; ++i) {
        if (!CpuSwitch::write(i, pool->savedOnline[static_cast<size_t>(i)])) break;
    }
    pool->cpusSwitched = false;
}
