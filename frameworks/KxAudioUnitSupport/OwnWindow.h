// A plug-in's own window, embedded in an X window that the caller provides. Main thread only.
#pragma once

#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <vector>

#include "frameworks/KxAudioUnitSupport/Instance.h"

namespace lv2 {

class OwnWindow {
public:
    struct Client {
        // Called when the plug-in requests another size.
        std::function<void(int width, int height)> resize;
        // Called after the user has changed a control.
        std::function<void(size_t port)> moved;
    };

    using Instances = std::vector<std::unique_ptr<Instance>>;
    // Returns null if the window cannot be opened. Can take up to a second. The window shows the first of the
    // instances, which share their controls and must outlive it; its messages are sent to all of them.
    static std::unique_ptr<OwnWindow> open(const PlugIn& about, const Instances& instances,
        Instance::Controls& controls, double rate, uintptr_t parentWindow, Client client);
    ~OwnWindow();
    OwnWindow(const OwnWindow&) = delete;
    OwnWindow& operator=(const OwnWindow&) = delete;

    // Call it 30 times a second while the window is visible: lets it draw, and sends it changed values. With
    // `runsWithProgram` the plug-in's idle function is not called: a window made with the program's own Qt gets its
    // events from the program's event loop. That function would run this loop within the call, where a key can close
    // the window, or delete the plug-in.
    void idle(bool runsWithProgram = false);
    // True once, half a second after the window has sent the plug-in messages, which can change its state.
    bool hasSentMessages() const { return m_lastMessage && m_turn == *m_lastMessage + messagePause; }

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
    int m_turn = 0;            // number of calls of idle()
    static constexpr int messagePause = 15;
    std::optional<int> m_lastMessage;  // when it was sent
    bool m_isTelling = true;   // true while the host sends values to the window; changes reported then are echoes
    bool m_hasEnded = false;
    std::unique_ptr<Host> m_host;
};

}  // namespace lv2
