/*
 * Checks how the decoder description of MPEG-4 audio is parsed, from the outer stream descriptor
 * down to single bits. bitsOf packs the fields of a configuration, stream wraps them in nested
 * descriptors, and Parsed runs the parser and keeps its status, its fields and the resulting
 * format together. The tests cover the formats derived, the two places where extensions may be
 * announced, and the optional fields and errors of the descriptors.
 */
#include "platform/audio/codecs/AudioSpecificConfig.h"

#include <gtest/gtest.h>

#include "kxfiles/tests/AudioChunks.h"
#include "platform/audio/codecs/AudioFormats.h"

using namespace audioformat;
using bytes::fourCC;

namespace {

// Fields of bits, one after another.
std::string bitsOf(std::initializer_list<std::pair<uint32_t, int>> fields)
{
    std::string packed;
    int used = 0;
    // The highest bit of a field goes first. kStereo has 5 + 4 + 4 + 3 = 16 bits and becomes the
    // bytes 0x12 0x10; where the widths do not fill the last byte, its lower bits stay zero.
    for (const auto& [value, width] : fields)
        for (int bit = width - 1; bit >= 0; --bit, ++used) {
            if (used % 8 == 0)
                packed += '\0';
            packed.back() = char(packed.back() | (value >> bit & 1) << (7 - used % 8));
        }
    return packed;
}

// The size is a single byte. In MPEG-4 its top bit announces a further size byte, so a body has to
// stay below 128 bytes.
std::string descriptor(uint8_t tag, const std::string& body) { return big(tag, uint8_t(body.size())) + body; }
// start holds what comes before the decoder's descriptor; the default of three zero bytes is a
// stream ID of 0 and no optional fields.
std::string stream(const std::string& config, uint8_t objectType = 0x40, const std::string& start = zeros(3))
{
    const auto fields = big(objectType, uint8_t(0x15), zeros(3), 128000, 96000);
    return descriptor(3, start + descriptor(4, fields + descriptor(5, config)));
}

// Keeps its own copy of the bytes, so a temporary string can be passed. The format is derived even
// when parsing failed, so look at status before relying on it.
struct Parsed {
    explicit Parsed(const std::string& text) : cookie(text.begin(), text.end())
    {
        CABitReader reader(cookie);
        status = ParseESDescriptor(reader, info);
        format = DescriptionFromAudioSpecificConfig(info.decoder.audio);
    }
    const AudioSpecificConfig* operator->() const { return &info.decoder.audio; }

    const std::vector<uint8_t> cookie;
    ESDescriptorInfo info;
    OSStatus status;
    AudioStreamBasicDescription format;
};

const std::string kStereo = bitsOf({{2, 5}, {4, 4}, {2, 4}, {0, 3}});

}  // namespace

TEST(AudioSpecificConfigs, describeTheSound)
{
    struct Case {
        const char* what;
        std::string config;
        uint32_t formatID, rate, frames, channels;
    };
    // A frequency is an index, 4 for 44100, unless the index is 15 and 24 bits give the number
    // itself. Channel setup 7 means 8 channels, and 0 means that a list follows, here 2 + 1 + 1 =
    // 4. With band replication the format keeps the rate of the core, 24000.
    const Case cases[] = {
        {"AAC", kStereo, kFormatAAC, 44100, 1024, 2},
        {"short frames", bitsOf({{2, 5}, {4, 4}, {2, 4}, {4, 3}}), kFormatAAC, 44100, 960, 2},
        {"frequency of its own", bitsOf({{2, 5}, {15, 4}, {44000, 24}, {7, 4}, {0, 3}}), kFormatAAC, 44000, 1024, 8},
        {"spectral band replication", bitsOf({{5, 5}, {6, 4}, {2, 4}, {3, 4}, {2, 5}, {0, 3}}), kFormatAAC, 24000, 1024,
            2},
        // A pair and one channel in front, and one for low frequencies.
        {"list of channels",
            bitsOf({{2, 5}, {4, 4}, {0, 4}, {0, 3}, {0, 10}, {2, 4}, {0, 4}, {0, 4}, {1, 2}, {0, 3}, {0, 4}, {0, 3},
                {1, 1}, {0, 4}, {0, 1}, {0, 4}, {0, 4}}),
            kFormatAAC, 44100, 1024, 4},
        {"CELP", bitsOf({{8, 5}, {11, 4}, {1, 4}, {1, 1}, {1, 1}, {0, 2}, {1, 3}}), fourCC("celp"), 8000, 160, 1},
        {"unknown", bitsOf({{31, 5}, {4, 4}, {2, 4}}), 0, 44100, 1024, 2},
    };
    for (const auto& [what, config, formatID, rate, frames, channels] : cases) {
        const Parsed parsed(stream(config));
        EXPECT_EQ(parsed.status, 0) << what;
        EXPECT_EQ((std::tuple(parsed.format.formatID, parsed.format.sampleRate, parsed.format.framesPerPacket,
                      parsed.format.channelsPerFrame)),
            (std::tuple(formatID, double(rate), frames, channels)))
            << what;
    }
}

