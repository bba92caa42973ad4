/*
 * Turns port descriptions from archives into references and remembers the answers for each
 * concert. The texts of a description form the key, so a port that is named many times is looked
 * up once and counts once toward the limit.
 */
#include "corvina/Source/Engine/PortsInArchives.h"

#include <QHash>
#include <QStringList>

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/UsedByConcert.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"

namespace {

UsedByConcert<QHash<QStringList, WsMIDIPortReference>> g_portsByDescription;

}  // namespace

WsMIDIPortReference decodePort(Coder& coder, const QString& key)
{
    return portNamedInArchive(coder, coder.decodeObjectForKey(key).toMap());
}

WsMIDIPortReference portNamedInArchive(const Coder& coder, const QVariantMap& description)
{
    // Internal ports are neither remembered nor counted.
    if (description.value("uniqueIDType").toInt() == WsMIDIPortReference::Internal)
        return WsMIDIPortFromDictionary(description);
    QStringList texts;
    for (const auto* key :
        {"uniqueIDType", "isSource", "uniqueID", "name", "model", "manufacturer", "serialNumber", "location"}) {
        // A missing value adds an empty text, so each text keeps its position; the message below
        // relies on the name being at 3.
        texts.append(description.value(key).toString());
        if (texts.last().size() > largest::name)
            return WsMIDIPortReference::unknown();
    }
    auto& ports = g_portsByDescription.of(coder);
    // Happens only while nothing is remembered for this concert, so before its first port is
    // looked up.
    if (const auto engine = engineOfCoder(coder); engine && ports.isEmpty() && WsMIDIIsInBackground(*engine))
        WsMIDIKeepAssignment();
    // Comes before the limit, so that known ports are still found when the table is full.
    if (const auto known = ports.constFind(texts); known != ports.constEnd())
        return *known;
    if (ports.size() >= largest::portsInConcert) {
        logMessage("The MIDI port \"%s\" is left out, as the concert names too many.", qUtf8Printable(texts[3]));
        return WsMIDIPortReference::unknown();
    }
    return *ports.insert(texts, WsMIDIPortFromDictionary(description));
}

void forgetPortsInArchives() { g_portsByDescription.clear(); }
