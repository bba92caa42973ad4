// A channel of the mixer. Nodes of the concert hold instruments, audio channels and auxes; all other channels belong to
// the mixer model. Main thread only, unless noted otherwise.
//
// The sound comes from a strip in the engine framework, which holds values, routing and plug-ins. A channel without a
// strip keeps its name, keyboard layer and MIDI settings; it has no plug-ins, inputs or outputs, and is silent. An
// alias shares everything but its position with its original channel, and notifications of one are posted for both.
//
// Setters can be undone. ChannelParameters.h has the units of all values.
#pragma once

#include <QColor>
#include <QCoreApplication>
#include <QList>
#include <QPointer>
#include <any>
#include <functional>
#include <memory>
#include <optional>

#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "pelionpro/core/PnTypes.h"
#include "platform/model/undo/UndoableObject.h"
#include "platform/model/values/Guarded.h"

class ChannelStripSetting;
class ConcertDocument;
class DfPlugIn;
class QPointF;
class WsAbstractChannel;
class WsAbstractNode;
class WsMixerModel;
enum class WsChannelStateReason;
struct PnSend;
struct PnSlotMove;
struct PnStripInput;
struct PnStripOutput;

using WsChannels = QList<std::shared_ptr<WsAbstractChannel>>;

// One end of a connection: an input or output of the audio device, or a bus. -1 for none.
struct WsChannelRoute {
    qint32 index = -1;
    bool isBus = false;

    bool operator==(const WsChannelRoute&) const = default;
};

// How the mixer draws grouped channels that stand side by side.
enum class WsGroupingPart { None = 0, Inner = 1, First = 2, Last = 3 };

class WsAbstractChannel : public UndoableObject {
    Q_GADGET
    Q_PROPERTY(QString name READ name WRITE setName)
    Q_PROPERTY(QColor color READ color WRITE setColor)
    Q_PROPERTY(int iconID READ iconID WRITE setIconID)
    Q_PROPERTY(int longVolume READ longVolume WRITE setLongVolume)
    Q_PROPERTY(float floatVolume READ floatVolume)
    Q_PROPERTY(int intPan READ intPan WRITE setIntPan)
    Q_PROPERTY(float floatPan READ floatPan)
    Q_PROPERTY(int expression READ expression WRITE setExpression)
    Q_PROPERTY(bool muted READ isMuted WRITE setMuted)
    Q_PROPERTY(bool isMuted READ isMuted)
    Q_PROPERTY(bool soloed READ isSoloed WRITE setSoloed)
    Q_PROPERTY(bool isSoloed READ isSoloed)
    Q_PROPERTY(int numChannels READ numChannels WRITE setNumChannels)
    Q_PROPERTY(bool isChannelStripDirty READ isChannelStripDirty)
    Q_PROPERTY(bool isFeedbackProtectionEnabled READ isFeedbackProtectionEnabled WRITE setFeedbackProtectionEnabled)
    Q_PROPERTY(int numUsedPlugInSlots READ numUsedPlugInSlots)
    Q_PROPERTY(int numUsedSendSlots READ numUsedSendSlots)
    Q_PROPERTY(int numUsedMultiOutputs READ numUsedMultiOutputs)
    Q_PROPERTY(ObjectRef keyboardLayer READ keyboardLayer)
    Q_PROPERTY(ObjectRef multiOutputInstrument READ multiOutputInstrumentValue)
    Q_PROPERTY(WsMIDIPortReference MIDIOutputPort READ MIDIOutputPort WRITE setMIDIOutputPort)
    Q_PROPERTY(int MIDIOutputChannel READ MIDIOutputChannel WRITE setMIDIOutputChannel)
    Q_PROPERTY(int MIDIOutputProgram READ MIDIOutputProgram WRITE setMIDIOutputProgram)
    Q_PROPERTY(bool shouldFilterPitchBend READ shouldFilterPitchBend WRITE setShouldFilterPitchBend)
    Q_PROPERTY(bool shouldFilterSustain READ shouldFilterSustain WRITE setShouldFilterSustain)
    Q_PROPERTY(bool shouldFilterModulation READ shouldFilterModulation WRITE setShouldFilterModulation)
    Q_PROPERTY(bool shouldFilterExpression READ shouldFilterExpression WRITE setShouldFilterExpression)
    Q_PROPERTY(bool shouldFilterAftertouch READ shouldFilterAftertouch WRITE setShouldFilterAftertouch)
    Q_PROPERTY(int controllerTransformIn READ controllerTransformIn WRITE setControllerTransformIn)
    Q_PROPERTY(int controllerTransformOut READ controllerTransformOut WRITE setControllerTransformOut)
    Q_PROPERTY(TransformGraph transformGraphControlPoints READ transformGraphControlPoints
            WRITE setTransformGraphControlPoints)
    Q_DECLARE_TR_FUNCTIONS(WsAbstractChannel)

public:
    explicit WsAbstractChannel(const std::shared_ptr<WsChannelID>& channelID = nullptr);
    ~WsAbstractChannel() override;
    void init() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // ---- Notifications, with the channel and each of its aliases as sender ------------------------------------------

