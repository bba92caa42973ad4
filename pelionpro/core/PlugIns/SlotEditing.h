// Editing of a loaded plug-in: its editor or own window, and the changes that it reports. Destroy it before the
// plug-in. Main thread only.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "kxaudioengine/Engine/Host/HostTypes.h"

class CPlugIn;
class KxDSPEditor;
namespace lv2 {
class OwnWindow;
}

namespace pelion {

class SlotEditing {
public:
    // Create it before the plug-in starts processing.
    explicit SlotEditing(CPlugIn& plugIn);
    ~SlotEditing();
    SlotEditing(const SlotEditing&) = delete;
    SlotEditing& operator=(const SlotEditing&) = delete;

    // Returns the plug-in's editor, opening it if necessary. Plug-ins without one get a generic editor that sets their
    // controls directly.
    KxDSPEditor& editor();
    void closeEditor();

    // Opens the plug-in's own window inside the X window `parent`. Returns false if it has none or opening fails.
    bool openWindow(uintptr_t parent, std::function<void(int width, int height)> resize);
    // Lets the window process events. Returns false if it is closed.
    bool idleWindow(bool runsWithProgram);
    // Returns what hasChangedInWindow() does.
    bool closeWindow();
    // Whether settings that no parameter reflects have changed since the window was opened, or since the last call.
    bool hasChangedInWindow();
    // The same, soon after the window has sent messages, as some do when the user moves a control. Saving the state may
    // take a while, so call this one regularly.
    bool hasChangedByMessages();
    // True if the plug-in hangs; its window then does not respond.
    bool isStuck() const;

    // Forwards changes that plug-ins have reported on any thread since the last call to their projects. Looks up each
    // plug-in's slot only now, as it may have been moved or removed.
    static void passOnReports();

private:
    class PlainEditor;
    static void report(void* self, Long control, TAutoCallbackHint hint);
    void endWindow();
    bool stateHasChanged();

    CPlugIn& m_plugIn;
    const uint64_t m_serialNumber;
    KxDSPEditor* m_editor = nullptr;
    std::unique_ptr<PlainEditor> m_plainEditor;
    std::unique_ptr<lv2::OwnWindow> m_window;
    std::vector<uint8_t> m_knownState;  // while the window is open
};

}  // namespace pelion
