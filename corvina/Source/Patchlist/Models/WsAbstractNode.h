// A node of the concert tree: the concert, a set or a patch, or the proxy for the layout. It holds channels, and the
// mappings by which the layout's screen controls drive things while the node is played. Main thread only.
//
// Each node has a twin, which the performance engine reads on threads of its own and which holds the node's values. The
// node adds what editing needs: undo, notifications, and the links between channels and mappings. All setters register
// undo, unless noted otherwise.
//
// Made with make<WsPatch>(document). The document owns its nodes. Code that removes a node from the tree and inserts it
// again must hold a shared pointer to it meanwhile.
#pragma once

#include <QColor>
#include <QCoreApplication>
#include <QList>
#include <QPointer>
#include <QSet>
#include <memory>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "corvina/Source/Engine/WsNodeEngine.h"
#include "corvina/Source/Foundation/WsMutableArrayDictionary.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "corvina/Source/Mixer/Models/WsChannelList.h"
#include "corvina/Source/Patchlist/Models/MappingSlots.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/undo/UndoableObject.h"
#include "platform/model/values/Key.h"

class ConcertDocument;
class WsAbstractFolder;
class WsAbstractNode;
class WsChannelBasedParameterMapping;
class WsCorvinaEngine;
class WsMixerModel;

using WsNodes = QList<std::shared_ptr<WsAbstractNode>>;
// The path from the concert down to a node: the index among the children at each level.
using WsNodePath = QList<qsizetype>;

class WsAbstractNode : public UndoableObject {
    Q_GADGET
    Q_PROPERTY(QString name READ name WRITE setName)
    Q_PROPERTY(bool disabled READ disabled WRITE setDisabled)
    Q_PROPERTY(float tempo READ tempo WRITE setTempo)
    Q_PROPERTY(bool hasTempo READ hasTempo WRITE setHasTempo)
    Q_PROPERTY(WsTimeSignature timeSignature READ timeSignature WRITE setTimeSignature)
    Q_PROPERTY(bool hasTimeSignature READ hasTimeSignature WRITE setHasTimeSignature)
    Q_PROPERTY(QString imagePath READ imagePath WRITE setImagePath)
    Q_PROPERTY(bool expanded READ expanded WRITE setExpanded)
    Q_PROPERTY(QVariantList multiOutputInstruments READ multiOutputInstrumentValues)
    Q_PROPERTY(QVariantList effectiveMultiOutputInstruments READ effectiveMultiOutputInstrumentValues)
    Q_DECLARE_TR_FUNCTIONS(WsAbstractNode)

public:
    explicit WsAbstractNode(ConcertDocument* document = nullptr);
    WsAbstractNode(const WsAbstractNode&) = delete;
    ~WsAbstractNode() override;
    void init() override;
    void teardown() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // ---- Notifications, with the node as sender ---------------------------------------------------------------------

    struct ChannelsChange {
        WsChannels channels;
        WsChannelList::Indexes indexes;
        bool isInteractive = false;
    };
    static constexpr NotificationName<ChannelsChange> channelsAddedNotification {"AbstractNodeChannelsAdded"};
    static constexpr NotificationName<ChannelsChange> channelsRemovedNotification {"AbstractNodeChannelsRemoved"};

    struct ChannelMove {
        std::shared_ptr<WsChannelID> channelID;
        qsizetype fromIndex = 0;
        qsizetype toIndex = 0;
    };
    static constexpr NotificationName<ChannelMove> channelMovedNotification {"AbstractNodeChannelMoved"};

    // See signalFlowChannels().
    static constexpr NotificationName<> signalFlowChangedNotification {"AbstractNodeSignalFlowChanged"};

    struct AuxesChange {
        std::shared_ptr<WsAbstractChannel> bus;
    };
    static constexpr NotificationName<AuxesChange> effectiveAuxesChangedNotification {
        "Abstract Node Effective Auxes For Bus Changed"};

    // Posted after every change of what a screen control drives, on the node and on those that inherit it.
    struct EffectiveMappingChange {
        Key identity;
        std::shared_ptr<WsMapping> mapping;  // null if the change does not concern a single mapping
        bool isNewMapping = true;            // false if a mapping was only moved, or its values have changed
    };
    static constexpr NotificationName<EffectiveMappingChange> effectiveMappingChangedNotification {
        "AbstractNodeEffectiveParameterMappingChangedNotification"};

