// Locks that a forked process finds open.
#pragma once

#include <pthread.h>

namespace pelx {

// A process that is forked while another thread holds a lock inherits it closed, but not the thread that would open it.
// So fork() takes the lock first, and both processes open it. One of these, defined behind the lock, sees to that.
// The locks that were defined last are taken first; so a lock under which others are taken must come after them, as
// those of the imaging module come after the core's.
template <auto &lock>
struct LockAcrossFork {
    LockAcrossFork()
    {
        constexpr auto open = [] { lock.unlock(); };
        pthread_atfork([] { lock.lock(); }, open, open);
    }
};

} // namespace pelx
