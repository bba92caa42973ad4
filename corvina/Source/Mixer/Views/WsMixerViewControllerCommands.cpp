// The commands of the mixer: adding, deleting, copying and pasting strips, and their settings.
#include <QAction>
#include <QClipboard>
#include <QDir>
#include <QDirIterator>
#include <QFileInfo>
#include <QFileSystemModel>
#include <QGridLayout>
#include <QGuiApplication>
#include <QLabel>
#include <QListView>
#include <QMap>
#include <algorithm>
#include <numeric>
#include <optional>
#include <ranges>
#include <utility>

#include "corvina/Source/Controllers/Document/DiskWaiting.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mixer/Commands/CopiedChannels.h"
#include "corvina/Source/Mixer/Commands/DeletionQuestions.h"
#include "corvina/Source/Mixer/Commands/LoadingBar.h"
#include "corvina/Source/Mixer/Commands/NewChannelConfiguration.h"
#include "corvina/Source/Mixer/Commands/WsNewChannelController.h"
#include "corvina/Source/Mixer/Models/CutAliases.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/ChannelStripMenu.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripController.h"
#include "corvina/Source/Mixer/Views/WsMixerView.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "pelionpro/ui/AudioFileProblem.h"
#include "pelionpro/ui/PlugInForm.h"
#include "platform/base/Folders.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/undo/AllOrNothing.h"
#include "platform/model/values/InOneLine.h"
#include "platform/model/values/NameCollator.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FileDialogs.h"

namespace {

const QMimeData* clipboard() { return QGuiApplication::clipboard()->mimeData(); }

QString lastFolder()
{
    const auto last = lastSoundFolder();
    return last.isEmpty() ? QDir::homePath() : last;
}

// A file dialog that accepts selected folders instead of opening them. A double click still opens a folder.
class FilesAndFoldersPanel : public QFileDialog {
public:
    FilesAndFoldersPanel(QWidget* window, const QString& title, const QString& filter, const QString& action)
        : QFileDialog(window, title, fileDialogs::startOf(lastFolder()), filter)
    {
        setOption(DontUseNativeDialog);
        setFileMode(ExistingFiles);
        setLabelText(Accept, action);
        // If a folder is selected, Qt changes the button's text to "Open".
        connect(list()->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            [this, action] { setLabelText(Accept, action); }, Qt::QueuedConnection);
    }

    void addNote(const QString& text)
    {
        auto* note = new QLabel(text);
        note->setWordWrap(true);
        if (auto* grid = qobject_cast<QGridLayout*>(layout()))
            grid->addWidget(note, grid->rowCount(), 0, 1, -1);
    }
    QStringList chosen() const { return m_chosen; }
    void accept() override
    {
        // Of a path that is typed, Qt also selects the folders on the way.
        for (const auto& row : list()->selectionModel()->selectedRows()) {
            if (row.parent() == list()->rootIndex())
                m_chosen.append(row.data(QFileSystemModel::FilePathRole).toString());
        }
        if (m_chosen.isEmpty())
            m_chosen = selectedFiles();  // the typed names
        m_chosen.removeIf([](const QString& path) { return !QFileInfo::exists(path); });
        if (!m_chosen.isEmpty())
            QDialog::accept();
    }

private:
    QListView* list() const { return findChild<QListView*>("listView"); }

    QStringList m_chosen;
};

bool canBePlayedBack(const QString& path)
{
    return DfPlugIn::supportedPlaybackFileExtensions().contains(QFileInfo(path).suffix(), Qt::CaseInsensitive);
}

// Music of a kind that cannot be played.
bool isOtherMusic(const QString& path)
{
    return QStringList {"flac", "oga", "ogg", "opus", "wma"}.contains(QFileInfo(path).suffix(), Qt::CaseInsensitive);
}

// These files, and all audio files in these folders and their subfolders, also those that cannot be played, so that the
// import tells of them. The last one comes first, as each strip is inserted before the one of the file before.
QStringList audioFilesIn(const QStringList& paths)
{
    QStringList files;
    for (const auto& path : paths) {
        if (!QFileInfo(path).isDir()) {
            files.append(path);
            continue;
        }
        QDirIterator folder(path, QDir::Files, QDirIterator::Subdirectories);
        while (folder.hasNext())
            if (const auto file = folder.next(); canBePlayedBack(file) || isOtherMusic(file))
                files.append(file);
    }
    std::ranges::sort(files | std::views::reverse, nameCollator(),
        [](const QString& file) { return file.chopped(QFileInfo(file).suffix().size()); });
    return files;
}

using Failures = QList<std::pair<QString, QString>>;  // names of files, and why they could not be imported

// An alert only shows the beginning of a long text. So of many files, some stand for all with the same reason.
QString textOf(const Failures& failures)
{
    constexpr qsizetype many = 20, someOfMany = 5;
    const auto most = failures.size() > many ? someOfMany : many;
    QStringList lines;
    QMap<QString, qsizetype> counts;
    for (const auto& [file, reason] : failures)
        if (++counts[reason] <= most)
            lines.append(nameInText(file) + ": " + reason);
    for (const auto& [reason, count] : counts.asKeyValueRange())
        if (count > most)
            lines.append(WsMixerViewController::tr("Further files (%1): %2").arg(count - most).arg(reason));
    return lines.join('\n');
}

}  // namespace

