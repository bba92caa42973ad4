// A channel of the mixer. Nodes of the concert hold instruments, audio channels and auxes; the others belong to the
// mixer model. Main thread only.
//
// A channel can be without a strip in the engine. It keeps its name, its keyboard layer and its MIDI settings then; it
// has no plug-ins, inputs or outputs, and makes no sound. Classes that have a strip override what needs one.
//
// Made with make<WsAbstractChannel>(id).
#pragma once

#include <QColor>
#include <QCoreApplication>
#include <QList>
#include <QPointer>
#include <QVariantMap>
#include <functional>
#include <memory>
#include <optional>

#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"

class DfPlugIn;
class WsAbstractChannel;
class WsAbstractNode;
class WsDocument;

using WsChannels = QList<std::shared_ptr<WsAbstractChannel>>;

// One end of a connection: an input or output of the audio device, or a bus. -1 for none.
struct WsChannelRoute {
    qint32 index = -1;
    bool isBus = false;
};

// How the mixer draws channels that belong together side by side.
enum class WsGroupingPart { None = 0, Inner = 1, First = 2, Last = 3 };

class WsAbstractChannel : public Object, public Observable {
    Q_GADGET
    Q_PROPERTY(QString name READ name WRITE setName)
    Q_PROPERTY(QColor color READ color WRITE setColor)
    Q_PROPERTY(int iconID READ iconID WRITE setIconID)
    Q_PROPERTY(ObjectRef keyboardLayer READ keyboardLayer)
    Q_PROPERTY(ObjectRef multiOutputInstrument READ multiOutputInstrument)
    Q_PROPERTY(WsMIDIPortReference MIDIOutputPort READ MIDIOutputPort WRITE setMIDIOutputPort)
    Q_PROPERTY(int MIDIOutputChannel READ MIDIOutputChannel WRITE setMIDIOutputChannel)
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
    explicit WsAbstractChannel(const std::shared_ptr<WsChannelID>& channelID = nullptr) : m_channelID(channelID) {}
    void init() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // Who it is. The same object answers each time, so that identities can be compared by their address, too.
    const std::shared_ptr<WsChannelID>& channelID() const { return m_channelID; }
    WsChannelType type() const { return m_channelID->type(); }
    qint32 index() const { return m_channelID->index(); }
    // Never given to another channel; an alias answers that of its channel.
    const QString& UUID() const { return m_uuid; }
    // The number of the strip in the engine framework; -1 without a strip.
    qint32 instID() const { return m_channelEngine->instID; }
    // The engine's side of the channel, which aliases share with their channel.
    const std::shared_ptr<WsChannelEngine>& channelEngine() const { return m_channelEngine; }
    virtual bool isAlias() const { return false; }
    // The channel that an alias stands for, or else this one.
    virtual std::shared_ptr<WsAbstractChannel> originalChannel() { return self(this); }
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
    virtual bool ignoresMIDIInput() const { return false; }
    virtual bool hasTuning() const { return false; }

    // Where it is. The node that holds the channel sets all of these.
    WsDocument* document() const;
    virtual void setDocument(WsDocument* document);
    std::shared_ptr<WsAbstractNode> parent() const { return m_parent.lock(); }
    void setParent(const std::shared_ptr<WsAbstractNode>& node) { m_parent = node; }
    int indexInParent() const { return m_indexInParent; }
    void setIndexInParent(int index) { m_indexInParent = index; }
    WsGroupingPart groupingPart() const { return m_groupingPart; }
    void setGroupingPart(WsGroupingPart part) { m_groupingPart = part; }

    // How it looks. A name that is not custom is replaced by that of the next setting or plug-in. The keyboard layer
    // follows name and colour.
    virtual QString name() const { return m_name; }
    void setName(const QString& name) { setNameIsCustom(name, true); }
    virtual void setNameIsCustom(const QString& name, bool isCustom);
    bool isNameCustom() const { return m_isNameCustom; }
    virtual QColor color() const { return m_color; }
    virtual void setColor(const QColor& color);
    virtual int iconID() const { return m_iconID; }
    virtual void setIconID(int iconID);
    // The name of the type with the channel's number, or the numbers of the two device channels: "Aux 1", "Out 3-4".
    QString labelAbbreviated(bool abbreviated) const;

