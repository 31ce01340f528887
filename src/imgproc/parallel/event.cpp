// Auto-reset events and the thin thread wrappers.
#include <pthread.h>

#include <condition_variable>
#include <mutex>
#include <new>
#include <system_error>

#include "tovalin/parallel.h"

// Passes signals between threads through a flag guarded by a mutex, and starts and joins POSIX
// threads behind 64-bit handles in which 0 means none. The flag stays set until a wait clears it,
// so a signal sent before the wait isn't lost, and several signals before one wait count as one.
// Event calls return 2 for a null event; wait and signal return 1 when locking throws.
struct QcvEvent {
    std::mutex mutex;
    std::condition_variable signalled;
    bool flag = false;
};

QcvEvent* qcvEventCreate() { return new (std::nothrow) QcvEvent; }

int32_t qcvEventDestroy(QcvEvent* event) {
    if (!event) return 2;
    delete event;
    return 0;
}

int32_t qcvEventWait(QcvEvent* event, int32_t timeout) {
    if (!event) return 2;
    try {
        std::unique_lock lock(event->mutex);
        // The predicate absorbs spurious wake-ups and returns at once when the flag is already
        // set.
        if (timeout == -1) event->signalled.wait(lock, [event] { return event->flag; });
        event->flag = false;
        return 0;
    } catch (const std::system_error&) {
        return 1;
    }
}

int32_t qcvEventSignal(QcvEvent* event) {
    if (!event) return 2;
    try {
        // Notified under the lock: the waiter may destroy the event as soon as it has the signal.
        const std::lock_guard lock(event->mutex);
        event->flag = true;
        event->signalled.notify_one();
        return 0;
    } catch (const std::system_error&) {
        return 1;
    }
}

uint64_t qcvThreadCreate(void* (*start)(void*), void* argument) {
    static_assert(sizeof(pthread_t) <= sizeof(uint64_t));
    pthread_t thread{};
    if (!start || pthread_create(&thread, nullptr, start, argument) != 0) return 0;
    return static_cast<uint64_t>(thread);
}

int32_t qcvThreadExit(uint64_t thread) {
    // Blocks until the thread's function returns; a handle may be joined only once.
    if (thread != 0) pthread_join(static_cast<pthread_t>(thread), nullptr);
    return 0;
}

int32_t qcvThreadDestory(uint64_t thread) { return qcvThreadExit(thread); }
