/*
 * Chooses the channels to show for the selected node and serves as the data source of the mixer
 * view. recycleChannelStrips() is the centre: it builds the list of strip controllers, updates
 * their observers and makes the view reload, and changes of node or debug options lead to it.
 * Controllers are cached by channel, so a view finds its strip again after a reload. A changed
 * selection in the view comes back through selectionDidChange(), which remembers it in the node,
 * moves linked plug-in windows along and notifies others. What can be dragged or dropped is
 * decided by the node and the controller for new channels.
 */
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"

#include <QAction>
#include <QScrollArea>
#include <QScrollBar>
#include <QVBoxLayout>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mixer/Commands/WsNewChannelController.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripController.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripMultiEditor.h"
#include "corvina/Source/Mixer/Views/WsMixerRulerView.h"
#include "corvina/Source/Mixer/Views/WsMixerView.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "pelionpro/ui/CPnPluginManager.h"
#include "pelionpro/ui/CPnPluginWindow.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/Alert.h"

namespace {

// Prevents Tab from scrolling: all strips are one widget, and Qt would scroll to its middle.
class StripsArea : public QScrollArea {
protected:
    bool focusNextPrevChild(bool next) override { return QWidget::focusNextPrevChild(next); }
};

}  // namespace

// The view gets this object as its data source while it is still being built. That works because
// the view asks for strips only in reloadData().
WsMixerViewController::WsMixerViewController(WsDocument* document, QWidget* parent)
    : QWidget(parent), ChannelInspectors(document), m_document(document),
      m_stripEditor(std::make_unique<WsChannelStripMultiEditor>(document, *this)),
      m_newChannelController(std::make_unique<WsNewChannelController>(*this)), m_header(new SegmentedProjectHeader),
      m_rulerView(new WsMixerRulerView), m_scrollView(new StripsArea), m_view(new WsMixerView(*this))
{
    makeHeader();
    makeStrips();
    observeModel();
    updateVisibleMask();
    // Comes last, as it fills the view and relies on the connections made above. Without a current
    // node it only posts a change of selection.
    setSelectedNode(document->currentNode());
}

WsMixerViewController::~WsMixerViewController() = default;

void WsMixerViewController::makeHeader()
{
    m_header->setSegmentCount(3);
    m_header->segment(0).setLabel(tr("Channel Strips"));
    m_header->segment(1).setImage(Picture::named("plus"));
    m_header->segment(1).toolTip = tr("Add a channel strip");
    m_header->segment(1).action = [this](Click) { openNewChannelPanel(); };
    m_header->segment(2).setImage(Picture::named("action"));
    m_header->segment(2).toolTip = tr("Channel strip actions");
    m_header->segment(2).setMenu(newActionsMenu());
    m_header->setPrimaryPaneView(m_view);
    // Giving the focus to this widget gives it to the strips.
    setFocusProxy(m_view);
}

void WsMixerViewController::makeStrips()
{
    m_scrollView->setWidget(m_view);
    m_scrollView->setWidgetResizable(true);
    m_scrollView->setFrameShape(QFrame::NoFrame);
    m_scrollView->setFocusPolicy(Qt::NoFocus);
    auto* layout = new QGridLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(m_header, 0, 0, 1, 2);
    layout->addWidget(m_rulerView, 1, 0);
    layout->addWidget(m_scrollView, 1, 1);
    layout->setRowStretch(1, 1);

    connect(m_view, &WsMixerView::selectionDidChange, this, &WsMixerViewController::selectionDidChange);
    // The ruler lies outside the scroll area, so it has to be moved whenever the strips are laid
    // out or scrolled vertically.
    connect(m_view, &WsMixerView::didLayOut, this, &WsMixerViewController::updateRuler);
    connect(m_scrollView->verticalScrollBar(), &QScrollBar::valueChanged, this, &WsMixerViewController::updateRuler);
    connect(m_view, &WsMixerView::clickedBeside, this, &WsMixerViewController::postSelectionChange);
    connect(m_view, &WsMixerView::doubleClickedBeside, this, [this] { openNewChannelPanel(); });
    connect(m_view, &WsMixerView::selectionWanted, this, [this] {
        // Goes back to the channels that were last selected in this node; if there are none, the
        // first strip is selected.
        const auto last = m_selectedNode ? m_selectedNode->lastSelectedChannels() : WsChannels();
        if (last.isEmpty())
            m_view->setSelectionIndexes({0});
        else
            setSelectedChannels(last);
    });
    connect(m_view, &WsMixerView::visibilityMenuWanted, this, &WsMixerViewController::showVisibilityMenu);
    connect(m_view, &WsMixerView::jumpWanted, this, &WsMixerViewController::jumpToOutputIndexIsBus);
    connect(m_view, &WsMixerView::deleteWanted, this, [this] { Commands::send("delete_", m_view); });
}

