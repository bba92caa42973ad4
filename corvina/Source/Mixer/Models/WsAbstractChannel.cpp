/*
 * Holds the settings of a mixer channel and passes changes on to the audio engine, the keyboard
 * layer and observers. A channel and its aliases are separate objects that point to the same
 * Shared and the same WsChannelEngine, so a setting made on one holds for all; the list in Shared
 * is used to announce it for each of them. Most setters hand the old and new value to change() and
 * do further work only if it reports a difference. A new object is completed by init(), by
 * decode() from an archive, or by shareWith() as an alias.
 */
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

#include <algorithm>

#include "corvina/Source/Engine/PortsInArchives.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Foundation/WsIdentity.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Mixer/Models/ChannelMappings.h"
#include "corvina/Source/Mixer/Models/ChannelStripSetting.h"
#include "corvina/Source/Models/Archives/NamesInArchives.h"
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

// Sends an external instrument its program, and applies the positions of controls that now work differently.
void updateParts(const ConcertDocument* document)
{
    if (const auto engine = document ? document->corvinaEngine() : nullptr)
        engine->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
}

}  // namespace

// ---- Creation and destruction ----

WsAbstractChannel::WsAbstractChannel(const std::shared_ptr<WsChannelID>& channelID) : m_channelID(channelID)
{
    setShared(std::make_shared<Shared>());
}

// Shared holds plain pointers to its channels, so a channel must take itself off the list before
// it is gone.
WsAbstractChannel::~WsAbstractChannel() { std::erase(m_shared->channels, this); }

// Separate from the constructor because the layer is given a shared pointer to this channel, which
// does not exist during construction. The engine must be set before the name and color, as these
// are passed on to its keyboard layer.
void WsAbstractChannel::init()
{
    renewUUID();
    setChannelEngine(make<WsChannelEngine>(m_channelID));
    // A channel that its node activates starts inactive; any other one is active at once.
    m_shared->isActive = !isActivatedByNode();
    setNameIsCustom(labelAbbreviated(false), false);
    if (const auto layer = keyboardLayer())
        layer->setColor(color());
}

// Each channel keeps a copy of the UUID, so a new one must be written to all that share their
// state.
void WsAbstractChannel::renewUUID()
{
    const auto uuid = WsIdentity().uuidString();
    for (auto* channel : m_shared->channels)
        channel->m_uuid = uuid;
}

void WsAbstractChannel::setChannelEngine(const std::shared_ptr<WsChannelEngine>& engine)
{
    m_channelEngine = engine;
    // The layer refers back to its channel, and a layer that came with the new engine does not
    // know this one yet.
    if (const auto layer = keyboardLayer())
        layer->setChannel(self(this));
}

// Moves this channel from one list to the other. Every change of `m_shared` must go through here,
// or announcements would miss the channel and the destructor would search the wrong list.
void WsAbstractChannel::setShared(const std::shared_ptr<Shared>& shared)
{
    if (m_shared)
        std::erase(m_shared->channels, this);
    m_shared = shared;
    m_shared->channels.push_back(this);
}

void WsAbstractChannel::shareWith(const WsAbstractChannel& original)
{
    // An identity that already matches the original in type and index is kept, such as that of an
    // alias from an archive. Any other one is replaced by a new alias number.
    if (type() != original.type() || index() != original.index())
        m_channelID = original.newAliasID();
    m_uuid = original.m_uuid;
    // Assigned directly, as setChannelEngine() would make the keyboard layer refer to this alias
    // instead of the original.
    m_channelEngine = original.m_channelEngine;
    setShared(original.m_shared);
}

WsChannels WsAbstractChannel::aliases() const
{
    WsChannels aliases;
    for (auto* channel : m_shared->channels) {
        // The list also holds the original, and aliases that are in no node; neither is returned.
        if (channel->isAlias() && channel->parent())
            aliases.append(self(channel));
    }
    return aliases;
}

std::shared_ptr<WsChannelID> WsAbstractChannel::newAliasID() const
{
    // Counts all channels that share the state, including those outside a node. With the numbers 1
    // and 3 in use, the next one is 4: gaps are not filled.
    qint32 highest = 0;
    for (const auto* channel : m_shared->channels)
        highest = std::max(highest, channel->channelID()->aliasIndex());
    return m_channelID->copyWithAliasIndex(highest + 1);
}

ConcertDocument* WsAbstractChannel::document() const { return m_document; }