    static constexpr NotificationName<> sourceChangedNotification {"Channel Source Changed Notification"};
    static constexpr NotificationName<> numLevelsChangedNotification {"Channel Num Levels Changed Notification"};
    static constexpr NotificationName<> latencyChangedNotification {"Channel Latency Changed Notification"};
    // The channel EQ was added, removed or moved, or its curve has changed.
    static constexpr NotificationName<> EQChangedNotification {"Channel EQ Changed Notification"};
    static constexpr NotificationName<> EQParamChangedNotification {"Channel EQ Param Changed Notification"};
    static constexpr NotificationName<> keyboardLayerChangedNotification {
        "Channel Keyboard Layer Changed Notification"};
    static constexpr NotificationName<> didUpdateMIDIOutputNotification {"Channel Did Update MIDI Output Notification"};

    // For "isChannelStripDirty": also posted when the setting has another title or file.
    static constexpr NotificationName<> stripDirtyNotification {"ChannelStripDirty Notification"};
    // The channel has switched between its saved and its edited sound, or can do so from now on.
    static constexpr NotificationName<> resetCompareToggledNotification {"Reset/Compare Toggled Notification"};

    struct SlotChange {
        int slot = 0;
    };
    static constexpr NotificationName<SlotChange> insertChangedNotification {"Channel Insert Changed Notification"};
    // sendOutputChangedNotification: a send has another bus, or the bus has another name. The second is posted for its
    // volume, mode and mute.
    static constexpr NotificationName<SlotChange> sendOutputChangedNotification {
        "Channel Send Output Did Change Notification"};
    static constexpr NotificationName<SlotChange> sendPropertyChangedNotification {
        "Channel Send Property Changed Notification"};

    // The complete lists of inputChannels() or signalFlowChannels(), before and after.
    struct ConnectionChange {
        WsChannels oldChannels;
        WsChannels newChannels;
        bool isNewMapping = false; // a send has another bus, so other values can be mapped
    };
    static constexpr NotificationName<ConnectionChange> inputChangedNotification {"Channel Input Changed Notification"};
    static constexpr NotificationName<ConnectionChange> signalFlowChangedNotification {
        "ChannelSignalFlowChangedNotification"};

    // ---- Identity --------------------------------------------------------------------------------------------------

    // Always returns the same object, so ids can be compared by pointer.
    const std::shared_ptr<WsChannelID>& channelID() const { return m_channelID; }
    WsChannelType type() const { return m_channelID->type(); }
    qint32 index() const { return m_channelID->index(); }
    // Unique; an alias returns that of its original channel.
    const QString& UUID() const { return m_uuid; }
    // Call if the archived UUID belongs to another channel. Aliases get the same one.
    void renewUUID();
    // The number of the strip in the engine framework; -1 without a strip. Any thread.
    qint32 instID() const { return m_channelEngine->instID; }
    // The engine's side of the channel, which aliases share with their channel.
    const std::shared_ptr<WsChannelEngine>& channelEngine() const { return m_channelEngine; }
    virtual bool isAlias() const { return false; }
    // The original channel of an alias; any other channel returns itself.
    virtual std::shared_ptr<WsAbstractChannel> originalChannel() { return self(this); }
    bool isAliasWithoutChannel() { return isAlias() && originalChannel().get() == this; }
    // The aliases that are in nodes.
    WsChannels aliases() const;
    int countOfAliases() const { return int(aliases().size()); }
    bool canCreateAlias() const { return !isAlias() && !WsChannelTypeIsGlobal(type()) && parent(); }
    // The identity for the next alias.
    std::shared_ptr<WsChannelID> newAliasID() const;
    // Below 0, 0 or above 0: compares the identities.
    int compare(const WsAbstractChannel& other) const { return m_channelID->compare(*other.m_channelID); }