// ---- Display ----

std::shared_ptr<WsChannelStripController> WsMixerViewController::stripControllerForChannelCreateIfNotExists(
    const std::shared_ptr<WsAbstractChannel>& channel, bool createIfNotExists)
{
    // There must be just one controller for a channel. The view recognizes strips by the address
    // of their data source, so a second controller would cost the strip its view and state.
    const auto known = m_knownStrips.find(channel);
    if (known != m_knownStrips.end())
        return known->second;
    if (!createIfNotExists)
        return nullptr;
    // The key of the map and the controller both hold the channel. recycleChannelStrips() counts
    // on this when it takes a use count of 2 to mean that nobody else does.
    return m_knownStrips[channel] = std::make_shared<WsChannelStripController>(channel, *this);
}

WsChannelStripEditor& WsMixerViewController::editorForChannelStripDataSource(const WsChannelStripController& strip)
{
    // The strips share one editor, which is pointed at the channel on every request. The result is
    // therefore good for this strip only until another strip asks for it.
    m_stripEditor->startEditingWithChannel(strip.channel());
    return *m_stripEditor;
}

std::shared_ptr<WsChannelStripDataSource> WsMixerViewController::channelStripDataSourceAtIndex(int index) const
{
    // The index must be below the number of strips; it is not tested here.
    return m_stripControllers[index];
}

WsChannelStripView* WsMixerViewController::viewForChannel(const std::shared_ptr<WsAbstractChannel>& channel) const
{
    // Null also if the channel has a controller but its strip is not shown at present.
    const auto known = m_knownStrips.find(channel);
    return known == m_knownStrips.end() ? nullptr : m_view->channelStripViewForDataSource(*known->second);
}

// The node's own channels. With the signal flow also those of its folders, all others through which the node is heard,
// such as the aux of another patch that shares an instrument, and the master.
WsMixerViewController::StripControllers WsMixerViewController::stripControllersForNode(
    const std::shared_ptr<WsAbstractNode>& node)
{
    const auto& settings = UserSettings::standard();
    // Strips appear in the order in which channels are added here. The node's own must come first,
    // as moving strips takes their position for the position in the node.
    auto channels = node->channels();
    if (const auto tuner = m_document->mixerModel()->debugTunerChannel(); tuner && m_debugShowsTuner)
        channels.append(tuner);
    if (settings.boolForKey("ShowSignalFlow")) {
        WsChannels flow;
        for (auto folder = node->parent(); folder; folder = folder->parent())
            for (const auto& channel : folder->channels())
                if (!WsChannelTypeIsGlobal(channel->type()))
                    flow.append(channel);
        const auto ownChannels = channels + flow;
        // Compares with the originals, so a channel gets no second strip if one of the node's or
        // its folders' channels stands for it.
        const auto isOwn = [&](const auto& channel) {
            return std::ranges::any_of(ownChannels, [&](const auto& own) { return own->originalChannel() == channel; });
        };
        auto heard = WsMixerModelController::channelsPlayingIn(*node);
        // All outputs belong to the concert. Only those that are played into are shown.
        heard.removeIf([](const auto& channel) { return WsChannelTypeIsGlobal(channel->type()); });
        // Loops over a copy, as appending to the list inside the loop would invalidate its
        // iterators.
        for (const auto& channel : WsChannels(heard))
            for (const auto& next : channel->signalFlowChannels())
                if (next->isOutput() && !heard.contains(next))
                    heard.append(next);
        // Inputs and buses are left out unless the debug options ask for them.
        for (const auto& channel : heard)
            if (!isOwn(channel) && (m_debugShowsInputs || !channel->isInput())
                && (m_debugShowsBuses || !channel->isBus()))
                flow.append(channel);
        // For a patch without any other signal flow, the master appears only if "AlwaysShowMaster"
        // is set too. The concert does not get it added here.
        const auto master = m_document->mixerModel()->masterChannel();
        if (master && !node->isConcert() && settings.boolForKey("ShowMasterInSignalFlow")
            && (!flow.isEmpty() || settings.boolForKey("AlwaysShowMaster")))
            flow.append(master);
        channels += flow;
    }
    StripControllers strips;
    for (const auto& channel : channels) {
        // Controllers are taken from the cache where possible, then told which node they are about
        // to be shown in.
        strips.append(stripControllerForChannelCreateIfNotExists(channel, true));
        strips.last()->willDisplayInNode(node);
    }
    return strips;
}