// ---- Which commands are enabled ------------------------------------------------------------------------------------

bool WsMixerViewController::validate(const QString& command, QAction& item)
{
    if (command == "toggleSignalFlow") {
        item.setCheckable(true);
        item.setChecked(UserSettings::standard().boolForKey("ShowSignalFlow"));
    }
    if (!m_document || !hasOneNode())
        return false;
    const auto selected = selectedChannels();
    const auto all = [&](auto condition) { return !selected.isEmpty() && std::ranges::all_of(selected, condition); };
    const auto isOwn = [&](const auto& channel) { return channel->parent() == m_selectedNode; };
    const auto isOne = [&](auto condition) { return selected.size() == 1 && all(condition); };
    const auto canAdd = [&](WsChannelType type) {
        return m_document->mixerModel()->countOfAvailableChannelsOfType(type) > 0;
    };

    if (command == "addAudioChannelStrip")
        return canAdd(WsChannelType::Audio);
    if (command == "addInstrumentChannelStrip")
        return canAdd(WsChannelType::Instrument);
    if (command == "addExtInstChannelStrip")
        return canAdd(WsChannelType::ExternalInstrument);
    if (command == "addAuxChannelStrip")
        return canAdd(WsChannelType::Aux);
    if (command == "cut" || command == "copy")
        return all([&](const auto& channel) { return isOwn(channel) && !WsChannelTypeIsGlobal(channel->type()); });
    if (command == "delete_")
        return canDeleteSelectedChannels();
    if (command == "deleteUnusedChannels")
        return m_document->concert()->hasUnusedChannels();
    if (command == "duplicate")
        return all([&](const auto& channel) {
            return isOwn(channel) && !channel->isAlias() && !WsChannelTypeIsGlobal(channel->type());
        });
    if (command == "paste" || command == "pasteAsAlias")
        return canPasteChannelsAsAliases(command == "pasteAsAlias");
    if (command == "saveChannelStripAs" || command == "resetChannelStrip")
        return std::ranges::any_of(selected, &WsAbstractChannel::hasChannelStripSetting);
    if (command == "loadNextSetting" || command == "loadPreviousSetting")
        return isOne(&WsAbstractChannel::hasChannelStripSetting);
    if (command == "showOriginal")
        return isOne(&WsAbstractChannel::isAlias);
    if (command == "selectNextChannelStrip" || command == "selectPreviousChannelStrip")
        return m_view->canMoveSelection(command == "selectNextChannelStrip" ? 1 : -1);
    return true;
}

void WsMixerViewController::selectAll(QObject* /*sender*/) { m_view->selectAll(); }
void WsMixerViewController::selectNextChannelStrip(QObject* /*sender*/) { m_view->moveSelection(1, false); }
void WsMixerViewController::selectPreviousChannelStrip(QObject* /*sender*/) { m_view->moveSelection(-1, false); }

void WsMixerViewController::toggleSignalFlow(QObject* /*sender*/)
{
    auto& settings = UserSettings::standard();
    settings.setValue(!settings.boolForKey("ShowSignalFlow"), "ShowSignalFlow");
}

// ---- Adding --------------------------------------------------------------------------------------------------------

qsizetype WsMixerViewController::insertionIndex(const WsAbstractNode& node) const
{
    const auto end = node.countOfNormalChannels();
    const auto selected = &node == m_selectedNode.get() ? m_view->selectionIndexes() : QList<int>();
    if (selected.isEmpty() || selected.last() >= end)
        return end;
    qsizetype index = selected.last();
    const auto isBeforeOthersOfGroup = [&] {
        const auto part = node.objectInChannelsAtIndex(index)->groupingPart();
        return part != WsGroupingPart::None && part != WsGroupingPart::Last;
    };
    while (index + 1 < end && isBeforeOthersOfGroup())
        ++index;
    return index + 1;
}

