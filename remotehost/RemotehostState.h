// Executes the client's commands from the shared page.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "frameworks/KxAudioUnitSupport/Instance.h"
#include "frameworks/KxAudioUnitSupport/PlugInWorld.h"
#include "frameworks/KxAudioUnitSupport/RemotehostPage.h"

class RemotehostState {
public:
    // Uses the bundle in the environment variable CORVINA_LV2_BUNDLE; without it, all installed bundles.
    explicit RemotehostState(remotehost::Page& page);

    // Runs until the client sends Quit, or nothing for 20 seconds.
    void serve();
    // Incremented continuously while serving, so that a watchdog can detect hangs. Thread-safe.
    static inline std::atomic<uint32_t> numTurns = 0;

private:
    using Bytes = std::vector<uint8_t>;

    // Returns false if the client has sent Quit.
    bool carryOut(remotehost::Command command);
    int16_t open();
    int16_t play();
    int16_t tellSize();
    int16_t fetch();
    void copyReply();
    // Returns nullopt if no component is open or it lacks the property.
    std::optional<Bytes> property(uint32_t property) const;
    std::optional<Bytes> replacedPlugIns() const;
    bool isOpen() const { return m_isBundleOpen || m_plugIn; }

    remotehost::Page& m_page;
    lv2::PlugInWorld& m_world;

    bool m_isBundleOpen = false;
    std::optional<lv2::PlugIn> m_plugIn;
    lv2::Instance::Controls m_controls;
    std::unique_ptr<lv2::Instance> m_instance;

    Bytes m_reply;
    size_t m_numRead = 0;
    int m_idleTime = 0;  // milliseconds
};