bool WsMixerViewController::hasOneNode() const
{
    // With several nodes selected in the patch list there is still a selected node here, but its
    // strips must not be shown.
    return m_selectedNode && m_document && !m_document->patchlistHasMultipleSelection();
}

void WsMixerViewController::recycleChannelStrips()
{
    // The window briefly outlives its concert.
    const bool isOpen = m_document && m_document->mixerModel();
    m_stripControllers = isOpen && hasOneNode() ? stripControllersForNode(m_selectedNode) : StripControllers();
    // Drops the observers of strips that are gone and adds those of new ones. Strips that stay
    // keep theirs, so none is observed twice.
    std::erase_if(m_stripObservations, [&](const auto& strip) { return !m_stripControllers.contains(strip.first); });
    for (const auto& strip : m_stripControllers)
        if (!m_stripObservations.contains(strip))
            observeStrip(strip);
    // Forget the strips of channels that no other code refers to: these channels cannot come back.
    std::erase_if(m_knownStrips,
        [&](const auto& strip) { return strip.first.use_count() == 2 && !m_stripControllers.contains(strip.second); });
    // A null text leaves the view blank. The hint is for a single selected node that has no
    // strips.
    m_view->setEmptyText(!isOpen || !hasOneNode() ? QString()
            : m_selectedNode->isPatch()
            ? tr("Choose a sound in the library below the stage, or click + for a channel strip.")
            : tr("Sounds belong to patches. What you add here with + plays in all patches below."));
    // The view now reads the new list through the data source methods, so the list must be
    // complete by here. The ruler comes after it, as it is placed by the first strip.
    m_view->reloadData();
    updateRuler();
    setChannelForTuning(m_selectedNode ? m_selectedNode->channelForTuning() : nullptr);
}

void WsMixerViewController::setSelectedNode(const std::shared_ptr<WsAbstractNode>& node)
{
    // The strips need no rebuilding for the same node, but listeners still learn that the
    // selection is now here.
    if (node == m_selectedNode)
        postSelectionChange();
    else
        showNode(node);
}

void WsMixerViewController::showNode(const std::shared_ptr<WsAbstractNode>& node)
{
    // Remembered before the selection is cleared, so that the next node can get the same places
    // selected.
    auto places = m_view->selectionIndexes();
    // Done while the former node is still set. The empty selection that results does not overwrite
    // the channels which that node remembers.
    m_view->deselectAll();
    m_selectedNode = node;
    // The observers of the former node must go before those of the new one are added.
    m_nodeObservations.clear();
    if (node)
        observeNode(*node);
    recycleChannelStrips();
    if (!node)
        return;

    // Without the keyboard focus nothing is selected here, but linked plug-in windows still follow.
    const bool hasKeyboard = window()->focusWidget() == m_view;
    if (const auto last = node->lastSelectedChannels(); !last.isEmpty()) {
        // Creates no controller: a remembered channel that has none leaves the linked windows as
        // they are.
        if (const auto strip = stripControllerForChannelCreateIfNotExists(last.last(), false))
            openSlavedPluginForStripController(*strip);
        if (hasKeyboard)
            setSelectedChannels(last);
    } else if (node != m_document->layoutProxyNode() && !m_stripControllers.isEmpty()) {
        // Keeps the places that exist in this node. With three strips, places 1 and 4 become 1,
        // while 4 alone becomes 0, the first strip.
        places.removeIf([&](int index) { return index >= m_stripControllers.size(); });
        if (places.isEmpty())
            places.append(0);
        if (hasKeyboard)
            m_view->setSelectionIndexes(places);
        else
            openSlavedPluginForStripController(*m_stripControllers[places.first()]);
    }
}