void WsMixerViewController::openNewChannelPanel(QObject* /*sender*/)
{
    if (m_document && hasOneNode())
        m_newChannelController->openNewChannelSheetForWindowAndDocument(window(), *m_document);
}

void WsMixerViewController::createChannelWithType(WsChannelType type)
{
    const auto node = m_selectedNode;
    if (m_document && hasOneNode() && confirmCreateChannels(*node))
        m_newChannelController->createChannelWithTypeDocumentPerformConfiguration(type, *m_document, true, node);
}

void WsMixerViewController::addAudioChannelStrip(QObject* /*sender*/) { createChannelWithType(WsChannelType::Audio); }
void WsMixerViewController::addAuxChannelStrip(QObject* /*sender*/) { createChannelWithType(WsChannelType::Aux); }

void WsMixerViewController::addInstrumentChannelStrip(QObject* /*sender*/)
{
    createChannelWithType(WsChannelType::Instrument);
}

void WsMixerViewController::addExtInstChannelStrip(QObject* /*sender*/)
{
    createChannelWithType(WsChannelType::ExternalInstrument);
}

bool WsMixerViewController::confirmCreateChannels(const WsAbstractNode& node)
{
    if (node.isPatch())
        return true;
    const auto message = node.isSet() ? tr("Creating a channel strip at the set level.")
                                      : tr("Creating a channel strip at the concert level.");
    const auto scope = node.isSet()
        ? tr("The channel strip you are creating will be active in all the patches in the set.")
        : tr("The channel strip you are creating will be active in all the patches and sets in the concert.");
    const auto mappings =
        tr("Controls mapped to this channel strip will supersede mappings in your patches. You can override these "
           "mappings in an individual patch by creating a mapping for the patch and selecting the \"%1\" checkbox for "
           "the control.")
            .arg(node.isSet() ? tr("Override Set Mapping") : tr("Override Concert Mapping"));
    Alert alert(Alert::Warning, message, scope + " " + mappings);
    alert.setButtons(tr("Create"), tr("Cancel"));
    alert.setDontWarnDefaultsKey("dontWarnAgain_CreateChannelStrip", Alert::Default);
    return alert.runModal() == Alert::Default;
}

// ---- Audio files ---------------------------------------------------------------------------------------------------

bool WsMixerViewController::canCreateChannelsWithAudioFilePathsAtIndexInNode(
    const QStringList& paths, qsizetype index, const WsAbstractNode& node)
{
    return index <= node.countOfNormalChannels() && std::ranges::all_of(paths, canBePlayedBack);
}

void WsMixerViewController::importAudioFiles(QObject* /*sender*/)
{
    if (!hasOneNode())
        return;
    const auto node = m_selectedNode;
    const auto panel =
        fileDialogs::make<FilesAndFoldersPanel>(window(), tr("Import Audio Files"), audioFileFilter(), tr("Import"));
    const auto concert = m_document->concert();
    if (!node->isConcert() && concert->patchCount() > 1) {
        panel->addNote(tr("The song will be in “%1” only. For all patches, click Cancel and then “%2”, the top row of "
                          "the Patch List, before you import it.")
                           .arg(titleOf(*node->engineNode()), concert->name()));
    }
    if (panel->exec() != QDialog::Accepted)
        return;
    const auto chosen = panel->chosen();
    rememberFolderOfSound(chosen.first());
    const auto files = findFiles([chosen] { return audioFilesIn(chosen); }, chosen.first(), window());
    importAudioFilePathsAtIndexInNode(files, insertionIndex(*node), node);
}

// Deferred, so that the other program does not have to wait until the files are read and the user has answered.
bool WsMixerViewController::acceptDropOfAudioFilesWithPathsAtIndex(const QStringList& paths, int index)
{
    m_delayed.perform("importAudioFiles", 0, [this, paths, index, node = m_selectedNode] {
        importAudioFilePathsAtIndexInNode(audioFilesIn(paths), index, node);
    });
    return true;
}

