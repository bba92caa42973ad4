// A channel of the mixer. Nodes of the concert hold instruments, audio channels and auxes; the others belong to the
// mixer model. Main thread only, except for what says otherwise.
//
// Its sound is that of a strip in the engine framework, where values, routing and plug-ins stand. A channel without a
// strip keeps its name, its keyboard layer and its MIDI settings; it has no plug-ins, inputs or outputs, and makes no
// sound. An alias shares all but its place with the channel that it stands for, and whatever is announced of one is
// announced of the other.
//
// Setters can be undone. All values are those of ChannelParameters.h.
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
class QKeyEvent;
class QPoint;
class QPointF;
class QWidget;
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
};

// How the mixer draws channels that belong together side by side.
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
    // The channel EQ has come, gone or moved, and it has another curve.
    static constexpr NotificationName<> EQChangedNotification {"Channel EQ Changed Notification"};
    static constexpr NotificationName<> EQParamChangedNotification {"Channel EQ Param Changed Notification"};
    static constexpr NotificationName<> keyboardLayerChangedNotification {
        "Channel Keyboard Layer Changed Notification"};
    static constexpr NotificationName<> didUpdateMIDIOutputNotification {"Channel Did Update MIDI Output Notification"};

    // With "isChannelStripDirty": the setting has another title, or another file.
    static constexpr NotificationName<> stripDirtyNotification {"ChannelStripDirty Notification"};
    // The channel shows its saved sound or the edited one, or can do so from now on.
    static constexpr NotificationName<> resetCompareToggledNotification {"Reset/Compare Toggled Notification"};

    struct SlotChange {
        int slot = 0;
    };
    static constexpr NotificationName<SlotChange> insertChangedNotification {"Channel Insert Changed Notification"};
    // The first when a send has another bus, or the bus another name; the second for its volume, mode and mute.
    static constexpr NotificationName<SlotChange> sendOutputChangedNotification {
        "Channel Send Output Did Change Notification"};
    static constexpr NotificationName<SlotChange> sendPropertyChangedNotification {
        "Channel Send Property Changed Notification"};

    // All of inputChannels() or signalFlowChannels(), before and after.
    struct ConnectionChange {
        WsChannels oldChannels;
        WsChannels newChannels;
        bool isNewMapping = false; // a send has another bus, so there are other values to map
    };
    static constexpr NotificationName<ConnectionChange> inputChangedNotification {"Channel Input Changed Notification"};
    static constexpr NotificationName<ConnectionChange> signalFlowChangedNotification {
        "ChannelSignalFlowChangedNotification"};

    // ---- Who it is -------------------------------------------------------------------------------------------------

    // Always returns the same object, so ids can be compared by pointer.
    const std::shared_ptr<WsChannelID>& channelID() const { return m_channelID; }
    WsChannelType type() const { return m_channelID->type(); }
    qint32 index() const { return m_channelID->index(); }
    // Never given to another channel; an alias answers that of its channel.
    const QString& UUID() const { return m_uuid; }
    // The number of the strip in the engine framework; -1 without a strip. Any thread.
    qint32 instID() const { return m_channelEngine->instID; }
    // The engine's side of the channel, which aliases share with their channel.
    const std::shared_ptr<WsChannelEngine>& channelEngine() const { return m_channelEngine; }
    virtual bool isAlias() const { return false; }
    // The channel that an alias stands for, or else this one.
    virtual std::shared_ptr<WsAbstractChannel> originalChannel() { return self(this); }
    bool isAliasWithoutChannel() { return isAlias() && originalChannel().get() == this; }
    // Those that nodes hold.
    WsChannels aliases() const;
    int countOfAliases() const { return int(aliases().size()); }
    bool canCreateAlias() const { return !isAlias() && !WsChannelTypeIsGlobal(type()) && parent(); }
    // For the next alias.
    std::shared_ptr<WsChannelID> newAliasID() const;
    // Below 0, 0 or above 0, by the identities.
    int compare(const WsAbstractChannel& other) const { return m_channelID->compare(*other.m_channelID); }

    // What it is, and what channels of its type can do.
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
    // Whether the instrument in the first slot does without MIDI, or follows the concert's tuning.
    bool ignoresMIDIInput() const;
    bool hasTuning() const;

    // ---- Where it is -----------------------------------------------------------------------------------------------
    //
    // The node that holds the channel sets all of these.

    ConcertDocument* document() const;
    void setDocument(ConcertDocument* document);
    std::shared_ptr<WsAbstractNode> parent() const { return m_parent.lock(); }
    void setParent(const std::shared_ptr<WsAbstractNode>& node) { m_parent = node; }
    int indexInParent() const { return m_indexInParent; }
    void setIndexInParent(int index) { m_indexInParent = index; }
    WsGroupingPart groupingPart() const { return m_groupingPart; }
    void setGroupingPart(WsGroupingPart part) { m_groupingPart = part; }

    // ---- How it looks ----------------------------------------------------------------------------------------------

    // A name that is not custom is replaced by that of the next setting or plug-in. The keyboard layer follows name and
    // colour. The name can be read on any thread.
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

    // ---- How it sounds ---------------------------------------------------------------------------------------------
    //
    // Changes are heard at once, without a click. Values can also change by what is played; that is announced in the
    // same way. Reading is for any thread.

    qint32 longVolume() const;
    void setLongVolume(qint32 volume);
    float floatVolume() const;  // the part of the fader's way, from 0 to 1
    int intPan() const;
    void setIntPan(int pan);
    float floatPan() const;     // from -1 to 1
    int expression() const;
    void setExpression(int expression);
    // They are kept while the channel is not active, when it silences no other.
    bool isMuted() const { return m_shared->isMuted; }
    void setMuted(bool muted);
    bool isSoloed() const { return m_shared->isSoloed; }
    void setSoloed(bool soloed);
    // A value as the strip has it now, by its BaseplateParameter. Of a mute or solo that is played, the main thread
    // learns a little later, and isMuted() and isSoloed() with it.
    qint32 parameter(qint32 index) const;
    // Called when something else than these setters has changed a value of the strip.
    void parameterDidChange(qint32 parameter);

    // 1 for mono, 2 for stereo. The strip refuses what it cannot be. Reading is for any thread.
    int numChannels() const;
    void setNumChannels(int count);

    // A channel is active while its node is played, and then answers at once. Any other one ends its notes in peace and
    // sleeps after the seconds that the user's setting "fadeOutInactivePatches" names, or falls silent at once. Aliases
    // act on their channel. Without undo.
    bool isActive() const { return m_shared->isActive; }
    virtual void setActiveState(bool isActive, bool silencesAtOnce = false);

    // For a channel that is no longer active: fades its input out, since an active one listens there. Its effects ring
    // on. Lasts until it is active again.
    void yieldInput();

    // Meters, from 0 with 1 for full scale. The peaks are those of the last two seconds. Any thread.
    int numLevels() const;
    float levelAtIndex(int index) const;
    float peakLevelAtIndex(int index) const;
    float inputLevelAtIndex(int index) const;
    float peakInputLevelAtIndex(int index) const;
    // Lets the peaks begin anew.
    void clearLevels();
    // By how much the plug-ins delay the sound.
    float msecProcessingDelay() const;

    // ---- Where its sound comes from and goes to ---------------------------------------------------------------------
    //
    // Inputs, outputs and buses that have no channel of their own yet get one when they are chosen. A route to
    // something that the device or the instrument does not have is silent, and plays again when that is back.

    // A channel has one source at most: setting one clears those of the other kinds.
    //
    // None without an input, and for channels that cannot have one.
    virtual std::optional<WsChannelRoute> getInputIndex() const;
    virtual void setInputIndexIsBus(qint32 index, bool isBus);
    // The instrument whose output bus, from 1 on, feeds an aux. Null also while that instrument is gone.
    virtual std::shared_ptr<DfPlugIn> getSourceInstrument(int* outBusIndex = nullptr) const;
    // A channel's multiOutputInstrument(), or null for none. False for a bus that it does not have.
    bool setSourceInstrument(const std::shared_ptr<DfPlugIn>& instrument, int busIndex);
    // There are no ReWire sources on this system: -1 is the only index, and the setter refuses all others.
    qint32 reWireSourceIndex() const { return -1; }
    bool setReWireSourceIndex(qint32 index) { return hasReWireInput() && index == -1; }
    // The name of the instrument's bus, "Inst 1 3-4", which stays when the instrument goes; empty for other sources.
    QString sourceName() const { return m_shared->sourceName; }
    // Whether that bus is there, with as many channels as this one has.
    bool isSourceValid() const;
    // Why the input is silent; the tuner still hears it. Each owner takes back only its own reason, and undo and saved
    // settings know nothing but Setting. Cannot be undone.
    enum class InputBypass : unsigned { Setting = 1, Tuner = 2, Feedback = 4 };
    bool isBypassingInput() const { return m_shared->inputBypasses != 0; }
    bool isBypassingInput(InputBypass reason) const { return m_shared->inputBypasses & unsigned(reason); }
    void setBypassingInput(bool bypasses, InputBypass reason = InputBypass::Setting);

    // A protected channel has its inputs watched for feedback, and the document announces it. What was found stays on
    // the input channels until it is cleared there; other channels return it for theirs.
    bool isFeedbackProtectionEnabled() const { return m_shared->isFeedbackProtected; }
    void setFeedbackProtectionEnabled(bool isEnabled);
    bool isFeedbackDetected() const;
    void setFeedbackDetected(bool isDetected);
    // Whether an unprotected channel could cause some: its input is heard.
    bool isFeedbackPossible() const;
    // Has the input of the channel report feedback.
    void debugSimulateFeedback();

    // Index -1 leads nowhere. None for channels that cannot be led elsewhere.
    std::optional<WsChannelRoute> getOutputIndex() const;
    bool setOutputIndexIsBus(qint32 index, bool isBus, QString* error = nullptr);

    // Sends. The setters return false and change nothing for a slot or a bus that does not exist.
    int numSendSlots() const { return hasSends() ? sendSlotCount : 0; }
    // Up to the last one that has a bus.
    int numUsedSendSlots() const;
    // The bus, or -1.
    qint32 sendOutputIndexForSlot(int slot) const;
    bool setSendOutputIndexForSlot(qint32 bus, int slot, QString* error = nullptr);
    float sendVolumeForSlot(int slot) const; // any thread
    bool setSendVolumeForSlot(float volume, int slot);
    SendMode sendModeForSlot(int slot) const;
    bool setSendModeForSlot(SendMode mode, int slot);
    bool sendIsMutedForSlot(int slot) const; // any thread
    bool setSendMutedForSlot(bool muted, int slot);

    // From now on, leading the output or a send to a bus that no aux listens to makes one, in the same step of undo.
    // When there can be no more, those setters return false with the reason. On for channels that were read.
    void setShouldCreateSignalFlowAuxes(bool creates) { m_shared->shouldCreateSignalFlowAuxes = creates; }
    // What the user knows behind a bus: the one aux that hears it here, or else the bus.
    QString nameForOutputBusAtIndex(qint32 index) const;

    // The instrument in slot 0, the very object, when it has more than one output bus.
    std::shared_ptr<DfPlugIn> multiOutputInstrument() const { return m_shared->multiOutputInstrument; }
    // Its buses with the main one, and those that feed auxes, ascending.
    int numMultiOutputs() const;
    QList<int> usedMultiOutputMask() const;
    int numUsedMultiOutputs() const { return int(usedMultiOutputMask().size()); }

    // ---- Its signal flow --------------------------------------------------------------------------------------------
    //
    // Which auxes listen to a bus depends on the node, so an alias has a signal flow of its own.

    // The channels that feed the input.
    virtual WsChannels inputChannels() const;
    // The next channels on the way of its sound, once for each route: what the sends lead to, what feeds the input, and
    // what the output leads to. A bus is followed by its auxes.
    virtual WsChannels signalFlowChannels() const;
    // Posts signalFlowChangedNotification, for this channel alone, if the list is not the one that was last announced.
    // Nodes count by these lists, so it is posted even while the document wants no notifications.
    void updateSignalFlow(bool isNewMapping = false);
    // Other auxes listen to the bus, or they have other names.
    void signalFlowAuxesChangedForBus(
        const WsAbstractChannel& bus, const WsChannels& oldChannels, const WsChannels& newChannels);
    // Whether its sound reaches an output with nothing muted or turned down on the way, the output included: at all,
    // through its own output, and through a send.
    bool isSignalFlowAudible() const;
    bool isOutputSignalFlowAudible() const;
    bool isSendSignalFlowAudibleForSlot(int slot) const;
    // How many channels use this bus or output, and whether the concert holds it for none.
    int signalFlowUseCount() const;
    bool isUnused() const;
    bool isDeleteAllowed() const { return !isMaster(); }

    // ---- Plug-ins --------------------------------------------------------------------------------------------------

    int numberOfSlots() const;
    // Up to the last one in use.
    int numUsedPlugInSlots() const;
    // The first slot for effects, behind that of the instrument.
    int plugInSlotBase() const { return isSoftware() ? 1 : 0; }
    // Null for an empty slot. The same object for as long as the plug-in is there, wherever it moves.
    virtual std::shared_ptr<DfPlugIn> currentPlugInForSlot(int slot) const;
    // What the slot can hold, by name. A plug-in is listed again for its form with several outputs, or from mono to
    // stereo.
    QList<std::shared_ptr<DfPlugIn>> sortedPlugInsFromSlot(int slot) const;
    // A plug-in of that list, or its index in the engine framework's catalogue; none and -1 empty the slot. False when
    // the slot refuses it. The mappings to the plug-in that was there go, in the same step of undo.
    bool setCurrentPlugInForSlot(const std::shared_ptr<DfPlugIn>& plugIn, int slot);
    bool setCurrentPlugInIndexForSlot(qint32 plugIn, int slot, qint32 configuration = -1);
    // Lets the user choose from that list, and changes nothing. The point is the view's.
    struct PlugInChoice {
        static constexpr qint32 cancelled = -2;
        qint32 plugIn = cancelled;  // in the catalogue; -1 for none
        qint32 configuration = -1;
    };
    PlugInChoice showPlugInMenuForSlotAtPointInView(int slot, const QPoint& point, QWidget* view) const;

    // Bring a plug-in of this channel, with its settings, into a slot of this or another one. What stands there is
    // replaced, or moves on by one with those behind it. Mappings follow the plug-ins that move; a copy has none.
    // False, with nothing changed, when there is no room, and when an instrument would meet an effect's slot or the
    // reverse.
    bool movePlugInToChannelSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
        const std::shared_ptr<WsAbstractChannel>& channel, int slot, bool replacing);
    bool copyPlugInToChannelSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
        const std::shared_ptr<WsAbstractChannel>& channel, int slot, bool replacing);

    // Gives the plug-in in the slot another setting or instrument. False when it cannot take the file.
    bool loadSettingFromFileForSlot(const QString& path, int slot);
    // Makes one step of undo of whatever `load` does to the settings of that plug-in, if it returns true.
    bool changeSettingForSlot(int slot, const std::function<bool()>& load);

    // The slot of the channel EQ. A missing one is made in the first free slot on request; noSlot when there is none.
    static constexpr int noSlot = INT32_MAX;
    int slotForEQCreateIfMissing(bool createIfMissing);
    // The curve of the plug-in by rising frequency, from 0 to 1 on both axes, with 0 dB at 0.5. Empty when it has none.
    QList<QPointF> EQPathPointsForSlot(int slot) const;
    // For a channel with the Playback plug-in, and a file of a type that it plays.
    bool canLoadAudioFileAtPath(const QString& path) const;
    bool loadAudioFileAtPath(const QString& path);

    // True while the channel itself changes its plug-ins: what they tell meanwhile is nothing that the user did.
    bool shouldInhibitExternalUpdates() const { return m_shared->isChangingPlugIns; }
    // A plug-in has got another setting or instrument.
    void plugInDidChange(int slot);
    // One of its parameters has another value.
    void plugInParameterDidChange(int slot);
    // The window of the slot's plug-in. False for an empty slot, and when there is no window to close.
    bool openPlugIn(qint32 slot);
    bool closePlugIn(qint32 slot);
    bool togglePlugIn(qint32 slot);
    // As an edit, which can be undone; a mapping plays with DfPlugIn::setBypass.
    void setPlugInBypassedForSlot(bool bypasses, int slot);

    // ---- Its setting -----------------------------------------------------------------------------------------------
    //
    // All that makes the sound of a strip can be kept in a file (".cst") and loaded into others: values, plug-ins and
    // sends. Input and output, mute and solo stay the channel's own. Loading can be undone; when it fails, it returns
    // false and changes nothing.

    // The file that the setting came from, or "".
    QString channelStripPath() const;
    // Its name; "Manual" once the strip has been changed since; "" without a setting.
    QString channelStripTitle() const;
    bool isChannelStripDirty() const;
    // With `restoresInputMonitoring` the setting also says whether the input is bypassed. Without, browsing never opens
    // a closed microphone.
    bool loadChannelStripWithContentsOfFileRestoreInputMonitoring(const QString& path, bool restoresInputMonitoring);
    // The same with the contents of a file, whose path may be "". Without `interactively` there is no undo.
    bool setChannelStripFromDataWithNameCategoryPathInteractively(
        const QByteArray& data, const QString& name, const QString& category, const QString& path, bool interactively);
    // What the setting says of its kind of sound; "" for no setting.
    static QString categoryOfChannelStrip(const QByteArray& data);
    // Empties the strip: no plug-ins and sends, and 0 dB.
    bool resetChannelStrip();
    // Writes the strip into a file, which is then that of its setting. None, or what went wrong.
    std::optional<QString> saveChannelStripToFile(const QString& path);
    // For the user: asks where to save, and loads the neighbour in the folder of the setting.
    void channelStripSaveAction(QObject* sender);
    void channelStripNextAction(QObject* sender);
    void channelStripPreviousAction(QObject* sender);
    // The menu of settings. The point is the view's.
    static constexpr int channelStripMenuCancelled = -1;  // else 0 for a setting that was loaded, or an error
    int showChannelStripMenuForViewAtPoint(QWidget* view, const QPoint& point);
    // Takes the keys for the next and the previous setting.
    bool plugInChannelStripMenuKeyEquivalent(const QKeyEvent& event);

    // Lets the strip sound as it was when the concert was opened or saved last, or its setting loaded, and then again
    // as the user has edited it, which is what is saved meanwhile. Nothing for undo; an edit brings the edited sound
    // back first. Enabled once there is a difference.
    bool compareActive() const;
    void setCompareActive(bool active);
    bool compareEnabled() const;

    // Resets the strip to defaults. Neither this nor configureFromChannel() can be undone.
    void reset();
    // Takes over the settings of another channel, but not where its sound comes from.
    void configureFromChannel(const WsAbstractChannel& channel);

    // ---- How MIDI reaches it ---------------------------------------------------------------------------------------

    // Null without MIDI input.
    std::shared_ptr<WsKeyboardLayer> keyboardLayer() const { return m_channelEngine->keyboardLayer(); }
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
    // One controller arrives as another, its values changed by the graph. Without a graph they stay as they are.
    int controllerTransformIn() const { return m_channelEngine->controllerTransformIn; }
    void setControllerTransformIn(int controller);
    int controllerTransformOut() const { return m_channelEngine->controllerTransformOut; }
    void setControllerTransformOut(int controller);
    TransformGraph transformGraphControlPoints() const { return m_shared->transformGraph; }
    void setTransformGraphControlPoints(const TransformGraph& graph);

    // Where an external instrument listens: a port, and a channel from 1 to 16 or -1 for none.
    WsMIDIPortReference MIDIOutputPort() const { return m_channelEngine->MIDIOutputPort; }
    void setMIDIOutputPort(WsMIDIPortReference port);
    int MIDIOutputChannel() const { return m_channelEngine->MIDIOutputChannel; }
    void setMIDIOutputChannel(int channel);
    // The program that it plays with, from 0 to 127, or -1 to leave it as it is. It is sent whenever a patch with the
    // channel follows one without it, when the instrument comes online, and at once when it is edited.
    int MIDIOutputProgram() const { return m_channelEngine->MIDIOutputProgram; }
    void setMIDIOutputProgram(int program);
    // The ports have changed, and with them what the user sees of this one.
    void updateMIDIOutputs() { post(didUpdateMIDIOutputNotification); }

    // ---- For its parts ---------------------------------------------------------------------------------------------

    // Also that of the keyboard layer. While the user's setting "undoForChannels" is off, the document only becomes
    // dirty.
    UndoScope undoScope() const override;
    // Called by the keyboard layer after each change.
    void keyboardLayerChanged() { post(keyboardLayerChangedNotification); }
    // The mappings that the channel was archived with. Once, for the node that takes it up: see ChannelMappings.h.
    QVariant takeArchivedMappings() { return std::exchange(m_archivedMappings, {}); }

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    // Reads everything but the identity, which the archive need not say.
    void decode(Coder& coder, const std::shared_ptr<WsChannelID>& channelID);
    void decodeMappings(Coder& coder);
    // The archive's belongs to another channel.
    void renewUUID();
    // From here on this channel is an alias of the other one.
    void shareWith(const WsAbstractChannel& original);

    // Null without a concert that is open in the engine framework. Any thread.
    PNDOCUMENT pelionDocument() const;
    std::shared_ptr<WsMixerModel> mixerModel() const;
    // From here on the strip of that number is the channel's, or none with -1. The strip takes over what the channel
    // says: name, icon, mute and solo, and whether it is active. The channel takes over the plug-ins.
    void setStrip(qint32 instID);

    // Posts a notification with the channel as sender, and each of its aliases, unless the document wants none.
    template <typename Details>
    void post(NotificationName<Details> name, NotificationDetails<Details> details = NoDetails())
    {
        postEverywhere(name, std::move(details));
    }

