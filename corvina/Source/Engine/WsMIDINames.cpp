/*
 * Builds lists of names from property lists in the resource folder, translated texts and
 * NoteFormatter. Names read from files are held in function statics: the first call reads the file
 * and later calls reuse the result, even an empty one. Each public function asks isKnown() about
 * port and channel and returns an empty list if either fails.
 */
#include "corvina/Source/Engine/WsMIDINames.h"

#include <QCoreApplication>

#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/PropertyListFile.h"
#include "platform/model/values/NoteFormatter.h"

namespace {

QString tr(const char* text) { return QCoreApplication::translate("WsMIDINames", text); }

// Logs unknown ports and channels.
bool isKnown(WsMIDIPortReference port, int32_t channel)
{
    const bool isChannel = channel >= -1 && channel <= 16;
    if (!isChannel)
        logMessage("MIDI channel out of range (%d)", channel);
    // The port must survive the trip through its index: "None" and "Unknown" come back as
    // themselves and pass, while a missing port comes back as "Unknown" and fails.
    return isChannel && WsMIDIPortFromIndex(port.index) == port;
}

QStringList readNames(const char* file)
{
    const auto names = readPropertyListFile(resourceFolder() / file).toStringList();
    if (names.isEmpty())
        logMessage("%s missing", file);
    return names;
}

QStringList numberedNames(const QStringList& names)
{
    QStringList result;
    for (const auto& name : names) {
        const bool isUnused = name.startsWith('-');
        if (name == "Undefined") {  // by the MIDI standard, but controllers use these numbers
            result.append("CC " + QString::number(result.size()));
            continue;
        }
        // The size so far is the number of the new entry: at 7, "Volume" becomes "7 (Volume)" and
        // "-Volume" becomes "-7 (Volume)", as mid(true) drops one character.
        result.append(QStringLiteral("%1%2 (%3)").arg(isUnused ? "-" : "").arg(result.size()).arg(name.mid(isUnused)));
    }
    return result;
}

QStringList drumNames()
{
    QStringList result;
    for (const auto& name : readNames("MIDINotesDrumset.plist"))
        result.append(name.startsWith('-') ? tr("-Unused Note (%1)").arg(result.size()) : name);
    return result;
}

}  // namespace

QStringList WsMIDIControllerNames(WsMIDIPortReference port, int32_t channel)
{
    static const auto names = numberedNames(readNames("MIDIControllers.plist"));
    return isKnown(port, channel) ? names : QStringList();
}

QStringList WsMIDINoteNames(WsMIDIPortReference port, int32_t channel)
{
    static const auto drums = drumNames();
    if (!isKnown(port, channel))
        return {};
    // 0 and -1 are not single channels, so they get note names whatever the setting holds.
    if (channel > 0 && channel == UserSettings::standard().intForKey("DefaultMIDIDrumChannel") && !drums.isEmpty())
        return drums;
    QStringList names;
    for (int note = 0; note < 128; ++note)
        names.append(NoteFormatter::noteName(note));
    return names;
}

QStringList WsMIDIBaseplateControllerNames(WsMIDIPortReference port, int32_t channel)
{
    static const auto names = readNames("BaseplateMIDIControllers.plist");
    return isKnown(port, channel) ? names : QStringList();
}

QStringList WsMIDIMMCControllerNames(WsMIDIPortReference port, int32_t channel)
{
    if (!isKnown(port, channel))
        return {};
    // The position is the command number: without the empty entry at 0, "MMC Stop" would move from
    // 1 to 0.
    return {{}, tr("MMC Stop"), tr("MMC Play"), tr("MMC Deferred Play"), tr("MMC Fast Forward"), tr("MMC Rewind"),
        tr("MMC Record Strobe"), tr("MMC Record Exit"), tr("MMC Record Pause"), tr("MMC Pause"), tr("MMC Eject"),
        tr("MMC Chase"), tr("MMC Error Reset"), tr("MMC Reset"), {}, {}};
}
