/*
 * Describes how a channel is played: its keyboards, key and velocity ranges, transposition and
 * response graphs. Setters bring related values into line and pass them to change(), mostly with
 * the setter that undoes the step. The setters for single ends of a range all lead to one setter
 * for the whole range, so that low never exceeds high. announceDidChange() passes changes on to
 * the keyboards on screen and to the channel. Reading an archive assigns the members directly and
 * therefore applies its own limits.
 */
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"

#include <algorithm>

#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/Archives/NamesInArchives.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

// Limits to the MIDI range from 0 to 127. Also used for velocities.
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
    // The list is cut before it is converted, so a damaged archive cannot make it grow without
    // bound. A missing channel reads as 0 and becomes 1.
    for (const auto& member : list.toList().mid(0, largest::multitimbralSettings)) {
        const auto entry = member.toMap();
        settings.append({ entry["keyboardIndex"].toInt(), std::clamp(entry["channel"].toInt(), 1, 16) });
    }
    return settings;
}

}  // namespace

WsKeyboardLayer::WsKeyboardLayer(const WsKeyboardLayer& other) : UndoableObject(other)
{
    *this = other;
    // The copy belongs to no channel yet. Otherwise its changes would be reported to the channel
    // of the original and land in that channel's undo scope.
    m_channel.reset();
}

// Takes the values as they are, without limits and without an undo step. The caller must pass
// notes from 0 to 127 with the low one first.
void WsKeyboardLayer::placeCopy(int lowNote, int highNote, WsMIDIRange smartNoteRange)
{
    m_notes = Notes { lowNote, highNote, smartNoteRange };
}

std::shared_ptr<WsKeyboardLayer> WsKeyboardLayer::layerWithNameColor(const QString& name, const QColor& color)
{
    const auto layer = make<WsKeyboardLayer>();
    layer->m_name = name;
    layer->m_color = color;
    return layer;
}

// Null as long as the layer has no channel engine.
std::shared_ptr<WsChannelID> WsKeyboardLayer::channelID() const
{
    const auto engine = channelEngine();
    return engine ? engine->channelID() : nullptr;
}

bool WsKeyboardLayer::isEqual(const Object& other) const
{
    const auto* layer = dynamic_cast<const WsKeyboardLayer*>(&other);
    const auto own = channelID();
    const auto others = layer ? layer->channelID() : nullptr;
    // Different layers are equal if they have equal channel IDs. A layer without an ID equals only
    // itself.
    return layer == this || (own && others && own->isEqual(*others));
}

// Must agree with isEqual(): equal IDs give equal hashes. The hash changes when the layer gets or
// loses its channel engine, so it must not be a key in a hash table across that moment.
size_t WsKeyboardLayer::hash() const
{
    const auto channel = channelID();
    return channel ? channel->hash() : Object::hash();
}

UndoScope WsKeyboardLayer::undoScope() const
{
    const auto channel = m_channel.lock();
    return channel ? channel->undoScope() : UndoScope();
}

void WsKeyboardLayer::announceDidChange(const char* key)
{
    // As string views, the keys are compared by their text. Plain pointers would be compared by
    // address.
    static constexpr std::string_view shownOnKeyboards[]
        = { "name", "color", "notes", "lowNoteSmart", "highNoteSmart", "velocityRange" };
    didChange(key);
    if (std::ranges::count(shownOnKeyboards, key))
        NotificationCenter::defaultCenter().post(visualParameterChangedNotification, this);
    // The channel hears of every key, not only of those shown on keyboards.
    if (const auto channel = m_channel.lock())
        channel->keyboardLayerChanged();
}

// Lets observers of a single end of a range hear of changes, which are announced only for the
// whole range.
QStringList WsKeyboardLayer::keysAffecting(const QString& key) const
{
    if (key == "lowVelocity" || key == "highVelocity")
        return {"velocityRange"};
    return key == "lowNote" || key == "highNote" ? QStringList { "notes" } : QStringList();
}

