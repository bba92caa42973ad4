/*
 * Decides which tabs describe the selected channel strip, and remembers the open tab for each
 * channel type. The selection belongs to the mixer: it is read through selectedChannels() whenever
 * it is needed, and selectedStripsWereSet() passes it on to the controller that the views share.
 * loadInspectors() builds the tabs once, at first need, and later calls reuse them. tabsForType()
 * puts them in order, and the remembered index is a position in that order. The shared graph panel
 * is closed when the selection or the chosen tab no longer has a graph to show.
 */
#include "corvina/Source/Mixer/Inspector/ChannelInspectors.h"

#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Focus/WsTabbedViewObject.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/WsController.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Mixer/Inspector/ChannelInspectorViews.h"
#include "corvina/Source/Mixer/Inspector/WsChannelController.h"
#include "corvina/Source/Mixer/SplitPoints/WsSplitPointView.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "platform/base/Log.h"
#include "platform/model/observing/NotificationCenter.h"

ChannelInspectors::ChannelInspectors(WsDocument* document)
    : m_mixerDocument(document), m_channelController(std::make_shared<WsChannelController>(document))
{
    // Both handlers lead to selectedChannels(), which is pure virtual here, so they must not run
    // before the derived mixer is constructed.
    m_inspectorObservations.push_back(NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::MIDIFeedbackNotification, document->corvinaEngine(), [this](const auto& feedback) {
            const auto selected = selectedChannels();
            // With several strips selected, the last one decides: only feedback for its transform
            // output moves the mark in the graph. The test for an empty selection has to come
            // first, as last() needs an element.
            if (!selected.isEmpty() && feedback.output.controllerID() == selected.last()->controllerTransformOut())
                m_channelController->setTransformGraphFeedback(feedback.input.value());
        }));
    // No sender is given, and the handler does not ask which channel changed; updateLayersTab()
    // looks at the selection instead.
    m_inspectorObservations.push_back(NotificationCenter::defaultCenter().addObserver(
        WsAbstractChannel::insertChangedNotification, [this](const auto&) { updateLayersTab(); }));
}

ChannelInspectors::~ChannelInspectors()
{
    // The tabs are shared, so the view may outlive this object. Its selectionChanged handler
    // captures `this` and must not be called any more. The pointer is null if the tabs were never
    // built.
    if (m_splitPointView)
        m_splitPointView->disconnect();
}

// ---- The tabs ------------------------------------------------------------------------------------------------------

void ChannelInspectors::loadInspectors()
{
    // One tab stands for the whole set, as they are all created in this call.
    if (m_attributesTab)
        return;
    auto library = std::make_unique<WsBrowserPlace>(*browserController().browser(), WsBrowser::Inspector);
    m_libraryTab =
        WsTabbedViewObject::tabWithViewTitle(tabContent(withSong(m_channelController, std::move(library))), {});
    m_libraryTab->setPadding(0);
    m_multipleTab = WsTabbedViewObject::tabWithViewTitle(
        messageTabContent(tr("Multiple channel strips are currently selected.")), {});
    m_attributesTab = WsTabbedViewObject::tabWithViewTitle(
        tabContent(withSong(m_channelController, scrollable(newAttributesView(m_channelController)))),
        tr("Attributes"));
    m_midiInputTab = WsTabbedViewObject::tabWithViewTitle(
        tabContent(withSong(m_channelController, scrollable(newMIDIInputView(m_channelController)))), tr("MIDI Input"));
    m_midiOutputTab = WsTabbedViewObject::tabWithViewTitle(
        scrolledTabContent(newMIDIOutputView(m_channelController)), tr("MIDI Out"));

    auto controller = std::make_shared<WsSplitPointController>(m_mixerDocument, m_channelController);
    auto view = std::make_unique<WsSplitPointView>(controller);
    // Taken before the view moves into its tab below, after which `view` is null.
    m_splitPointView = view.get();
    // The view serves as context for both connections, so they end with it. This class is not a
    // QObject and could not take that role.
    QObject::connect(controller.get(), &WsSplitPointController::channelStripWanted, m_splitPointView,
        [this](const auto& channel) { selectChannel(channel); });
    QObject::connect(
        m_splitPointView, &WsSplitPointView::selectionChanged, m_splitPointView, [this] { announceSelection(); });
    m_layersTab =
        WsTabbedViewObject::tabWithViewTitle(tabContent(newSplitPointInspector(std::move(view))), tr("Layer Editor"));
    m_layersTab->setTooltip(tr("Which keys play this sound"));
}

std::optional<WsChannelType> ChannelInspectors::selectedType() const
{
    const auto selected = selectedChannels();
    // Nothing selected gives the same result as mixed types, so callers handle both in one test.
    if (selected.isEmpty())
        return {};
    const auto type = selected.first()->type();
    const bool isCommon =
        std::ranges::all_of(selected, [type](const auto& channel) { return channel->type() == type; });
    return isCommon ? std::optional(type) : std::nullopt;
}

ChannelInspectors::Tabs ChannelInspectors::inspectors()
{
    const auto selected = selectedChannels();
    loadInspectors();
    if (selected.size() != 1) {
        // Without exactly one strip, there is no single channel whose graph the panel could show.
        WsGraphPanelController::sharedInstance().closeGraphPanel();
        return {m_multipleTab};
    }
    // The tabs are reused, so until these calls the title and the disabled state still belong to
    // the strip that was shown before.
    updateLibraryTitle();
    updateLayersTab();
    m_splitPointView->calculateNewFrame();
    return tabsForType(selected.first()->type());
}