    // A slot has got another mapping, or the empty one; or a mapping was not stored, because the screen control already
    // has it.
    struct SlotMapping {
        Key identity;
        qsizetype slot = 0;
        std::shared_ptr<WsMapping> mapping;
    };
    static constexpr NotificationName<SlotMapping> mappingDidChangeNotification {"Parameter Mapping Did Change"};
    static constexpr NotificationName<SlotMapping> mappingWasSetAgainNotification {"Parameter Mapping Was Set Again"};

    // ---- Its place -------------------------------------------------------------------------------------------------

    ConcertDocument* document() const;
    UndoScope undoScope() const override;
    // Null for a node that leaves the document.
    void setDocument(ConcertDocument* document);
    // Set while the node is in the tree: its channels then belong to the mixer, and its mappings follow them.
    std::shared_ptr<WsMixerModel> mixerModel() const { return m_mixerModel.lock(); }
    virtual void setMixerModel(const std::shared_ptr<WsMixerModel>& mixerModel);
    // Null for the concert, and for a node outside the tree.
    std::shared_ptr<WsAbstractFolder> parent() const { return m_parent.lock(); }
    // Called by folders when they add or remove a child.
    void setParent(const std::shared_ptr<WsAbstractFolder>& parent) { m_parent = parent; }
    void removeFromParent();
    const std::shared_ptr<WsNodeEngine>& engineNode() const { return m_engineNode; }
    void setEngineNode(const std::shared_ptr<WsNodeEngine>& engineNode);
    // The node with the layout's own mappings and settings, which are the defaults of all other nodes.
    virtual std::shared_ptr<WsAbstractNode> defaultsNode() const;

    virtual bool isConcert() const { return false; }
    virtual bool isSet() const { return false; }
    virtual bool isPatch() const { return false; }
    // "Concert", "Set" or "Patch" in the user's language.
    virtual QString localizedTypeName() const = 0;

    // 0 for the concert.
    int depth() const;
    WsNodePath indexPath() const;
    // The node at the end of the path, starting from this node; null if there is none.
    virtual std::shared_ptr<WsAbstractNode> descendantNodeAtIndexPath(const WsNodePath& path);
    // False for the node itself.
    bool isDescendantOfNode(const WsAbstractNode& node) const;
    bool isDescendantOfNodeInArray(const WsNodes& nodes) const;
    // The given nodes without those that are below another given node. The concert is replaced by its children.
    static WsNodes minimumNodeCoverFromNodesInArray(const WsNodes& nodes);
    // The node and all below it; all patches among these.
    virtual WsNodes allNodes() { return {self(this)}; }
    virtual WsNodes patches() { return {}; }
    virtual int patchCount() const { return 0; }

    // The next and previous nodes in the order of the concert, in which a folder comes before its children, and the
    // first node follows the last. typeid(WsPatch) finds patches, typeid(WsSet) finds folders, including the concert.
    // The functions for enabled nodes skip nodes that are disabled themselves. Null when there is none.
    std::shared_ptr<WsAbstractNode> nextNodeOfClass(std::type_index nodeClass) const;
    std::shared_ptr<WsAbstractNode> nextEnabledNodeOfClass(std::type_index nodeClass) const;
    std::shared_ptr<WsAbstractNode> prevEnabledNodeOfClass(std::type_index nodeClass) const;
    static std::type_index engineClassForClass(std::type_index nodeClass);

    // ---- Its values ------------------------------------------------------------------------------------------------

    virtual QString name() const;
    virtual void setName(const QString& name);
    // Gives the node a name that no other node of its class has in the folder: `defaultName`, or `numberedName` with %1
    // replaced by the first free number from 2 up.
    void setUniqueUntitledNameInFolder(
        const WsAbstractFolder& folder, const QString& defaultName, const QString& numberedName);
    // The name in a form that is valid for a file. With digits, patches and sets begin with their number.
    virtual QString exportNameWithNumDigits(int digits) const;

    // True if playing skips the node, because the node or a folder around it is disabled. The concert is never
    // disabled.
    bool disabled() const;
    // Disabling or enabling a folder does the same to everything in it.
    virtual void setDisabled(bool disabled);

    // The effective tempo in beats per minute. Setting 0 does nothing.
    float tempo() const;
    void setTempo(float tempo);
    bool hasTempo() const;
    void setHasTempo(bool hasTempo);
    // The effective time signature.
    WsTimeSignature timeSignature() const;
    void setTimeSignature(WsTimeSignature signature);
    bool hasTimeSignature() const;
    void setHasTimeSignature(bool hasTimeSignature);

