/*
 * Turns the QVariants that a script returns into byte lists and a ControllerDescription, or into
 * one error text. The helpers throw WrongValue at the first mistake and the two readers at the end
 * catch it, so nothing half-read gets out. For a description, Fields looks up and checks the keys
 * of a table, and addItem() turns each item into plain values for `info` and, where it can, into a
 * controller. No state is kept between calls.
 */
#include "corvina/Source/Engine/Scripts/ScriptValues.h"

#include <algorithm>
#include <array>
#include <span>

#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "platform/midi/MidiMessage.h"

namespace {

// Thrown for a value of the wrong type in a description.
struct WrongValue {
    QString what;
};

// Only a LongLong counts: a double or a bool is refused even if its value is whole, so nothing is
// silently rounded.
bool isNumber(const QVariant& value) { return value.typeId() == QMetaType::LongLong; }

std::vector<uint8_t> bytesFrom(const QVariant& value, const QString& name)
{
    std::vector<uint8_t> bytes;
    for (const auto& each : value.toList()) {
        // -1 stands for a value of the wrong type, so that the range check refuses it, too.
        const auto number = isNumber(each) ? each.toLongLong() : -1;
        if (number < 0 || number > 0xFF)
            throw WrongValue {name + " has a byte that is no whole number from 0 to 255"};
        bytes.push_back(uint8_t(number));
    }
    // A missing value ends here as well, because its list is empty. Callers can therefore rely on
    // a first byte.
    if (bytes.empty())
        throw WrongValue {name + " must be a list of bytes"};
    return bytes;
}

bool isWholeMessage(const std::vector<uint8_t>& bytes)
{
    const bool isSysEx = bytes[0] == midi::SysEx;
    // The bytes between the status and, in a SysEx, the end mark: F0 7E 01 F7 gives a count of 4 -
    // 1 - 1 = 2, which leaves 7E 01. Nothing more is subtracted for a lone F0, as 1 - 1 - 1 would
    // wrap around to a huge size.
    const auto data = std::span(bytes).subspan(1, bytes.size() - 1 - (isSysEx && bytes.size() > 1));
    if (!midi::isStatus(bytes[0]) || std::ranges::any_of(data, midi::isStatus))
        return false;
    if (isSysEx)
        return bytes.size() > 1 && bytes.back() == midi::EndOfSysEx;
    std::array<uint8_t, 3> room;
    // A short message must keep its length when it is converted to an event and back. The end mark
    // of a SysEx counts as a status byte, so it has to be excluded by itself.
    return messageFromEvent(eventFromMessage(bytes), room).size() == bytes.size()
        && bytes[0] != midi::EndOfSysEx;
}

// Reads the fields of a Lua table, and names the field in error messages.
class Fields {
public:
    // The name is put before the key in errors: with "item 3: ", the key midi is reported as item
    // 3: "midi".
    Fields(QVariantMap map, QString name) : m_map(std::move(map)), m_name(std::move(name)) {}

    QString text(const char* key, const QString& fallback = "") const
    {
        const auto value = m_map.value(key);
        constexpr qsizetype longest = 200;  // windows show these texts
        check(!value.isValid() || (value.typeId() == QMetaType::QString && value.toString().size() <= longest), key,
            "a text of at most 200 characters");
        // The fallback is for a missing key only; an empty text that the script has set stays
        // empty.
        return value.isValid() ? value.toString() : fallback;
    }
    std::optional<bool> flag(const char* key) const
    {
        const auto value = m_map.value(key);
        check(!value.isValid() || value.typeId() == QMetaType::Bool, key, "true or false");
        return value.isValid() ? std::optional(value.toBool()) : std::nullopt;
    }
    int32_t number(const char* key, int32_t fallback) const
    {
        const auto value = m_map.value(key);
        constexpr qlonglong most = INT32_MAX;
        // The range is symmetrical: -2147483647 is accepted, -2147483648 is not.
        check(!value.isValid() || (isNumber(value) && std::abs(value.toLongLong()) <= most), key, "a whole number");
        return value.isValid() ? value.toInt() : fallback;
    }
    WsMIDIPortReference port(const char* key, WsMIDIPortReference fallback) const
    {
        const auto value = m_map.value(key);
        if (!value.isValid())
            return fallback;
        // A value of the wrong type becomes an unknown port, so both mistakes give the same error.
        const auto port = isNumber(value) ? WsMIDIGetPortReference(value) : WsMIDIPortReference::unknown();
        check(port != WsMIDIPortReference::unknown(), key, "the number of a port");
        return port;
    }
    QVariantList list(const char* key) const
    {
        const auto value = m_map.value(key);
        check(!value.isValid() || value.typeId() == QMetaType::QVariantList, key, "a list");
        return value.toList();
    }
    // Unlike the other fields, this one has no fallback: a missing key throws.
    std::vector<uint8_t> bytes(const char* key) const { return bytesFrom(m_map.value(key), nameOf(key)); }

