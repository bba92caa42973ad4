// A concert as text, for tests that compare it at two times: all that is saved of it, and what its strips play.
//
//     const auto before = stateOf(document);
//     ...
//     EXPECT_EQ(differences(stateOf(document), before), "");
#pragma once

#include <QMap>
#include <QRegularExpression>
#include <QSet>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedArchiver.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/FileWrapper.h"

// The namespace is inline, so a test can write stateOf(document) without a qualifier although the
// names here are as general as describe().
inline namespace corvina_tests {

// Values by their places, such as "Nodes/1 Piano/base.plist.channels[00].name".
using ConcertState = QMap<QString, QString>;

// Describes a keyed archive, with its references followed.
class ArchiveDescription {
public:
    // The constructor does all the work, so a temporary object is enough. Data without "$objects",
    // such as a text file of the user, becomes a single value under `name`; otherwise the walk
    // starts at "$top" and makes the place longer with each step down.
    ArchiveDescription(const QByteArray& data, const QString& name, ConcertState& state) : m_state(&state)
    {
        const auto archive = readPropertyList(data).toMap();
        m_objects = archive["$objects"].toList();
        if (m_objects.isEmpty())
            state[name] = textOf(data);
        else
            describe(archive["$top"], name);
    }

private:
    static bool isReference(const QVariant& value) { return value.metaType() == QMetaType::fromType<ArchiveUid>(); }
    QVariant follow(const QVariant& value) const
    {
        // QList::value() gives an invalid variant for an index beyond the end, so a broken
        // reference ends as an empty text and does not stop the walk.
        return isReference(value) ? m_objects.value(value.value<ArchiveUid>().index) : value;
    }
    static QString textOf(const QVariant& value)
    {
        // For other types `bytes` stays empty, so only byte arrays can exceed the limit. From 61
        // bytes on they shrink to size and hash, which keeps the lines of a failed comparison
        // short. The hashes have to agree only within one run.
        const auto bytes = value.typeId() == QMetaType::QByteArray ? value.toByteArray() : QByteArray();
        return bytes.size() > 60 ? QString("%1 bytes, %2").arg(bytes.size()).arg(qHash(bytes)) : value.toString();
    }

    // Goes down until it meets plain values, and writes each under the place that led to it. List
    // indices get two digits because the map sorts by text: "[02]" comes before "[10]", while
    // "[2]" would come after it.
    void describe(const QVariant& value, const QString& place)
    {
        if (isReference(value))
            describeReference(value.value<ArchiveUid>().index, place);
        else if (value.typeId() == QMetaType::QVariantMap)
            describeFields(value.toMap(), place);
        else if (value.typeId() == QMetaType::QVariantList)
            for (qsizetype i = 0; i < value.toList().size(); ++i)
                describe(value.toList()[i], place + QString("[%1]").arg(i, 2, 10, QChar('0')));
        else
            (*m_state)[place] = textOf(value);
    }
    // An object to which several others refer is described where the walk meets it first; later
    // places get "-> " and that first place. So a change in it is reported once, and not again for
    // each reference.
    void describeReference(quint32 index, const QString& place)
    {
        const auto fields = follow(QVariant::fromValue(ArchiveUid {index})).toMap();
        if (const auto known = m_places.value(index); !known.isEmpty()) {
            (*m_state)[place] = "-> " + known;
            return;
        }
        // The place must be noted before the fields are visited, or objects that refer to each
        // other would be followed without end. Texts and numbers have no fields and are written
        // out wherever they occur.
        if (!fields.isEmpty() && !fields.contains("aliasIndex"))  // the ids of channels are short
            m_places[index] = place;
        describe(m_objects.value(index), place);
    }
    void describeFields(const QVariantMap& fields, const QString& place)
    {
        // A dictionary keeps its keys and values in two parallel lists, so the value at index 1
        // gets the place "...{second key}".
        const auto keys = fields["NS.keys"].toList(), values = fields["NS.objects"].toList();
        for (qsizetype i = 0; i < keys.size(); ++i)
            describe(values.value(i), place + '{' + textOfKey(keys[i]) + '}');
        // Other objects are listed by their field names. The items of an array go straight to the
        // place of the array, as in "channels[00]", and "$class" is left out.
        if (keys.isEmpty())
            for (const auto& [name, field] : fields.asKeyValueRange())
                if (name != "$class")
                    describe(field, name == "NS.objects" ? place : place + '.' + name);
    }
    QString textOfKey(const QVariant& key)
    {
        // A key can be an object with several fields, so the same walk describes it into a map of
        // its own, whose values are joined. The known places are set aside too: a key met before
        // would otherwise read "-> ...", and places noted inside the key would mislead later
        // references.
        ConcertState text;
        auto* const state = std::exchange(m_state, &text);
        const auto places = std::exchange(m_places, {});
        describe(follow(key), "");
        m_places = places;
        m_state = state;
        return text.values().join('/');
    }

    // A pointer and not a reference, because textOfKey() directs the output to another map for a
    // while.
    ConcertState* m_state;
    QVariantList m_objects;
    // Where each object with fields was described first, by its index in `m_objects`.
    QHash<quint32, QString> m_places;
};

inline void describe(const FileWrapper& folder, const QString& place, ConcertState& state)
{
    // Only files produce entries, so an empty folder leaves no trace in the state.
    for (const auto& [name, file] : folder.members()) {
        if (file->isDirectory())
            describe(*file, place + name + '/', state);
        else
            ArchiveDescription(file->contents(), place + name, state);
    }
}

// What the strip plays: its values, routes and plug-ins.
inline void describeStrip(const WsAbstractChannel& channel, const QString& place, ConcertState& state)
{
    auto* const project = channel.document()->pelionDocument();
    const int strip = channel.instID();
    // Slot -1 addresses the strip itself, with its fader, sends and bypass switches; slots from 0
    // on address its plug-ins.
    const auto parameter = [&](int slot, int index) { return PnStripGetParam(project, strip, slot, index); };
    const auto input = PnStripGetInput(project, strip);
    const auto output = PnStripGetOutput(project, strip);
    state[place + " input"] = QString("%1 %2 %3").arg(input.kind).arg(input.index).arg(input.outputBus);
    state[place + " output"] = QString("%1 %2").arg(output.kind).arg(output.index);
    state[place + " channels"] = QString::number(PnStripGetNumChannels(project, strip));
    for (const auto index : {kPnSolo, kPnVolume, kPnMute, kPnPan, kPnExpression})
        state[place + QString(" value %1").arg(index)] = QString::number(parameter(-1, index));
    // A send without a bus is left out, so that one connected later is reported as new.
    for (int i = 0; i < kPnNumSends; ++i) {
        if (const auto send = PnSendGet(project, strip, i); send.bus >= 0)
            state[place + QString(" send %1").arg(i)] = QString("%1 %2 %3 %4")
                                                            .arg(send.bus)
                                                            .arg(int(send.mode))
                                                            .arg(parameter(-1, kPnSendVolume + i))
                                                            .arg(parameter(-1, kPnSendMute + i));
    }
    // Empty slots are skipped, but the number of the slot is part of the name, so a plug-in that
    // moves to another slot counts as a difference.
    for (int slot = 0; slot < kPnNumSlots; ++slot) {
        const auto plugIn = PnInsertGet(project, strip, slot);
        if (!plugIn)
            continue;
        const auto name = place + QString(" plug-in %1").arg(slot);
        state[name] = QString("%1 %2").arg(QString::fromStdString(plugIn->name)).arg(parameter(-1, kPnBypass + slot));
        for (int i = 0; i < PnPlugInParamCount(project, strip, slot); ++i) {
            // The text, because instruments are numbered in the order in which they were loaded.
            const auto text = PnPlugInParamText(project, strip, slot, i, parameter(slot, i));
            state[name + QString(" parameter %1").arg(i)] = QString::fromStdString(text);
        }
    }
}

// Removes what may differ without a difference for the user.
inline void removeDetails(ConcertState& state, const QSet<QString>& controls)
{
    // The last positions of controllers and screen controls, what has no undo, and defaults that were written down.
    static const QRegularExpression unimportant("inputControlEvent|mixerItem|layoutPreview|base\\.plist\\.expanded"
                                                "|containsBasedOnMapping|\\}\\.identity|proxyEngineNode.*overrideDict"
                                                "|\\{(patchChangeBehavior|controllerBehavior|keySensitivity)\\}");
    // Captures the identity of a control where it is the key of a dictionary: 36 characters, as in
    // "...DataDict{" followed by a UUID in capitals and "}".
    static const QRegularExpression ofControl("(?:DataDict|MappingMap\\.storeDict)\\{([0-9A-F-]{36})\\}");
    // keys() returns a list of its own, so entries can be removed during the loop. One that an
    // earlier round has removed reads as an empty text here, and removing it again does nothing.
    for (const auto& place : state.keys()) {
        const auto value = state.value(place);
        const auto control = ofControl.match(place);
        const bool isOfDeletedControl = control.hasMatch() && !controls.contains(control.captured(1));
        // In the next rule, chopped(17) cuts off "kHasSavedValueKey", which has 17 characters, so
        // that its neighbour "kSavedValueKey" is found by the same beginning.
        if (place.contains(unimportant) || value == "$null" || isOfDeletedControl)
            state.remove(place);
        else if (place.endsWith("kHasSavedValueKey") && state[place.chopped(17) + "kSavedValueKey"] == "-1")
            state.remove(place);
        else if (value == "false" && place.contains("overrideDict{"))
            state.remove(place);
        else if (value == "false" && place.contains("containsDictionary{")) {
            // A key that the dictionary does not contain can still have a stored value. The flag
            // "containsDictionary{X}" and whatever begins with "storeDict{X" go together.
            const auto stored = QString(place).replace("containsDictionary{", "storeDict{");
            state.removeIf([&](const auto& entry) { return entry.key() == place || entry.key().startsWith(stored); });
        }
    }
}

inline ConcertState stateOf(WsDocument& document)
{
    FileWrapper files;
    WsArchiverDelegate delegate(&document, WsArchiverDelegate::Concert);
    WsSplitKeyedArchiver archiver(files);
    archiver.setDelegate(&delegate);
    // Encodes the concert into `files`, in memory, so the state can be taken of a concert that was
    // never saved. The archiver has to finish before its files are described.
    document.concert()->encodeWithSplitCoder(archiver);
    archiver.finishEncoding();
    ConcertState state;
    describe(files, "Nodes/", state);
    describe(*document.workspaceManager()->wrapperForLayout(true), "layout/", state);

    QSet<QString> controls;
    // Cuts the identity out of the description: from "<... Identity: 12AB>" remains "12AB". Values
    // of controls that are not in this set belong to deleted ones.
    for (const auto& control : document.workspaceManager()->standardWorkspace()->viewObjects())
        controls += control->description().section("Identity: ", 1).section('>', 0, 0);
    // This comes before the strips are added, so its patterns cannot hit the name of a strip or
    // the value of a parameter.
    removeDetails(state, controls);

    // Inputs get a strip when they are used first, and keep it.
    for (const auto& channel : document.mixerModel()->channels())
        if (!channel->isInput())
            describeStrip(*channel, QString("strip %1 (%2)").arg(channel->instID()).arg(channel->name()), state);
    return state;
}

// The first differences, one in each line.
inline std::string differences(const ConcertState& state, const ConcertState& expected)
{
    // Two passes are needed: the first finds values that are new or different, the second finds
    // places that exist in `expected` alone. Equal states give an empty text, which is what tests
    // compare with.
    QStringList lines;
    for (const auto& [place, value] : state.asKeyValueRange())
        if (value != expected.value(place))
            lines += place + ": " + value + (expected.contains(place) ? " in place of " + expected[place] : " is new");
    for (const auto& [place, value] : expected.asKeyValueRange())
        if (!state.contains(place))
            lines += place + ": " + value + " is gone";
    // A single change can alter hundreds of places, so the message ends after 12 lines.
    return lines.first(std::min<qsizetype>(lines.size(), 12)).join('\n').toStdString();
}

}  // namespace corvina_tests
