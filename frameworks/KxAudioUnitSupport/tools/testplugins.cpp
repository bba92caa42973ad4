// LV2 plug-ins for tests. Each has an input for notes, one for sound, one control and a sound output; which of them its
// description names is up to the test.
//
//     abort      ends its process when it is made
//     slow       takes a second to be made
//     hang       never returns from its first run
//     broken     passes its input on, or with the control above 0 samples that are no numbers
//     notes      makes a sample of a note's velocity at the note's frame; -1 for an event out of order or of the block
//     window     is as loud as its control; its window has a knob that is wherever the mouse presses
#include <X11/Xlib.h>
#include <lv2/atom/atom.h>
#include <lv2/atom/util.h>
#include <lv2/core/lv2.h>
#include <lv2/ui/ui.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <iterator>

namespace {

enum PortIndex { Events, Input, Control, Output, NumPorts };

struct PlugIn {
    void* ports[NumPorts] = {};
    float* samples(int port) const { return static_cast<float*>(ports[port]); }
    float control() const { return *samples(Control); }
};

LV2_Handle make(const LV2_Descriptor* descriptor, double, const char*, const LV2_Feature* const*)
{
    if (std::strstr(descriptor->URI, "abort"))
        std::abort();
    if (std::strstr(descriptor->URI, "slow"))
        sleep(1);
    return new PlugIn;
}

void connect(LV2_Handle plugIn, uint32_t port, void* data) { static_cast<PlugIn*>(plugIn)->ports[port] = data; }
void end(LV2_Handle plugIn) { delete static_cast<PlugIn*>(plugIn); }

void hang(LV2_Handle, uint32_t)
{
    while (true)
        sleep(1);
}

void breakDown(LV2_Handle handle, uint32_t frames)
{
    const auto& plugIn = *static_cast<PlugIn*>(handle);
    for (uint32_t i = 0; i < frames; ++i)
        plugIn.samples(Output)[i] = plugIn.control() > 0 ? NAN : plugIn.samples(Input)[i];
}

void playNotes(LV2_Handle handle, uint32_t frames)
{
    const auto& plugIn = *static_cast<PlugIn*>(handle);
    float* output = plugIn.samples(Output);
    std::memset(output, 0, frames * sizeof(float));
    int64_t last = 0;
    LV2_ATOM_SEQUENCE_FOREACH (static_cast<const LV2_Atom_Sequence*>(plugIn.ports[Events]), event) {
        const int64_t frame = event->time.frames;
        const auto* message = reinterpret_cast<const uint8_t*>(event + 1);
        if (frame < last || frame >= int64_t(frames))
            output[0] = -1;
        else if (event->body.size == 3 && message[0] == 0x90)
            output[frame] = float(message[2]) / 127;
        last = frame;
    }
}

void playControl(LV2_Handle handle, uint32_t frames)
{
    const auto& plugIn = *static_cast<PlugIn*>(handle);
    for (uint32_t i = 0; i < frames; ++i)
        plugIn.samples(Output)[i] = plugIn.samples(Input)[i] * plugIn.control();
}

const LV2_Descriptor plugIns[] = {
    {"urn:corvina:test:abort", make, connect, nullptr, breakDown, nullptr, end, nullptr},
    {"urn:corvina:test:slow", make, connect, nullptr, breakDown, nullptr, end, nullptr},
    {"urn:corvina:test:hang", make, connect, nullptr, hang, nullptr, end, nullptr},
    {"urn:corvina:test:broken", make, connect, nullptr, breakDown, nullptr, end, nullptr},
    {"urn:corvina:test:notes", make, connect, nullptr, playNotes, nullptr, end, nullptr},
    {"urn:corvina:test:window", make, connect, nullptr, playControl, nullptr, end, nullptr},
};

// ---- The window

constexpr int width = 200;
constexpr int height = 100;

struct Window_ {
    Display* display = nullptr;
    Window window = 0;
    LV2UI_Write_Function write = nullptr;
    LV2UI_Controller controller = nullptr;
};

LV2UI_Handle open(const LV2UI_Descriptor*, const char*, const char*, LV2UI_Write_Function write,
    LV2UI_Controller controller, LV2UI_Widget* widget, const LV2_Feature* const* features)
{
    Window parent = 0;
    for (; *features; ++features) {
        if (std::strcmp((*features)->URI, LV2_UI__parent) == 0)
            parent = reinterpret_cast<Window>((*features)->data);
    }
    auto* self = new Window_ {XOpenDisplay(nullptr), 0, write, controller};
    self->window = XCreateSimpleWindow(self->display, parent, 0, 0, width, height, 0, 0, 0x3070C0);
    XSelectInput(self->display, self->window, ButtonPressMask);
    XMapWindow(self->display, self->window);
    XFlush(self->display);
    *widget = reinterpret_cast<LV2UI_Widget>(self->window);
    return self;
}

void close(LV2UI_Handle handle)
{
    auto* self = static_cast<Window_*>(handle);
    XDestroyWindow(self->display, self->window);
    XCloseDisplay(self->display);
    delete self;
}

// As some windows do.
void hear(LV2UI_Handle handle, uint32_t port, uint32_t size, uint32_t protocol, const void* value)
{
    const auto& self = *static_cast<Window_*>(handle);
    if (port == Control)
        self.write(self.controller, port, size, protocol, value);
}

int idle(LV2UI_Handle handle)
{
    const auto& self = *static_cast<Window_*>(handle);
    while (XPending(self.display)) {
        XEvent event;
        XNextEvent(self.display, &event);
        if (event.type != ButtonPress)
            continue;
        const float value = float(event.xbutton.x) / width;
        self.write(self.controller, Control, sizeof value, 0, &value);
    }
    return 0;
}

const LV2UI_Idle_Interface idling {idle};
const void* extension(const char* uri) { return std::strcmp(uri, LV2_UI__idleInterface) == 0 ? &idling : nullptr; }

const LV2UI_Descriptor window {"urn:corvina:test:window#ui", open, close, hear, extension};

}  // namespace

LV2_SYMBOL_EXPORT const LV2_Descriptor* lv2_descriptor(uint32_t index)
{
    return index < std::size(plugIns) ? &plugIns[index] : nullptr;
}

LV2_SYMBOL_EXPORT const LV2UI_Descriptor* lv2ui_descriptor(uint32_t index) { return index == 0 ? &window : nullptr; }