    // The path of the node's picture: the chosen one, or else that of the first channel. A missing file is searched for
    // by its name.
    QString imagePath() const;
    void setImagePath(const QString& path);
    // True if the patch list shows the children. Neither this nor the next property registers undo.
    bool expanded() const { return m_isExpanded; }
    void setExpanded(bool expanded);
    QString filePath() const { return m_filePath; }
    void setFilePath(const QString& path) { m_filePath = path; }

    QString description() const override;

    // ---- Its channels ----------------------------------------------------------------------------------------------

    const WsChannels& channels() const { return m_channelList->channels(); }
    qsizetype countOfChannels() const { return m_channelList->countOfChannels(); }
    qsizetype countOfNormalChannels() const { return m_channelList->countOfNormalChannels(); }
    const std::shared_ptr<WsAbstractChannel>& objectInChannelsAtIndex(qsizetype index) const;
    WsChannels objectsInChannelsAtIndexes(const WsChannelList::Indexes& indexes) const;
    // -1 for a channel of another node.
    qsizetype indexOfChannel(const std::shared_ptr<WsAbstractChannel>& channel) const;
    std::shared_ptr<WsAbstractChannel> channelForChannelID(const WsChannelID& id) const;
    qsizetype insertionIndexForChannel(const WsAbstractChannel& channel) const;
    // Passes the name of the first channel to the twin.
    void resetChannelName();
    // The channels that play while the node does: those of the folders around it, and its own.
    WsChannels effectiveChannels() const;
    // The channels through which the node's sound flows.
    const WsChannels& signalFlowChannels() const { return m_signalFlowChannels; }
    // See WsMixerModel::debugAuditSignalFlow().
    bool auditSignalFlow() const;
    // The channels that were selected when the mixer last showed the node.
    const WsChannels& lastSelectedChannels() const { return m_lastSelectedChannels; }
    void setLastSelectedChannels(const WsChannels& channels) { m_lastSelectedChannels = channels; }
    // The first channel with an input that can be tuned; null if there is none.
    std::shared_ptr<WsAbstractChannel> channelForTuning() const;

    // Functions that change the channels. `interactively`: the user does it by hand. Indexes are in ascending order,
    // and refer to the longer list: after adding, or before removing.
    virtual bool canAddChannelsOfTypeInteractively(WsChannelType type, bool interactively) const;
    void insertChannelsAtIndexesInteractively(
        const WsChannels& channels, const WsChannelList::Indexes& indexes, bool interactively);
    void insertChannelAtIndexInteractively(
        const std::shared_ptr<WsAbstractChannel>& channel, qsizetype index, bool interactively);
    void addChannelInteractively(const std::shared_ptr<WsAbstractChannel>& channel, bool interactively);
    // A removed channel still exists, and can be inserted again; a deleted one is also gone from the mixer.
    void removeChannelsAtIndexesInteractively(const WsChannelList::Indexes& indexes, bool interactively);
    void removeChannelAtIndexInteractively(qsizetype index, bool interactively);
    void removeChannelInteractively(const std::shared_ptr<WsAbstractChannel>& channel, bool interactively);
    void deleteChannelsAtIndexesInteractively(const WsChannelList::Indexes& indexes, bool interactively);
    void deleteChannelAtIndexInteractively(qsizetype index, bool interactively);
    void deleteChannelsInteractively(const WsChannels& channels, bool interactively);
    void deleteAllChannelsInteractively(bool interactively);
    bool canMoveChannelToIndex(const WsAbstractChannel& channel, qsizetype index) const;
    void moveChannelToIndex(const std::shared_ptr<WsAbstractChannel>& channel, qsizetype index);

    // The auxes that take their input from a bus: those of the node; and those together with the auxes of the folders
    // around it, nearest first. Changes of the second list post effectiveAuxesChangedNotification.
    WsChannels auxesForBus(const WsAbstractChannel& bus) const;
    WsChannels effectiveAuxesForBus(const WsAbstractChannel& bus) const;
    WsMutableArrayDictionary<std::shared_ptr<WsAbstractChannel>> effectiveAuxesByInputBus() const;
    // Creates an aux for a bus that has none. Returns false, with the reason in `error`, if that fails.
    bool ensureAuxExistsForBus(const std::shared_ptr<WsAbstractChannel>& bus, QString* error = nullptr);

