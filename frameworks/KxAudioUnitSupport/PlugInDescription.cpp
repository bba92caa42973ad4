/*
 * Turns descriptions of plug-ins and bundles into bytes and back, and judges from a description
 * what a plug-in can be used for and whether it can run here. Each write function has a reading
 * counterpart that takes the fields in the same order, so the two must change together. Larger
 * records are built from smaller ones: a plug-in from texts and lists, a list from a count and its
 * items. Readers fill in a whole record first; readPlugIn() and readBundleContents() then reject
 * it if the reader has failed.
 */
#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"

#include <lv2/core/lv2.h>

#include <algorithm>
#include <cmath>

#include "frameworks/KxCore/core/Checksum.h"

namespace lv2 {

namespace {

constexpr const char* kOfferedFeatures[] = {
    "http://lv2plug.in/ns/ext/urid#map",
    "http://lv2plug.in/ns/ext/urid#unmap",
    "http://lv2plug.in/ns/ext/options#options",
    "http://lv2plug.in/ns/ext/buf-size#boundedBlockLength",
    "http://lv2plug.in/ns/ext/worker#schedule",
    "http://lv2plug.in/ns/ext/state#loadDefaultState",
    "http://lv2plug.in/ns/ext/state#mapPath",
    "http://lv2plug.in/ns/ext/state#freePath",
    "http://lv2plug.in/ns/lv2core#hardRTCapable",
    "http://lv2plug.in/ns/lv2core#inPlaceBroken",
    "http://lv2plug.in/ns/lv2core#isLive",
};

// Reads the number of items in a list. Rejects numbers for which the remaining data are too short, as each item has at
// least `leastSize` bytes.
size_t readCount(ByteReader& from, size_t leastSize)
{
    // With 40 bytes left and items of at least 4 bytes, 10 is the largest count accepted. This
    // keeps a damaged count from making readList() allocate memory for billions of items.
    const size_t count = from.read<uint32_t>();
    if (count <= from.left() / leastSize)
        return count;
    // Skipping one byte more than is left makes the reader fail, which tells a rejected count from
    // an empty list.
    from.skip(from.left() + 1);
    return 0;
}

template <typename Item, typename Write>
void writeList(ByteWriter& to, const std::vector<Item>& items, Write writeItem)
{
    to.write<uint32_t>(uint32_t(items.size()));
    for (const auto& item : items)
        writeItem(item);
}

template <typename Read>
auto readList(ByteReader& from, Read readItem)
{
    // The items read here all begin with a 4-byte value: the length of a text, or the value of a
    // point. An item that could be shorter would need a smaller number, or valid lists would be
    // rejected.
    constexpr size_t least = sizeof(uint32_t);
    std::vector<decltype(readItem())> items(readCount(from, least));
    for (auto& item : items) {
        item = readItem();
        // Gives up the whole list at once, as the items that follow could not be read either.
        if (from.failed())
            return decltype(items)();
    }
    return items;
}

void write(ByteWriter& to, const Port& port)
{
    for (const auto* text : {&port.symbol, &port.name, &port.group, &port.unit})
        writeText(to, *text);
    to.write<uint8_t>(uint8_t(port.kind));
    to.write<uint32_t>(port.flags);
    to.write<float>(port.minimum);
    to.write<float>(port.maximum);
    to.write<float>(port.initial);
    to.write<uint32_t>(port.minimumSize);
    writeList(to, port.points, [&](const auto& point) {
        to.write<float>(point.value);
        writeText(to, point.label);
    });
}

Port readPort(ByteReader& from)
{
    Port port;
    for (auto* text : {&port.symbol, &port.name, &port.group, &port.unit})
        *text = readText(from);
    // A number beyond the last kind, such as 9, becomes Other (4). obstacle() then refuses the
    // plug-in unless the port is optional.
    port.kind = Port::Kind(std::min(from.read<uint8_t>(), uint8_t(Port::Kind::Other)));
    port.flags = from.read<uint32_t>();
    port.minimum = from.read<float>();
    port.maximum = from.read<float>();
    port.initial = from.read<float>();
    port.minimumSize = from.read<uint32_t>();
    port.points = readList(from, [&] {
        const auto value = from.read<float>();
        return Port::Point {value, readText(from)};
    });
    // Make sure that the range is valid.
    if (!std::isfinite(port.minimum) || !std::isfinite(port.maximum)) {
        port.minimum = 0;
        port.maximum = 1;
    }
    // Has to precede std::clamp(), which requires that the maximum is not below the minimum. For
    // example, a range of 5 to 2 with an initial value of 9 becomes 5 to 6 with an initial value
    // of 6.
    if (port.minimum >= port.maximum)
        port.maximum = port.minimum + 1;
    // std::clamp() would let NaN through, as comparisons with it are false.
    if (!std::isfinite(port.initial))
        port.initial = port.minimum;
    port.initial = std::clamp(port.initial, port.minimum, port.maximum);
    std::erase_if(port.points, [](const auto& point) { return !std::isfinite(point.value); });
    return port;
}

}  // namespace

// Decides by the ports, and asks the classes only if there is audio input besides audio output and
// MIDI input. Such a plug-in is an instrument if it is of LV2's instrument class, otherwise an
// effect. Audio output without audio input or MIDI input gives None.
Kind PlugIn::kind() const
{
    // Compares only the flags in `mask`: a mask of Input with flags of 0 finds the output ports.
    const auto count = [&](uint32_t mask, uint32_t flags, Port::Kind kind) {
        return std::ranges::count_if(
            ports, [=](const Port& port) { return port.kind == kind && (port.flags & mask) == flags; });
    };
    const bool hasInput = count(Port::Input, Port::Input, Port::Kind::Audio) > 0;
    const bool hasOutput = count(Port::Input, 0, Port::Kind::Audio) > 0;
    const bool takesMidi = count(Port::Input | Port::TakesMidi, Port::Input | Port::TakesMidi, Port::Kind::Atom) > 0;
    if (hasOutput && takesMidi && (!hasInput || std::ranges::count(classes, LV2_CORE__InstrumentPlugin) > 0))
        return Kind::Instrument;
    return hasInput && hasOutput ? Kind::Effect : Kind::None;
}

// Reports the first obstacle only, features before ports.
std::string PlugIn::obstacle() const
{
    for (const auto& feature : requiredFeatures) {
        if (std::ranges::find(kOfferedFeatures, feature) == std::end(kOfferedFeatures))
            return "It needs " + feature + ".";
    }
    for (const Port& port : ports) {
        if (port.kind == Port::Kind::Other && !port.has(Port::Optional))
            return "Its port \"" + port.symbol + "\" is of an unknown kind.";
    }
    return {};
}

// Saved data contain this number, so they would no longer match their plug-ins if the calculation
// changed.
uint32_t PlugIn::subtypeOf(const std::string& uri) { return JxCRC32(0, uri.data(), int32_t(uri.size())); }

// ---- As bytes

void writeText(ByteWriter& to, const std::string& text)
{
    to.write<uint32_t>(uint32_t(text.size()));
    to.writeText(text);
}

std::string readText(ByteReader& from)
{
    const auto text = from.readBytes(from.read<uint32_t>());
    // Ends the text at the first zero byte, if there is one: "ab", 0, "cd" gives "ab", though the
    // reader has moved past all five bytes.
    return {text.begin(), std::ranges::find(text, 0)};
}

void write(ByteWriter& to, const PlugIn& plugIn)
{
    for (const auto* text : {&plugIn.uri, &plugIn.name, &plugIn.maker, &plugIn.bundle})
        writeText(to, *text);
    to.write<uint8_t>(plugIn.hasOwnWindow);
    to.write<uint8_t>(plugIn.hasDefaultState);
    for (const auto* list : {&plugIn.classes, &plugIn.requiredFeatures, &plugIn.replaces})
        writeList(to, *list, [&](const auto& text) { writeText(to, text); });
    writeList(to, plugIn.files, [&](const auto& file) {
        writeText(to, file.uri);
        writeText(to, file.name);
    });
    writeList(to, plugIn.ports, [&](const auto& port) { write(to, port); });
}

std::optional<PlugIn> readPlugIn(ByteReader& from)
{
    PlugIn plugIn;
    for (auto* text : {&plugIn.uri, &plugIn.name, &plugIn.maker, &plugIn.bundle})
        *text = readText(from);
    plugIn.hasOwnWindow = from.read<uint8_t>();
    plugIn.hasDefaultState = from.read<uint8_t>();
    for (auto* list : {&plugIn.classes, &plugIn.requiredFeatures, &plugIn.replaces})
        *list = readList(from, [&] { return readText(from); });
    plugIn.files = readList(from, [&] {
        auto uri = readText(from);
        return FileProperty {std::move(uri), readText(from)};
    });
    plugIn.ports = readList(from, [&] { return readPort(from); });
    // A plug-in without a URI is refused even if its bytes are intact, as the URI identifies it.
    return from.failed() || plugIn.uri.empty() ? std::nullopt : std::optional(std::move(plugIn));
}

void write(ByteWriter& to, const BundleContents& contents)
{
    writeList(to, contents.plugIns, [&](const auto& uri) { writeText(to, uri); });
    writeList(to, contents.presets, [&](const auto& preset) {
        for (const auto* text : {&preset.plugIn, &preset.uri, &preset.name, &preset.bundle})
            writeText(to, *text);
    });
}

std::optional<BundleContents> readBundleContents(ByteReader& from)
{
    BundleContents contents;
    contents.plugIns = readList(from, [&] { return readText(from); });
    contents.presets = readList(from, [&] {
        Preset preset;
        for (auto* text : {&preset.plugIn, &preset.uri, &preset.name, &preset.bundle})
            *text = readText(from);
        return preset;
    });
    // Empty lists are valid: writeCache() leaves out the URIs, and a bundle may have no presets.
    return from.failed() ? std::nullopt : std::optional(std::move(contents));
}

}  // namespace lv2
