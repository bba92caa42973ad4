/*
 * Loads the X11 user interface of an LV2 plug-in into a given parent window and carries values and
 * atoms between it and the running instances. open() constructs the object and calls load(), which
 * must succeed before idle() may be used. Then idle() counts turns, sends changed controls and the
 * first instance's queued messages to the window, and lets it handle its events. In the other
 * direction the window calls write(), which sets shared controls or passes atoms to the instances.
 * Both directions share m_told and m_turn, by which a user's change is told from an echo of a sent
 * value.
 */
#include "frameworks/KxAudioUnitSupport/OwnWindow.h"

#include <dlfcn.h>
#include <lv2/atom/atom.h>
#include <lv2/data-access/data-access.h>
#include <lv2/instance-access/instance-access.h>
#include <lv2/options/options.h>
#include <lv2/parameters/parameters.h>
#include <lv2/ui/ui.h>
#include <lv2/urid/urid.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "frameworks/KxAudioUnitSupport/LilvPointers.h"
#include "frameworks/KxAudioUnitSupport/PlugInLibrary.h"
#include "frameworks/KxAudioUnitSupport/PlugInWorld.h"
#include "frameworks/KxAudioUnitSupport/UriMap.h"
#include "platform/base/Log.h"

namespace lv2 {

namespace {

// Static, because the window receives the addresses of these two and may use them for as long as
// it lives. The handle is null, as the functions ignore it.
LV2_URID_Map s_map {nullptr, [](void*, const char* uri) { return uris::map(uri); }};
LV2_URID_Unmap s_unmap {nullptr, [](void*, LV2_URID number) { return uris::unmap(number); }};

struct Code {
    std::string uri;
    std::string bundle;
    std::string binary;
};

// Copies the strings while the world is locked, so that the result stays valid after the lock is
// released. The first X11 interface is taken; if the plug-in is unknown or has none, all three
// strings are empty.
Code codeOf(const std::string& plugInUri)
{
    auto& world = PlugInWorld::shared();
    const std::lock_guard lock(world.mutex);
    const LilvPlugin* plugIn = world.find(plugInUri);
    const UIsPointer all(plugIn ? lilv_plugin_get_uis(plugIn) : nullptr);
    const auto x11 = uriNode(world.get(), LV2_UI__X11UI);
    LILV_FOREACH (uis, i, all.get()) {
        const LilvUI* ui = lilv_uis_get(all.get(), i);
        if (lilv_ui_is_a(ui, x11.get()))
            return {textOf(lilv_ui_get_uri(ui)), pathOf(lilv_ui_get_bundle_uri(ui)), pathOf(lilv_ui_get_binary_uri(ui))};
    }
    return {};
}

const LV2UI_Descriptor* descriptorIn(const Code& code)
{
    void* library = loadPlugInLibrary(code.binary);
    const auto get = reinterpret_cast<LV2UI_DescriptorFunction>(library ? dlsym(library, "lv2ui_descriptor") : nullptr);
    // A library can offer several interfaces, numbered from 0 and ended by null. So the return
    // below serves both cases: the interface with the wanted URI, or null at the end of the list.
    for (uint32_t index = 0; get; ++index) {
        const LV2UI_Descriptor* descriptor = get(index);
        if (!descriptor || code.uri == descriptor->URI)
            return descriptor;
    }
    return nullptr;
}

// By default, Xlib terminates the program on any X error of a plug-in's window. Installs a handler that prevents this.
void outliveXErrors()
{
    using Handler = int (*)(void* display, void* error);
    // Xlib is looked up at run time, and without it nothing happens. The handler applies to the
    // whole process, so the library that it is installed in must stay loaded.
    void* library = dlopen("libX11.so.6", RTLD_NOW | RTLD_NODELETE);
    const auto install = reinterpret_cast<Handler (*)(Handler)>(library ? dlsym(library, "XSetErrorHandler") : nullptr);
    if (install)
        install([](void*, void*) { return 0; });
}

}  // namespace

// Holds what the plug-in's window gets pointers to, such as the resize callback and the sample
// rate. It is on the heap and is destroyed only after ~OwnWindow() has called cleanup(), so these
// addresses stay valid for the window's whole life.
struct OwnWindow::Host {
    const LV2UI_Descriptor* descriptor = nullptr;
    LV2UI_Handle handle = nullptr;
    LV2UI_Widget widget = nullptr;
    const LV2UI_Idle_Interface* idle = nullptr;
    LV2UI_Resize resize {};
    LV2_Extension_Data_Feature data {};
    float rate = 0;
    std::vector<LV2_Options_Option> options;
};

OwnWindow::OwnWindow(
    const PlugIn& about, const Instances& instances, Instance::Controls& controls, Client client)
    : m_about(about),
      m_instances(instances),
      m_instance(*instances.front()),
      m_controls(controls),
      m_client(std::move(client)),
      m_told(about.ports.size()),
      m_host(std::make_unique<Host>())
{
}

std::unique_ptr<OwnWindow> OwnWindow::open(const PlugIn& about, const Instances& instances,
    Instance::Controls& controls, double rate, uintptr_t parentWindow, Client client)
{
    std::unique_ptr<OwnWindow> window(new OwnWindow(about, instances, controls, std::move(client)));
    // If load() fails, the destructor undoes what was done: it stops the listening, and skips
    // cleanup() when there is no handle.
    return window->load(rate, parentWindow) ? std::move(window) : nullptr;
}

OwnWindow::~OwnWindow()
{
    m_instance.listen(false);
    if (m_host->handle && m_host->descriptor->cleanup)
        m_host->descriptor->cleanup(m_host->handle);
}

bool OwnWindow::load(double rate, uintptr_t parentWindow)
{
    outliveXErrors();
    const Code code = codeOf(m_about.uri);
    Host& host = *m_host;
    host.descriptor = descriptorIn(code);
    if (!host.descriptor) {
        logMessage("The window of \"%s\" cannot be loaded.", m_about.name.c_str());
        return false;
    }
    host.rate = float(rate);
    // The option refers to host.rate by address, so the rate is a member and not a local variable.
    // The empty second element ends the array.
    host.options = {{LV2_OPTIONS_INSTANCE, 0, uris::map(LV2_PARAMETERS__sampleRate), sizeof(float),
                        uris::map(LV2_ATOM__Float), &host.rate},
        {}};
    host.resize = {this, [](LV2UI_Feature_Handle self, int width, int height) {
                       static_cast<OwnWindow*>(self)->m_client.resize(width, height);
                       return 0;
                   }};
    auto* plugIn = m_instance.get();
    host.data.data_access = plugIn->lv2_descriptor->extension_data;
    // The idle interface has no data: its presence alone tells the window that the host will call
    // its idle function.
    const LV2_Feature features[] = {
        {LV2_UI__parent, reinterpret_cast<void*>(parentWindow)},
        {LV2_UI__resize, &host.resize},
        {LV2_UI__idleInterface, nullptr},
        {LV2_INSTANCE_ACCESS_URI, plugIn->lv2_handle},
        {LV2_DATA_ACCESS_URI, &host.data},
        {LV2_URID__map, &s_map},
        {LV2_URID__unmap, &s_unmap},
        {LV2_OPTIONS__options, host.options.data()},
    };
    std::vector<const LV2_Feature*> list;
    for (const auto& feature : features)
        list.push_back(&feature);
    list.push_back(nullptr);

    // Captures nothing, so that it converts to a C function pointer; the `this` given to
    // instantiate() comes back as `self`.
    const auto write = [](LV2UI_Controller self, uint32_t port, uint32_t size, uint32_t protocol, const void* value) {
        static_cast<OwnWindow*>(self)->write(port, size, protocol, value);
    };
    // Listening starts first, so that answers to messages that the window sends while it is being
    // made are queued. Control values that it reports by then count as echoes, since m_isTelling
    // is true from construction until the end of tellValues().
    m_instance.listen(true);
    host.handle = host.descriptor->instantiate(
        host.descriptor, m_about.uri.c_str(), code.bundle.c_str(), write, this, &host.widget, list.data());
    if (!host.handle)
        return false;
    if (host.descriptor->extension_data)
        host.idle = static_cast<const LV2UI_Idle_Interface*>(host.descriptor->extension_data(LV2_UI__idleInterface));
    tellValues();
    return true;
}

// Plug-in windows report values back that the host has sent: immediately or a little later, and rounded to the
// displayed precision. These echoes must be ignored, as the rounding would change the sound.
bool OwnWindow::isEcho(uint32_t port, float value) const
{
    constexpr int moments = 4;
    constexpr float rounding = 0.005F;
    const Port& about = m_about.ports[port];
    // Some ports give their limits as multiples of the sample rate: 0 to 0.5 at 48000 Hz is a
    // range of 24000, and reports within 120 of the sent value are echoes. With a range of 10 the
    // tolerance is 0.05: after 3.14159 was sent, 3.14 is ignored for fewer than 4 turns, but 3.2
    // is a change by the user.
    const float range = (about.maximum - about.minimum) * (about.has(Port::SampleRate) ? m_host->rate : 1);
    const auto& told = m_told[port];
    return m_isTelling || value == m_controls[port]
        || (m_turn - told.turn < moments && std::abs(value - told.value) <= range * rounding);
}

void OwnWindow::write(uint32_t port, uint32_t size, uint32_t protocol, const void* value)
{
    if (port >= m_about.ports.size() || !value)
        return;
    const Port& about = m_about.ports[port];
    // Protocol 0 means a single plain float. One store is enough for it, as the instances share
    // their controls, whereas an atom must be sent to each instance.
    if (protocol == 0 && size == sizeof(float) && about.kind == Port::Kind::Control && about.isInput()) {
        float number = 0;
        std::memcpy(&number, value, sizeof number);
        if (!std::isfinite(number) || isEcho(port, number))
            return;
        // Recorded as told, so that the next tellValues() does not send the user's own value back
        // to the window.
        m_told[port].value = number;
        m_controls[port] = number;
        m_client.moved(port);
    } else if (protocol == uris::map(LV2_ATOM__eventTransfer)) {
        // Each message restarts the pause of hasSentMessages(): after messages in turns 100 and
        // 110 it is true in turn 125, not 115.
        m_lastMessage = m_turn;
        for (const auto& instance : m_instances)
            (void)instance->sendMessage(port, {static_cast<const uint8_t*>(value), size});
    }
}

void OwnWindow::tellValues()
{
    const auto tell = m_host->descriptor->port_event;
    m_isTelling = true;
    for (size_t port = 0; tell && port < m_told.size(); ++port) {
        const float value = m_controls[port];
        // Values told start as NaN, which equals nothing, so the first call sends every control
        // port, outputs included. Later calls send only what has changed.
        if (m_about.ports[port].kind != Port::Kind::Control || m_told[port].value == value)
            continue;
        // Noted before the call, because the window may report the value back a few turns later,
        // when only this record identifies it as an echo.
        m_told[port] = {value, m_turn};
        tell(m_host->handle, uint32_t(port), sizeof value, 0, &value);
    }
    m_isTelling = false;
}

void OwnWindow::idle(bool runsWithProgram)
{
    // Counts on even after the window has ended, so that hasSentMessages() does not stay true.
    ++m_turn;
    if (m_hasEnded)
        return;
    tellValues();
    // The queue is emptied even if the window has no port_event function.
    m_instance.takeMessages([&](uint32_t port, std::span<const uint8_t> atom) {
        if (const auto tell = m_host->descriptor->port_event)
            tell(m_host->handle, port, uint32_t(atom.size()), uris::map(LV2_ATOM__eventTransfer), atom.data());
    });
    // A result other than 0 means that the window has closed; from then on it is neither called
    // nor sent values.
    if (!runsWithProgram)
        m_hasEnded = m_host->idle && m_host->idle->idle && m_host->idle->idle(m_host->handle) != 0;
}

}  // namespace lv2
