#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

#include <algorithm>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/UI/WsIdentity.h"
#include "platform/model/Coder.h"
#include "platform/model/NotificationCenter.h"
#include "platform/model/UserSettings.h"

namespace {

constexpr auto colorUndoName = QT_TRANSLATE_NOOP("WsAbstractChannel", "Change Channel Color");
constexpr auto iconUndoName = QT_TRANSLATE_NOOP("WsAbstractChannel", "Change Channel Icon");
constexpr auto filterUndoName = QT_TRANSLATE_NOOP("WsAbstractChannel", "Change MIDI Filter");
constexpr auto transformUndoName = QT_TRANSLATE_NOOP("WsAbstractChannel", "Change MIDI Transform");
constexpr auto outputUndoName = QT_TRANSLATE_NOOP("WsAbstractChannel", "Change MIDI Output");

}  // namespace

template <typename Field, typename Value, typename Parameter>
bool WsAbstractChannel::change(Field& field, const Value& value, const char* key, const char* undoName,
    void (WsAbstractChannel::*setter)(Parameter))
{
    const Value old = field;
    if (value == old)
        return false;
    registerUndo([channel = self(this), setter, old] { (channel.get()->*setter)(old); }, tr(undoName));
    willChange(key);
    field = value;
    didChange(key);
    return true;
}

void WsAbstractChannel::init()
{
    m_uuid = WsIdentity().uuidString();
    setChannelEngine(make<WsChannelEngine>(m_channelID));
    setNameIsCustom(labelAbbreviated(false), false);
    if (const auto layer = keyboardLayer())
        layer->setColor(m_color);
}

void WsAbstractChannel::setChannelEngine(const std::shared_ptr<WsChannelEngine>& engine)
{
    m_channelEngine = engine;
    if (const auto layer = keyboardLayer())
        layer->setChannel(self(this));
}

WsDocument* WsAbstractChannel::document() const { return m_document; }

void WsAbstractChannel::setDocument(WsDocument* document) { m_document = document; }

void WsAbstractChannel::setNameIsCustom(const QString& name, bool isCustom)
{
    if (name == m_name && isCustom == m_isNameCustom)
        return;
    registerUndo([channel = self(this), old = m_name, wasCustom = m_isNameCustom] {
        channel->setNameIsCustom(old, wasCustom);
    }, tr("Change Channel Name"));
    willChange("name");
    m_name = name;
    m_isNameCustom = isCustom;
    if (const auto layer = keyboardLayer())
        layer->setName(name);
    didChange("name");
}

void WsAbstractChannel::setColor(const QColor& color)
{
    if (!change(m_color, color, "color", colorUndoName, &WsAbstractChannel::setColor))
        return;
    if (const auto layer = keyboardLayer())
        layer->setColor(color);
}

void WsAbstractChannel::setIconID(int iconID)
{
    change(m_iconID, iconID, "iconID", iconUndoName, &WsAbstractChannel::setIconID);
}

QString WsAbstractChannel::labelAbbreviated(bool abbreviated) const
{
    const auto typeName = stringForTypeAbbreviate(type(), abbreviated);
    if (isInput() || isOutput())
        return QStringLiteral("%1 %2-%3").arg(typeName).arg(2 * index() + 1).arg(2 * index() + 2);
    return QStringLiteral("%1 %2").arg(typeName).arg(index() + 1);
}

void WsAbstractChannel::setShouldFilterPitchBend(bool filter)
{
    change(m_channelEngine->shouldFilterPitchBend, filter, "shouldFilterPitchBend", filterUndoName,
        &WsAbstractChannel::setShouldFilterPitchBend);
}

void WsAbstractChannel::setShouldFilterSustain(bool filter)
{
    change(m_channelEngine->shouldFilterSustain, filter, "shouldFilterSustain", filterUndoName,
        &WsAbstractChannel::setShouldFilterSustain);
}

void WsAbstractChannel::setShouldFilterModulation(bool filter)
{
    change(m_channelEngine->shouldFilterModulation, filter, "shouldFilterModulation", filterUndoName,
        &WsAbstractChannel::setShouldFilterModulation);
}

void WsAbstractChannel::setShouldFilterExpression(bool filter)
{
    change(m_channelEngine->shouldFilterExpression, filter, "shouldFilterExpression", filterUndoName,
        &WsAbstractChannel::setShouldFilterExpression);
}

void WsAbstractChannel::setShouldFilterAftertouch(bool filter)
{
    change(m_channelEngine->shouldFilterAftertouch, filter, "shouldFilterAftertouch", filterUndoName,
        &WsAbstractChannel::setShouldFilterAftertouch);
}

void WsAbstractChannel::setControllerTransformIn(int controller)
{
    change(m_channelEngine->controllerTransformIn, std::clamp(controller, 0, 127), "controllerTransformIn",
        transformUndoName, &WsAbstractChannel::setControllerTransformIn);
}

void WsAbstractChannel::setControllerTransformOut(int controller)
{
    change(m_channelEngine->controllerTransformOut, std::clamp(controller, 0, 127), "controllerTransformOut",
        transformUndoName, &WsAbstractChannel::setControllerTransformOut);
}

void WsAbstractChannel::setTransformGraphControlPoints(const TransformGraph& graph)
{
    if (change(m_transformGraph, graph, "transformGraphControlPoints", transformUndoName,
            &WsAbstractChannel::setTransformGraphControlPoints))
        m_channelEngine->setTransformGraphData(convertGraph(graph, 128));
}