bool WsMixerViewController::importAudioFilePathsAtIndexInNode(
    const QStringList& paths, qsizetype index, const std::shared_ptr<WsAbstractNode>& node)
{
    constexpr int manyFiles = 4;
    if (paths.size() >= manyFiles) {
        Alert alert(Alert::Warning, tr("Adding a large number of audio files"),
            tr("Corvina creates a new channel strip for each audio file you use with a Playback plug-in, requiring "
               "additional memory.\n\nAre you sure you want to continue?"));
        alert.setButtons(tr("Continue"), tr("Cancel"));
        if (alert.runModal() != Alert::Default)
            return false;
    }
    if (!m_document || !node->mixerModel())  // undo may have removed the node meanwhile
        return false;
    const auto playback = QString::fromStdString((resourceFolder() / "Playback.cst").string());
    NewChannelConfiguration configuration;
    QStringList imported;
    Failures failed;
    std::optional<LoadingBar> bar;  // a folder can have thousands
    if (paths.size() >= manyFiles)
        bar.emplace(tr("Importing Audio Files..."));
    for (const auto& path : paths) {
        if (bar && bar->isCancelled())
            break;
        if (bar)
            bar->show(double(imported.size() + failed.size()) / double(paths.size()));
        QString error;
        const auto selected = selectedChannels();
        const bool isPlaying = allOrNothing(*m_document->undoManager(), [&] {
            const auto channel = WsNewChannelController::createChannelWithCSTPathAtIndexInNode(
                playback, std::min(index, node->countOfNormalChannels()), *node, true, configuration, error);
            if (!channel)
                return false;
            if (!channel->loadAudioFileAtPath(path)) {
                error = audioFileProblem(path);
                return false;
            }
            const auto name = QFileInfo(path).completeBaseName();
            channel->setNameIsCustom(name, true);
            m_document->undoManager()->setActionName(
                paths.size() == 1 ? tr("Import “%1”").arg(nameInText(name)) : tr("Import Audio Files"));
            return true;
        });
        if (isPlaying) {
            imported.prepend(path);  // in the order of the strips
            continue;
        }
        failed.append({QFileInfo(path).fileName(), error});
        setSelectedChannels(selected);  // the strip that was taken back had been selected
    }
    bar.reset();
    if (!failed.isEmpty())
        Alert(Alert::Warning, tr("Some audio files could not be imported."), textOf(failed)).runModal();
    warnOfPlayback(imported, window());
    return !imported.isEmpty();
}

// ---- Deleting ------------------------------------------------------------------------------------------------------

bool WsMixerViewController::canDeleteSelectedChannels() const
{
    const auto selected = selectedChannels();
    return !selected.isEmpty() && std::ranges::all_of(selected, [&](const auto& channel) {
        return channel->parent() == m_selectedNode && channel->isDeleteAllowed();
    });
}

void WsMixerViewController::delete_(QObject* /*sender*/)
{
    if (canDeleteSelectedChannels())
        deleteChannels(selectedChannels());
}

void WsMixerViewController::deleteUnusedChannels(QObject* /*sender*/)
{
    if (m_document)
        m_document->concert()->deleteUnusedChannels();
}

bool WsMixerViewController::deleteChannels(const WsChannels& channels)
{
    DeletionQuestions questions(channels.size() > 1);
    const auto node = channels.isEmpty() ? nullptr : channels.first()->parent();
    if (!node)
        return false;
    WsChannels deleted;
    for (const auto& channel : channels) {
        const bool isShared = !channel->isAlias() && (channel->isBus() || channel->isOutput());
        if (const int users = isShared ? channel->signalFlowUseCount() : 0) {
            const auto text = users == 1 ? tr("Channel \"%1\" cannot be deleted because it is in use by %2 channel.")
                                         : tr("Channel \"%1\" cannot be deleted because it is in use by %2 channels.");
            Alert message(Alert::Warning, tr("Can't delete Channel"),
                text.arg(nameInText(channel->name()), QString::number(users)));
            message.setEscapeAnswer(Alert::Escape);
            if (message.runModal() == Alert::Escape)
                return false;
            continue;
        }
        const auto mappings = node->activeParameterMappingsForChannel(*channel).size();
        const auto aliases = channel->isAlias() ? WsChannels() : channel->aliases();
        if (questions.confirmDeletion(*channel, mappings, aliases, channels))
            deleted.append(channel);
        if (questions.areCancelled())
            return false;
    }
    if (!deleted.isEmpty())
        node->deleteChannelsInteractively(deleted, true);
    return !deleted.isEmpty();
}

// ---- The clipboard -------------------------------------------------------------------------------------------------

std::unique_ptr<QMimeData> WsMixerViewController::copyOfSelectedChannels() const
{
    const auto selected = selectedChannels();
    if (!m_document || selected.isEmpty())
        return nullptr;
    try {
        return CopiedChannels::dataOf(selected, *m_document);
    } catch (const ArchiveError& error) {
        Alert(Alert::Warning, tr("The selection cannot be copied."), error.text()).runModal();
        return nullptr;
    }
}

