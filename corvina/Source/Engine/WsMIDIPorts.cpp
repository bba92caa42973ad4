/*
 * Answers questions about MIDI ports by looking references up in a table that WsMIDISetPorts()
 * installs. A property getter goes through portOf(), which checks the reference, logs a missing
 * port and fetches its description with descriptionOfSlot(). Numbers from menus, scripts and
 * archives are turned into references here as well, and whatever cannot be resolved becomes
 * "Unknown". Slot 0 is made up on the spot and needs no table.
 */
#include "corvina/Source/Engine/WsMIDIPorts.h"

#include <QCoreApplication>
#include <algorithm>
#include <atomic>
#include <optional>

#include "corvina/Source/Engine/MidiInputs.h"
#include "corvina/Source/Engine/PortsInArchives.h"
#include "platform/base/Log.h"
#include "platform/midi/MidiPorts.h"

namespace {

// Not owned: nothing here deletes the table, so its owner must set null before destroying it. The
// atomic covers the pointer alone, not the ports behind it.
std::atomic<MidiPorts*> g_ports = nullptr;

QString tr(const char* text) { return QCoreApplication::translate("WsMIDIPorts", text); }

MidiPort allInputs()
{
    return {.isSource = true, .isOnline = true, .numConnections = 1, .name = tr("All Inputs").toStdString()};
}

bool isInternal(WsMIDIPortReference port) { return port.type == WsMIDIPortReference::Internal; }

bool isNoPort(WsMIDIPortReference port)
{
    return port == WsMIDIPortReference::none() || port == WsMIDIPortReference::unknown();
}

std::optional<MidiPort> descriptionOfSlot(int32_t slot)
{
    const auto* ports = WsMIDIPorts();
    // Slot 0 is taken by all inputs, so slot 1 is the table's port 0. Negative slots, and slots
    // above 0 while there is no table, give nothing.
    return slot == 0 ? allInputs() : slot > 0 && ports ? ports->port(slot - 1) : std::nullopt;
}

// Empty for "None" and "Unknown", and for missing ports, which are logged.
std::optional<MidiPort> portOf(WsMIDIPortReference port)
{
    if (isNoPort(port))
        return {};
    // Index 0 belongs to the internal type and to no other. An internal reference with index 3, or
    // an external one with index 0, therefore counts as missing, even though that slot may exist.
    const auto found = isInternal(port) == (port.index == 0) ? descriptionOfSlot(port.index) : std::nullopt;
    if (!found)
        logMessage("%sPort index out of range (%d)", isInternal(port) ? "Internal " : "", port.index);
    return found;
}

QString text(WsMIDIPortReference port, std::string MidiPort::* member)
{
    const auto found = portOf(port);
    // An empty text becomes a null QString, the same answer as for a missing port.
    return found && !((*found).*member).empty() ? QString::fromStdString((*found).*member) : QString();
}

}  // namespace

MidiPorts* WsMIDIPorts() { return g_ports; }

void WsMIDISetPorts(MidiPorts* ports)
{
    // The new table is installed first, so lookups made after the archives' ports are forgotten
    // already use it.
    g_ports = ports;
    forgetPortsInArchives();
}

bool WsMIDIGetPortAtIndex(int32_t slot, WsMIDIPortReference* port)
{
    // With three ports, slots 0 to 3 exist. Slot 4 ends a loop silently, while 5 or -1 is logged.
    // On failure the caller's reference is left untouched.
    if (!descriptionOfSlot(slot)) {
        const auto* ports = WsMIDIPorts();
        // Loops over the table end one past the last slot: do not log that.
        if (slot != 1 + (ports ? static_cast<int32_t>(ports->ports().size()) : 0))
            logMessage("Port index out of range (%d)", slot);
        return false;
    }
    if (port)
        *port = MidiInputs::portInSlot(slot);
    return true;
}

bool WsMIDIPortIsSource(WsMIDIPortReference port)
{
    const auto found = portOf(port);
    return found && found->isSource;
}

bool WsMIDIPortIsOffline(WsMIDIPortReference port)
{
    const auto found = portOf(port);
    // Having no description means two things here: "None" and "Unknown" are not offline, but a
    // reference to a missing slot is.
    return found ? !found->isOnline : !isNoPort(port);
}

bool WsMIDIPortIsEmbedded(WsMIDIPortReference port)
{
    // Called only for its log message about missing ports.
    portOf(port);
    return false;
}

int32_t WsMIDIPortNumConnections(WsMIDIPortReference port)
{
    const auto found = portOf(port);
    return found ? found->numConnections : 0;
}

int32_t WsMIDIPortUniqueID(WsMIDIPortReference port)
{
    const auto found = portOf(port);
    return found ? found->uniqueId : 0;
}

QString WsMIDIPortName(WsMIDIPortReference port) { return text(port, &MidiPort::name); }
QString WsMIDIPortManufacturer(WsMIDIPortReference port) { return text(port, &MidiPort::manufacturer); }
QString WsMIDIPortModel(WsMIDIPortReference port) { return text(port, &MidiPort::model); }
QString WsMIDIPortSerialNumber(WsMIDIPortReference port) { return text(port, &MidiPort::serialNumber); }

QString WsMIDIPortDisplayName(WsMIDIPortReference port)
{
    const auto found = portOf(port);
    if (!found)
        return {};
    const auto name = QString::fromStdString(found->name);
    // A count of 0 marks a port that has not been online in this run, for instance one known only
    // from a concert. A port that was unplugged later keeps its plain name, as its count stays
    // above 0.
    return found->numConnections > 0 ? name : tr("Unknown MIDI Port %1").arg(name);
}

