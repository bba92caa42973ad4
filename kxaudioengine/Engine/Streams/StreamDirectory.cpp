/*
 * Keeps streams in two places: lists per kind, sorted by index, which share ownership, and a table
 * of plain pointers for quick lookup of the first 256 indices. Adding and removing have to change
 * both, or the table would point to a stream that is gone. Removal also cuts the references that
 * other streams hold, as these are plain pointers too.
 */
#include "kxaudioengine/Engine/Streams/StreamDirectory.h"

#include <algorithm>

#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

namespace {

constexpr Long kTableSize = 256;
// Other kinds have no row in m_table and are found by searching their list.
bool hasTable(Long kind) { return kind >= kAudioStream && kind <= kBusStream; }

// Removes all references to `gone` from a stream.
void forget(MDStream& stream, const MDStream* gone)
{
    for (MDStream** place : { &stream.input, &stream.linked, &stream.recordTarget }) {
        if (*place == gone)
            *place = nullptr;
    }
    // One match clears both destinations: a send to A and B loses A as well when B goes.
    for (auto& send : stream.sends) {
        if (send.destination == gone || send.secondDestination == gone)
            send.destination = send.secondDestination = nullptr;
    }
}

}  // namespace

MDStream* StreamDirectory::find(Long kind, Long index) const
{
    if (kind < 0 || index < 0)
        return nullptr;
    if (hasTable(kind)) {
        const auto& table = m_table[size_t(kind)];
        if (index < kTableSize)
            return table[size_t(index)];
        // Stream 255 has to exist before higher indices are searched: with its place empty, index
        // 300 gives null at once.
        if (!table[kTableSize - 1])
            return nullptr;
    }
    const auto& streams = ofKind(kind);
    const auto found = std::find_if(streams.begin(), streams.end(), [=](const auto& s) { return s->index == index; });
    return found == streams.end() ? nullptr : found->get();
}

void StreamDirectory::add(std::shared_ptr<MDStream> stream)
{
    if (!stream)
        return;
    if (hasTable(stream->kind) && stream->index >= 0 && stream->index < kTableSize)
        m_table[size_t(stream->kind)][size_t(stream->index)] = stream.get();
    auto& streams = m_kinds[size_t(stream->kind) % m_kinds.size()];
    // Inserts before the first larger index, so 5 goes between 3 and 8, and equal indices stay in
    // order of arrival.
    const auto place = std::find_if(streams.begin(), streams.end(),
        [&](const auto& other) { return other->index > stream->index; });
    streams.insert(place, std::move(stream));
}

void StreamDirectory::remove(MDStream* stream)
{
    if (!stream)
        return;
    // This comes before the list lets go of the stream, which can be the end of its life; kind and
    // index are still read below.
    forEach([=](MDStream& other) { forget(other, stream); });
    if (hasTable(stream->kind) && stream->index >= 0 && stream->index < kTableSize)
        m_table[size_t(stream->kind)][size_t(stream->index)] = nullptr;
    std::erase_if(m_kinds[size_t(stream->kind) % m_kinds.size()], [=](const auto& s) { return s.get() == stream; });
}

void StreamDirectory::clear()
{
    m_table = {};
    m_kinds = {};
}

const StreamDirectory::Streams& StreamDirectory::ofKind(Long kind) const
{
    return m_kinds[size_t(kind) % m_kinds.size()];
}

MDStream* StreamDirectory::next(const MDStream* stream) const
{
    const auto& streams = ofKind(stream->kind);
    const auto place = std::find_if(streams.begin(), streams.end(), [=](const auto& s) { return s.get() == stream; });
    return place == streams.end() || std::next(place) == streams.end() ? nullptr : std::next(place)->get();
}

void StreamDirectory::forEach(const std::function<void(MDStream&)>& visit) const
{
    for (const auto& streams : m_kinds) {
        for (const auto& stream : streams)
            visit(*stream);
    }
}
