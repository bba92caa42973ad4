// Keeps this program, with all plug-ins in it, from writing to a file, whatever path they use. Other programs can still
// write to it: they wait for a fifth of a second at most.
//
//     const WriteShield shield(std::move(file));    // opened for reading only
//
// Opening such a file for writing fails with EINTR after that time, and leaves it as it is. Renaming, replacing and
// deleting it go on as usual. Has no effect on files of other users and on disks without leases, such as some in a
// network. Thread-safe, but not real-time safe.
#pragma once

#include <atomic>

#include "platform/base/Descriptor.h"

template <typename Watched>
class WatchingThread;

class WriteShield {
public:
    explicit WriteShield(Descriptor file);
    ~WriteShield();
    WriteShield(const WriteShield&) = delete;
    WriteShield& operator=(const WriteShield&) = delete;

    // Whether this program has tried to write to the file.
    bool wasNeeded() const { return m_wasNeeded; }

private:
    static WatchingThread<WriteShield>& watcher();
    bool takeLease();
    void look();

    const Descriptor m_file;
    bool m_hasLease = false;  // only used by the watching thread, once that has the shield
    std::atomic<bool> m_wasNeeded = false;
};