QString WsMIDIPortLocalizedName(WsMIDIPortReference port)
{
    if (port == WsMIDIPortReference::all())
        return tr("All");
    if (port == WsMIDIPortReference::none())
        return tr("None");
    if (port == WsMIDIPortReference::unknown())
        return tr("Unknown");
    return WsMIDIPortDisplayName(port);
}

QString WsMIDIPortIdentifierString(WsMIDIPortReference port)
{
    if (isInternal(port))
        return port == WsMIDIPortReference::all() ? "ALL" : port == WsMIDIPortReference::none() ? "NONE" : "UNKNOWN";
    return QStringLiteral("CoreMIDI:%1 (%2)").arg(port.index).arg(WsMIDIPortName(port));
}

QString WsMIDIChannelNameForPort(WsMIDIPortReference port, int32_t)
{
    if (port.type < WsMIDIPortReference::Internal || port.type > WsMIDIPortReference::ReWire)
        logMessage("MIDI port type %d unknown", port.type);
    return {};
}

int32_t WsMIDIPortToIndex(WsMIDIPortReference port)
{
    portOf(port);
    return port.index;
}

WsMIDIPortReference WsMIDIPortFromIndex(int32_t index)
{
    // Numbers up to 0 become internal references. Of these, 0, -1 and -2 are accepted; -3 fails in
    // portOf(), is logged and gives "Unknown".
    const WsMIDIPortReference port = index > 0 ? MidiInputs::portInSlot(index) : WsMIDIPortReference {{}, index};
    return isNoPort(port) || portOf(port) ? port : WsMIDIPortReference::unknown();
}

WsMIDIPortReference WsMIDIGetPortReference(const QVariant& number)
{
    bool isNumber = false;
    const auto value = number.toLongLong(&isNumber);
    // A text such as "12" would convert to a number, so strings are refused by their type.
    if (!isNumber || number.metaType().id() == QMetaType::QString) {
        logMessage("WsMIDIGetPortReference() with wrong object (%s)", qUtf8Printable(number.toString()));
        return WsMIDIPortReference::unknown();
    }
    // The cast keeps the lower 32 bits with their sign: 4294967299 gives type 1 and index 3, and
    // 4294967295 gives type 0 and index -1.
    const WsMIDIPortReference port {static_cast<int32_t>(value >> 32), static_cast<int32_t>(value)};
    return isNoPort(port) || portOf(port) ? port : WsMIDIPortReference::unknown();
}

QVariantMap WsMIDIPortToDictionary(WsMIDIPortReference port)
{
    const auto found = portOf(port).value_or(MidiPort());
    // For internal ports the index is stored as the unique id, which is how
    // WsMIDIFindOrCreatePort() reads it back. A missing port is written with the default values of
    // MidiPort.
    QVariantMap dictionary {
        {"uniqueIDType", port.type},
        {"isSource", found.isSource},
        {"uniqueID", isInternal(port) ? port.index : found.uniqueId},
    };
    const auto add = [&dictionary](const char* key, const std::string& value) {
        if (!value.empty())
            dictionary.insert(key, QString::fromStdString(value));
    };
    add("name", found.name);
    add("model", found.model);
    add("manufacturer", found.manufacturer);
    add("serialNumber", found.serialNumber);
    add("location", found.location);
    return dictionary;
}

WsMIDIPortReference WsMIDIPortFromDictionary(const QVariantMap& dictionary)
{
    if (!dictionary.contains("uniqueIDType"))
        return WsMIDIPortReference::unknown();
    const auto textFor = [&dictionary](const char* key) { return dictionary.value(key).toString(); };
    return WsMIDIFindOrCreatePort(dictionary["uniqueIDType"].toInt(), dictionary["isSource"].toBool(),
        dictionary["uniqueID"].toInt(), textFor("name"), textFor("model"), textFor("manufacturer"),
        textFor("serialNumber"), textFor("location"));
}

void WsMIDIPortKeepDevice(WsMIDIPortReference port)
{
    // All inputs together have no device to keep, and an offline port has none connected. Any
    // other port that was found came from the table, so there was one to add to.
    if (const auto found = portOf(port); found && found->isOnline && !isInternal(port))
        WsMIDIPorts()->add(*found);
}

WsMIDIPortReference WsMIDIFindOrCreatePort(int32_t type, bool isSource, int32_t uniqueID, const QString& name,
    const QString& model, const QString& manufacturer, const QString& serialNumber, const QString& location)
{
    // An internal reference has no positive index. Without this test, a stored 5 would turn into
    // the port in slot 5.
    if (type == WsMIDIPortReference::Internal)
        return WsMIDIPortFromIndex(uniqueID <= 0 ? uniqueID : WsMIDIPortReference::unknown().index);
    auto* ports = WsMIDIPorts();
    // With neither an id nor a name there is nothing to search by, and adding would create a
    // nameless slot.
    if (!ports || (uniqueID == 0 && name.isEmpty()))
        return WsMIDIPortReference::unknown();
    MidiPort wanted {.isSource = isSource,
        .name = (name.isEmpty() ? QString::number(uniqueID) : name).toStdString(),
        .manufacturer = manufacturer.toStdString(),
        .model = model.toStdString(),
        .serialNumber = serialNumber.toStdString(),
        .location = location.toStdString()};
    // The id outranks the stored name. If the archive says "Keys" with id 77 and the table now
    // calls the source with id 77 "Keys 2", the search goes on with "Keys 2". The direction must
    // match as well, and id 0 means that there is none.
    for (const auto& port : ports->ports())
        if (uniqueID != 0 && port.uniqueId == uniqueID && port.isSource == isSource)
            wanted.name = port.name;
    // add() returns a position in the table; the slot is one higher because of slot 0.
    return MidiInputs::portInSlot(1 + ports->add(wanted));
}