    // The type of channel, and what this type supports.
    bool isSoftware() const { return type() == WsChannelType::Instrument; }
    bool isInput() const { return type() == WsChannelType::Input || type() == WsChannelType::OtherInput; }
    bool isBus() const { return type() == WsChannelType::Bus; }
    bool isOutput() const { return type() == WsChannelType::Output; }
    bool isMaster() const { return type() == WsChannelType::Master; }
    bool isAux() const { return type() == WsChannelType::Aux; }
    bool isExtInst() const { return type() == WsChannelType::ExternalInstrument; }
    bool hasAudioInput() const { return ::hasAudioInput(type()); }
    bool hasBusInput() const { return ::hasBusInput(type()); }
    bool hasReWireInput() const { return ::hasReWireInput(type()); }
    bool hasInputStream() const { return ::hasInputStream(type()); }
    bool hasMIDIInput() const { return ::hasMIDIInput(type()); }
    bool hasAudioOutput() const { return ::hasAudioOutput(type()); }
    bool hasSends() const { return ::hasSends(type()); }
    bool hasExpression() const { return ::hasExpression(type()); }
    bool hasControllerTransform() const { return ::hasControllerTransform(type()); }
    bool hasChannelStripSetting() const { return ::hasChannelStripSetting(type()); }
    // Whether the instrument in the first slot plays without MIDI, or follows the concert's tuning.
    bool ignoresMIDIInput() const;
    bool hasTuning() const;

    // ---- Document and node -----------------------------------------------------------------------------------------
    //
    // All of these are set by the node that holds the channel.

    ConcertDocument* document() const;
    void setDocument(ConcertDocument* document);
    std::shared_ptr<WsAbstractNode> parent() const { return m_parent.lock(); }
    void setParent(const std::shared_ptr<WsAbstractNode>& node) { m_parent = node; }
    int indexInParent() const { return m_indexInParent; }
    void setIndexInParent(int index) { m_indexInParent = index; }
    WsGroupingPart groupingPart() const { return m_groupingPart; }
    void setGroupingPart(WsGroupingPart part) { m_groupingPart = part; }

    // ---- Appearance ------------------------------------------------------------------------------------------------

    // A name that is not custom is replaced by that of the next setting or plug-in. The keyboard layer has the same
    // name and colour. Reading the name is thread-safe.
    QString name() const { return m_shared->name; }
    void setName(const QString& name) { setNameIsCustom(name, true); }
    void setNameIsCustom(const QString& name, bool isCustom);
    bool isNameCustom() const { return m_shared->isNameCustom; }
    QColor color() const { return m_shared->color; }
    void setColor(const QColor& color);
    int iconID() const { return m_shared->iconID; }
    void setIconID(int iconID);
    // The name of the type with the channel's number, or the numbers of the two device channels: "Aux 1", "Out 3-4".
    QString labelAbbreviated(bool abbreviated) const;

    // ---- Sound -----------------------------------------------------------------------------------------------------
    //
    // Changes are applied at once, without clicks. Values can also change while playing, with the same notifications.
    // Reading is thread-safe.

    qint32 longVolume() const;
    void setLongVolume(qint32 volume);
    float floatVolume() const;  // position of the fader, from 0 to 1
    int intPan() const;
    void setIntPan(int pan);
    float floatPan() const;     // from -1 to 1
    int expression() const;
    void setExpression(int expression);
    // Both are kept while the channel is inactive, but it then silences no other channel.
    bool isMuted() const { return m_shared->isMuted; }
    void setMuted(bool muted);
    bool isSoloed() const { return m_shared->isSoloed; }
    void setSoloed(bool soloed);
    // The current value of the strip for a BaseplateParameter. When a mute or solo is changed by playing, isMuted() and
    // isSoloed() follow a little later, when the main thread is notified.
    qint32 parameter(qint32 index) const;
    // Call when a value of the strip was changed by anything but these setters.
    void parameterDidChange(qint32 parameter);