    // The instruments with several outputs: those of the node; and those together with the ones of its parent, but not
    // of folders further up.
    const std::vector<std::shared_ptr<DfPlugIn>>& multiOutputInstruments() const { return m_multiOutputInstruments; }
    const std::vector<std::shared_ptr<DfPlugIn>>& effectiveMultiOutputInstruments() const
    {
        return m_effectiveMultiOutputInstruments;
    }

    // True if any channel plays its saved settings in place of the edited ones; and true if the user can switch to
    // that.
    bool compareActive() const;
    void setCompareActive(bool active);
    bool compareEnabled() const;

    // The layers that a keyboard plays: those of the node; and those together with the layers of the folders around it.
    WsKeyboardLayers keyboardLayersForIndex(int keyboardIndex) const;
    WsKeyboardLayers effectiveKeyboardLayersForIndex(int keyboardIndex) const;
    // The colour that a new layer gets.
    QColor leastUsedLayerColor() const;

    // ---- What screen controls drive --------------------------------------------------------------------------------
    //
    // A screen control has a list of mappings on each node. The user sees slots, of which some are empty; without any
    // mapping there is one empty slot. In functions named "virtual" indexes count slots, in all others only mappings.

    WsMappings parameterMappingsForPluginIdentity(const Key& identity) const;
    // Null past the end.
    std::shared_ptr<WsMapping> mappingForPluginIdentityAtIndex(const Key& identity, qsizetype index) const;
    // Empty slots hold the empty mapping.
    WsMappings virtualMappingsForPluginIdentity(const Key& identity) const;
    std::shared_ptr<WsMapping> virtualMappingForPluginIdentityAtIndex(const Key& identity, qsizetype slot) const;
    // Effective mappings: own or inherited.
    WsMappings effectiveParameterMappingsForPluginIdentity(const Key& identity) const;
    bool effectiveParameterMappingExistsForPluginIdentity(const Key& identity) const;
    bool effectiveParameterMappingExistsInParentForIdentity(const Key& identity) const;
    // True if the inherited mappings are in force here. They also are if the user overrides them but has not stored a
    // mapping yet.
    bool isParentMappingInForceForIdentity(const Key& identity) const;
    // Makes the inherited mappings this node's own, so that they stay in force when it gets another one.
    void takeOverParentMappingsForIdentity(const Key& identity);
    KeySet effectiveMappedPluginIdentities() const;
    bool overrideParentMappingForIdentity(const Key& identity) const;
    // True if the node's own mappings are in force.
    bool parameterMappingActiveForIdentity(const Key& identity) const;
    // The node whose setting is in force here, for a screen control with the given description: the identity under
    // "WsPluginObjectIdentityKey" and, for a setting that is no mapping, its key under
    // "WsPluginObjectPrimaryLookupKey". Null if the setting comes from the layout, or there is none.
    std::shared_ptr<WsAbstractNode> nodeOverridingForObjectType(const QVariantMap& objectType);
    // The screen controls that have the mapping on this node.
    KeySet pluginIdentitiesForParameterMapping(const std::shared_ptr<WsMapping>& mapping) const;
    // The mappings that drive one of the node's channels; the second without screen controls that the layout has no
    // more, the third with their places among the screen control's mappings.
    WsMappingsByIdentity parameterMappingsForChannel(const WsAbstractChannel& channel) const;
    WsMappingsByIdentity activeParameterMappingsForChannel(const WsAbstractChannel& channel) const;
    WsMappingsByIndex parameterMappingsByIndexForChannel(const WsAbstractChannel& channel) const;
    WsMappingsByIndex parameterMappingsByIndexForChannelID(const WsChannelID& id) const;

