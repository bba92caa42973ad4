/*
 * Builds the inspector's panes and decides whether the list of plug-ins or a status text is seen
 * in the mapping pane. Both share one place: newEditViews creates them, and showStatus shows one
 * and hides the other, after each reload of the values and each update of the borrowed browser.
 * The browser is taken when the edit inspector awakes and given back when it is destroyed.
 */
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperController.h"

#include <QBoxLayout>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Mappings/WsChannelBasedParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Waveform/WsLooperBox.h"
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperPlugin.h"
#include "platform/ui/Form.h"

// Needs a plug-in, which must be a WsPLooperPlugin; that class creates this controller for itself.
WsPLooperPlugin& WsPLooperController::waveform() const { return static_cast<WsPLooperPlugin&>(*plugin()); }

bool WsPLooperController::hideRuler() const { return waveform().hideRuler(); }
void WsPLooperController::setHideRuler(bool hides) { change(&WsPLooperPlugin::setHideRuler, hides); }

// ---- What can be chosen ----

bool WsPLooperController::parametersActive() const
{
    return isCurrentNodeConcert() || WsPMappingController::parametersActive();
}

bool WsPLooperController::patchContainsLooper() const
{
    const auto* controller = browserController();
    // Without a browser controller the patch counts as having no looper.
    return controller && !controller->looperChannelsList().isEmpty();
}

bool WsPLooperController::browserActive() const
{
    // The concert has no parent to override. On other nodes the choice is free if overriding is
    // not offered or has been switched on.
    const bool isFree = isCurrentNodeConcert() || !isOverrideParentEnabled() || overrideParent();
    return isFree && patchContainsLooper();
}

QString WsPLooperController::localizedLooperStatusString() const
{
    // Meant for the time when browserActive is false. If there is a looper then, the parent's
    // mapping must be what blocks the choice; otherwise a plug-in is missing.
    return patchContainsLooper()
        ? tr("This screen control is mapped at a parent level.\n\nTo use the Waveform screen control, override the "
             "parent "
             "setting and map the screen control to the plug-in. The screen control will display the audio waveform of "
             "the plug-in.")
        : tr(
            "This patch does not contain either a Loopback or Playback plug-in.\n\nTo use the Waveform screen control, "
            "add either a Loopback or Playback plug-in and map the screen control to the plug-in. The screen control "
            "will display the audio waveform of the plug-in.");
}

QString WsPLooperController::ownSongNote() const
{
    const auto node = document()->currentNode();
    const auto shown = node ? node->effectiveParameterMappingsForPluginIdentity(plugin()->identity()) : WsMappings();
    // Only the first mapping counts, as in the control itself. A missing node, mapping or channel,
    // or a mapping of another type, passes null down this chain and ends in an empty note.
    const auto mapping = std::dynamic_pointer_cast<WsChannelBasedParameterMapping>(shown.value(0));
    const auto channel = mapping ? mapping->channel() : nullptr;
    const auto owner = channel && channel->ignoresMIDIInput() ? channel->parent() : nullptr;
    // Both names go into one call of arg, so a “%2” inside the title is not taken for a
    // placeholder.
    return owner
        ? tr("To play a song of your own here, click “%1” in the Patch List, double-click Playback in the channel "
             "strip “%2”, and choose the Audio File.")
              .arg(titleOf(*owner->engineNode()), channel->name())
        : QString();
}

// ---- The panes ----

std::unique_ptr<QWidget> WsPLooperController::newLayoutView()
{
    auto form = newForm();
    form->title(tr("Waveform"));
    form->checkBox(tr("Hide Ruler"), "hideRuler");
    form->title(tr("Appearance"));
    addLayoutColorRow(*form);
    return form;
}

WsPluginController::Views WsPLooperController::newEditViews()
{
    auto form = newForm();
    form->note("ownSongNote").shown("ownSongNote");
    addOverrideRow(*form);
    addNodeColorRows(*form);
    form->checkBox(tr("Hide Ruler"), "hideRuler");
    auto mapping = withTargets(std::make_unique<QWidget>(), WsBrowser::Plain, Beside::No);
    m_browserPlace = mapping->findChild<WsBrowserPlace*>();
    // Without a place for the list there is no status box either, and showStatus does nothing.
    if (m_browserPlace) {
        m_statusBox = new WsLooperBox;
        static_cast<QBoxLayout*>(mapping->layout())->addWidget(m_statusBox, 1);
        showStatus();
    }
    return {.attributes = std::move(form), .mapping = std::move(mapping)};
}

// In place of the list, while nothing can be chosen there.
void WsPLooperController::showStatus()
{
    // The panes can be gone while the controller lives on; the QPointers are then null.
    if (!m_statusBox || !m_browserPlace || !plugin())
        return;
    m_statusBox->setText(localizedLooperStatusString());
    m_statusBox->setVisible(!browserActive());
    m_browserPlace->setVisible(browserActive());
}

void WsPLooperController::didReloadValues()
{
    WsPMappingController::didReloadValues();
    showStatus();
}

void WsPLooperController::awakeEditInspector()
{
    WsPMappingController::awakeEditInspector();
    // Set before the browser is taken, so that updates from then on reach the status.
    m_browser.didUpdate = [this] { showStatus(); };
    m_browser.take(browserController());
}

void WsPLooperController::destroyEditInspector()
{
    // Reverses awakeEditInspector: the browser is returned before the base class destroys the
    // inspector.
    m_browser.giveBack();
    WsPMappingController::destroyEditInspector();
}