void WsKeyboardLayer::setName(const QString& name) { change("name", m_name, nameInOneLine(name)); }

void WsKeyboardLayer::setColor(const QColor& color)
{
    change("color", m_color, color);
}

void WsKeyboardLayer::setLowNote(int note)
{
    // The high note is pushed up if needed: 70 as the low note of 40 to 60 gives 70 to 70.
    setNotes(toNote(note), std::max(toNote(note), highNote()));
}

void WsKeyboardLayer::setHighNote(int note)
{
    // The reverse of setLowNote(): 30 as the high note of 40 to 60 gives 30 to 30.
    setNotes(std::min(lowNote(), toNote(note)), toNote(note));
}

void WsKeyboardLayer::setNoteRange(WsMIDIRange notes)
{
    // The last note is included: 48 with a count of 24 ends at 71. A count of 0 would end below
    // its start, at 47, and the next line then makes it the single note 47.
    const int high = toNote(notes.lowest + notes.count - 1);
    setNotes(std::min(toNote(notes.lowest), high), high);
}

void WsKeyboardLayer::setNotes(int low, int high)
{
    // Needed beyond saving an undo step: the call below resets the smart range to the full range,
    // which would discard what setSmartNoteRange() has set.
    if (low == lowNote() && high == highNote())
        return;
    restoreNotes({ low, high, { low, high - low + 1 } });
}

// Undoes itself with the complete notes. Undoing through setNotes() would lose the earlier smart
// range.
void WsKeyboardLayer::restoreNotes(const Notes& notes)
{
    change("notes", m_notes, notes, &WsKeyboardLayer::restoreNotes, tr("Change Key Range"));
}

// Registers no undo step, and keeps both ends of the key range. It is announced as "notes", like a
// change of the range itself.
void WsKeyboardLayer::setSmartNoteRange(WsMIDIRange notes)
{
    change("notes", m_notes, Notes { lowNote(), highNote(), notes });
}

void WsKeyboardLayer::setLowNoteSmart(int notes)
{
    change("lowNoteSmart", m_lowNoteSmart, notes, &WsKeyboardLayer::setLowNoteSmart, tr("Change Key Range"));
}

void WsKeyboardLayer::setHighNoteSmart(int notes)
{
    change("highNoteSmart", m_highNoteSmart, notes, &WsKeyboardLayer::setHighNoteSmart, tr("Change Key Range"));
}

void WsKeyboardLayer::setVelocityRange(WsMIDIRange velocities)
{
    change("velocityRange", m_velocityRange, velocities, &WsKeyboardLayer::setVelocityRange,
        tr("Change Velocity Range"));
}

void WsKeyboardLayer::setLowVelocity(int velocity)
{
    const int low = toNote(velocity);
    // The high velocity stays unless it would fall below the low one: 110 as the low end of 20 to
    // 100 gives { 110, 1 }.
    setVelocityRange({low, std::max(low, highVelocity()) - low + 1});
}

int WsKeyboardLayer::highVelocity() const
{
    const auto velocities = velocityRange();
    // The range holds a count, so { 0, 128 } ends at 127.
    return velocities.lowest + velocities.count - 1;
}

void WsKeyboardLayer::setHighVelocity(int velocity)
{
    const int high = toNote(velocity);
    // The low velocity gives way: 10 as the high end of 20 to 100 gives { 10, 1 }.
    const int low = std::min(lowVelocity(), high);
    setVelocityRange({low, high - low + 1});
}

// Negative if this layer comes first. The low notes decide, and the high notes only if those are
// equal: 48 to 60 comes before 48 to 72, with -12.
int WsKeyboardLayer::compareUsingNoteRange(const WsKeyboardLayer& other) const
{
    const auto mine = m_notes.get();
    const auto others = other.m_notes.get();
    return mine.low != others.low ? mine.low - others.low : mine.high - others.high;
}

