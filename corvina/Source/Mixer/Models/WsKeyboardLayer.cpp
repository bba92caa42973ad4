#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"

#include <QCoreApplication>
#include <algorithm>

#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "platform/model/Coder.h"
#include "platform/model/NotificationCenter.h"

namespace {

int toNote(int number) { return std::clamp(number, 0, 127); }

QVariantList toList(const QList<WsMultitimbralSetting>& settings)
{
    QVariantList list;
    for (const auto& [keyboardIndex, channel] : settings)
        list.append(QVariantMap { { "keyboardIndex", keyboardIndex }, { "channel", channel } });
    return list;
}

QList<WsMultitimbralSetting> multitimbralSettingsIn(const QVariant& list)
{
    QList<WsMultitimbralSetting> settings;
    for (const auto& member : list.toList()) {
        const auto entry = member.toMap();
        settings.append({ entry["keyboardIndex"].toInt(), std::clamp(entry["channel"].toInt(), 1, 16) });
    }
    return settings;
}

}  // namespace

WsKeyboardLayer::WsKeyboardLayer(const WsKeyboardLayer& other)
    : Object(other), Observable(other), m_channelEngine(other.m_channelEngine)
{
    const std::shared_lock lock(other.m_lock);
    m_values = other.m_values;
}

void WsKeyboardLayer::placeCopy(int lowNote, int highNote, WsMIDIRange smartNoteRange)
{
    m_values.notes = { lowNote, highNote, smartNoteRange };
}

std::shared_ptr<WsKeyboardLayer> WsKeyboardLayer::layerWithNameColor(const QString& name, const QColor& color)
{
    const auto layer = make<WsKeyboardLayer>();
    layer->m_values.name = name;
    layer->m_values.color = color;
    return layer;
}

std::shared_ptr<WsChannelID> WsKeyboardLayer::channelID() const
{
    const auto engine = channelEngine();
    return engine ? engine->channelID() : nullptr;
}

template <typename T>
void WsKeyboardLayer::set(T Values::*field, const T& value, Kind kind)
{
    const auto old = get(field);
    if (value == old)
        return;
    if (kind.undoName)
        registerUndo([layer = self(this), field, old, kind] { layer->set(field, old, kind); }, kind.undoName);
    willChange(kind.key);
    {
        const std::unique_lock lock(m_lock);
        m_values.*field = value;
    }
    didChange(kind.key);
    if (kind.isShown)
        NotificationCenter::defaultCenter().post(visualParameterChangedNotification, this);
    if (const auto channel = m_channel.lock())
        channel->keyboardLayerChanged();
}

void WsKeyboardLayer::registerUndo(std::function<void()> step, const char* name)
{
    if (const auto channel = m_channel.lock())
        channel->registerUndo(std::move(step), QCoreApplication::translate("WsKeyboardLayer", name));
}

QStringList WsKeyboardLayer::keysAffecting(const QString& key) const
{
    return key == "lowNote" || key == "highNote" ? QStringList { "notes" } : QStringList();
}

void WsKeyboardLayer::setName(const QString& name)
{
    set(&Values::name, name, { .key = "name", .isShown = true });
}

void WsKeyboardLayer::setColor(const QColor& color)
{
    set(&Values::color, color, { .key = "color", .isShown = true });
}

void WsKeyboardLayer::setLowNote(int note)
{
    setNotes(toNote(note), std::max(toNote(note), highNote()));
}

void WsKeyboardLayer::setHighNote(int note)
{
    setNotes(std::min(lowNote(), toNote(note)), toNote(note));
}

void WsKeyboardLayer::setNoteRange(WsMIDIRange notes)
{
    const int high = toNote(notes.lowest + notes.count - 1);
    setNotes(std::min(toNote(notes.lowest), high), high);
}