    // 1 for mono, 2 for stereo. Numbers that the strip does not support are ignored. Reading is thread-safe.
    int numChannels() const;
    void setNumChannels(int count);

    // A channel is active while its node is played. Activating it takes effect at once. When deactivated, it lets its
    // notes ring out and sleeps after the number of seconds in the user's setting "fadeOutInactivePatches", or falls
    // silent at once with `silencesAtOnce`. For an alias this applies to the original channel. Cannot be undone.
    bool isActive() const { return m_shared->isActive; }
    virtual void setActiveState(bool isActive, bool silencesAtOnce = false);

    // For an inactive channel whose input an active channel uses now: fades out the input, while its effects ring out.
    // Lasts until the channel is active again.
    void yieldInput();

    // Meters; 1 is full scale. Peaks are those of the last two seconds. Any thread.
    int numLevels() const;
    float levelAtIndex(int index) const;
    float peakLevelAtIndex(int index) const;
    float inputLevelAtIndex(int index) const;
    float peakInputLevelAtIndex(int index) const;
    // Resets the peaks.
    void clearLevels();
    // The latency of the plug-ins.
    float msecProcessingDelay() const;

    // ---- Routing ----------------------------------------------------------------------------------------------------
    //
    // Inputs, outputs and buses get a channel of their own as soon as they are selected here. A route to something that
    // the device or the instrument does not have is silent, and works again when that is back.

    // A channel has at most one source: setting one clears those of other kinds.
    //
    // Empty without an input, and for channels that cannot have one.
    virtual std::optional<WsChannelRoute> getInputIndex() const;
    virtual void setInputIndexIsBus(qint32 index, bool isBus);
    // Whether the input is this bus, as it is for the aux of a group.
    bool hearsBus(qint32 index) const;
    // The instrument that feeds an aux, and the output bus used, from 1 on. Null also while that instrument is missing.
    virtual std::shared_ptr<DfPlugIn> getSourceInstrument(int* outBusIndex = nullptr) const;
    // `instrument` is the multiOutputInstrument() of a channel, or null for none. False if it does not have this bus.
    bool setSourceInstrument(const std::shared_ptr<DfPlugIn>& instrument, int busIndex);
    // There are no ReWire sources on this system: -1 is the only index, and the setter refuses all others.
    qint32 reWireSourceIndex() const { return -1; }
    bool setReWireSourceIndex(qint32 index) { return hasReWireInput() && index == -1; }
    // The name of the instrument's bus, such as "Inst 1 3-4". It is kept if the instrument is removed; empty for other
    // sources.
    QString sourceName() const { return m_shared->sourceName; }
    // Whether that bus exists and has as many channels as this channel.
    bool isSourceValid() const;
    // Reasons for muting the input; the tuner still receives it. Each caller clears only its own reason. Undo and saved
    // settings include only the reason Setting. The change itself cannot be undone.
    enum class InputBypass : unsigned { Setting = 1, Tuner = 2, Feedback = 4 };
    bool isBypassingInput() const { return m_shared->inputBypasses != 0; }
    bool isBypassingInput(InputBypass reason) const { return m_shared->inputBypasses & unsigned(reason); }
    void setBypassingInput(bool bypasses, InputBypass reason = InputBypass::Setting);

    // The inputs of a protected channel are monitored for feedback, which the document announces. A detection is stored
    // in the input channels until it is cleared there; other channels return that of their inputs.
    bool isFeedbackProtectionEnabled() const { return m_shared->isFeedbackProtected; }
    void setFeedbackProtectionEnabled(bool isEnabled);
    bool isFeedbackDetected() const;
    void setFeedbackDetected(bool isDetected);
    // Whether the input is audible and unprotected, and so could feed back.
    bool isFeedbackPossible() const;
    // For tests: makes the channel's input report feedback.
    void debugSimulateFeedback();

    // Index -1 means no output. Empty for channels whose output is fixed.
    std::optional<WsChannelRoute> getOutputIndex() const;
    bool setOutputIndexIsBus(qint32 index, bool isBus, QString* error = nullptr);