void WsKeyboardLayer::setKeyboardIndex(int index)
{
    change("keyboardIndex", m_keyboardIndex, index, &WsKeyboardLayer::setKeyboardIndex, tr("Change MIDI Input"));
}

void WsKeyboardLayer::setMultitimbralEnabled(bool enabled)
{
    change("multitimbralEnabled", m_multitimbralEnabled, enabled, &WsKeyboardLayer::setMultitimbralEnabled,
        tr("Change MIDI Input"));
}

void WsKeyboardLayer::setMultitimbralSettings(const QList<WsMultitimbralSetting>& settings)
{
    const auto old = multitimbralSettings();
    if (settings == old)
        return;
    // Collects what was added, then what was removed: from A, B to B, C, this is C, A. It is empty
    // if only the order differs.
    QList<WsMultitimbralSetting> changed;
    std::ranges::copy_if(settings, std::back_inserter(changed), [&](const auto& one) { return !old.contains(one); });
    std::ranges::copy_if(old, std::back_inserter(changed), [&](const auto& one) { return !settings.contains(one); });
    // Registered separately, since the member holds the settings together with their changes,
    // while the setter takes only the settings. Undoing works out the changes anew.
    registerUndo(&WsKeyboardLayer::setMultitimbralSettings, old, tr("Change MIDI Input"));
    change("multitimbralSettings", m_multitimbral, Multitimbral { settings, changed });
}

QList<int> WsKeyboardLayer::keyboards() const
{
    // A negative index means no single keyboard. In multitimbral mode this index is ignored, and a
    // keyboard appears once for each of its settings.
    if (!multitimbralEnabled())
        return keyboardIndex() >= 0 ? QList<int> {keyboardIndex()} : QList<int>();
    QList<int> keyboards;
    for (const auto& setting : multitimbralSettings())
        keyboards.append(setting.keyboardIndex);
    return keyboards;
}

void WsKeyboardLayer::setOverridesParentsKeyZone(bool overrides)
{
    change("overridesParentsKeyZone", m_overridesParentsKeyZone, overrides,
        &WsKeyboardLayer::setOverridesParentsKeyZone, tr("Override Key Ranges"));
}

void WsKeyboardLayer::setTransposition(int semitones)
{
    // The same limits apply in initWithCoder(); change them together.
    change("transposition", m_transposition, std::clamp(semitones, -128, 127), &WsKeyboardLayer::setTransposition,
        tr("Change Transposition"));
}

void WsKeyboardLayer::setVelocityResponseGraph(const TransformGraph& graph)
{
    change("velocityResponseGraph", m_velocityResponseGraph, graph, &WsKeyboardLayer::setVelocityResponseGraph,
        tr("Edit Velocity Graph"));
}

// The path is set apart from the graph, with an undo step of its own. Setting one does not update
// the other.
void WsKeyboardLayer::setVelocityResponseGraphPresetPath(const QString& path)
{
    change("velocityResponseGraphPresetPath", m_velocityResponseGraphPresetPath, path,
        &WsKeyboardLayer::setVelocityResponseGraphPresetPath, tr("Edit Velocity Graph"));
}

void WsKeyboardLayer::setKeyScalingGraph(const TransformGraph& graph)
{
    change("keyScalingGraph", m_keyScalingGraph, graph, &WsKeyboardLayer::setKeyScalingGraph,
        tr("Edit Key Scaling Graph"));
}

void WsKeyboardLayer::setKeyScalingGraphPresetPath(const QString& path)
{
    change("keyScalingGraphPresetPath", m_keyScalingGraphPresetPath, path,
        &WsKeyboardLayer::setKeyScalingGraphPresetPath, tr("Edit Key Scaling Graph"));
}

QString WsKeyboardLayer::description() const
{
    return QString::asprintf("<%p> keyboardIndex: %d, ", static_cast<const void*>(this), keyboardIndex())
        + QStringLiteral("%1 - name: %2, lowNote - %3, highNote - %4")
              .arg(ClassRegistry::nameOf(*this), name(), QString::number(lowNote()),
                  QString::number(highNote()));
}