private:
    friend class WsMixerModel;
    friend class ChannelStripSetting;

    // What a channel has in common with its aliases.
    struct Shared {
        Shared();
        ~Shared();

        std::vector<WsAbstractChannel*> channels;  // all that have it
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
        unsigned inputBypasses = 0;  // a bit for each InputBypass in force
        bool hasYieldedInput = false;
        bool isSilenced = false;  // while it is not active
        bool isFeedbackProtected = false;
        std::unique_ptr<ChannelStripSetting> setting;
        std::atomic<bool> isActive = true;
        std::atomic<bool> isMuted = false;
        std::atomic<bool> isSoloed = false;
    };

    // Others play whenever something leads there.
    bool isActivatedByNode() const { return hasSends(); }
    void setChannelEngine(const std::shared_ptr<WsChannelEngine>& engine);
    void setShared(const std::shared_ptr<Shared>& shared);
    QStringList keysAffecting(const QString& key) const override;
    void postStateChange(WsChannelStateReason reason) const;
    void MIDIOutputDidChange();
    void postEverywhere(AnyNotificationName name, const std::any& details);
    // For the channel and its aliases.
    void announceWillChange(const char* key) override;
    void announceDidChange(const char* key) override;

    // The strip.
    void setParameter(qint32 index, qint32 value);
    void applyMuteAndSolo();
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
    // The number of the instrument's strip that is stored as the source, whether or not it is there.
    std::optional<qint32> sourceInstID() const;
    void sourceDidChange();
    void updateFedAuxes();

    // Plug-ins.
    void updatePlugIns();
    void updateInstrument();
    ObjectRef multiOutputInstrumentValue() const;
    void setPlugInData(int slot, const std::vector<uint8_t>& data, bool isBypassed);
    void restoreSetting(int slot, const std::vector<uint8_t>& data);
    void plugInReplaced(int slot);
    void slotDidChange(int slot);
    void plugInsDidReload();
    int slotOfPlugInWithID(qint32 plugInID) const;
    bool accepts(const std::shared_ptr<DfPlugIn>& plugIn, const WsAbstractChannel& origin, int slot) const;
    // Moves plug-ins between slots of this channel and the other one, with their mappings; the second without.
    void movePlugIns(const std::vector<PnSlotMove>& moves, const std::shared_ptr<WsAbstractChannel>& other);
    void rearrangePlugIns(const std::vector<PnSlotMove>& moves, const std::shared_ptr<WsAbstractChannel>& other);
    void followPlugInWithName();

    // Runs `replace`, which gives the strip another sound, and announces all that is different then. False when it does.
    bool replaceStrip(const std::function<bool()>& replace);
    // Before an edit that counts for the setting registers its undo.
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