    // Puts a mapping into a slot, and replaces the one there. A mapping that the screen control already has is not
    // stored twice; instead, mappingWasSetAgainNotification is posted.
    virtual void setMappingAtIndexForPluginIdentity(
        const std::shared_ptr<WsMapping>& mapping, qsizetype slot, const Key& identity);
    // Fills an empty slot, or inserts a new one before a mapping.
    virtual void insertParameterMappingAtVirtualIndexForPluginIdentity(
        const std::shared_ptr<WsMapping>& mapping, qsizetype slot, const Key& identity);
    // Empties a slot, or removes an empty one other than the first. A screen control that never had empty slots loses
    // the slot with its mapping.
    virtual void removeVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity);
    void newVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity);
    // Deletes a slot only if it is empty.
    void deleteVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity);
    void moveVirtualMappingAtIndexToIndexForPluginIdentity(qsizetype from, qsizetype to, const Key& identity);
    // Removes the mapping and always leaves an empty slot.
    virtual void convertToVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity);
    void removeAllParameterMappingsForPluginIdentity(const Key& identity);
    // Removes the mapping from this node and from all folders around it.
    void removeParameterMapping(const std::shared_ptr<WsMapping>& mapping);
    // Changes several screen controls at once. Null removes the mapping at that index.
    void setParameterMappingsByIndexForPluginIdentities(const WsMappingsByIndex& mappings);
    void addParameterMappingsByIndexForPluginIdentities(const WsMappingsByIndex& mappings);
    void removeParameterMappingsForPluginIdentities(const WsMappingsByIdentity& mappings);

    // Notifies observers that the effective mappings of a screen control have changed, here and on the nodes that
    // inherit them. The mapping is null if the change does not concern a single one.
    virtual void parameterMappingDidChangeForPluginIdentity(
        const std::shared_ptr<WsMapping>& mapping, const Key& identity);
    // Removes screen controls that no longer exist in the layout, and gives each slot a mapping of its own. For a node
    // that was just read. Does not register undo.
    void optimizeNode();

    // ---- Archives --------------------------------------------------------------------------------------------------
    //
    // A plain archive holds a node with all below it. In a split one each node has a package of its own. Reading throws
    // ArchiveError for anything that cannot be read: no part of a concert is skipped silently.

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;
    void encodeWithSplitCoder(Coder& coder) const;
    // Reads a node from the package that is open.
    static std::shared_ptr<WsAbstractNode> decodeNodeWithSplitCoder(Coder& coder);
    static void encodeNodesWithCoder(const WsNodes& nodes, Coder& coder);
    static WsNodes decodeNodesWithCoder(Coder& coder);
    // The names of the packages that a folder's archive lists for its children, in their order.
    static QStringList decodePackageNames(Coder& coder);

    // ---- Offered: Corvina does not call these ----

    void addChannelsInteractively(const WsChannels& channels, bool interactively);
    void deleteChannelInteractively(const std::shared_ptr<WsAbstractChannel>& channel, bool interactively);
    // The screen controls for which the mapping is in force here.
    KeySet effectivePluginIdentitiesForParameterMapping(const std::shared_ptr<WsMapping>& mapping) const;
    void setParameterMappingsForPluginIdentity(const WsMappings& mappings, const Key& identity);
    void removeParameterMappingsByIndexForPluginIdentities(const WsMappingsByIndex& mappings);

protected:
    // A value that the twin stores, as the field of a change().
    template <typename Twin, typename Getter, typename Parameter>
    auto inTwin(Getter getter, void (Twin::*setter)(Parameter)) const
    {
        return storedIn(static_cast<Twin&>(*m_engineNode), getter, setter);
    }

    // The node's own part of description().
    virtual QString basicDescription() const;

    // Called after the node has been added to its document, and before it leaves the document.
    virtual void didEnterDocument();
    virtual void willLeaveDocument();
    // Called before undo or redo changes a mapping.
    virtual void willRestoreMappings() {}

    // Folders call these functions of their children.
    friend class WsAbstractFolder;
    virtual int returnNextAndResetPatchNumberTo(int number) { return number; }
    virtual void updateEffectiveMultiOutputInstruments();
    virtual void effectiveAuxesChangedForBus(
        const std::shared_ptr<WsAbstractChannel>& bus, const WsChannels& oldAuxes, const WsChannels& newAuxes);
    // Adds the number of layers of each colour, in this node and in those below it.
    using ColorCounts = QHash<QRgb, int>;
    virtual void countLayerColors(ColorCounts& counts) const;

