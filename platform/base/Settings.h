// The user's settings as engine code sees them. The application installs its own settings as the source; until then,
// and in tests, they stand in memory. From any thread but those that play: these take what they need at the start.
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

// The setting under `key`, or none.
Setting value(std::string_view key);

// Stores the setting at once; none takes the key away.
void setValue(std::string_view key, const Setting& value);

// Where settings are kept. Called from several threads at a time.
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

// Takes the place of the source that was there; null puts new, empty settings in memory.
void install(std::shared_ptr<Source> source);

}  // namespace settings
