#include "corvina/Source/Mixer/Views/WsMixerViewController.h"

#include <QAction>
#include <QScrollArea>
#include <QVBoxLayout>
#include <algorithm>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsChannelStripView.h"
#include "corvina/Source/Mixer/Views/WsMixerView.h"
#include "corvina/Source/Mixer/Views/WsNewChannelController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "frameworks/Tessel/theme.h"
#include "pelionpro/ui/CPnPluginManager.h"
#include "pelionpro/ui/CPnPluginWindow.h"
#include "platform/model/NotificationCenter.h"
#include "platform/ui/Alert.h"

namespace {

// Asks whether each of several channels may go, until the user has said yes to all.
class Confirmation {
    Q_DECLARE_TR_FUNCTIONS(WsMixerViewController)

public:
    Confirmation(const char* dontWarnKey, bool offersAll) : m_dontWarnKey(dontWarnKey), m_offersAll(offersAll) {}

    bool ask(const QString& text)
    {
        if (m_isGivenForAll)
            return true;
        Alert alert(Alert::Warning, tr("Confirm Channel Delete"), text);
        alert.setButtons(tr("Yes"), tr("No"), m_offersAll ? tr("Yes to All") : QString());  // Escape means the second
        alert.setDontWarnDefaultsKey(m_dontWarnKey, Alert::Default);
        const auto answer = alert.runModal();
        m_isGivenForAll = answer == Alert::Other;
        return answer != Alert::Alternate;
    }

private:
    const char* m_dontWarnKey;
    const bool m_offersAll;
    bool m_isGivenForAll = false;
};

}  // namespace

WsMixerViewController::WsMixerViewController(WsDocument* document, QWidget* parent)
    : QWidget(parent), m_document(document), m_header(new SegmentedProjectHeader), m_scrollView(new QScrollArea),
      m_view(new WsMixerView)
{
    m_header->setSegmentCount(2);
    m_header->segment(0).setLabel(tr("Channel Strips"));
    m_header->segment(1).setImage(Picture::named("plus"));
    m_header->segment(1).toolTip = tr("Add a channel strip");
    m_header->segment(1).action = [this](Click) { addInstrumentChannelStrip(); };
    m_header->setPrimaryPaneView(m_view);
    m_scrollView->setWidget(m_view);
    m_scrollView->setWidgetResizable(true);
    m_scrollView->setFrameShape(QFrame::NoFrame);
    m_scrollView->setFocusPolicy(Qt::NoFocus);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(m_header);
    layout->addWidget(m_scrollView);

    connect(m_view, &WsMixerView::selectionDidChange, this, &WsMixerViewController::selectionDidChange);
    connect(m_view, &WsMixerView::deleteWanted, this, [this] { Commands::send("delete_", m_view); });
    auto& center = NotificationCenter::defaultCenter();
    m_observations.push_back(center.addObserver(WsCorvinaEngine::currentNodeChangedNotification,
        document->corvinaEngine(), [this] { setSelectedNode(m_document ? m_document->currentNode() : nullptr); }));
    m_observations.push_back(center.addObserver(WsAbstractNode::channelsAddedNotification,
        [this](const auto& change, const auto& node) { nodeChannelsChanged(node, change, true); }));
    m_observations.push_back(center.addObserver(WsAbstractNode::channelsRemovedNotification,
        [this](const auto& change, const auto& node) { nodeChannelsChanged(node, change, false); }));
    m_observations.push_back(center.addObserver(WsAbstractNode::channelMovedNotification,
        [this](const auto&, const auto& node) { nodeChannelsChanged(node, {}, false); }));
    m_observations.push_back(center.addObserver(CPnPluginManager::linkButtonPressedNotification,
        document->pluginManager(), [this](const auto& press) {
            if (press.intValue != 0)
                linkButtonPressed(press.pluginController->channelStripIndex());
        }));
    setSelectedNode(document->currentNode());
}

// ---- What it shows ----

void WsMixerViewController::setSelectedNode(const std::shared_ptr<WsAbstractNode>& node)
{
    if (node == m_selectedNode)
        return;
    m_selectedNode = nullptr;  // keeps its selection
    m_view->setChannels(node ? node->channels() : WsChannels());
    m_selectedNode = node;
    if (node)
        m_view->setSelectedChannels(node->lastSelectedChannels());
    openSlavedPlugins();
}

// Linked plug-in windows follow a single selected strip, unless they are hidden.
void WsMixerViewController::openSlavedPlugins()
{
    const auto selected = m_view->selectedChannels();
    const auto* manager = m_document ? m_document->pluginManager() : nullptr;
    if (!manager || manager->pluginsAreHidden() || selected.size() != 1 || selected.first()->isAux())
        return;
    // TODO(selectedPlugInForStripController): when the strip has a selected plug-in, open its slot, also for an aux
    for (const auto* window : manager->pluginControllers()) {
        if (window->isSlaved())
            selected.first()->openPlugIn(window->insert());
    }
}

void WsMixerViewController::linkButtonPressed(qint32 instID)
{
    const auto channel = m_document->mixerModel()->channelForInstID(instID);
    // TODO(setLibraryIndicatorType): mark the window's slot in the strip
    if (m_selectedNode && m_selectedNode->lastSelectedChannels().isEmpty()
        && m_selectedNode->channels().contains(channel))
        m_view->setSelectedChannels({channel});
}