private:
    std::shared_ptr<WsCorvinaEngine> engine() const;
    // To be called after a change that the stage or the engine must follow.
    void updateEngine() const;
    // To be called after a change that affects only names on the stage. Unlike updateEngine(), it does not cancel a
    // change of patch that waits until the keys are released.
    void updateNames() const;
    std::shared_ptr<WsAbstractNode> nodeOfTwin(const std::shared_ptr<WsNodeEngine>& twin) const;
    template <typename Details>
    void post(NotificationName<Details> name, NotificationDetails<Details> details = NoDetails())
    {
        NotificationCenter::defaultCenter().post(name, this, std::move(details));
    }
    void setOwnDisabled(bool disabled);
    QVariantList multiOutputInstrumentValues() const;
    QVariantList effectiveMultiOutputInstrumentValues() const;

    // Channels.
    void enterMixer();
    void leaveMixer();
    void observeChannel(const std::shared_ptr<WsAbstractChannel>& channel);
    void ignoreChannel(const std::shared_ptr<WsAbstractChannel>& channel);
    void channelNameChanged(const WsAbstractChannel& channel);
    void updateChannelPlacement();
    void updateMultiOutputInstruments();
    bool isPlayingNow() const;
    void addAux(const std::shared_ptr<WsAbstractChannel>& aux, const WsChannels& inputChannels);
    void removeAux(const std::shared_ptr<WsAbstractChannel>& aux, const WsChannels& inputChannels);
    void insertLayer(const WsAbstractChannel& channel);
    void removeLayer(const WsAbstractChannel& channel);
    void keyboardLayerChanged(const WsKeyboardLayer& layer) const;
    // Update the signal flow: for the given channels, and for all that the node's own channels reach. Return true if
    // the list of channels has changed.
    bool countSignalFlowIn(const WsChannels& channels);
    bool countSignalFlowOut(const WsChannels& channels);
    bool countSignalFlowInOf(const WsChannels& ownChannels);
    bool countSignalFlowOutOf(const WsChannels& ownChannels);
    void signalFlowOfChannelChanged(const WsAbstractChannel::ConnectionChange& change);

    // Mappings.
    MappingSlots slotsForIdentity(const Key& identity) const;
    // Registers undo; returns true if something changed.
    bool changeSlots(MappingSlots controlSlots, const Key& identity, const QString& actionName);
    // The same for the mappings alone. The empty slots keep their positions.
    void changeMappings(const WsMappings& mappings, const Key& identity);
    void storeSlots(const MappingSlots& controlSlots, const Key& identity);
    void exchangeChannelMappingsAfterCopying();
    void restoreSlots(const MappingSlots& controlSlots, const Key& identity);
    void postSlotChange(qsizetype slot, const Key& identity);
    void mappingsDidChange(const WsMappingsByIndex& mappings);
    void inheritedMappingDidChange(const std::shared_ptr<WsMapping>& mapping, const Key& identity);
    WsMappingsByIdentity channelMappings() const;
    std::shared_ptr<WsAbstractChannel> channelOf(const WsChannelBasedParameterMapping& mapping) const;
    void setChannelMappingsAwake(bool areAwake);
    void followAllMappings();
    void followMapping(const std::shared_ptr<WsMapping>& mapping);
    void forgetMapping(const std::shared_ptr<WsMapping>& mapping);
    void showAgain(const std::shared_ptr<WsMapping>& mapping) const;

    QPointer<ConcertDocument> m_document;
    std::weak_ptr<WsMixerModel> m_mixerModel;
    std::weak_ptr<WsAbstractFolder> m_parent;
    std::shared_ptr<WsNodeEngine> m_engineNode;
    QString m_imagePath;
    QString m_filePath;
    bool m_isExpanded = false;
    bool m_wasCopiedOrImported = false;

    std::shared_ptr<WsChannelList> m_channelList;
    WsChannels m_lastSelectedChannels;
    std::unordered_map<std::shared_ptr<WsAbstractChannel>, std::vector<Observation>> m_channelObservations;
    WsChannels m_signalFlowChannels;
    std::unordered_map<std::shared_ptr<WsAbstractChannel>, Observation> m_signalFlowObservations;
    QHash<Key, int> m_signalFlowCounts;  // how many times each channel is reached, by its identity
    std::vector<std::shared_ptr<DfPlugIn>> m_multiOutputInstruments;
    std::vector<std::shared_ptr<DfPlugIn>> m_effectiveMultiOutputInstruments;
    WsMutableArrayDictionary<std::shared_ptr<WsAbstractChannel>> m_auxesByInputBus;

    QHash<Key, MappingSlots::Positions> m_virtualMappings;  // the empty slots, where there have ever been some
    std::unordered_map<std::shared_ptr<WsMapping>, Observation> m_mappingObservations;  // of those that drive channels
    bool m_areChannelMappingsAwake = false;
    bool m_isMovingMapping = false;
};