    // Sends. The setters return false and change nothing for a slot or a bus that does not exist.
    int numSendSlots() const { return hasSends() ? sendSlotCount : 0; }
    // The number of slots up to the last one that has a bus.
    int numUsedSendSlots() const;
    // The index of the bus, or -1.
    qint32 sendOutputIndexForSlot(int slot) const;
    bool setSendOutputIndexForSlot(qint32 bus, int slot, QString* error = nullptr);
    float sendVolumeForSlot(int slot) const; // any thread
    bool setSendVolumeForSlot(float volume, int slot);
    SendMode sendModeForSlot(int slot) const;
    bool setSendModeForSlot(SendMode mode, int slot);
    bool sendIsMutedForSlot(int slot) const; // any thread
    bool setSendMutedForSlot(bool muted, int slot);

    // If set, sending the output or a send to a bus without an aux creates one, in the same step of undo. If there can
    // be no more auxes, those setters return false with the reason. Always set for channels that were loaded.
    void setShouldCreateSignalFlowAuxes(bool creates) { m_shared->shouldCreateSignalFlowAuxes = creates; }
    // The name that the user knows: that of the aux if exactly one receives this bus here, else that of the bus.
    QString nameForOutputBusAtIndex(qint32 index) const;

    // The instrument in slot 0 if it has more than one output bus, else null. Returns the plug-in itself, not a copy.
    std::shared_ptr<DfPlugIn> multiOutputInstrument() const { return m_shared->multiOutputInstrument; }
    // The number of output buses including the main one, and those that feed auxes, in ascending order.
    int numMultiOutputs() const;
    QList<int> usedMultiOutputMask() const;
    int numUsedMultiOutputs() const { return int(usedMultiOutputMask().size()); }

    // ---- Signal flow ------------------------------------------------------------------------------------------------
    //
    // Which auxes receive a bus depends on the node. So an alias has its own signal flow.

    // The channels that feed the input.
    virtual WsChannels inputChannels() const;
    // The neighbours in the signal flow, once for each connection: the destinations of the sends, the channels that
    // feed the input, and the destination of the output. A bus is followed by its auxes.
    virtual WsChannels signalFlowChannels() const;
    // Posts signalFlowChangedNotification, for this channel only, if the list differs from the one that was last
    // announced. Posted even while the document suppresses notifications, as nodes count uses with these lists.
    void updateSignalFlow(bool isNewMapping = false);
    // Call when other auxes receive the bus, or when these have other names.
    void signalFlowAuxesChangedForBus(
        const WsAbstractChannel& bus, const WsChannels& oldChannels, const WsChannels& newChannels);
    // Whether the sound reaches an output without being muted or turned down anywhere, including the output itself: by
    // any path, through the channel's own output, or through a send.
    bool isSignalFlowAudible() const;
    bool isOutputSignalFlowAudible() const;
    bool isSendSignalFlowAudibleForSlot(int slot) const;
    // How many channels use this bus or output, and whether neither they nor the click do.
    int signalFlowUseCount() const;
    bool isUnused() const;
    bool isDeleteAllowed() const { return !isMaster(); }

    // ---- Plug-ins --------------------------------------------------------------------------------------------------

    int numberOfSlots() const;
    // The number of slots up to the last one in use.
    int numUsedPlugInSlots() const;
    // The first slot for effects, after that of the instrument.
    int plugInSlotBase() const { return isSoftware() ? 1 : 0; }
    // Null for an empty slot. A plug-in keeps its object as long as it exists, even if it moves.
    virtual std::shared_ptr<DfPlugIn> currentPlugInForSlot(int slot) const;
    // The plug-ins that the slot can hold, by name. Formats with several outputs, or from mono to stereo, are listed
    // separately.
    QList<std::shared_ptr<DfPlugIn>> sortedPlugInsFromSlot(int slot) const;
    // Inserts a plug-in, given as an entry of that list or by its index in the engine framework's catalogue; null and
    // -1 empty the slot. False if the slot cannot hold it. Mappings to the former plug-in are removed in the same step
    // of undo.
    bool setCurrentPlugInForSlot(const std::shared_ptr<DfPlugIn>& plugIn, int slot);
    bool setCurrentPlugInIndexForSlot(qint32 plugIn, int slot, qint32 configuration = -1);