void WsMixerViewController::debugSetShowTunerChannel(bool shows)
{
    // The option is read while the channels are collected, so the strips have to be collected
    // again.
    m_debugShowsTuner = shows;
    recycleChannelStrips();
}

void WsMixerViewController::setDebugShouldShowInputChannels(bool shows)
{
    m_debugShowsInputs = shows;
    recycleChannelStrips();
}

void WsMixerViewController::setDebugShouldShowBusChannels(bool shows)
{
    m_debugShowsBuses = shows;
    recycleChannelStrips();
}

void WsMixerViewController::updateVisibleMask()
{
    // Bits in the stored setting that stand for no section are dropped.
    m_view->setVisibleMask(
        quint32(UserSettings::standard().intForKey(ChannelStripVisible::maskKey)) & ChannelStripVisible::All);
}

void WsMixerViewController::updateRuler()
{
    const auto strips = m_view->channelStripViews();
    const bool isShown = !strips.empty();
    if (isShown) {
        // The first strip can stand for the others, as they have the same sections. The position
        // goes through global coordinates to those of the scroll area, which shares its row with
        // the ruler, so the height is the same for both.
        const auto meter = strips.front()->levelMeterFrame().topLeft().toPoint();
        m_rulerView->setBaseline(
            m_scrollView->mapFromGlobal(strips.front()->mapToGlobal(meter)).y());
    }
    m_rulerView->setVisible(isShown);
}

void WsMixerViewController::jumpToOutputIndexIsBus(int index, bool isBus)
{
    // The last argument keeps a missing bus or output from being created just by a jump.
    const auto output = m_document->mixerModel()->getChannelWithTypeIndexCreateIfMissing(
        isBus ? WsChannelType::Bus : WsChannelType::Output, index, false);
    if (!output || !m_selectedNode)
        return;
    // A jump to a bus leads to the auxes that it has in this node, of which there can be several;
    // a jump to an output leads to the output itself.
    auto targets = isBus ? m_selectedNode->effectiveAuxesForBus(*output) : WsChannels {output};
    if (targets.isEmpty())
        return;
    // Without the signal flow, the mixer shows only a node's own channels, so the document goes to
    // the node of the first target. Targets in other nodes are dropped, as they could not be
    // selected together with it.
    if (!UserSettings::standard().boolForKey("ShowSignalFlow")) {
        const auto node = targets.first()->parent();
        if (!node)
            return;
        targets.removeIf([&](const auto& channel) { return channel->parent() != node; });
        m_document->setCurrentNode(node);
    }
    // Finds only channels that have a strip by now, hence the change of node before it.
    setSelectedChannels(targets);
}

// ---- Selection ----

WsMixerViewController::StripControllers WsMixerViewController::selectedStripControllers() const
{
    StripControllers strips;
    // The cast holds because the view gets its data sources from channelStripDataSourceAtIndex(),
    // which returns these controllers.
    for (const auto* tile : m_view->selectedTiles())
        strips.append(std::static_pointer_cast<WsChannelStripController>(
            static_cast<const WsChannelStripView*>(tile)->dataSource()));
    return strips;
}

WsChannels WsMixerViewController::selectedChannels() const
{
    WsChannels channels;
    for (const auto& strip : selectedStripControllers())
        channels.append(strip->channel());
    return channels;
}

