// The user's settings for engine code. The application installs its own settings as the source; before that, and in
// tests, they are kept in memory. Thread-safe, but not real-time safe: audio threads must read settings before they
// start.
//
//     const int factor = settings::value("MD_AdditionalFileBlocks").toInt(0);
//
//     auto devices = settings::value("AudioHardwarePreferences").dictionary();
//     devices["output"] = name;
//     settings::setValue("AudioHardwarePreferences", devices);
#pragma once

#include <memory>
#include <mutex>
#include <string_view>

#include "platform/base/Setting.h"

namespace settings {

// Returns the setting for `key`; empty if there is none.
Setting value(std::string_view key);

// Stores the setting at once. An empty setting removes the key.
void setValue(std::string_view key, const Setting& value);

// Interface of a settings store. Must be thread-safe.
class Source {
public:
    virtual ~Source() = default;
    virtual Setting value(std::string_view key) const = 0;
    virtual void setValue(std::string_view key, const Setting& value) = 0;
};

// Keeps settings in memory.
class MemorySource : public Source {
public:
    Setting value(std::string_view key) const override;
    void setValue(std::string_view key, const Setting& value) override;

private:
    mutable std::mutex m_mutex;
    Setting::Dictionary m_values;
};

// Replaces the source. Null: new, empty settings in memory.
void install(std::shared_ptr<Source> source);

}  // namespace settings
