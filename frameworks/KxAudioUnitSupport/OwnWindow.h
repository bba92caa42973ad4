// A plug-in's own window, embedded in one of the X server's that the caller provides. Main thread only.
#pragma once

#include <functional>
#include <limits>
#include <memory>
#include <vector>

#include "frameworks/KxAudioUnitSupport/Instance.h"

namespace lv2 {

class OwnWindow {
public:
    struct Client {
        // The window wants another size.
        std::function<void(int width, int height)> resize;
        // The user has moved a control, which has the new value already.
        std::function<void(size_t port)> moved;
    };

    using Instances = std::vector<std::unique_ptr<Instance>>;
    // Null when it cannot be opened. Takes up to a second. It shows the first of the instances, which share their
    // controls and outlive it; what it tells the plug-in reaches them all.
    static std::unique_ptr<OwnWindow> open(const PlugIn& about, const Instances& instances,
        Instance::Controls& controls, double rate, uintptr_t parentWindow, Client client);
    ~OwnWindow();
    OwnWindow(const OwnWindow&) = delete;
    OwnWindow& operator=(const OwnWindow&) = delete;

    // To be called 30 times a second while it is shown: has it draw, and tells it what has changed.
    void idle();

private:
    struct Host;
    OwnWindow(const PlugIn& about, const Instances& instances, Instance::Controls& controls, Client client);
    bool load(double rate, uintptr_t parentWindow);
    void write(uint32_t port, uint32_t size, uint32_t protocol, const void* value);
    void tellValues();
    bool isEcho(uint32_t port, float value) const;

    const PlugIn& m_about;
    const Instances& m_instances;
    Instance& m_instance;
    Instance::Controls& m_controls;
    const Client m_client;
    struct Told {
        float value = std::numeric_limits<float>::quiet_NaN();
        int turn = 0;
    };
    std::vector<Told> m_told;  // by port
    int m_turn = 0;            // counts calls of idle()
    bool m_isTelling = true;   // and not yet open before
    bool m_hasEnded = false;
    std::unique_ptr<Host> m_host;
};

}  // namespace lv2
