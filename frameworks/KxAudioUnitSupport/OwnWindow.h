// A plug-in's own window, embedded in one of the X server's that the caller provides. Main thread.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "frameworks/KxAudioUnitSupport/Instance.h"

namespace audiounit {

class OwnWindow {
public:
    struct Client {
        // The window wants another size.
        std::function<void(int width, int height)> resize;
        // The user has moved a control, which has the new value already.
        std::function<void(size_t port)> moved;
    };

    // Null when it cannot be opened. Takes up to a second. The instance outlives it.
    static std::unique_ptr<OwnWindow> open(const PlugIn& about, Instance& instance, Instance::Controls& controls,
        double rate, uintptr_t parentWindow, Client client);
    ~OwnWindow();
    OwnWindow(const OwnWindow&) = delete;
    OwnWindow& operator=(const OwnWindow&) = delete;

    // To be called 30 times a second while it is shown: has it draw, and tells it what has changed.
    void idle();

private:
    struct Host;
    OwnWindow(const PlugIn& about, Instance& instance, Instance::Controls& controls, Client client);
    bool load(double rate, uintptr_t parentWindow);
    void write(uint32_t port, uint32_t size, uint32_t protocol, const void* value);
    void tellValues();

    const PlugIn& m_about;
    Instance& m_instance;
    Instance::Controls& m_controls;
    const Client m_client;
    std::vector<float> m_told;  // by port
    std::unique_ptr<Host> m_host;
};

}  // namespace audiounit