TEST(AudioSpecificConfigs, tellOfExtensionsInBothPlaces)
{
    // Object type 29 in front announces both extensions at once, and index 3 gives the extended
    // rate of 48000.
    const Parsed explicitly(stream(bitsOf({{29, 5}, {6, 4}, {1, 4}, {3, 4}, {2, 5}, {0, 3}})));
    EXPECT_EQ(explicitly->extensionSamplingFrequency, 48000U);
    EXPECT_TRUE(explicitly->psPresentFlag);
    // Here a plain AAC configuration comes first, and the extensions follow behind sync words of
    // 11 bits, 0x2B7 and 0x548. A parser that stops after the first 16 bits would miss them.
    const auto hidden =
        bitsOf({{2, 5}, {7, 4}, {1, 4}, {0, 3}, {0x2B7, 11}, {5, 5}, {1, 1}, {4, 4}, {0x548, 11}, {1, 1}});
    const Parsed behind(stream(hidden));
    EXPECT_EQ(behind->extensionSamplingFrequency, 44100U);
    EXPECT_TRUE(behind->sbrPresentFlag && behind->psPresentFlag);
    // Three bytes leave 8 of the first sync word's 11 bits, so nothing may be taken for an
    // extension.
    EXPECT_FALSE(Parsed(stream(hidden.substr(0, 3)))->sbrPresentFlag);
}

TEST(AudioSpecificConfigs, areFoundInTheirDescriptor)
{
    // With another stream to depend on, an address and a clock.
    const Parsed full(
        stream(kStereo, 0x40, big(uint16_t(1), uint8_t(0xE3), uint16_t(7), uint8_t(3), "url", uint16_t(9))));
    EXPECT_EQ(full.status, 0);
    // The flags 0xE3 have their top three bits set for the three optional fields, and the lower
    // five give the priority 3. The address has to be stepped over by its own length to reach the
    // clock.
    EXPECT_EQ((std::tuple(full.info.ES_ID, full.info.streamPriority, full.info.URLstring)),
        (std::tuple(1U, 3U, std::string("url"))));
    EXPECT_EQ((std::pair(full.info.decoder.maxBitrate, full.info.decoder.avgBitrate)), (std::pair(128000U, 96000U)));
    EXPECT_EQ(full.info.totalLength, full.cookie.size());
    EXPECT_EQ(full.format.sampleRate, 44100);
    EXPECT_EQ(describeESDescriptor(full.cookie)->layoutTag, 101U << 16 | 2);

    // Three ways to fail: the outer tag is 4 instead of 3, the object type is not MPEG-4 audio,
    // and the bytes end right after the tag.
    EXPECT_EQ(Parsed(descriptor(4, kStereo)).status, kNotAnESDescriptor);
    EXPECT_EQ(Parsed(stream(kStereo, 0x6B)).status, kUnexpectedDescriptor);
    EXPECT_EQ(Parsed("\3").status, kUnexpectedDescriptor);
}