void WsKeyboardLayer::encodeWithCoder(Coder& coder) const
{
    coder.encodeObjectForKey(name(), "name");
    coder.encodeObjectForKey(color(), "color");
    coder.encodeIntForKey(lowNote(), "lowNote");
    coder.encodeIntForKey(highNote(), "highNote");
    coder.encodeIntForKey(lowNoteSmart(), "lowNoteSmart");
    coder.encodeIntForKey(highNoteSmart(), "highNoteSmart");
    // Stored as start and count, unlike the notes, which are stored as both ends. The smart range
    // of notes is not stored.
    coder.encodeIntForKey(velocityRange().lowest, "lowVelocity");
    coder.encodeIntForKey(velocityRange().count, "velocityCount");
    coder.encodeIntForKey(keyboardIndex(), "keyboardIndex");
    coder.encodeBoolForKey(multitimbralEnabled(), "multitimbralEnabled");
    coder.encodeObjectForKey(toList(multitimbralSettings()), "multitimbralSettings");
    coder.encodeBoolForKey(overridesParentsKeyZone(), "overridesParentsKeyZone");
    coder.encodeIntForKey(transposition(), "transposition");
    coder.encodeObjectForKey(graphToList(velocityResponseGraph()), "velocityResponseGraph");
    coder.encodeObjectForKey(velocityResponseGraphPresetPath(), "velocityResponseGraphPresetPath");
    coder.encodeObjectForKey(graphToList(keyScalingGraph()), "keyScalingGraph");
    coder.encodeObjectForKey(keyScalingGraphPresetPath(), "keyScalingGraphPresetPath");
}

std::shared_ptr<Object> WsKeyboardLayer::initWithCoder(Coder& coder)
{
    m_name = nameInOneLine(coder.decodeObjectForKey("name").toString());
    m_color = coder.decodeObjectForKey("color").value<QColor>();
    const int low = toNote(coder.decodeIntForKey("lowNote"));
    // A high note below the low one is raised to it, so the range has at least one note. The smart
    // range starts as the full range.
    const int high = std::max(low, toNote(coder.decodeIntForKey("highNote")));
    m_notes = Notes { low, high, { low, high - low + 1 } };
    m_lowNoteSmart = toNote(coder.decodeIntForKey("lowNoteSmart"));
    m_highNoteSmart = toNote(coder.decodeIntForKey("highNoteSmart"));
    const int lowVelocity = toNote(coder.decodeIntForKey("lowVelocity"));
    // The count ends at velocity 127 at the latest: from 100, a stored 50 becomes 28. A count of 0
    // becomes 1.
    m_velocityRange = WsMIDIRange { lowVelocity, std::clamp(coder.decodeIntForKey("velocityCount"), 1, 128 - lowVelocity) };
    // Negative indexes down to -2 are kept; lower ones become -2.
    m_keyboardIndex = std::max(coder.decodeIntForKey("keyboardIndex"), -2);
    m_multitimbralEnabled = coder.decodeBoolForKey("multitimbralEnabled");
    // The list of changes is empty, as there are no earlier settings to compare with.
    m_multitimbral = Multitimbral { multitimbralSettingsIn(coder.decodeObjectForKey("multitimbralSettings")), {} };
    m_overridesParentsKeyZone = coder.decodeBoolForKey("overridesParentsKeyZone");
    m_transposition = std::clamp(coder.decodeIntForKey("transposition"), -128, 127);
    m_velocityResponseGraph = graphFromList(coder.decodeObjectForKey("velocityResponseGraph"));
    m_velocityResponseGraphPresetPath = decodePath(coder, "velocityResponseGraphPresetPath");
    m_keyScalingGraph = graphFromList(coder.decodeObjectForKey("keyScalingGraph"));
    m_keyScalingGraphPresetPath = decodePath(coder, "keyScalingGraphPresetPath");
    return shared_from_this();
}