void WsAbstractChannel::setDocument(ConcertDocument* document) { m_document = document; }

// ---- Appearance ----

void WsAbstractChannel::setNameIsCustom(const QString& text, bool isCustom)
{
    const auto name = nameInOneLine(text);
    // Compared after line breaks were dealt with, so a text that differs only in these leaves no
    // entry in the undo history.
    if (name == this->name() && isCustom == m_shared->isNameCustom)
        return;
    // The old values are captured before they are overwritten. Undoing calls this method again,
    // which registers the way back.
    registerUndo([channel = self(this), old = this->name(), wasCustom = m_shared->isNameCustom] {
        channel->setNameIsCustom(old, wasCustom);
    }, tr("Change Channel Name"));
    announceWillChange("name");
    m_shared->name = name;
    m_shared->isNameCustom = isCustom;
    PnStripSetName(pelionDocument(), instID(), name.toStdString());
    if (const auto layer = keyboardLayer())
        layer->setName(name);
    announceDidChange("name");
}

void WsAbstractChannel::setColor(const QColor& color)
{
    // Without a difference, the layer is left alone.
    if (!change("color", m_shared->color, color, &WsAbstractChannel::setColor, tr("Change Channel Color")))
        return;
    if (const auto layer = keyboardLayer())
        layer->setColor(color);
}

void WsAbstractChannel::setIconID(int iconID)
{
    if (change("iconID", m_shared->iconID, iconID, &WsAbstractChannel::setIconID, tr("Change Channel Icon")))
        PnStripSetIcon(pelionDocument(), instID(), iconID);
}

QString WsAbstractChannel::labelAbbreviated(bool abbreviated) const
{
    // Inputs and outputs are labelled by their pair of device channels, counted from 1: index 1
    // begins at 2 * 1 + 1 = 3 and covers 3 and 4. Other channels just count their index from 1.
    if (isInput() || isOutput())
        return labelForDeviceChannels(type(), 2 * index() + 1, 2, abbreviated);
    return QStringLiteral("%1 %2").arg(stringForTypeAbbreviate(type(), abbreviated)).arg(index() + 1);
}

// ---- MIDI input ----

void WsAbstractChannel::setShouldFilterPitchBend(bool filter)
{
    change("shouldFilterPitchBend", m_channelEngine->shouldFilterPitchBend, filter,
        &WsAbstractChannel::setShouldFilterPitchBend, tr("Change MIDI Filter"));
}

void WsAbstractChannel::setShouldFilterSustain(bool filter)
{
    // Other than pitch bend and aftertouch, the filters for sustain, modulation and expression
    // also update the engine, which then applies the current position of the control under the new
    // rule.
    if (change("shouldFilterSustain", m_channelEngine->shouldFilterSustain, filter,
            &WsAbstractChannel::setShouldFilterSustain, tr("Change MIDI Filter")))
        updateParts(m_document);
}

void WsAbstractChannel::setShouldFilterModulation(bool filter)
{
    if (change("shouldFilterModulation", m_channelEngine->shouldFilterModulation, filter,
            &WsAbstractChannel::setShouldFilterModulation, tr("Change MIDI Filter")))
        updateParts(m_document);
}

void WsAbstractChannel::setShouldFilterExpression(bool filter)
{
    if (change("shouldFilterExpression", m_channelEngine->shouldFilterExpression, filter,
            &WsAbstractChannel::setShouldFilterExpression, tr("Change MIDI Filter")))
        updateParts(m_document);
}

void WsAbstractChannel::setShouldFilterAftertouch(bool filter)
{
    change("shouldFilterAftertouch", m_channelEngine->shouldFilterAftertouch, filter,
        &WsAbstractChannel::setShouldFilterAftertouch, tr("Change MIDI Filter"));
}

void WsAbstractChannel::setControllerTransformIn(int controller)
{
    // Controller numbers end at 127; a value outside, for example from an archive, is moved to the
    // nearest end.
    if (change("controllerTransformIn", m_channelEngine->controllerTransformIn, std::clamp(controller, 0, 127),
            &WsAbstractChannel::setControllerTransformIn, tr("Change MIDI Transform")))
        updateParts(m_document);
}

void WsAbstractChannel::setControllerTransformOut(int controller)
{
    if (change("controllerTransformOut", m_channelEngine->controllerTransformOut, std::clamp(controller, 0, 127),
            &WsAbstractChannel::setControllerTransformOut, tr("Change MIDI Transform")))
        updateParts(m_document);
}

