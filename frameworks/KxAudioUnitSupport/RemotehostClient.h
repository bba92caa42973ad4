// Starts and controls a Remotehost process, which reads bundles and tests plug-ins and may crash. Use it from one
// thread at a time.
#pragma once

#include <sys/types.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <optional>
#include <vector>

#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"
#include "frameworks/KxAudioUnitSupport/RemotehostPage.h"
#include "platform/base/Descriptor.h"

// Reads a property of the open component. The shared page is untrusted, as the other process can write to it at any
// time. `send` returns false on timeout; then, and on errors, the result is empty.
std::vector<uint8_t> readProperty(remotehost::Page& page, remotehost::Property property,
    const std::function<bool(remotehost::Command command, uint32_t argument)>& send);

class RemotehostClient {
public:
    // Starts a process for one bundle. Setting `mustStop` aborts all waiting.
    RemotehostClient(const std::filesystem::path& bundle, const std::atomic<bool>& mustStop);
    ~RemotehostClient();
    RemotehostClient(const RemotehostClient&) = delete;
    RemotehostClient& operator=(const RemotehostClient&) = delete;

    // False once the process has crashed, or was killed after a timeout.
    bool isAlive() const { return m_process > 0; }

    std::optional<lv2::BundleContents> contents();
    // Instantiates the plug-in and processes some audio.
    bool open(const std::string& uri);
    // Reads the plug-in's description without loading its code.
    std::optional<lv2::PlugIn> describe(const std::string& uri);
    // The description of the open plug-in.
    std::optional<lv2::PlugIn> description();

    static constexpr int kMostSeconds = 10;

private:
    int16_t open(const remotehost::ComponentDescription& component);
    std::vector<uint8_t> property(remotehost::Property property);
    // Returns false on timeout.
    bool send(remotehost::Command command, uint32_t argument);
    void end();

    Descriptor m_file;
    std::optional<remotehost::Page> m_page;
    pid_t m_process = 0;
    const std::atomic<bool>& m_mustStop;
};
