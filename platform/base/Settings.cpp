/*
 * Passes reads and writes on to one exchangeable source. The global mutex guards only the pointer
 * to it: each call works on its own shared_ptr, so a source that is replaced meanwhile lives on
 * until that call returns.
 */
#include "platform/base/Settings.h"

#include <utility>

namespace settings {

namespace {

std::mutex g_mutex;

std::shared_ptr<Source>& installed()
{
    // Created on first use, so that it also works while other files' globals are being
    // initialized.
    static std::shared_ptr<Source> source = std::make_shared<MemorySource>();
    return source;
}

std::shared_ptr<Source> source()
{
    std::lock_guard lock(g_mutex);
    return installed();
}

}  // namespace

Setting value(std::string_view key) { return source()->value(key); }

void setValue(std::string_view key, const Setting& value) { source()->setValue(key, value); }

void install(std::shared_ptr<Source> source)
{
    if (!source)
        source = std::make_shared<MemorySource>();
    std::lock_guard lock(g_mutex);
    // The old source is now in the parameter, which is destroyed after the lock is released, so
    // its destructor does not run under the mutex.
    installed().swap(source);
}

Setting MemorySource::value(std::string_view key) const
{
    std::lock_guard lock(m_mutex);
    const auto found = m_values.find(key);
    return found == m_values.end() ? Setting() : found->second;
}

void MemorySource::setValue(std::string_view key, const Setting& value)
{
    std::lock_guard lock(m_mutex);
    if (!value.isNone())
        m_values.insert_or_assign(std::string(key), value);
    else if (const auto found = m_values.find(key); found != m_values.end())
        m_values.erase(found);
}

}  // namespace settings