void WsAbstractChannel::setTransformGraphControlPoints(const TransformGraph& graph)
{
    if (change("transformGraphControlPoints", m_shared->transformGraph, graph,
            &WsAbstractChannel::setTransformGraphControlPoints, tr("Change MIDI Transform"))) {
        // The points stay in Shared for editing and archives, while the engine gets a finished
        // table with an output for each of the 128 MIDI values. An empty graph gives an empty
        // table, so no transform.
        m_channelEngine->setTransformGraphData(convertGraph(graph, 128));
        updateParts(m_document);
    }
}

void WsAbstractChannel::setMIDIOutputPort(WsMIDIPortReference port)
{
    if (change("MIDIOutputPort", m_channelEngine->MIDIOutputPort, port, &WsAbstractChannel::setMIDIOutputPort,
            tr("Change MIDI Output")))
        MIDIOutputDidChange();
}

void WsAbstractChannel::setMIDIOutputChannel(int channel)
{
    if (change("MIDIOutputChannel", m_channelEngine->MIDIOutputChannel, channel,
            &WsAbstractChannel::setMIDIOutputChannel, tr("Change MIDI Output")))
        MIDIOutputDidChange();
}

void WsAbstractChannel::setMIDIOutputProgram(int program)
{
    // -1 stands for no program, so the range begins there and not at 0.
    if (change("MIDIOutputProgram", m_channelEngine->MIDIOutputProgram, std::clamp(program, -1, int(midi::highestValue)),
            &WsAbstractChannel::setMIDIOutputProgram, tr("Change Program Change Number")))
        MIDIOutputDidChange();
}

// Common end of the three setters above, called only after a real change.
void WsAbstractChannel::MIDIOutputDidChange()
{
    post(didUpdateMIDIOutputNotification);
    updateParts(m_document);
}

// ---- Undo, announcements ----

UndoScope WsAbstractChannel::undoScope() const
{
    const auto& settings = UserSettings::standard();
    // Undo is switched off only by a stored value that is false. If nothing is stored, changes are
    // registered.
    const bool isUndoOff = settings.value("undoForChannels").isValid() && !settings.boolForKey("undoForChannels");
    return { m_document.data(), isUndoOff ? UndoRule::MarkOnly : UndoRule::Register };
}

// Maps a derived key to the keys it is computed from: when "longVolume" changes, observers of
// "floatVolume" have to hear of it too. Keys without an entry give an empty list.
QStringList WsAbstractChannel::keysAffecting(const QString& key) const
{
    static const QMap<QString, QStringList> origins {
        {"floatVolume", {"longVolume"}},
        {"numUsedMultiOutputs", {"multiOutputInstrument"}},
        {"floatPan", {"intPan"}},
        {"isMuted", {"muted"}},
        {"isSoloed", {"soloed"}},
    };
    return origins.value(key);
}

void WsAbstractChannel::announceWillChange(const char* key)
{
    // Copied, as an observer may create or remove an alias, which would change the list during the
    // loop. The other loops that notify do the same.
    const auto channels = m_shared->channels;
    for (auto* channel : channels)
        channel->willChange(key);
}

void WsAbstractChannel::announceDidChange(const char* key)
{
    const auto channels = m_shared->channels;
    for (auto* channel : channels)
        channel->didChange(key);
}

void WsAbstractChannel::postEverywhere(AnyNotificationName name, const std::any& details)
{
    // Without a document, notifications are still passed on; they are held back only by a document
    // that does not want any now.
    if (m_document && !m_document->willPostNotifications())
        return;
    const auto channels = m_shared->channels;
    for (auto* channel : channels)
        NotificationCenter::defaultCenter().passOn({name, channel, details});
}

void WsAbstractChannel::postStateChange(WsChannelStateReason reason) const
{
    // Here the document is the sender, so nothing can be posted without one.
    if (!m_document || !m_document->willPostNotifications())
        return;
    const auto channels = m_shared->channels;
    // One notification for each channel, as a receiver looks for the identity of a certain alias.
    for (const auto* channel : channels)
        NotificationCenter::defaultCenter().post(
            ConcertDocument::channelStateChangedNotification, m_document.data(), {reason, channel->channelID()});
}

// ---- Archives ----

