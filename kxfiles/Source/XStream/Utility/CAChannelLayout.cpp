/*
 * Builds, copies, compares and prints channel layout records whose length depends on their number
 * of descriptions. Everything that changes a layout goes through allocate(), which takes fresh
 * storage instead of touching the old, so copies that share the old storage keep their value. The
 * record is filled through the reference that allocate() returns, before the object can be copied.
 */
#include "kxfiles/Source/XStream/Utility/CAChannelLayout.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

// PrintLayout() shows this label as -1.
constexpr uint32_t kUnknownLabel = 0xFFFFFFFF;

// By the number of channels: the standard tag and its alternative.
constexpr uint32_t kStandardTags[][2] = {{}, {0x00640001, 0x00640001}, {0x00650002, 0x006A0002}, {},
    {0x006C0004, 0x006B0004}, {0x006D0005, 0x00760005}, {0x006E0006, 0x008B0006}, {0x008C0007, 0x008C0007},
    {0x006F0008, 0x006F0008}};

// Trusts numDescriptions: that many descriptions must really follow the header in memory.
std::span<const uint8_t> bytesOf(const AudioChannelLayout& layout)
{
    return {reinterpret_cast<const uint8_t*>(&layout), AudioChannelLayout::byteSizeFor(layout.numDescriptions)};
}

}  // namespace

CAChannelLayout::CAChannelLayout(uint32_t channels, bool alternative)
{
    auto& layout = allocate(channels);
    // The low 16 bits of a tag are its channel count: 0x006C0004 has 4. The table has no tag for 0
    // or 3 channels and ends at 8; beyond that the tag is 0.
    layout.tag = channels < std::size(kStandardTags) ? kStandardTags[channels][alternative] : 0;
    if (layout.tag == kLayoutUsesDescriptions)
        InitDescriptions(layout, channels);
}

CAChannelLayout::CAChannelLayout(const AudioChannelLayout& layout)
{
    std::ranges::copy(bytesOf(layout), reinterpret_cast<uint8_t*>(&allocate(layout.numDescriptions)));
}

CAChannelLayout CAChannelLayout::Create(uint32_t channels)
{
    CAChannelLayout created;
    InitDescriptions(created.allocate(channels), channels);
    return created;
}

std::optional<CAChannelLayout> CAChannelLayout::FromBytes(std::span<const uint8_t> record)
{
    // The header must be complete before its count can be read. The count is copied out because
    // the bytes may be unaligned.
    if (record.size() < AudioChannelLayout::kHeaderSize)
        return std::nullopt;
    uint32_t numDescriptions = 0;
    std::memcpy(&numDescriptions, &record[offsetof(AudioChannelLayout, numDescriptions)], sizeof numDescriptions);
    const size_t size = AudioChannelLayout::byteSizeFor(numDescriptions);
    if (record.size() < size)
        return std::nullopt;
    CAChannelLayout copy;
    // Bytes after the last description are ignored.
    std::copy_n(record.begin(), size, reinterpret_cast<uint8_t*>(&copy.allocate(numDescriptions)));
    return copy;
}

void CAChannelLayout::SetWithTag(AudioChannelLayoutTag tag) { allocate(0).tag = tag; }

std::span<const uint8_t> CAChannelLayout::Bytes() const { return bytesOf(Layout()); }

uint32_t CAChannelLayout::ChannelCount(const AudioChannelLayout& layout)
{
    if (layout.tag == kLayoutUsesDescriptions)
        return layout.numDescriptions;
    // Bitmap 0x3F has six bits set and so six channels, as does tag 0x006E0006.
    return layout.tag == kLayoutUsesBitmap ? uint32_t(std::popcount(layout.bitmap)) : layout.tag & 0xFFFF;
}

void CAChannelLayout::InitDescriptions(AudioChannelLayout& layout, uint32_t channels)
{
    layout.tag = kLayoutUsesDescriptions;
    layout.bitmap = 0;
    // Must precede the fill, since descriptions() takes its length from the record.
    layout.numDescriptions = channels;
    std::ranges::fill(layout.descriptions(), AudioChannelDescription {.label = kUnknownLabel});
}

bool CAChannelLayout::Equal(const AudioChannelLayout& a, const AudioChannelLayout& b)
{
    // Records with different numbers of descriptions differ, even if their tags are the same.
    return std::ranges::equal(bytesOf(a), bytesOf(b));
}

void CAChannelLayout::PrintLayout(FILE* file, const AudioChannelLayout& layout)
{
    using Unsigned = unsigned long;
    std::fprintf(file, "\tTag=0x%lX, ", Unsigned(layout.tag));
    if (layout.tag == kLayoutUsesBitmap) {
        std::fprintf(file, "Using Bitmap:0x%lX\n", Unsigned(layout.bitmap));
        return;
    }
    std::fprintf(file, "Num Chan Descs=%ld\n", long(layout.numDescriptions));
    for (const auto& [label, flags, place] : layout.descriptions()) {
        std::fprintf(file, "\t\tLabel=%ld, Flags=0x%lX, ", long(int32_t(label)), Unsigned(flags));
        std::fprintf(file, "[az=%f,el=%f,dist=%f]\n", place[0], place[1], place[2]);
    }
}

AudioChannelLayout& CAChannelLayout::allocate(uint32_t numDescriptions)
{
    // Takes room for one description even if there are none. The record still states the true
    // number, so Bytes() leaves the spare one out.
    const size_t size = AudioChannelLayout::byteSizeFor(std::max(numDescriptions, 1U));
    const auto words = std::make_shared<uint32_t[]>(size / sizeof(uint32_t));
    auto* layout = new (words.get()) AudioChannelLayout;
    layout->numDescriptions = numDescriptions;
    // Points to the layout but owns the words, which are freed with the last copy.
    m_storage = {words, layout};
    return *layout;
}