void WsMixerViewController::copy(QObject* /*sender*/)
{
    auto data = copyOfSelectedChannels();
    if (!data)
        return;
    QGuiApplication::clipboard()->setMimeData(data.release());
    CutAliases().keepIn(*m_document);
}

void WsMixerViewController::cut(QObject* /*sender*/)
{
    auto data = copyOfSelectedChannels();
    if (!data)
        return;
    QGuiApplication::clipboard()->setMimeData(data.release());
    const CutAliases aliases(selectedChannels());
    const bool isCut = deleteChannels(selectedChannels());
    (isCut ? aliases : CutAliases()).keepIn(*m_document);
    if (!isCut)
        return;
    m_document->undoManager()->setActionName(tr("Cut Channels"));
}

bool WsMixerViewController::canPasteChannelsAsAliases(bool asAliases) const
{
    const auto copied = hasOneNode() ? CopiedChannels::in(clipboard()) : std::nullopt;
    return copied && copied->canPaste(*m_selectedNode, asAliases);
}

bool WsMixerViewController::pasteChannelsAsAliases(bool asAliases)
{
    return pasteChannels(clipboard(), asAliases, asAliases ? tr("Paste Channels as Aliases") : tr("Paste Channels"));
}

bool WsMixerViewController::pasteChannels(const QMimeData* data, bool asAliases, const QString& actionName)
{
    const auto copied = m_document && hasOneNode() ? CopiedChannels::in(data) : std::nullopt;
    const auto node = m_selectedNode;
    if (!copied || !copied->canPaste(*node, asAliases) || !confirmCreateChannels(*node))
        return false;
    QString problem;
    const bool isPasted = allOrNothing(*m_document->undoManager(), [&] {
        try {
            const auto channels = copied->read(*node, asAliases);
            WsChannelList::Indexes indexes(channels.size());
            std::iota(indexes.begin(), indexes.end(), insertionIndex(*node));
            node->insertChannelsAtIndexesInteractively(channels, indexes, true);
            for (const auto& channel : channels)
                if (channel->isAlias())
                    savedValues::didAddAlias(channel);
            if (copied->isFrom(*m_document))
                CutAliases::of(*m_document).bringBack(channels);
            for (const auto& channel : channels)
                CopiedChannels::ensureIsHeard(*channel, *node, copied->formerGroups(*m_document));
            m_document->undoManager()->setActionName(actionName);
            return true;
        } catch (const ArchiveError& error) {
            problem = error.text();
            return false;
        }
    });
    m_document->compile();
    if (!isPasted)
        Alert(Alert::Warning, tr("Can't create Channel"), problem).runModal();
    return isPasted;
}

void WsMixerViewController::paste(QObject* /*sender*/) { pasteChannelsAsAliases(false); }
void WsMixerViewController::pasteAsAlias(QObject* /*sender*/) { pasteChannelsAsAliases(true); }

void WsMixerViewController::duplicate(QObject* /*sender*/)
{
    // Do not overwrite the clipboard.
    const auto data = copyOfSelectedChannels();
    pasteChannels(data.get(), false, tr("Duplicate Channels"));
}

// ---- Settings ------------------------------------------------------------------------------------------------------

void WsMixerViewController::resetChannelStrip(QObject* /*sender*/)
{
    if (const auto selected = selectedChannels(); selected.size() == 1)
        selected.first()->resetChannelStrip();
}

void WsMixerViewController::saveChannelStripAs(QObject* /*sender*/)
{
    for (const auto& channel : selectedChannels())
        if (channel->hasChannelStripSetting())
            channelStripSaveAction(*channel);
}

void WsMixerViewController::loadAdjacentSetting(bool forwards, QObject* sender)
{
    const auto channel = selectedChannel();
    const auto plugIn = selectedPlugIn();
    if (plugIn)
        forwards ? plugIn->loadNextSetting() : plugIn->loadPreviousSetting();
    else if (channel)
        forwards ? channel->channelStripNextAction(sender) : channel->channelStripPreviousAction(sender);
}

void WsMixerViewController::loadNextSetting(QObject* sender) { loadAdjacentSetting(true, sender); }
void WsMixerViewController::loadPreviousSetting(QObject* sender) { loadAdjacentSetting(false, sender); }

void WsMixerViewController::showOriginal(QObject* /*sender*/)
{
    const auto selected = selectedChannel();
    const auto original = selected ? selected->originalChannel() : nullptr;
    if (!original || !original->parent())
        return;
    m_document->setCurrentNode(original->parent());
    selectChannel(original);
}