void WsAbstractChannel::encodeWithCoder(Coder& coder) const
{
    coder.encodeObjectForKey(m_channelID, "channelID");
    coder.encodeObjectForKey(m_uuid, "UUID");
    coder.encodeObjectForKey(name(), "name");
    coder.encodeBoolForKey(isNameCustom(), "isNameCustom");
    coder.encodeObjectForKey(color(), "color");
    coder.encodeIntForKey(iconID(), "iconID");
    const auto* delegate = dynamic_cast<const WsArchiverDelegate*>(coder.delegate());
    // Backups are excluded, so they keep the mute and solo states as they are at the moment.
    const bool isSaved = delegate && delegate->delegateType() == WsArchiverDelegate::Concert && !delegate->isBackup;
    const auto encodeSwitch = [&](const char* key, qint32 index, bool isOn) {
        // In a saved concert, the strip's own value takes precedence over the current state. If
        // the strip gives none, or for any other archive, the current state is written.
        const auto own = isSaved ? PnStripOwnValue(pelionDocument(), instID(), index) : std::nullopt;
        coder.encodeBoolForKey(own ? *own != 0 : isOn, key);
    };
    encodeSwitch("muted", kPnMute, isMuted());
    encodeSwitch("soloed", kPnSolo, isSoloed());
    coder.encodeObjectForKey(keyboardLayer(), "keyboardLayer");
    coder.encodeBoolForKey(shouldFilterPitchBend(), "shouldFilterPitchBend");
    coder.encodeBoolForKey(shouldFilterSustain(), "shouldFilterSustain");
    coder.encodeBoolForKey(shouldFilterModulation(), "shouldFilterModulation");
    coder.encodeBoolForKey(shouldFilterExpression(), "shouldFilterExpression");
    coder.encodeBoolForKey(shouldFilterAftertouch(), "shouldFilterAftertouch");
    coder.encodeIntForKey(controllerTransformIn(), "controllerTransformIn");
    coder.encodeIntForKey(controllerTransformOut(), "controllerTransformOut");
    coder.encodeObjectForKey(graphToList(transformGraphControlPoints()), "transformGraphControlPoints");
    coder.encodeObjectForKey(WsMIDIPortToDictionary(MIDIOutputPort()), "MIDIOutputPort");
    coder.encodeIntForKey(MIDIOutputChannel(), "MIDIOutputChannel");
    // A missing key stands for no program; decode() turns it back into -1.
    if (MIDIOutputProgram() >= 0)
        coder.encodeIntForKey(MIDIOutputProgram(), "MIDIOutputProgram");
    if (!sourceName().isEmpty())
        coder.encodeObjectForKey(sourceName(), "sourceName");
    if (m_shared->storedReWireSourceIndex != -1)
        coder.encodeIntForKey(m_shared->storedReWireSourceIndex, "reWireSourceIndex");
    if (isFeedbackProtectionEnabled())
        coder.encodeBoolForKey(true, "isFeedbackProtectionEnabled");
    // Muted sends 0 and 2 give 1 + 4 = 5. Without a muted send the key is missing, and reading it
    // yields 0, which means the same.
    if (const auto sends = m_shared->setting->sendsMutedForFeedback(); sends.any())
        coder.encodeIntForKey(qint32(sends.to_ulong()), "sendsMutedForFeedback");  // a bit for each
    // The name decides about all four keys: a setting without one is not recorded as the origin,
    // even if it has a path.
    if (const auto& setting = *m_shared->setting; !setting.origin().name.isEmpty()) {
        coder.encodeObjectForKey(abbreviatePath(setting.origin().path, {}), "channelStripPath");
        coder.encodeObjectForKey(setting.origin().name, "channelStripName");
        coder.encodeObjectForKey(setting.origin().category, "channelStripCategory");
        coder.encodeBoolForKey(setting.isDirty(), "isChannelStripDirty");
    }
    // In a concert, the nodes store the mappings.
    if (const auto* delegate = delegateOfCoder(coder);
        delegate && delegate->delegateType() != WsUnarchiverDelegate::Concert)
        channelMappings::encode(*this, coder);
}

std::shared_ptr<Object> WsAbstractChannel::initWithCoder(Coder& coder)
{
    decode(coder, coder.decodeObjectForKey<WsChannelID>("channelID"));
    return shared_from_this();
}