std::shared_ptr<WsChannelStripController> WsMixerViewController::selectedStripController() const
{
    const auto strips = selectedStripControllers();
    // Of several selected strips, the last in the list is the one that counts where only one can
    // be used.
    return strips.isEmpty() ? nullptr : strips.last();
}

std::shared_ptr<WsAbstractChannel> WsMixerViewController::selectedChannel() const
{
    const auto strip = selectedStripController();
    return strip ? strip->channel() : nullptr;
}

void WsMixerViewController::setSelectedChannels(const WsChannels& channels)
{
    QList<int> indexes;
    // Channels without a strip are skipped. If none of them has one, the selection becomes empty.
    for (int index = 0; index < m_stripControllers.size(); ++index)
        if (channels.contains(m_stripControllers[index]->channel()))
            indexes.append(index);
    m_view->setSelectionIndexes(indexes);
    if (auto* strip = m_view->selectedChannelStripView())
        m_view->scrollTileToVisible(strip);
}

void WsMixerViewController::selectChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    // Tested first, since otherwise an unknown channel would clear the selection.
    if (std::ranges::find(m_stripControllers, channel, &WsChannelStripController::channel) == m_stripControllers.end())
        return logText("Tried to select channel not in currentNode");
    setSelectedChannels({channel});
}

void WsMixerViewController::showKeyRange(const WsKeyboardLayer& layer)
{
    // The strip is found by the engine of its channel, which is what the layer refers to.
    const auto strip = std::ranges::find_if(m_stripControllers,
        [engine = layer.channelEngine()](const auto& each) { return each->channel()->channelEngine() == engine; });
    if (strip == m_stripControllers.end() || !m_view->isVisible())
        return;
    // Makes this the current inspector before the layers are shown.
    m_document->mainWindowController()->focusController().setCurrentController(this);
    showLayersOf((*strip)->channel());
}

void WsMixerViewController::selectionDidChange()
{
    const auto selected = selectedChannels();
    if (!selected.isEmpty() && m_selectedNode) {
        auto ownChannels = selected;
        // With the signal flow, strips of folders or the master can be selected too. The node
        // remembers only its own channels, so the list may end up empty.
        ownChannels.removeIf([&](const auto& channel) { return channel->parent() != m_selectedNode; });
        m_selectedNode->setLastSelectedChannels(ownChannels);
        // The selection is not empty here, so getting the focus does not make the view ask for
        // one.
        if (m_view->isVisible())
            m_view->setFocus();
    }
    // With several strips selected, linked windows stay where they are.
    if (selected.size() == 1)
        openSlavedPluginForStripController(*selectedStripController());
    selectedStripsWereSet();
    postSelectionChange();
    // Keeps the present selection for the next call, so that listeners get both the former and the
    // new strips.
    const auto former = std::exchange(m_announcedSelection, selectedStripControllers());
    NotificationCenter::defaultCenter().post(channelSelectionChangedNotification, this, {former, m_announcedSelection});
}

void WsMixerViewController::deselectAll() { m_view->deselectAll(); }

void WsMixerViewController::postSelectionChange()
{
    // While updates are blocked, nothing is posted, and nothing is made up for here later.
    if (selectionUpdateIsBlocked())
        return;
    NotificationCenter::defaultCenter().post(
        WsDocument::selectionChangedNotification, m_document.data(), {.sender = this});
}

std::shared_ptr<DfPlugIn> WsMixerViewController::selectedPlugInForStripController(const WsChannelStripController& strip)
{
    // Null if there is no indicator, or if it is on something other than a plug-in.
    const auto indicator = strip.getLibraryIndicator();
    return indicator && indicator->type == LibraryIndicator::PlugIn ? strip.currentPlugInForSlot(indicator->slot)
                                                                    : nullptr;
}

std::shared_ptr<DfPlugIn> WsMixerViewController::selectedPlugIn() const
{
    const auto strip = selectedStripController();
    return strip ? selectedPlugInForStripController(*strip) : nullptr;
}