    // Move or copy a plug-in of this channel, with its settings, into a slot of this or another channel. `replacing`
    // removes the plug-in that is there; otherwise it moves on by one slot, together with those after it. Mappings
    // follow moved plug-ins, but are not copied. Returns false and changes nothing if there is no room, or if an
    // instrument would get into a slot for effects or the reverse.
    bool movePlugInToChannelSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
        const std::shared_ptr<WsAbstractChannel>& channel, int slot, bool replacing);
    bool copyPlugInToChannelSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
        const std::shared_ptr<WsAbstractChannel>& channel, int slot, bool replacing);

    // Loads another setting or instrument into the plug-in. False if it cannot use the file.
    bool loadSettingFromFileForSlot(const QString& path, int slot);
    // The same for a file that the user himself has chosen: see PnDocumentDidChooseFile().
    bool chooseFileForSlot(const QString& path, int slot);
    // Combines all changes that `load` makes to the settings of that plug-in into one step of undo, if it returns true.
    bool changeSettingForSlot(int slot, const std::function<bool()>& load);

    // The slot of the channel EQ. If requested, a missing EQ is added in the first free slot; noSlot if there is none.
    static constexpr int noSlot = INT32_MAX;
    int slotForEQCreateIfMissing(bool createIfMissing);
    // The frequency response of the plug-in, by rising frequency, from 0 to 1 on both axes with 0 dB at 0.5. Empty if
    // it has none.
    QList<QPointF> EQPathPointsForSlot(int slot) const;
    // For channels with the Playback plug-in, and files of a type that it plays.
    bool canLoadAudioFileAtPath(const QString& path) const;
    bool loadAudioFileAtPath(const QString& path);

    // True while the channel itself changes its plug-ins: ignore their notifications meanwhile, as they are no user
    // action.
    bool shouldInhibitExternalUpdates() const { return m_shared->isChangingPlugIns; }
    // Call when a plug-in has another setting or instrument.
    void plugInDidChange(int slot);
    // Call when a parameter of the plug-in has changed.
    void plugInParameterDidChange(int slot);
    // An edit that can be undone. Mappings use DfPlugIn::setBypass() instead.
    void setPlugInBypassedForSlot(bool bypasses, int slot);

    // ---- Setting ---------------------------------------------------------------------------------------------------
    //
    // A setting is a file (".cst") with everything that makes the sound of a strip: values, plug-ins and sends, but not
    // input and output, mute and solo. It can be loaded into other strips. Loading can be undone; on failure it returns
    // false and changes nothing.

    // The file that the setting was loaded from, or "".
    QString channelStripPath() const;
    // The name of the setting; "Manual" if the strip has changed since; "" without a setting.
    QString channelStripTitle() const;
    bool isChannelStripDirty() const;
    // `restoresInputMonitoring`: also restore whether the input is muted. Do not use this for browsing, so that it
    // never opens a muted microphone.
    bool loadChannelStripWithContentsOfFileRestoreInputMonitoring(const QString& path, bool restoresInputMonitoring);
    // The same with the contents of a file; `path` may be "". Can be undone only with `interactively`.
    bool setChannelStripFromDataWithNameCategoryPathInteractively(
        const QByteArray& data, const QString& name, const QString& category, const QString& path, bool interactively);
    // The kind of sound that the setting names; "" if the data is not a setting.
    static QString categoryOfChannelStrip(const QByteArray& data);
    // Resets the strip: no plug-ins, no sends, 0 dB.
    bool resetChannelStrip();
    // Writes the strip into a file, which becomes the file of its setting. Returns an error for the user, or nullopt on
    // success.
    std::optional<QString> saveChannelStripToFile(const QString& path);
    // User commands: load the next or previous setting in the folder.
    void channelStripNextAction(QObject* sender);
    void channelStripPreviousAction(QObject* sender);

    // Switches between the edited sound and the one to compare with: that of the last time the concert was opened or
    // saved, or a setting loaded. Available once the two differ. Cannot be undone.
    //
    // The edited sound is the channel's own: it is saved, and edits, undo and redo first return to it. What the user
    // moves on the stage, by hardware or in a plug-in's window is moved in both, and does not end the comparison.
    bool compareActive() const;
    void setCompareActive(bool active);
    bool compareEnabled() const;
    // Call when the user works on the plug-in in that slot. If it is there only for the comparison, that ends, and the
    // edited sound gets the plug-in. Can be undone.
    void takeComparedPlugIn(int slot);

    // Resets the strip to defaults. Neither this nor configureFromChannel() can be undone.
    void reset();
    // Copies the settings of another channel, except its source.
    void configureFromChannel(const WsAbstractChannel& channel);

    // ---- MIDI input ------------------------------------------------------------------------------------------------

    // Null without a MIDI input.
    std::shared_ptr<WsKeyboardLayer> keyboardLayer() const { return m_channelEngine->keyboardLayer(); }
    // All keyboards that play the channel; none for a song.
    QList<int> keyboards() const;
    bool shouldFilterPitchBend() const { return m_channelEngine->shouldFilterPitchBend; }
    void setShouldFilterPitchBend(bool filter);
    bool shouldFilterSustain() const { return m_channelEngine->shouldFilterSustain; }
    void setShouldFilterSustain(bool filter);
    bool shouldFilterModulation() const { return m_channelEngine->shouldFilterModulation; }
    void setShouldFilterModulation(bool filter);
    bool shouldFilterExpression() const { return m_channelEngine->shouldFilterExpression; }
    void setShouldFilterExpression(bool filter);
    bool shouldFilterAftertouch() const { return m_channelEngine->shouldFilterAftertouch; }
    void setShouldFilterAftertouch(bool filter);
    // Replaces one controller by another, with its values changed by the graph. An empty graph leaves them unchanged.
    int controllerTransformIn() const { return m_channelEngine->controllerTransformIn; }
    void setControllerTransformIn(int controller);
    int controllerTransformOut() const { return m_channelEngine->controllerTransformOut; }
    void setControllerTransformOut(int controller);
    TransformGraph transformGraphControlPoints() const { return m_shared->transformGraph; }
    void setTransformGraphControlPoints(const TransformGraph& graph);

    // The MIDI port of an external instrument, and its channel from 1 to 16 or -1 for none.
    WsMIDIPortReference MIDIOutputPort() const { return m_channelEngine->MIDIOutputPort; }
    void setMIDIOutputPort(WsMIDIPortReference port);
    int MIDIOutputChannel() const { return m_channelEngine->MIDIOutputChannel; }
    void setMIDIOutputChannel(int channel);
    // The program change for the instrument, from 0 to 127, or -1 for none. It is sent when a patch with the channel
    // follows one without it, when the instrument comes online, and at once when it is edited.
    int MIDIOutputProgram() const { return m_channelEngine->MIDIOutputProgram; }
    void setMIDIOutputProgram(int program);

    // ---- For the objects that belong to the channel -----------------------------------------------------------------

    // Also applies to the keyboard layer. While the user's setting "undoForChannels" is off, edits only make the
    // document dirty.
    UndoScope undoScope() const override;
    // Called by the keyboard layer after each change.
    void keyboardLayerChanged() { post(keyboardLayerChangedNotification); }
    // The mappings that were archived with the channel. Can be called once, by the node that takes over the channel:
    // see ChannelMappings.h.
    QVariant takeArchivedMappings() { return std::exchange(m_archivedMappings, {}); }

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    // Reads everything but the identity, which may be missing in the archive.
    void decode(Coder& coder, const std::shared_ptr<WsChannelID>& channelID);
    void decodeMappings(Coder& coder);
    // Makes this channel an alias of `original`.
    void shareWith(const WsAbstractChannel& original);

    // Null unless the concert is open in the engine framework. Any thread.
    PNDOCUMENT pelionDocument() const;
    std::shared_ptr<WsMixerModel> mixerModel() const;
    // Connects the channel to the strip with that number, or to none with -1. The strip gets the channel's name, icon,
    // mute, solo and active state; the channel gets the strip's plug-ins.
    void setStrip(qint32 instID);

    // Posts a notification for the channel and each of its aliases, unless the document suppresses notifications.
    template <typename Details>
    void post(NotificationName<Details> name, NotificationDetails<Details> details = NoDetails())
    {
        postEverywhere(name, std::move(details));
    }

