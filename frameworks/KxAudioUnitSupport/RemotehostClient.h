// A Remotehost of one's own, which reads bundles and tries plug-ins in a process that may crash. One thread at a time.
#pragma once

#include <sys/types.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <optional>
#include <vector>

#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"
#include "frameworks/KxAudioUnitSupport/RemotehostPage.h"

// Reads a property of what is open, through a page that the other process can write to at any time. `send` returns
// false when no answer comes; then, and for an error, the result is empty.
std::vector<uint8_t> readProperty(remotehost::Page& page, remotehost::Property property,
    const std::function<bool(remotehost::Command command, uint32_t argument)>& send);

class RemotehostClient {
public:
    // For one bundle. `mustStop` ends all waiting.
    RemotehostClient(const std::filesystem::path& bundle, const std::atomic<bool>& mustStop);
    ~RemotehostClient();
    RemotehostClient(const RemotehostClient&) = delete;
    RemotehostClient& operator=(const RemotehostClient&) = delete;

    // False once the process has died, or been silent for so long that it was ended.
    bool isAlive() const { return m_process > 0; }

    std::optional<lv2::BundleContents> contents();
    // Makes the plug-in and plays a moment.
    bool open(const std::string& uri);
    // Reads what is known of the plug-in without loading its code.
    std::optional<lv2::PlugIn> describe(const std::string& uri);
    // Of the one that is open.
    std::optional<lv2::PlugIn> description();

    static constexpr int kMostSeconds = 10;

private:
    int16_t open(const remotehost::ComponentDescription& component);
    std::vector<uint8_t> property(remotehost::Property property);
    // False when no answer came.
    bool send(remotehost::Command command, uint32_t argument);
    void end();

    std::filesystem::path m_file;
    std::optional<remotehost::Page> m_page;
    pid_t m_process = 0;
    const std::atomic<bool>& m_mustStop;
};