// Takes the identity as an argument, so a caller can supply one from elsewhere. Most values are
// written straight into Shared, without undo or announcements; the later ones go through their
// setters.
void WsAbstractChannel::decode(Coder& coder, const std::shared_ptr<WsChannelID>& channelID)
{
    // Checked before anything is changed.
    if (!channelID)
        throw ArchiveError(QStringLiteral("The archive holds a channel without identity."));
    // Must come first, as the engine is created for this identity and isAlias() below depends on
    // it.
    m_channelID = channelID;
    const auto engine = make<WsChannelEngine>(m_channelID);
    // An alias uses the layer of its channel, and must not claim it if the archive holds both.
    const auto layer = isAlias() ? nullptr : coder.decodeObjectForKey<WsKeyboardLayer>("keyboardLayer");
    // Attached before setChannelEngine(), which then links the layer to this channel. A layer
    // stored for a channel without MIDI input is ignored.
    if (layer && hasMIDIInput())
        engine->setKeyboardLayer(layer);
    setChannelEngine(engine);

    m_shared->isActive = !isActivatedByNode();
    m_uuid = coder.decodeObjectForKey("UUID").toString();
    // An archive without UUID gets a new one, so that the channel can still be told from others.
    if (m_uuid.isEmpty())
        renewUUID();
    // Cleaned in the same way as in setNameIsCustom(), which is bypassed here.
    m_shared->name = nameInOneLine(coder.decodeObjectForKey("name").toString());
    m_shared->isNameCustom = coder.decodeBoolForKey("isNameCustom");
    m_shared->color = coder.decodeObjectForKey("color").value<QColor>();
    m_shared->iconID = coder.decodeIntForKey("iconID");
    m_shared->isMuted = coder.decodeBoolForKey("muted");
    m_shared->isSoloed = coder.decodeBoolForKey("soloed");
    m_shared->sourceName = decodeName(coder, "sourceName");
    // Asks for the key first, because a missing number would be read as 0, a valid index, instead
    // of the -1 for none.
    if (coder.containsValueForKey("reWireSourceIndex"))
        m_shared->storedReWireSourceIndex = coder.decodeIntForKey("reWireSourceIndex");
    m_shared->shouldCreateSignalFlowAuxes = true;
    m_shared->isFeedbackProtected = coder.decodeBoolForKey("isFeedbackProtectionEnabled");
    // Expands what abbreviatePath() shortened when encoding.
    m_shared->setting->restore({expandPath(decodePath(coder, "channelStripPath"), {}),
                                   decodeName(coder, "channelStripName"), decodeName(coder, "channelStripCategory")},
        coder.decodeBoolForKey("isChannelStripDirty"));
    // The cast reverses the one in encodeWithCoder(), so the highest bit is not mistaken for a
    // sign.
    m_shared->setting->setSendsMutedForFeedback(quint32(coder.decodeIntForKey("sendsMutedForFeedback")));
    decodeMappings(coder);
    // From here on the setters are used, as they do more than store: they limit controllers and
    // program to their ranges, and turn the graph into the table of the engine.
    setShouldFilterPitchBend(coder.decodeBoolForKey("shouldFilterPitchBend"));
    setShouldFilterSustain(coder.decodeBoolForKey("shouldFilterSustain"));
    setShouldFilterModulation(coder.decodeBoolForKey("shouldFilterModulation"));
    setShouldFilterExpression(coder.decodeBoolForKey("shouldFilterExpression"));
    setShouldFilterAftertouch(coder.decodeBoolForKey("shouldFilterAftertouch"));
    setControllerTransformIn(coder.decodeIntForKey("controllerTransformIn"));
    setControllerTransformOut(coder.decodeIntForKey("controllerTransformOut"));
    // An archive without a graph gives an empty one, so no transform.
    setTransformGraphControlPoints(graphFromList(coder.decodeObjectForKey("transformGraphControlPoints")));
    // An empty dictionary means that no port was stored, and the port of the new engine stays as
    // it is.
    if (!coder.decodeObjectForKey("MIDIOutputPort").toMap().isEmpty())
        setMIDIOutputPort(decodePort(coder, "MIDIOutputPort"));
    setMIDIOutputChannel(coder.decodeIntForKey("MIDIOutputChannel"));
    setMIDIOutputProgram(
        coder.containsValueForKey("MIDIOutputProgram") ? coder.decodeIntForKey("MIDIOutputProgram") : -1);
}

// The mappings are only kept here, not yet given to a node.
void WsAbstractChannel::decodeMappings(Coder& coder) { m_archivedMappings = channelMappings::decode(*this, coder); }