    void check(bool isRight, const char* key, const char* expected) const
    {
        if (!isRight)
            throw WrongValue {nameOf(key) + " must be " + expected};
    }

private:
    QString nameOf(const char* key) const { return m_name + "\"" + key + "\""; }

    const QVariantMap m_map;
    const QString m_name;
};

// Appends exactly one entry to `items`, or throws. The caller derives the next item's number from
// the size of that list.
void addItem(const QVariant& value, int number, ControllerDescription& description, QVariantList& items)
{
    const auto name = QStringLiteral("item %1: ").arg(number);
    if (value.typeId() != QMetaType::QVariantMap)
        throw WrongValue {name + "must be a table with names"};
    const Fields fields(value.toMap(), name);
    const auto typeName = fields.text("midiType");
    const int32_t type = WsController::controllerTypeByString(typeName);
    // "Ignore" is the one name that may stand for no valid type.
    fields.check(type != WsController::Invalid || typeName == "Ignore", "midiType", "the name of a type");
    QVariantList bytes;
    for (const uint8_t byte : fields.bytes("midi"))
        bytes.append(int(byte));
    const auto input = fields.port("inport", description.input);
    const auto output = fields.port("outport", WsMIDIPortReference::none());
    items.append(QVariantMap {{"midiType", typeName}, {"midi", bytes}, {"inport", scriptNumberOf(input)},
        {"outport", scriptNumberOf(output)}, {"objectType", fields.text("objectType")},
        {"label", fields.text("label")}});

    // An ignored item, or one whose bytes make no controller, stays in `items` but not in
    // `description.items`. The indexes of the two lists can therefore differ, and the limits of
    // such an item are not read.
    const auto controller = WsController::controllerFromMIDI(bytes, input, type);
    if (!controller || type == WsController::Invalid)
        return;
    description.items.push_back({.controller = *controller,
        .label = fields.text("label"),
        .output = output,
        .steps = fields.number("steps", controller->steps()),
        .minValue = fields.number("min", controller->minValue()),
        .maxValue = fields.number("max", controller->maxValue())});
}

}  // namespace

// The type goes into the upper 32 bits and the index into the lower: type 1 with index 3 gives
// 4294967296 + 3 = 4294967299. The casts to uint32_t keep the sign of a negative index from
// spreading into the type.
qlonglong scriptNumberOf(WsMIDIPortReference port)
{
    return qlonglong(uint64_t(uint32_t(port.type)) << 32 | uint32_t(port.index));
}

std::optional<std::vector<std::vector<uint8_t>>> messagesFromScript(const QVariant& value, QString& error)
{
    std::vector<std::vector<uint8_t>> messages;
    try {
        // No value at all is valid and means no messages, which callers must tell apart from
        // nullopt.
        if (value.isValid() && value.typeId() != QMetaType::QVariantList)
            throw WrongValue {"the result must be a list of messages"};
        for (const auto& each : value.toList()) {
            const auto name = QStringLiteral("message %1").arg(messages.size() + 1);
            messages.push_back(bytesFrom(each, name));
            if (!isWholeMessage(messages.back()))
                throw WrongValue {name + " is no whole MIDI message"};
        }
    } catch (const WrongValue& wrong) {
        error = wrong.what;
        // One wrong message discards those before it, too, so a result is sent completely or not
        // at all.
        return {};
    }
    return messages;
}

std::shared_ptr<const ControllerDescription> descriptionFromScript(
    const QVariant& value, WsMIDIPortReference input, QString& error)
{
    try {
        // An empty Lua table has no keys to tell a list from a map, so an empty list is accepted
        // as a description in which everything takes its default.
        const bool isEmpty = !value.isValid() || (value.typeId() == QMetaType::QVariantList && value.toList().isEmpty());
        if (!isEmpty && value.typeId() != QMetaType::QVariantMap)
            throw WrongValue {"the description must be a table with names"};
        const Fields fields(value.toMap(), {});
        auto description = std::make_shared<ControllerDescription>();
        description->input = input;
        // Stays without a value if the script does not say, which differs from false.
        description->passesThrough = fields.flag("auto_passthrough");
        description->ignoresNotes = fields.flag("ignore_notes").value_or(false);
        QVariantList items;
        for (const auto& item : fields.list("items"))
            addItem(item, int(items.size()) + 1, *description, items);
        description->info = {{"manufacturer", fields.text("manufacturer", WsMIDIPortManufacturer(input))},
            {"model", fields.text("model", WsMIDIPortDisplayName(input))}, {"items", items}};
        if (const auto preset = fields.text("preset_name"); !preset.isEmpty())
            description->info.insert("preset_name", preset);
        return description;
    } catch (const WrongValue& wrong) {
        error = wrong.what;
        return nullptr;
    }
}