    // How MIDI reaches it. The layer is null without MIDI input.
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
    virtual TransformGraph transformGraphControlPoints() const { return m_transformGraph; }
    virtual void setTransformGraphControlPoints(const TransformGraph& graph);

    // Where an external instrument listens: a port, and a channel from 1 to 16 or -1 for none.
    WsMIDIPortReference MIDIOutputPort() const { return m_channelEngine->MIDIOutputPort; }
    void setMIDIOutputPort(WsMIDIPortReference port);
    int MIDIOutputChannel() const { return m_channelEngine->MIDIOutputChannel; }
    void setMIDIOutputChannel(int channel);
    // The ports have changed, and with them what the user sees of this one.
    void updateMIDIOutputs() { post("Channel Did Update MIDI Output Notification"); }

    // What the strip is connected to. Without a strip there is nothing, and the setters do nothing.
    virtual std::optional<WsChannelRoute> getInputIndex() const { return std::nullopt; }
    virtual void setInputIndexIsBus(qint32 /*index*/, bool /*isBus*/) {}
    virtual std::optional<WsChannelRoute> getOutputIndex() const { return std::nullopt; }
    virtual void setOutputIndexIsBus(qint32 /*index*/, bool /*isBus*/) {}
    // The channels that feed the input, and those that the channel's sound flows through.
    virtual WsChannels inputChannels() const { return {}; }
    virtual WsChannels signalFlowChannels() const { return {}; }
    // Another set of auxes listens to the bus.
    virtual void signalFlowAuxesChangedForBus(
        WsAbstractChannel& /*bus*/, const WsChannels& /*oldChannels*/, const WsChannels& /*newChannels*/)
    {
    }
    // The plug-in in a slot; slot 0 of an instrument channel holds the instrument.
    virtual std::shared_ptr<DfPlugIn> currentPlugInForSlot(unsigned /*slot*/) const { return nullptr; }
    // The instrument in slot 0 when it has more than one output.
    virtual std::shared_ptr<Object> multiOutputInstrument() const { return nullptr; }
    // The instrument that an aux takes one of its further outputs from.
    virtual std::shared_ptr<DfPlugIn> getSourceInstrument() const { return nullptr; }

    // Wakes the strip, or lets it fall asleep.
    virtual void setActiveState(bool /*isActive*/) {}
    // Whether the setting as it was saved sounds, in place of the edited one.
    virtual bool compareActive() const { return false; }
    virtual void setCompareActive(bool /*active*/) {}
    virtual bool compareEnabled() const { return false; }
    // Whether no channel uses this bus or output.
    virtual bool isUnused() const { return false; }
    virtual void reset() {}
    // Takes over the settings of another channel.
    virtual void configureFromChannel(const WsAbstractChannel& channel);

    // For setters, also those of the keyboard layer. Registers the way back under the action's name; while the user's
    // setting "undoForChannels" is off, the document only becomes half dirty.
    void registerUndo(std::function<void()> step, const QString& actionName);
    // Called by the keyboard layer after each change.
    void keyboardLayerChanged();

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    // Posts a notification with the channel as sender, unless the document wants none.
    void post(const QString& name, const QVariantMap& userInfo = {});

private:
    void setChannelEngine(const std::shared_ptr<WsChannelEngine>& engine);
    // What most setters do. Answers whether the value has changed; `setter` undoes it.
    template <typename Field, typename Value, typename Parameter>
    bool change(Field& field, const Value& value, const char* key, const char* undoName,
        void (WsAbstractChannel::*setter)(Parameter));

    std::shared_ptr<WsChannelID> m_channelID;
    std::shared_ptr<WsChannelEngine> m_channelEngine;
    QString m_uuid;

    QPointer<WsDocument> m_document;
    std::weak_ptr<WsAbstractNode> m_parent;
    int m_indexInParent = 0;
    WsGroupingPart m_groupingPart = WsGroupingPart::None;

    QString m_name;
    bool m_isNameCustom = false;
    QColor m_color = Qt::gray;
    int m_iconID = 0;
    TransformGraph m_transformGraph;
};