void WsAbstractChannel::setMIDIOutputPort(WsMIDIPortReference port)
{
    if (change(m_channelEngine->MIDIOutputPort, port, "MIDIOutputPort", outputUndoName,
            &WsAbstractChannel::setMIDIOutputPort))
        post("Channel Did Update MIDI Output Notification");
}

void WsAbstractChannel::setMIDIOutputChannel(int channel)
{
    if (change(m_channelEngine->MIDIOutputChannel, channel, "MIDIOutputChannel", outputUndoName,
            &WsAbstractChannel::setMIDIOutputChannel))
        post("Channel Did Update MIDI Output Notification");
}

void WsAbstractChannel::configureFromChannel(const WsAbstractChannel& channel)
{
    setNameIsCustom(channel.name(), channel.isNameCustom());
    setColor(channel.color());
    setIconID(channel.iconID());
}

void WsAbstractChannel::registerUndo(std::function<void()> step, const QString& actionName)
{
    if (!m_document)
        return;
    const auto& settings = UserSettings::standard();
    if (settings.value("undoForChannels").isValid() && !settings.boolForKey("undoForChannels")) {
        m_document->setHalfDirty(true);
        return;
    }
    m_document->undoManager()->registerUndo(std::move(step));
    m_document->undoManager()->setActionName(actionName);
}

void WsAbstractChannel::keyboardLayerChanged() { post("Channel Keyboard Layer Changed Notification"); }

void WsAbstractChannel::post(const QString& name, const QVariantMap& userInfo)
{
    if (!m_document || m_document->willPostNotifications())
        NotificationCenter::defaultCenter().post(name, this, userInfo);
}

void WsAbstractChannel::encodeWithCoder(Coder& coder) const
{
    coder.encodeObjectForKey(m_channelID, "channelID");
    coder.encodeObjectForKey(m_uuid, "UUID");
    coder.encodeObjectForKey(m_name, "name");
    coder.encodeBoolForKey(m_isNameCustom, "isNameCustom");
    coder.encodeObjectForKey(m_color, "color");
    coder.encodeIntForKey(m_iconID, "iconID");
    coder.encodeObjectForKey(keyboardLayer(), "keyboardLayer");
    coder.encodeBoolForKey(shouldFilterPitchBend(), "shouldFilterPitchBend");
    coder.encodeBoolForKey(shouldFilterSustain(), "shouldFilterSustain");
    coder.encodeBoolForKey(shouldFilterModulation(), "shouldFilterModulation");
    coder.encodeBoolForKey(shouldFilterExpression(), "shouldFilterExpression");
    coder.encodeBoolForKey(shouldFilterAftertouch(), "shouldFilterAftertouch");
    coder.encodeIntForKey(controllerTransformIn(), "controllerTransformIn");
    coder.encodeIntForKey(controllerTransformOut(), "controllerTransformOut");
    coder.encodeObjectForKey(graphToList(m_transformGraph), "transformGraphControlPoints");
    coder.encodeObjectForKey(WsMIDIPortToDictionary(MIDIOutputPort()), "MIDIOutputPort");
    coder.encodeIntForKey(MIDIOutputChannel(), "MIDIOutputChannel");
}

std::shared_ptr<Object> WsAbstractChannel::initWithCoder(Coder& coder)
{
    m_channelID = coder.decodeObjectForKey<WsChannelID>("channelID");
    if (!m_channelID)
        throw ArchiveError(QStringLiteral("The archive holds a channel without identity."));
    const auto engine = make<WsChannelEngine>(m_channelID);
    if (const auto layer = coder.decodeObjectForKey<WsKeyboardLayer>("keyboardLayer"); layer && hasMIDIInput())
        engine->setKeyboardLayer(layer);
    setChannelEngine(engine);

    const auto uuid = coder.decodeObjectForKey("UUID").toString();
    m_uuid = uuid.isEmpty() ? WsIdentity().uuidString() : uuid;
    m_name = coder.decodeObjectForKey("name").toString();
    m_isNameCustom = coder.decodeBoolForKey("isNameCustom");
    m_color = coder.decodeObjectForKey("color").value<QColor>();
    m_iconID = coder.decodeIntForKey("iconID");
    setShouldFilterPitchBend(coder.decodeBoolForKey("shouldFilterPitchBend"));
    setShouldFilterSustain(coder.decodeBoolForKey("shouldFilterSustain"));
    setShouldFilterModulation(coder.decodeBoolForKey("shouldFilterModulation"));
    setShouldFilterExpression(coder.decodeBoolForKey("shouldFilterExpression"));
    setShouldFilterAftertouch(coder.decodeBoolForKey("shouldFilterAftertouch"));
    setControllerTransformIn(coder.decodeIntForKey("controllerTransformIn"));
    setControllerTransformOut(coder.decodeIntForKey("controllerTransformOut"));
    setTransformGraphControlPoints(graphFromList(coder.decodeObjectForKey("transformGraphControlPoints")));
    if (const auto port = coder.decodeObjectForKey("MIDIOutputPort").toMap(); !port.isEmpty())
        setMIDIOutputPort(WsMIDIPortFromDictionary(port));
    setMIDIOutputChannel(coder.decodeIntForKey("MIDIOutputChannel"));
    return shared_from_this();
}