void WsMixerViewController::nodeChannelsChanged(
    const NotificationSender& node, const WsAbstractNode::ChannelsChange& change, bool wereAdded)
{
    if (!m_document || !m_selectedNode || node.as<WsAbstractNode>() != m_selectedNode.get())
        return;
    const auto former = m_view->selectedChannels();
    m_view->setChannels(m_selectedNode->channels());
    const auto* undo = m_document->undoManager();
    if (undo->isUndoing() || undo->isRedoing() || !change.isInteractive)
        return;
    const auto& indexes = change.indexes;
    if (wereAdded) {
        m_view->setSelectedChannels(m_selectedNode->objectsInChannelsAtIndexes(indexes));
        m_scrollView->ensureWidgetVisible(m_view->channelStripViewForChannel(m_view->selectedChannels().first()), 0, 0);
    } else if (!former.isEmpty() && m_view->selectedChannels().isEmpty() && m_selectedNode->countOfChannels() > 0) {
        const auto next = std::min<qsizetype>(*indexes.begin(), m_selectedNode->countOfChannels() - 1);
        m_view->setSelectedChannels({m_selectedNode->objectInChannelsAtIndex(next)});
    }
}

void WsMixerViewController::selectionDidChange()
{
    if (!m_selectedNode)
        return;
    m_selectedNode->setLastSelectedChannels(m_view->selectedChannels());
    openSlavedPlugins();
    NotificationCenter::defaultCenter().post(
        WsDocument::selectionChangedNotification, m_document.data(), {.sender = this});
}

// ---- Commands ----

bool WsMixerViewController::validate(const QString& command, QAction& /*item*/)
{
    const auto selected = m_view->selectedChannels();
    if (command == "addInstrumentChannelStrip")
        return m_selectedNode
            && m_document->mixerModel()->countOfAvailableChannelsOfType(WsChannelType::Instrument) > 0;
    if (command == "delete_")
        return !selected.isEmpty() && std::ranges::all_of(selected, &WsAbstractChannel::isDeleteAllowed);
    return true;
}

void WsMixerViewController::selectAll(QObject* /*sender*/)
{
    if (m_selectedNode)
        m_view->setSelectedChannels(m_selectedNode->channels());
}

qsizetype WsMixerViewController::insertionIndex() const
{
    const auto selected = m_view->selectedChannels();
    const auto end = m_selectedNode->countOfNormalChannels();
    return selected.isEmpty() ? end : std::min(m_selectedNode->indexOfChannel(selected.last()) + 1, end);
}

void WsMixerViewController::addInstrumentChannelStrip(QObject* /*sender*/)
{
    if (m_selectedNode && confirmCreateChannels())
        WsNewChannelController::createChannelWithTypeDocumentAtIndex(
            WsChannelType::Instrument, *m_document, insertionIndex());
}

bool WsMixerViewController::confirmCreateChannels() const
{
    if (m_selectedNode->isPatch())
        return true;
    const auto message = m_selectedNode->isSet() ? tr("Creating a channel strip at the set level.")
                                                 : tr("Creating a channel strip at the concert level.");
    const auto scope = m_selectedNode->isSet()
        ? tr("The channel strip you are creating will be active in all the patches in the set.")
        : tr("The channel strip you are creating will be active in all the patches and sets in the concert.");
    const auto mappings =
        tr("Controls mapped to this channel strip will supercede mappings in your patches. You can override these "
           "mappings in an individual patch by creating a mapping for the patch and selecting the \"Override Parent\" "
           "checkbox for the control.");
    Alert alert(Alert::Warning, message, scope + " " + mappings);
    alert.setButtons(tr("Create"), tr("Cancel"));
    alert.setDontWarnDefaultsKey("dontWarnAgain_CreateChannelStrip", Alert::Default);
    return alert.runModal() == Alert::Default;
}

void WsMixerViewController::delete_(QObject* /*sender*/)
{
    const auto selected = m_view->selectedChannels();
    if (std::ranges::all_of(selected, &WsAbstractChannel::isDeleteAllowed))
        deleteChannels(selected);
}

void WsMixerViewController::deleteChannels(const WsChannels& channels)
{
    Confirmation mappingsMayGo("dontWarnAgain_deleteChannelMappings", channels.size() > 1);
    Confirmation aliasesMayGo("dontWarnAgain_deleteChannelAliases", channels.size() > 1);
    WsChannels deleted;
    for (const auto& channel : channels) {
        const bool isShared = !channel->isAlias() && (channel->isBus() || channel->isOutput());
        if (const int users = isShared ? channel->signalFlowUseCount() : 0) {
            const auto text = users == 1 ? tr("Channel \"%1\" cannot be deleted because it is in use by %2 channel.")
                                         : tr("Channel \"%1\" cannot be deleted because it is in use by %2 channels.");
            Alert(Alert::Warning, tr("Can't delete Channel"), text.arg(channel->name(), QString::number(users)))
                .runModal();
            continue;
        }
        const auto mappings = m_selectedNode->activeParameterMappingsForChannel(*channel).size();
        const auto aliases = channel->isAlias() ? 0 : channel->countOfAliases();
        const auto isConfirmed = [&](Confirmation& all, qsizetype count, const QString& one, const QString& many) {
            return count == 0 || all.ask((count == 1 ? one : many).arg(channel->name(), QString::number(count)));
        };
        if (isConfirmed(mappingsMayGo, mappings,
                tr("Channel \"%1\" has %2 parameter mapping.  Are you sure you want to delete it?"),
                tr("Channel \"%1\" has %2 parameter mappings.  Are you sure you want to delete it?"))
            && isConfirmed(aliasesMayGo, aliases,
                tr("Channel \"%1\" has %2 alias.  Are you sure you want to delete it?"),
                tr("Channel \"%1\" has %2 aliases.  Are you sure you want to delete it?")))
            deleted.append(channel);
    }
    if (!deleted.isEmpty())
        m_selectedNode->deleteChannelsInteractively(deleted, true);
}
