// Frees the AudioConverters of streams that have not been read for 16 seconds. The pool is off until it is switched on.
#pragma once

#include <list>
#include <memory>
#include <mutex>

class AudioConverter;

class XStreamConverterPool {
public:
    static constexpr uint64_t kIdleMicroseconds = 16'000'000;

    // One stream's converter. Lock `inUse` before accessing the other fields, and recreate the converter if it was
    // freed.
    struct Entry {
        Entry();
        ~Entry();

        std::recursive_mutex inUse;
        std::unique_ptr<AudioConverter> converter;
        uint64_t lastUsed = 0;
    };

    static XStreamConverterPool& Shared();

    bool IsOn() const;
    void SetOn(bool isOn);

    // Has no effect while the pool is off. Remove entries before destroying them; unknown ones are ignored.
    void Add(Entry& entry);
    void Remove(Entry& entry);

    // Checks the next entry, and frees its converter if it is idle. Never blocks.
    void Sweep(uint64_t now);

private:
    mutable std::mutex m_mutex;
    bool m_isOn = false;
    std::list<Entry*> m_entries;  // starts with the next one to check
};
