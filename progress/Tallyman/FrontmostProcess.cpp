/*
 * Asks the X server for the active window and then for the process that owns it. Both answers are
 * window properties read by property(), the first from the root window; if either is missing, the
 * result is -1.
 */
#include "progress/Tallyman/FrontmostProcess.h"

#include <cstring>
#include <optional>

#include "platform/ui/XDisplay.h"

namespace {

// The first number of a window's property.
std::optional<uint32_t> property(xcb_connection_t* display, xcb_window_t window, const char* name)
{
    const XReply<xcb_intern_atom_reply_t> atom(
        xcb_intern_atom_reply(display, xcb_intern_atom(display, true, uint16_t(std::strlen(name)), name), nullptr));
    if (!atom)
        return std::nullopt;
    const XReply<xcb_get_property_reply_t> reply(xcb_get_property_reply(
        display, xcb_get_property(display, false, window, atom->atom, XCB_ATOM_ANY, 0, 1), nullptr));
    // The four bytes copied below must exist and be a 32-bit item.
    if (!reply || reply->format != 32 || xcb_get_property_value_length(reply.get()) < int(sizeof(uint32_t)))
        return std::nullopt;
    uint32_t value = 0;
    std::memcpy(&value, xcb_get_property_value(reply.get()), sizeof value);
    return value;
}

}  // namespace

pid_t frontmostProcess()
{
    auto* const display = xDisplay();
    if (!display)
        return -1;
    const auto root = xcb_setup_roots_iterator(xcb_get_setup(display)).data->root;
    const auto window = property(display, root, "_NET_ACTIVE_WINDOW");
    // The property can exist and still name no window, which XCB_NONE stands for.
    const auto process = window && *window != XCB_NONE ? property(display, *window, "_NET_WM_PID") : std::nullopt;
    return process ? pid_t(*process) : -1;
}
