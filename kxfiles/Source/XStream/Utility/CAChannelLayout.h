// An AudioChannelLayout of any length as a value. Copies share their storage, which never changes, and may be made and
// dropped on different threads.
#pragma once

#include <cstdio>
#include <memory>
#include <optional>
#include <vector>

#include "platform/base/AudioChannelLayout.h"

class CAChannelLayout {
public:
    // No channels.
    CAChannelLayout() : CAChannelLayout(AudioChannelLayoutTag(kLayoutUsesDescriptions)) {}
    explicit CAChannelLayout(AudioChannelLayoutTag tag) { SetWithTag(tag); }
    // The standard layout for this number of channels, or the alternative one; unlabelled channels if there is none.
    CAChannelLayout(uint32_t channels, bool alternative);
    explicit CAChannelLayout(const AudioChannelLayout& layout);

    // A layout of unlabelled channels.
    static CAChannelLayout Create(uint32_t channels);
    // Returns nullopt if there are fewer bytes than the record states.
    static std::optional<CAChannelLayout> FromBytes(std::span<const uint8_t> record);

    void SetWithTag(AudioChannelLayoutTag tag);

    const AudioChannelLayout& Layout() const { return *m_storage; }
    // The record with as many descriptions as it has.
    std::span<const uint8_t> Bytes() const;
    uint32_t ChannelCount() const { return ChannelCount(Layout()); }
    void Print(FILE* file) const { PrintLayout(file, Layout()); }
    bool operator==(const CAChannelLayout& other) const { return Equal(Layout(), other.Layout()); }

    static uint32_t ChannelCount(const AudioChannelLayout& layout);
    // Makes a record that has room for them describe so many unlabelled channels.
    static void InitDescriptions(AudioChannelLayout& layout, uint32_t channels);
    static bool Equal(const AudioChannelLayout& a, const AudioChannelLayout& b);
    static void PrintLayout(FILE* file, const AudioChannelLayout& layout);

private:
    // Takes new, zeroed storage.
    AudioChannelLayout& allocate(uint32_t numDescriptions);

    std::shared_ptr<const AudioChannelLayout> m_storage;
};
