// The user's side of a plug-in that is loaded: its editor, and the changes that it reports. Ends before the plug-in
// does. Main thread.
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
    // Before the plug-in plays.
    explicit SlotEditing(CPlugIn& plugIn);
    ~SlotEditing();
    SlotEditing(const SlotEditing&) = delete;
    SlotEditing& operator=(const SlotEditing&) = delete;

    // Opens the plug-in's editor if need be; one that has none gets an editor that sets its controls directly.
    KxDSPEditor& editor();
    void closeEditor();

    // The plug-in's own window, inside one of the X server's; false when it has none, or it cannot be opened.
    bool openWindow(uintptr_t parent, std::function<void(int width, int height)> resize);
    // Has it draw. False while it is closed.
    bool idleWindow();
    // True when the plug-in has other settings than at the opening.
    bool closeWindow();
    // The plug-in hangs, and its window is dead.
    bool isStuck() const;

    // Passes what plug-ins have reported since the last call, on any thread, to their projects. The place of a plug-in
    // is looked up only now, as it may have moved or gone.
    static void passOnReports();

private:
    class PlainEditor;
    static void report(void* self, Long control, TAutoCallbackHint hint);
    void endWindow();

    CPlugIn& m_plugIn;
    const uint64_t m_serialNumber;
    KxDSPEditor* m_editor = nullptr;
    std::unique_ptr<PlainEditor> m_plainEditor;
    std::unique_ptr<lv2::OwnWindow> m_window;
    std::vector<uint8_t> m_settingsAtOpening;
};

}  // namespace pelion