// The order matters, as m_tabSelection stores positions in these lists: for an external
// instrument, 3 is the Layer Editor and 4 is MIDI Out. The entries are null until loadInspectors()
// has run.
ChannelInspectors::Tabs ChannelInspectors::tabsForType(WsChannelType type) const
{
    switch (type) {
    case WsChannelType::Audio:
    case WsChannelType::Aux: return {m_libraryTab, m_attributesTab, m_midiInputTab};
    case WsChannelType::Instrument: return {m_libraryTab, m_attributesTab, m_midiInputTab, m_layersTab};
    case WsChannelType::ExternalInstrument:
        return {m_libraryTab, m_attributesTab, m_midiInputTab, m_layersTab, m_midiOutputTab};
    case WsChannelType::Bus:
    case WsChannelType::Output: return {m_libraryTab, m_attributesTab};
    case WsChannelType::Master: return {m_attributesTab};
    default: logMessage("No channel inspectors for channel type %d", int(type)); return {};
    }
}

QString ChannelInspectors::headerTitle() const
{
    const auto selected = selectedChannels();
    if (selected.size() != 1)
        return tr("Channel Strip Inspector");
    switch (selected.first()->type()) {
    case WsChannelType::Audio: return tr("Audio Channel Strip Inspector");
    case WsChannelType::Instrument: return tr("Software Instrument Channel Strip Inspector");
    case WsChannelType::ExternalInstrument: return tr("External Instrument Channel Strip Inspector");
    case WsChannelType::Aux: return tr("Aux Channel Strip Inspector");
    case WsChannelType::Output: return tr("Output Channel Strip Inspector");
    case WsChannelType::Master: return tr("Master Channel Strip Inspector");
    default: return tr("Channel Strip Inspector");
    }
}

int ChannelInspectors::selectedTabIndex() const
{
    const auto type = selectedType();
    // A type without a remembered tab yields 0, its first one. A mixed selection also gets 0, the
    // position of its only tab.
    return type ? m_tabSelection.value(*type) : 0;
}

void ChannelInspectors::tabWasSelectedAtIndex(WsTabbedViewObject& /*tab*/, int index)
{
    const auto type = selectedType();
    // Selections reported during a reload are ignored, so that rebuilding the tabs cannot
    // overwrite the remembered index.
    if (!type || m_mixerDocument->mainWindowController()->focusController().isReloading())
        return;
    // The chosen tab bears on whether the library is in view, so the index has to change between
    // these two calls for observers of the key.
    browserController().willChange("browserIsVisible");
    m_tabSelection[*type] = index;
    browserController().didChange("browserIsVisible");
    // Tested after the index is stored, because hasGraph() reads it from m_tabSelection.
    if (!hasGraph())
        WsGraphPanelController::sharedInstance().closeGraphPanel();
}

bool ChannelInspectors::hasGraph() const
{
    const auto type = selectedType();
    // The test for null is needed: before the tabs are built, the list holds null pointers, and
    // comparing null with null would report a graph. For an instrument, the result is true at
    // index 2.
    return type && m_midiInputTab && tabsForType(*type).value(m_tabSelection.value(*type)) == m_midiInputTab;
}

WsBrowserController& ChannelInspectors::browserController() const
{
    return m_mixerDocument->mainWindowController()->browserController();
}

QMenu* ChannelInspectors::inspectorMenu()
{
    return selectedChannels().isEmpty() ? nullptr : browserController().currentMenu();
}

void ChannelInspectors::inspectorWillLoseFocus()
{
    WsGraphPanelController::sharedInstance().clearGraph();
    deselectAll();
}

// ---- Called by the mixer -------------------------------------------------------------------------------------------

void ChannelInspectors::selectedStripsWereSet() { m_channelController->setChannels(selectedChannels()); }

bool ChannelInspectors::selectionUpdateIsBlocked() const
{
    // Before the tabs are built there are no bars to drag, so nothing is blocked.
    return m_splitPointView && m_splitPointView->blockSelectionUpdate();
}

// Instruments that ignore MIDI have no key range.
void ChannelInspectors::updateLayersTab()
{
    // An empty list stands in while there is no tab, so the test of the size covers that case too.
    // The insert notification can arrive that early.
    const auto selected = m_layersTab ? selectedChannels() : WsChannels();
    if (selected.size() == 1)
        m_layersTab->setDisabled(selected.first()->ignoresMIDIInput());
}

void ChannelInspectors::showLayersOf(const std::shared_ptr<WsAbstractChannel>& channel)
{
    loadInspectors();
    // The tabs must be loaded by now, or a null m_layersTab would be found at index 0. An
    // instrument gets 3; an audio channel gets -1 and keeps its remembered tab. The index is
    // stored before the channel is selected, so that selectedTabIndex() is already right for the
    // new selection.
    if (const auto tab = tabsForType(channel->type()).indexOf(m_layersTab); tab >= 0)
        m_tabSelection[channel->type()] = int(tab);
    selectChannel(channel);
    m_mixerDocument->mainWindowController()->focusController().reloadData();  // it may have been selected before
}

void ChannelInspectors::updateLibraryTitle()
{
    // If the mixer calls this before the tabs are built, nothing is lost: inspectors() sets the
    // title later.
    if (m_libraryTab)
        m_libraryTab->setTitle(selectedPlugIn() ? tr("Plug-in Library") : tr("Channel Strip Library"));
}
