// The mixer pane of the main window. It shows the channel strips of the played node; with the signal flow also those of
// its folders and everything that the sound passes through. It manages the selection, observes the channels, and
// implements the commands for them. Main thread only.
#pragma once

#include <QPointer>
#include <QWidget>
#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

#include "corvina/Source/Mixer/Inspector/ChannelInspectors.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Views/FeedbackPanel.h"
#include "corvina/Source/Mixer/Views/WsMixerDataSource.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observation.h"
#include "platform/ui/Commands.h"

class QMimeData;
class QScrollArea;
class SegmentedProjectHeader;
class WsChannelStripController;
class WsChannelStripEditor;
class WsChannelStripView;
class WsDocument;
class WsMixerRulerView;
class WsMixerView;
class WsNewChannelController;
class WsRadioMenu;

class WsMixerViewController : public QWidget,
                              public CommandValidator,
                              public ChannelInspectors,
                              private WsMixerDataSource {
    Q_OBJECT
public:
    explicit WsMixerViewController(WsDocument* document, QWidget* parent = nullptr);
    ~WsMixerViewController() override;

    SegmentedProjectHeader* header() const { return m_header; }
    WsMixerView* view() const { return m_view; }
    const std::shared_ptr<WsAbstractNode>& selectedNode() const { return m_selectedNode; }

    // ---- Strips ----

    using StripControllers = QList<std::shared_ptr<WsChannelStripController>>;
    // Null for a channel that was never shown, unless `createIfNotExists` is set.
    std::shared_ptr<WsChannelStripController> stripControllerForChannelCreateIfNotExists(
        const std::shared_ptr<WsAbstractChannel>& channel, bool createIfNotExists);
    // Switches the editor that all strips share to this strip, and returns it.
    WsChannelStripEditor& editorForChannelStripDataSource(const WsChannelStripController& strip);

    // ---- Selection ----
    //
    // Each change posts WsDocument::selectionChangedNotification with this controller, followed by a notification of
    // its own. The latter is posted even while the former is deferred.

    struct ChannelSelection {
        StripControllers oldSelectedChannels;
        StripControllers newSelectedChannels;
    };
    static constexpr NotificationName<ChannelSelection> channelSelectionChangedNotification {"ChannelSelectionChanged"};

    struct PlugInSelection {
        std::shared_ptr<DfPlugIn> plugIn;
    };
    // The library should show another plug-in of the selected strip or, with null, the strip's settings.
    static constexpr NotificationName<PlugInSelection> plugInSelectionChangedNotification {
        "Mixer Plug-in Selection Changed Notification"};

    // From left to right.
    StripControllers selectedStripControllers() const;
    WsChannels selectedChannels() const override;
    // The last selected strip, or null.
    std::shared_ptr<WsChannelStripController> selectedStripController() const;
    std::shared_ptr<WsAbstractChannel> selectedChannel() const;
    // The plug-in that the library shows; null for none.
    std::shared_ptr<DfPlugIn> selectedPlugIn() const override;
    // Also scrolls to the last one. Channels that are not shown are ignored.
    void setSelectedChannels(const WsChannels& channels);
    // Ignored if the channel is not shown.
    void selectChannel(const std::shared_ptr<WsAbstractChannel>& channel) override;
    // Selects the layer's channel, and shows which keys play it.
    void showKeyRange(const WsKeyboardLayer& layer);

    // ---- The tuner ----

    // The channel that the tuner receives: the first one with an input in the node itself, or null.
    const std::shared_ptr<WsAbstractChannel>& channelForTuning() const { return m_channelForTuning; }
    bool isTunerEnabled() const;
    // False if the tuner cannot be switched on because no channel has an input. With the setting BypassWhileTuning, the
    // instrument is audible only to the tuner.
    bool setTunerEnabled(bool isOn);

    // For debugging: the mixer also shows the tuner's channel, and the signal flow includes the tuner's inputs and
    // buses.
    void debugSetShowTunerChannel(bool shows);
    void setDebugShouldShowInputChannels(bool shows);
    void setDebugShouldShowBusChannels(bool shows);
    bool debugShouldShowTunerChannel() const { return m_debugShowsTuner; }
    bool debugShouldShowInputChannels() const { return m_debugShowsInputs; }
    bool debugShouldShowBusChannels() const { return m_debugShowsBuses; }

    // ---- Menus: WsMixerViewControllerMenus.cpp ---------------------------------------------------------------------
    //
    // The tag of an item identifies its target: -1 for none, the index for inputs and outputs, and separate ranges of
    // numbers for buses, buses of instruments, and ReWire sources.

    static int tagForIOIndexIsBus(int index, bool isBus);
    // For tags of inputs, outputs and buses.
    static WsChannelRoute getIOIndexFromTag(int tag);
    static int tagForMultiOutputInstrumentAtIndexBusIndex(int instrument, int bus);
    struct InstrumentBus {
        std::shared_ptr<DfPlugIn> instrument;
        int busIndex = 0;
    };
    // `node` is the one for which the menu was made. Empty for other tags, and if the instrument or bus does not exist.
    static std::optional<InstrumentBus> getMultiOutputInstrumentFromTagInNode(int tag, const WsAbstractNode& node);
    static int tagForReWireSourceAtIndex(int index);
    std::optional<int> getReWireSourceIndexFromTag(int tag) const;

    // A submenu of `parent`. For outputs, the names include the auxes that receive the bus.
    WsRadioMenu* makeBussesMenu(QMenu& parent, const MenuAction& action, bool isOutput) const;
    // For auxes, the menu includes the buses of the node's instruments. `sourceAction` is called for these and for
    // ReWire sources.
    std::unique_ptr<WsRadioMenu> makeInputMenuForChannelType(WsChannelType type, int numChannels,
        const WsAbstractNode* node, const MenuAction& action, const MenuAction& sourceAction) const;
    std::unique_ptr<WsRadioMenu> makeOutputMenu(const MenuAction& action) const;
    std::unique_ptr<WsRadioMenu> makeMIDIOutputPortMenu(const MenuAction& action) const;

    // Posted when such menus are outdated: create them again.
    static constexpr NotificationName<> audioInputMenusChangedNotification {"Mixer Audio Input Menus Changed"};
    static constexpr NotificationName<> extInstInputMenusChangedNotification {"Mixer Ext Inst Input Menus Changed"};
    static constexpr NotificationName<> auxInputMenusChangedNotification {"Mixer Aux Input Menus Changed"};
    static constexpr NotificationName<> outputMenuChangedNotification {"Mixer Output Menu Changed"};
    static constexpr NotificationName<> MIDIOutputMenusChangedNotification {"Mixer MIDI Output Menus Changed"};

    // ---- Commands: WsMixerViewControllerCommands.cpp ---------------------------------------------------------------
    //
    // All commands are disabled while several nodes are selected in the patch list.

    // While the user answers a question of a command, a program change can select another node. The strips still go to
    // the node for which the command was given.

    // Asks for confirmation before creating a strip that plays in many patches.
    static bool confirmCreateChannels(const WsAbstractNode& node);
    // Where to insert new strips: after the selected strip or its group, else after all strips of the node.
    qsizetype insertionIndex(const WsAbstractNode& node) const;
    // Deletes channels of one node, which need not be the shown one. Asks first if a channel has mappings or aliases,
    // or if patches are silent without it, and skips buses and outputs that are in use. False if nothing was deleted.
    bool deleteChannels(const WsChannels& channels);

    // Whether the clipboard holds channels that the node can take. pasteChannelsAsAliases() returns false if nothing
    // was pasted; the user then got a message.
    bool canPasteChannelsAsAliases(bool asAliases) const;
    bool pasteChannelsAsAliases(bool asAliases);

    // Whether strips can be created at that position to play these files. The second creates them, starting with the
    // last file.
    static bool canCreateChannelsWithAudioFilePathsAtIndexInNode(
        const QStringList& paths, qsizetype index, const WsAbstractNode& node);
    bool importAudioFilePathsAtIndexInNode(
        const QStringList& paths, qsizetype index, const std::shared_ptr<WsAbstractNode>& node);

    bool validate(const QString& command, QAction& item) override;

    // ---- Offered: Corvina does not call these ----

    // The visible strips, from left to right.
    const StripControllers& stripControllers() const { return m_stripControllers; }

public slots:
    // Lets the user choose the type and number of new strips.
    void openNewChannelPanel(QObject* sender = nullptr);
    void addAudioChannelStrip(QObject* sender = nullptr);
    void addInstrumentChannelStrip(QObject* sender = nullptr);
    void addExtInstChannelStrip(QObject* sender = nullptr);
    void addAuxChannelStrip(QObject* sender = nullptr);
    // Asks the user for files and folders.
    void importAudioFiles(QObject* sender = nullptr);

    // These act on the selected channels.
    void delete_(QObject* sender = nullptr);
    void cut(QObject* sender = nullptr);
    void copy(QObject* sender = nullptr);
    void paste(QObject* sender = nullptr);
    void pasteAsAlias(QObject* sender = nullptr);
    void duplicate(QObject* sender = nullptr);
    void resetChannelStrip(QObject* sender = nullptr);
    void saveChannelStripAs(QObject* sender = nullptr);
    // For the plug-in that the library shows, else for the strip.
    void loadNextSetting(QObject* sender = nullptr);
    void loadPreviousSetting(QObject* sender = nullptr);
    // Selects the original channel of an alias.
    void showOriginal(QObject* sender = nullptr);

    // Deletes outputs and buses of the concert that no strip uses.
    void deleteUnusedChannels(QObject* sender = nullptr);

    void selectAll(QObject* sender = nullptr);
    void selectNextChannelStrip(QObject* sender = nullptr);
    void selectPreviousChannelStrip(QObject* sender = nullptr);
    // Also shows the strips of surrounding nodes, and those that the sound passes through.
    void toggleSignalFlow(QObject* sender = nullptr);

private:
    void makeHeader();
    void makeStrips();
    QMenu* newActionsMenu();
    void addVisibilityItems(QMenu& menu) const;
    void showVisibilityMenu(QPoint globalPosition);

    // The shown node.
    void setSelectedNode(const std::shared_ptr<WsAbstractNode>& node);
    void showNode(const std::shared_ptr<WsAbstractNode>& node);
    StripControllers stripControllersForNode(const std::shared_ptr<WsAbstractNode>& node);
    void recycleChannelStrips();
    void updateVisibleMask();
    void updateRuler();
    WsChannelStripView* viewForChannel(const std::shared_ptr<WsAbstractChannel>& channel) const;
    void jumpToOutputIndexIsBus(int index, bool isBus);

    // Reactions to changes: WsMixerViewControllerUpdates.cpp.
    void observeModel();
    template <typename Details, typename Update>
    void observeStrips(NotificationName<Details> name, Update update);
    void observeNode(WsAbstractNode& node);
    void observeStrip(const std::shared_ptr<WsChannelStripController>& strip);
    void channelKeyChanged(const WsChannelStripController& strip, const QString& key);
    void nodeChannelsChanged(
        const NotificationSender& node, const WsAbstractNode::ChannelsChange& change, bool wereAdded);
    void channelStateChanged(const WsChannelID& channelID, WsChannelStateReason reason);
    void updateBadges();
    void inputsAndOutputsChanged();
    void MIDIConfigurationChanged();
    void clearLevels();

    // For live performance: WsMixerViewControllerOnStage.cpp.
    void audioDidFeedBack();
    void endFeedback(FeedbackPanel::Answer answer);
    void clearFeedback();
    void hintSpecialHandler(qint32 instID, int slot, int parameterIndex);
    void setChannelForTuning(const std::shared_ptr<WsAbstractChannel>& channel);
    void updateTuner();
    void bypassTunedInput(const std::shared_ptr<WsAbstractChannel>& channel);

    // The selection.
    void selectionDidChange();
    void postSelectionChange();
    void deselectAll() override;
    void announceSelection() override { postSelectionChange(); }
    static std::shared_ptr<DfPlugIn> selectedPlugInForStripController(const WsChannelStripController& strip);
    void libraryIndicatorMoved(const WsChannelStripController& strip);
    void openSlavedPluginForStripController(const WsChannelStripController& strip);
    void linkButtonPressed(qint32 instID, int slot);

    // Commands.
    void createChannelWithType(WsChannelType type);
    bool hasOneNode() const;
    bool canDeleteSelectedChannels() const;
    // Null without a selection, or if copying fails; the user then got a message.
    std::unique_ptr<QMimeData> copyOfSelectedChannels() const;
    bool pasteChannels(const QMimeData* data, bool asAliases, const QString& actionName);
    void loadAdjacentSetting(bool forwards, QObject* sender);

    // WsMixerDataSource
    int numberOfChannelStrips() const override { return int(m_stripControllers.size()); }
    std::shared_ptr<WsChannelStripDataSource> channelStripDataSourceAtIndex(int index) const override;
    bool canReorderStripAtIndex(int index) const override;
    bool canMoveStripToIndex(const WsChannelStripDataSource& strip, int index) const override;
    void didMoveStripFromIndexToIndex(int from, int to) override;
    bool canDropCSTsWithPathsAtIndex(const QStringList& paths, int index) const override;
    bool canDropAudioFilesWithPathsAtIndex(const QStringList& paths, int index) const override;
    bool acceptDropOfCSTsWithPathsAtIndex(const QStringList& paths, int index) override;
    bool acceptDropOfAudioFilesWithPathsAtIndex(const QStringList& paths, int index) override;

    const QPointer<WsDocument> m_document;
    std::shared_ptr<WsAbstractNode> m_selectedNode;

    bool m_debugShowsTuner = false;
    bool m_debugShowsInputs = false;
    bool m_debugShowsBuses = false;

    StripControllers m_stripControllers;
    StripControllers m_announcedSelection;
    // Channels that are shown again get their former strip, with its state.
    std::unordered_map<std::shared_ptr<WsAbstractChannel>, std::shared_ptr<WsChannelStripController>> m_knownStrips;
    std::unordered_map<std::shared_ptr<WsChannelStripController>, std::vector<Observation>> m_stripObservations;
    std::unique_ptr<WsChannelStripEditor> m_stripEditor;
    const std::unique_ptr<WsNewChannelController> m_newChannelController;

    SegmentedProjectHeader* m_header;
    WsMixerRulerView* m_rulerView;
    QScrollArea* m_scrollView;
    WsMixerView* m_view;
    std::vector<Observation> m_nodeObservations;
    std::vector<Observation> m_observations;

    std::shared_ptr<WsAbstractChannel> m_channelForTuning;
    WsChannels m_bypassedForTuning;  // all that hear the tuned instrument
    WsChannels m_mutedForFeedback;
    FeedbackPanel m_feedbackPanel;
    DelayedCalls m_delayed;
};
