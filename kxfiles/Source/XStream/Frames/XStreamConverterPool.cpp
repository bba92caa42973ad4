/*
 * Keeps entries in a list guarded by one mutex, and checks a single entry per Sweep(). A new entry
 * goes to the front and is checked next; a check moves it to the back.
 */
#include "kxfiles/Source/XStream/Frames/XStreamConverterPool.h"

#include <algorithm>

#include "platform/audio/codecs/AudioConverter.h"

XStreamConverterPool::Entry::Entry() = default;
XStreamConverterPool::Entry::~Entry() = default;

XStreamConverterPool& XStreamConverterPool::Shared()
{
    // Never destroyed: streams may be closed while the process ends.
    static auto* pool = new XStreamConverterPool;
    return *pool;
}

bool XStreamConverterPool::IsOn() const
{
    const std::lock_guard lock(m_mutex);
    return m_isOn;
}

void XStreamConverterPool::SetOn(bool isOn)
{
    const std::lock_guard lock(m_mutex);
    m_isOn = isOn;
}

void XStreamConverterPool::Add(Entry& entry)
{
    const std::lock_guard lock(m_mutex);
    if (m_isOn && std::ranges::find(m_entries, &entry) == m_entries.end())
        m_entries.push_front(&entry);
}

void XStreamConverterPool::Remove(Entry& entry)
{
    const std::lock_guard lock(m_mutex);
    m_entries.remove(&entry);
}

void XStreamConverterPool::Sweep(uint64_t now)
{
    const std::lock_guard lock(m_mutex);
    if (m_entries.empty())
        return;
    Entry& entry = *m_entries.front();
    m_entries.splice(m_entries.end(), m_entries, m_entries.begin());
    // A lock that another thread holds means the converter is in use, so it is skipped. The mutex
    // is recursive: a thread that holds it gets through, and then a recent lastUsed keeps the
    // converter.
    if (const std::unique_lock use(entry.inUse, std::try_to_lock); use && now > entry.lastUsed + kIdleMicroseconds)
        entry.converter.reset();
}