void WsMixerViewController::libraryIndicatorMoved(const WsChannelStripController& strip)
{
    // Indicators of other strips have no effect on the library or on the selected plug-in.
    if (&strip != selectedStripController().get())
        return;
    m_view->selectedChannelStripView()->updateLibraryIndicator();
    updateLibraryTitle();
    NotificationCenter::defaultCenter().post(plugInSelectionChangedNotification, this, {selectedPlugIn()});
}

// Linked plug-in windows follow the selected strip. They show the plug-in in the library or, if there is none, the one
// in the same slot as before.
void WsMixerViewController::openSlavedPluginForStripController(const WsChannelStripController& strip)
{
    auto* manager = m_document ? m_document->pluginManager() : nullptr;
    if (!manager)
        return;
    const auto selected = selectedPlugInForStripController(strip);
    for (const auto* window : manager->pluginControllers()) {
        // A plug-in selected in the strip goes to all linked windows. Otherwise a window on slot 3
        // shows slot 3 of this strip, except for an aux, which leaves the windows unchanged.
        if (window->isSlaved() && (selected || !strip.channel()->isAux()))
            manager->showInLinkedWindow(strip.channel()->instID(), selected ? selected->slot() : window->insert());
    }
}

void WsMixerViewController::linkButtonPressed(qint32 instID, int slot)
{
    // Only a strip of the node's own will do, not one shown for the signal flow.
    const auto found = std::ranges::find_if(m_stripControllers, [&](const auto& strip) {
        return strip->channel()->instID() == instID && strip->channel()->parent() == m_selectedNode;
    });
    // If the node already remembers a selection, the button does not replace it.
    if (found == m_stripControllers.end() || !m_selectedNode->lastSelectedChannels().isEmpty())
        return;
    const auto strip = *found;
    // First, as the window shows the plug-in in the library when its strip gets selected.
    strip->setLibraryIndicator({LibraryIndicator::PlugIn, slot});
    selectChannel(strip->channel());
}

// ---- Dragged strips and dropped files ----

bool WsMixerViewController::canReorderStripAtIndex(int index) const
{
    // There must be another strip to change places with, and strips shown for the signal flow, as
    // well as the master, stay where they are.
    const auto& channel = m_stripControllers[index]->channel();
    return m_selectedNode->countOfNormalChannels() > 1 && channel->parent() == m_selectedNode && !channel->isMaster();
}

bool WsMixerViewController::canMoveStripToIndex(const WsChannelStripDataSource& strip, int index) const
{
    // Strips of other nodes come after the node's own. With three own channels and two others,
    // indexes 3 and 4 are refused before the node is asked.
    return index < m_selectedNode->countOfChannels()
        && m_selectedNode->canMoveChannelToIndex(
            *static_cast<const WsChannelStripController&>(strip).channel(), index);
}

void WsMixerViewController::didMoveStripFromIndexToIndex(int from, int to)
{
    // `from` refers to the list as it was before the move, which is rebuilt only after the node
    // has changed.
    m_selectedNode->moveChannelToIndex(m_stripControllers[from]->channel(), to);
}

bool WsMixerViewController::canDropCSTsWithPathsAtIndex(const QStringList& paths, int index) const
{
    // The first test also makes sure that there is a node to pass on.
    return hasOneNode()
        && WsNewChannelController::canCreateChannelsWithCSTPathsAtIndexInNode(paths, index, *m_selectedNode);
}

bool WsMixerViewController::acceptDropOfCSTsWithPathsAtIndex(const QStringList& paths, int index)
{
    // Counts on canDropCSTsWithPathsAtIndex() having agreed just before, as it does not test for a
    // node itself.
    return WsNewChannelController::createChannelsWithCSTPathsAtIndexInNode(paths, index, *m_selectedNode);
}

bool WsMixerViewController::canDropAudioFilesWithPathsAtIndex(const QStringList& paths, int index) const
{
    // As for CST files, no new strips can be dropped while several nodes are selected.
    return hasOneNode() && canCreateChannelsWithAudioFilePathsAtIndexInNode(paths, index, *m_selectedNode);
}
