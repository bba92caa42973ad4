// The index record of a loop file.
#pragma once

#include <algorithm>
#include <array>
#include <compare>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

namespace loop {

// A string of fixed size, as in index files: zero-terminated, and truncated if necessary.
template <size_t Size>
class FixedText {
public:
    static constexpr size_t kMaxLength = Size - 1;

    FixedText() = default;
    FixedText(std::string_view text) { assign(text); }

    // Copies as many bytes as fit, up to the first zero.
    void assign(std::string_view text)
    {
        const auto length = std::min(text.substr(0, text.find('\0')).size(), kMaxLength);
        m_bytes.fill(0);
        std::copy_n(text.data(), length, m_bytes.data());
    }

    // Copies the bytes of a field from a file, which may lack the terminating zero.
    void assignField(const uint8_t* bytes)
    {
        std::memcpy(m_bytes.data(), bytes, Size);
        m_bytes.back() = 0;
    }

    const char* c_str() const { return m_bytes.data(); }
    std::string_view view() const { return {m_bytes.data(), ::strnlen(m_bytes.data(), kMaxLength)}; }
    bool isEmpty() const { return m_bytes[0] == 0; }

    // Compares bytes.
    friend bool operator==(const FixedText& a, const FixedText& b) { return a.view() == b.view(); }
    friend std::strong_ordering operator<=>(const FixedText& a, const FixedText& b) { return a.view() <=> b.view(); }

private:
    std::array<char, Size> m_bytes {};
};

// A keyword as in loop files and the keyword dictionary; never translated.
class SearchKey : public FixedText<30> {
public:
    using FixedText::FixedText;
    // Keys that start with a byte above 0x7F count as empty.
    bool isSet() const { return static_cast<signed char>(*c_str()) > 0; }
};

struct TimeSignature {
    int16_t topNumber = 4;     // beats per bar
    int16_t bottomNumber = 4;  // note value of a beat

    bool isNone() const { return topNumber == 0 && bottomNumber == 0; }
    friend bool operator==(const TimeSignature&, const TimeSignature&) = default;
};

// Whether a loop is in a minor or a major key.
enum class KeyType : int16_t { None = 0, Minor = 1, Major = 2, Neither = 3, Both = 4 };

enum class ContentFileType : int16_t { Audio = 0, Midi = 1 };  // Midi: the loop also contains notes

// Numbers from the file's parser.
struct AdditionalFileInfo {
    static constexpr float kNoLoop = -1;         // the tempo of a one-shot
    static constexpr float kMaxTempo = 100'000;  // upper limit for valid tempos

    float tempo = 0;                    // beats per minute
    int32_t rootNote = 0;               // a MIDI note; 0: no key
    int32_t numberOfBeats = 0;          // in note values of the time signature
    uint32_t numberOfBeatsDerived = 0;  // 1: estimated, as the file does not state it
    uint32_t transientsDerived = 0;     // 1: the file has no valid transients
    uint32_t searchTagsDerived = 0;     // 1: keywords come from the file's name and folders

    friend bool operator==(const AdditionalFileInfo&, const AdditionalFileInfo&) = default;
};

struct CFileIndexInfo {
    static constexpr size_t kMaxDescriptors = 10;

    int32_t fileID = 0;     // number of the record in its index file, from 1; negative: the file was deleted
    int32_t timeAdded = 0;  // creation time of the record, in seconds since 1970
    TimeSignature timeSignature;
    KeyType keyType = KeyType::Neither;
    AdditionalFileInfo additionalFileInfo;
    SearchKey instrumentKeyword;
    SearchKey instrumentSubTypeKeyword;  // subtype of the instrument
    SearchKey genreKeyword;
    int32_t descriptorCount = 0;
    std::array<SearchKey, kMaxDescriptors> descriptorKeywords;
    FixedText<1025> fileName;  // absolute path, as bytes of the file system
    ContentFileType contentFileType = ContentFileType::Audio;

    bool isDeleted() const { return fileID < 0; }
    std::span<const SearchKey> descriptors() const
    {
        return std::span(descriptorKeywords).first(size_t(std::clamp<int32_t>(descriptorCount, 0, kMaxDescriptors)));
    }
};

// The record in search results.
struct CFileIndexInfo2 : CFileIndexInfo {
    bool isWebLoop = false;
};

}  // namespace loop
