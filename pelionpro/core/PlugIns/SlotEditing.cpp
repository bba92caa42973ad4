/*
 * Collects the parameter changes that plug-ins report, hands them to the projects, and opens and
 * closes a plug-in's editor and window. A change goes from report() into one queue that all
 * SlotEditing objects share, and stays there until passOnReports() empties it. A report names its
 * sender by serial number instead of by pointer, so one that outlives its object matches no slot
 * and is dropped. The window functions share m_knownState, the plug-in's state at the last
 * comparison, to tell whether something has changed.
 */
#include "pelionpro/core/PlugIns/SlotEditing.h"

#include <algorithm>
#include <utility>

#include "frameworks/KxAudioUnitSupport/OwnWindow.h"
#include "frameworks/KxDSP/CHost.h"
#include "frameworks/KxDSP/KxDSPEditor.h"
#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"

namespace pelion {

namespace {

struct Report {
    uint64_t serialNumber = 0;
    Long control = 0;
    Long value = 0;
    Long hint = 0;
};

HandoffQueue<Report>& reports()
{
    // Allocated and never freed, so a thread that still reports while the program exits finds the
    // queue intact.
    static auto& instance = *new HandoffQueue<Report>(1023);
    return instance;
}

uint64_t s_lastSerialNumber = 0;

}  // namespace

class SlotEditing::PlainEditor : public KxDSPEditor {
public:
    explicit PlainEditor(SlotEditing& owner) : m_owner(owner), m_plugIn(owner.m_plugIn) {}

    Long limit(Long control) override { return m_plugIn.GetControlValueLimit(short(control)); }
    Long position(Long control) override { return m_plugIn.GetControlValue(short(control)); }
    Long defaultPosition(Long control) override { return std::max(m_plugIn.GetControlValueDefault(short(control)), 0); }
    std::string text(Long control, Long position) override
    {
        return textWrittenBy(
            [&](short size, char* text) { m_plugIn.GetControlValueString(short(control), position, size, text); });
    }
    std::optional<Long> positionOfText(Long control, const std::string& text) override
    {
        Long value = 0;
        return m_plugIn.GetControlValueFromString(short(control), text, value) == 0 ? std::optional(value)
                                                                                    : std::nullopt;
    }
    void move(Long control, Long position) override
    {
        // A value that the plug-in rejects is not reported. An accepted one goes through the same
        // queue as the plug-in's own reports and arrives as Touched.
        if (m_plugIn.SetControlValue(short(control), position) == 0)
            report(&m_owner, control, TAutoCallbackHint(AutomationHint::UserMoved));
    }

private:
    SlotEditing& m_owner;
    CPlugIn& m_plugIn;
};

SlotEditing::SlotEditing(CPlugIn& plugIn) : m_plugIn(plugIn), m_serialNumber(++s_lastSerialNumber)
{
    reports();  // creates the queue here, not on a real-time thread
    plugIn.SetAutomationCallBack(&report, this);
}

SlotEditing::~SlotEditing()
{
    endWindow();
    closeEditor();
    m_plugIn.SetAutomationCallBack(nullptr, nullptr);
}

KxDSPEditor& SlotEditing::editor()
{
    if (!m_editor)
        m_editor = static_cast<KxDSPEditor*>(m_plugIn.MakeEditorNSView(0, TGroupID(0)));
    if (!m_editor) {
        m_plainEditor = std::make_unique<PlainEditor>(*this);
        m_editor = m_plainEditor.get();
    }
    return *m_editor;
}

void SlotEditing::closeEditor()
{
    // CloseEditor() is called only for an editor that the plug-in made. For the generic one, the
    // second exchange returns it, which makes the condition false, and the temporary then destroys
    // it.
    if (std::exchange(m_editor, nullptr) && !std::exchange(m_plainEditor, nullptr))
        m_plugIn.CloseEditor();
}

bool SlotEditing::openWindow(uintptr_t parent, std::function<void(int width, int height)> resize)
{
    closeWindow();
    auto* node = dynamic_cast<Lv2Node*>(&m_plugIn);
    // The baseline is taken before the window exists, so changes made while it opens count too.
    m_knownState = node ? node->ownState() : std::vector<uint8_t>();
    m_window = node ? node->openWindow(parent, std::move(resize)) : nullptr;
    return m_window != nullptr;
}

bool SlotEditing::idleWindow(bool runsWithProgram)
{
    if (isStuck())
        return false;
    if (m_window)
        m_window->idle(runsWithProgram);
    return m_window != nullptr;
}

bool SlotEditing::closeWindow()
{
    const bool wasOpen = m_window != nullptr;
    endWindow();
    return wasOpen && stateHasChanged();
}

bool SlotEditing::hasChangedInWindow() { return m_window && stateHasChanged(); }
bool SlotEditing::hasChangedByMessages() { return m_window && m_window->hasSentMessages() && stateHasChanged(); }

bool SlotEditing::stateHasChanged()
{
    const auto* node = dynamic_cast<const Lv2Node*>(&m_plugIn);
    if (!node || node->isStuck())
        return false;
    // Each comparison makes the present state the new baseline, so a change is reported once, to
    // whichever caller asks first. If the state was A on opening and is B now, the first call
    // returns true and the next one false.
    const auto before = std::exchange(m_knownState, node->ownState());
    return m_knownState != before;
}

bool SlotEditing::isStuck() const
{
    const auto* node = dynamic_cast<const Lv2Node*>(&m_plugIn);
    return node && node->isStuck();
}

// A plug-in that hangs may hold a lock for which closing its window would wait. So its window is never closed.
void SlotEditing::endWindow()
{
    static auto& left = *new std::vector<std::unique_ptr<lv2::OwnWindow>>();
    // The move leaves m_window null, so the assignment below destroys only windows of plug-ins
    // that respond.
    if (m_window && isStuck())
        left.push_back(std::move(m_window));
    m_window = nullptr;
}

// Negative hints are echoes of changes by the program, which must not be reported.
void SlotEditing::report(void* self, Long control, TAutoCallbackHint hint)
{
    const auto& editing = *static_cast<SlotEditing*>(self);
    if (control >= 0 && hint != Long(AutomationHint::UserMoved) && hint != Long(AutomationHint::PlugInMoved))
        return;
    // The value is read when the change is reported, not when it is passed on. Control 0 and
    // negative numbers are sent with the value 0, without asking the plug-in.
    const Long value = control > 0 ? editing.m_plugIn.GetControlValue(short(control)) : 0;
    (void)reports().tryAdd({editing.m_serialNumber, control, value, hint});
}

void SlotEditing::passOnReports()
{
    while (const auto report = reports().take()) {
        const auto hint =
            report->hint == AutomationHint::UserMoved ? PnParameterChange::Touched : PnParameterChange::Moved;
        for (PnProject* project : PnRuntime::shared().projects) {
            for (const auto& [instance, strip] : project->strips()) {
                // Empty slots are counted too, so the number is the position in the strip: if the
                // first slot is empty, the plug-in in the second has number 1.
                for (int32_t number = 0; const auto& slot : strip->plugInSlots) {
                    if (slot && slot->editing() && slot->editing()->m_serialNumber == report->serialNumber)
                        PnPlugInDidChangeParameter(project, {instance, number, report->control, report->value, hint});
                    ++number;
                }
            }
        }
    }
}

}  // namespace pelion
