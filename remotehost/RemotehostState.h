// Carries out what a client asks through the page.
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
    // Knows the bundle that CORVINA_LV2_BUNDLE names, or without that all bundles.
    explicit RemotehostState(remotehost::Page& page);

    // Returns when the client says so, or has not said anything for 20 seconds.
    void serve();
    // Goes up as long as it serves, and nothing hangs. Thread-safe.
    static inline std::atomic<uint32_t> numTurns = 0;

private:
    using Bytes = std::vector<uint8_t>;

    // False: the client wants it to end.
    bool carryOut(remotehost::Command command);
    int16_t open();
    int16_t play();
    int16_t tellSize();
    int16_t fetch();
    void copyReply();
    // None when the component that is open lacks it, or none is open.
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