void WsKeyboardLayer::setNotes(int low, int high)
{
    if (low == lowNote() && high == highNote())
        return;
    set(&Values::notes, { low, high, { low, high - low + 1 } },
        { "notes", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Change Key Range"), true });
}

void WsKeyboardLayer::setSmartNoteRange(WsMIDIRange notes)
{
    const auto [low, high, smart] = get(&Values::notes);
    set(&Values::notes, { low, high, notes }, { .key = "notes", .isShown = true });
}

void WsKeyboardLayer::setLowNoteSmart(int notes)
{
    set(&Values::lowNoteSmart, notes,
        { "lowNoteSmart", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Change Key Range"), true });
}

void WsKeyboardLayer::setHighNoteSmart(int notes)
{
    set(&Values::highNoteSmart, notes,
        { "highNoteSmart", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Change Key Range"), true });
}

void WsKeyboardLayer::setVelocityRange(WsMIDIRange velocities)
{
    set(&Values::velocityRange, velocities,
        { "velocityRange", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Change Velocity Range"), true });
}

int WsKeyboardLayer::compareUsingNoteRange(const WsKeyboardLayer& other) const
{
    const auto mine = get(&Values::notes);
    const auto others = other.get(&Values::notes);
    return mine.low != others.low ? mine.low - others.low : mine.high - others.high;
}

void WsKeyboardLayer::setKeyboardIndex(int index)
{
    set(&Values::keyboardIndex, index,
        { "keyboardIndex", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Change MIDI Input") });
}

void WsKeyboardLayer::setMultitimbralEnabled(bool enabled)
{
    set(&Values::multitimbralEnabled, enabled,
        { "multitimbralEnabled", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Change MIDI Input") });
}

void WsKeyboardLayer::setMultitimbralSettings(const QList<WsMultitimbralSetting>& settings)
{
    const auto old = multitimbralSettings();
    if (settings == old)
        return;
    QList<WsMultitimbralSetting> changed;
    std::ranges::copy_if(settings, std::back_inserter(changed), [&](const auto& one) { return !old.contains(one); });
    std::ranges::copy_if(old, std::back_inserter(changed), [&](const auto& one) { return !settings.contains(one); });
    registerUndo([layer = self(this), old] { layer->setMultitimbralSettings(old); },
        QT_TRANSLATE_NOOP("WsKeyboardLayer", "Change MIDI Input"));
    set(&Values::multitimbral, { settings, changed }, { "multitimbralSettings" });
}

void WsKeyboardLayer::setOverridesParentsKeyZone(bool overrides)
{
    set(&Values::overridesParentsKeyZone, overrides,
        { "overridesParentsKeyZone", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Override Key Ranges") });
}

void WsKeyboardLayer::setTransposition(int semitones)
{
    set(&Values::transposition, std::clamp(semitones, -128, 127),
        { "transposition", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Change Transposition") });
}

void WsKeyboardLayer::setVelocityResponseGraph(const TransformGraph& graph)
{
    set(&Values::velocityResponseGraph, graph,
        { "velocityResponseGraph", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Edit Velocity Graph") });
}

void WsKeyboardLayer::setVelocityResponseGraphPresetPath(const QString& path)
{
    set(&Values::velocityResponseGraphPresetPath, path,
        { "velocityResponseGraphPresetPath", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Edit Velocity Graph") });
}

void WsKeyboardLayer::setKeyScalingGraph(const TransformGraph& graph)
{
    set(&Values::keyScalingGraph, graph,
        { "keyScalingGraph", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Edit Key Scaling Graph") });
}

void WsKeyboardLayer::setKeyScalingGraphPresetPath(const QString& path)
{
    set(&Values::keyScalingGraphPresetPath, path,
        { "keyScalingGraphPresetPath", QT_TRANSLATE_NOOP("WsKeyboardLayer", "Edit Key Scaling Graph") });
}

QString WsKeyboardLayer::description() const
{
    const std::shared_lock lock(m_lock);
    return QString::asprintf("<%p> keyboardIndex: %d, ", static_cast<const void*>(this), m_values.keyboardIndex)
        + QStringLiteral("%1 - name: %2, lowNote - %3, highNote - %4")
              .arg(ClassRegistry::nameOf(*this), m_values.name, QString::number(m_values.notes.low),
                  QString::number(m_values.notes.high));
}

void WsKeyboardLayer::encodeWithCoder(Coder& coder) const
{
    const std::shared_lock lock(m_lock);
    coder.encodeObjectForKey(m_values.name, "name");
    coder.encodeObjectForKey(m_values.color, "color");
    coder.encodeIntForKey(m_values.notes.low, "lowNote");
    coder.encodeIntForKey(m_values.notes.high, "highNote");
    coder.encodeIntForKey(m_values.lowNoteSmart, "lowNoteSmart");
    coder.encodeIntForKey(m_values.highNoteSmart, "highNoteSmart");
    coder.encodeIntForKey(m_values.velocityRange.lowest, "lowVelocity");
    coder.encodeIntForKey(m_values.velocityRange.count, "velocityCount");
    coder.encodeIntForKey(m_values.keyboardIndex, "keyboardIndex");
    coder.encodeBoolForKey(m_values.multitimbralEnabled, "multitimbralEnabled");
    coder.encodeObjectForKey(toList(m_values.multitimbral.settings), "multitimbralSettings");
    coder.encodeBoolForKey(m_values.overridesParentsKeyZone, "overridesParentsKeyZone");
    coder.encodeIntForKey(m_values.transposition, "transposition");
    coder.encodeObjectForKey(graphToList(m_values.velocityResponseGraph), "velocityResponseGraph");
    coder.encodeObjectForKey(m_values.velocityResponseGraphPresetPath, "velocityResponseGraphPresetPath");
    coder.encodeObjectForKey(graphToList(m_values.keyScalingGraph), "keyScalingGraph");
    coder.encodeObjectForKey(m_values.keyScalingGraphPresetPath, "keyScalingGraphPresetPath");
}

std::shared_ptr<Object> WsKeyboardLayer::initWithCoder(Coder& coder)
{
    m_values.name = coder.decodeObjectForKey("name").toString();
    m_values.color = coder.decodeObjectForKey("color").value<QColor>();
    const int low = toNote(coder.decodeIntForKey("lowNote"));
    const int high = std::max(low, toNote(coder.decodeIntForKey("highNote")));
    m_values.notes = { low, high, { low, high - low + 1 } };
    m_values.lowNoteSmart = toNote(coder.decodeIntForKey("lowNoteSmart"));
    m_values.highNoteSmart = toNote(coder.decodeIntForKey("highNoteSmart"));
    const int lowVelocity = toNote(coder.decodeIntForKey("lowVelocity"));
    m_values.velocityRange = { lowVelocity, std::clamp(coder.decodeIntForKey("velocityCount"), 1, 128 - lowVelocity) };
    m_values.keyboardIndex = std::max(coder.decodeIntForKey("keyboardIndex"), -2);
    m_values.multitimbralEnabled = coder.decodeBoolForKey("multitimbralEnabled");
    m_values.multitimbral.settings = multitimbralSettingsIn(coder.decodeObjectForKey("multitimbralSettings"));
    m_values.overridesParentsKeyZone = coder.decodeBoolForKey("overridesParentsKeyZone");
    m_values.transposition = std::clamp(coder.decodeIntForKey("transposition"), -128, 127);
    m_values.velocityResponseGraph = graphFromList(coder.decodeObjectForKey("velocityResponseGraph"));
    m_values.velocityResponseGraphPresetPath = coder.decodeObjectForKey("velocityResponseGraphPresetPath").toString();
    m_values.keyScalingGraph = graphFromList(coder.decodeObjectForKey("keyScalingGraph"));
    m_values.keyScalingGraphPresetPath = coder.decodeObjectForKey("keyScalingGraphPresetPath").toString();
    return shared_from_this();
}