private:
    friend class WsMixerModel;
    friend class ChannelStripSetting;

    // The state that a channel shares with its aliases.
    struct Shared {
        Shared();
        ~Shared();

        std::vector<WsAbstractChannel*> channels;  // the original channel and its aliases
        Guarded<QString> name;
        bool isNameCustom = false;
        QColor color = Qt::gray;
        int iconID = 0;
        TransformGraph transformGraph;
        QMap<int, std::shared_ptr<DfPlugIn>> plugIns;  // by slot
        bool isChangingPlugIns = false;
        std::weak_ptr<DfPlugIn> announcedEQ;
        int announcedEQSlot = noSlot;
        std::shared_ptr<DfPlugIn> multiOutputInstrument;
        QString sourceName;
        qint32 storedReWireSourceIndex = -1;
        bool shouldCreateSignalFlowAuxes = false;
        unsigned inputBypasses = 0;  // a bit for each active InputBypass
        bool hasYieldedInput = false;
        bool isSilenced = false;  // while inactive
        bool isFeedbackProtected = false;
        std::unique_ptr<ChannelStripSetting> setting;
        std::atomic<bool> isActive = true;
        std::atomic<bool> isMuted = false;
        std::atomic<bool> isSoloed = false;
    };

    // Other channels are active whenever something is routed to them.
    bool isActivatedByNode() const { return hasSends(); }
    void setChannelEngine(const std::shared_ptr<WsChannelEngine>& engine);
    void setShared(const std::shared_ptr<Shared>& shared);
    QStringList keysAffecting(const QString& key) const override;
    void postStateChange(WsChannelStateReason reason) const;
    void MIDIOutputDidChange();
    void postEverywhere(AnyNotificationName name, const std::any& details);
    // For the channel and all aliases.
    void announceWillChange(const char* key) override;
    void announceDidChange(const char* key) override;

    // The strip.
    void setParameter(qint32 index, qint32 value);
    void applyMuteAndSolo();
    void catchUpWithPlaying(qint32 index);
    void applyInputBypass();

    // Routing.
    bool setInput(const PnStripInput& input);
    bool setOutput(const PnStripOutput& output);
    bool hasSendSlot(int slot) const { return slot >= 0 && slot < numSendSlots() && instID() >= 0; }
    bool setSend(const PnSend& send, int slot);
    bool setSendParameter(qint32 firstIndex, int slot, qint32 value, const QString& actionName);
    void sendPropertyDidChange(int slot);
    bool ensureAuxForBus(qint32 index, QString* error);
    void makeConnectedChannels();
    WsChannels connectedChannels(const PnStripInput& input, bool createIfMissing) const;
    WsChannels connectedChannels(const PnStripOutput& output, bool createIfMissing) const;
    void updateSignalFlowEverywhere(bool isNewMapping = false);
    // The strip number of the instrument that is stored as the source, even if it is missing.
    std::optional<qint32> sourceInstID() const;
    void sourceDidChange();
    void updateFedAuxes();

    // Plug-ins.
    void updatePlugIns();
    void updateInstrument();
    ObjectRef multiOutputInstrumentValue() const;
    void setPlugInData(int slot, const std::vector<uint8_t>& data, bool isBypassed);
    void registerPlugInUndo(int slot, const std::vector<uint8_t>& old, bool wasBypassed);
    void restoreSetting(int slot, const std::vector<uint8_t>& data);
    void plugInReplaced(int slot);
    void slotDidChange(int slot);
    void plugInsDidReload();
    int slotOfPlugInWithID(qint32 plugInID) const;
    bool accepts(const std::shared_ptr<DfPlugIn>& plugIn, const WsAbstractChannel& origin, int slot) const;
    // Swap plug-ins between slots of this channel and another one; the first also moves their mappings.
    void movePlugIns(const std::vector<PnSlotMove>& moves, const std::shared_ptr<WsAbstractChannel>& other);
    void rearrangePlugIns(const std::vector<PnSlotMove>& moves, const std::shared_ptr<WsAbstractChannel>& other);
    void followPlugInWithName();

    // Runs `replace`, which changes the whole sound of the strip, and announces all differences. False if `replace`
    // fails.
    bool replaceStrip(const std::function<bool()>& replace);
    // Call before an edit that changes the strip's setting, and before its undo is registered.
    void willEditStrip();

    std::shared_ptr<WsChannelID> m_channelID;
    std::shared_ptr<WsChannelEngine> m_channelEngine;
    std::shared_ptr<Shared> m_shared;
    QString m_uuid;

    QPointer<ConcertDocument> m_document;
    std::weak_ptr<WsAbstractNode> m_parent;
    std::vector<std::weak_ptr<WsAbstractChannel>> m_announcedSignalFlow; // weak, as buses can form a ring
    QVariant m_archivedMappings;
    int m_indexInParent = 0;
    WsGroupingPart m_groupingPart = WsGroupingPart::None;
};
