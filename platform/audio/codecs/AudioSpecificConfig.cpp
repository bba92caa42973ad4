/*
 * Walks the bits of an MPEG-4 audio configuration, and of the descriptors that may wrap it, into
 * plain structs, and derives a stream description from them. The functions share one CABitReader,
 * whose position links one read to the next, so the order of the reads is the format itself: a
 * field left out or added shifts what comes after it. A whole descriptor passes through its own
 * header, the decoder's header and then ParseAudioSpecificConfig, which picks fields by audio
 * object type. A nonzero status ends the parse midway, with the fields read so far left in the
 * output.
 */
#include "platform/audio/codecs/AudioSpecificConfig.h"

namespace audioformat {

namespace {

enum ObjectType : uint32_t {
    kNull = 0,
    kLowComplexity = 2,
    kSBR = 5,
    kScalable = 6,
    kTwinVQ = 7,
    kCELP = 8,
    kHVXC = 9,
    kErrorResilientLC = 17,
    kErrorResilientLTP = 19,
    kErrorResilientScalable = 20,
    kErrorResilientTwinVQ = 21,
    kErrorResilientBSAC = 22,
    kErrorResilientLD = 23,
    kErrorResilientCELP = 24,
    kErrorResilientHVXC = 25,
    kParametricStereo = 29,
};

constexpr uint32_t kFrequencies[] = {
    96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350};
constexpr uint32_t kFrequencyFollows = 15;
constexpr uint32_t kNoFrequency = 0xFFFFFFFF;

// The index of the tables that a decoder uses for a frequency of its own.
uint32_t nearestIndexOf(uint32_t frequency)
{
    // Lower bounds in descending order, so the first one that is not above the frequency gives the
    // index. For 48000, the bounds 92017, 75132 and 55426 are too high and 46009 fits, which gives
    // index 3. Below 9391 nothing fits, and the end position gives index 11.
    constexpr uint32_t kLowest[] = {92017, 75132, 55426, 46009, 37566, 27713, 23004, 18783, 13856, 11502, 9391};
    return uint32_t(
        std::ranges::find_if(kLowest, [=](uint32_t lowest) { return frequency >= lowest; }) - std::begin(kLowest));
}

uint32_t readFrequency(CABitReader& reader, uint32_t& index)
{
    index = reader.ReadBits(4);
    // An index of 15 means that the frequency itself follows in 24 bits. The caller gets the 15
    // back in `index` and can tell this case from a table entry. Indices 13 and 14 have no entry
    // and yield kNoFrequency.
    if (index == kFrequencyFollows)
        return reader.ReadBits(24);
    return index < std::size(kFrequencies) ? kFrequencies[index] : kNoFrequency;
}

void readExtensionFrequency(CABitReader& reader, AudioSpecificConfig& config)
{
    config.extensionSamplingFrequency = readFrequency(reader, config.extensionSamplingFrequencyIndex);
    // The index 15 is replaced here, unlike in samplingFrequencyIndex, which keeps it for
    // readChannels to test.
    if (config.extensionSamplingFrequencyIndex == kFrequencyFollows)
        config.extensionSamplingFrequencyIndex = nearestIndexOf(config.extensionSamplingFrequency);
}

// A size in groups of seven bits.
uint32_t readLength(CABitReader& reader)
{
    // Bounds the loop when each byte claims that another follows. Five groups carry 35 bits, so
    // the top three bits of a full-length value are shifted out.
    constexpr int kMostGroups = 5;
    uint32_t length = 0;
    for (int i = 0; i < kMostGroups; ++i) {
        const uint32_t group = reader.ReadBits(8);
        length = length << 7 | (group & 0x7F);
        // A clear top bit marks the last group. The bytes 0x81 0x00 give 1, then 1 << 7 | 0 = 128.
        if (group < 0x80)
            break;
    }
    return length;
}

std::string readText(CABitReader& reader)
{
    // The first byte is the length, so a text has at most 255 characters and needs no terminator.
    std::string text(reader.ReadBits(8), '\0');
    for (auto& character : text)
        character = char(reader.ReadBits(8));
    return text;
}

bool isGeneralAudio(uint32_t type)
{
    // For these types ParseAudioSpecificConfig stops before the frame length flag. The CELP types
    // are among them because readCELP has handled their fields by then.
    constexpr uint32_t kOthers[] = {kNull, kCELP, kErrorResilientCELP, 10, 11, 13, 14, 15, 16, 18, 28};
    return type < 30 && std::ranges::count(kOthers, type) == 0;
}

void readCELP(CABitReader& reader, AudioSpecificConfig& config)
{
    config.isBaseLayer = reader.ReadBits(1);
    if (config.isBaseLayer) {
        config.ExcitationMode = reader.ReadBits(1);
        config.SampleRateMode = reader.ReadBits(1);
        config.FineRateControl = reader.ReadBits(1);
        // The bit exists only in the error resilient variant. Reading it for plain CELP would
        // shift the configuration that follows.
        if (config.audioObjectType == kErrorResilientCELP)
            config.SilenceCompression = reader.ReadBits(1);
        // Only one of the two configurations is stored. The other keeps its former value, so
        // ExcitationMode must be checked before either is used, as celpFrameLength does.
        if (config.ExcitationMode) {
            config.RPE_Configuration = reader.ReadBits(3);
        } else {
            config.MPE_Configuration = reader.ReadBits(5);
            config.NumEnhLayers = reader.ReadBits(2);
            config.BandwidthScalabilityMode = reader.ReadBits(1);
        }
    } else {
        // The flag decides which field the next two bits belong to, and the other field stays
        // untouched.
        config.isBWSLayer = reader.ReadBits(1);
        (config.isBWSLayer ? config.BWS_configuration : config.CELP_BRS_id) = reader.ReadBits(2);
    }
    if (config.audioObjectType == kErrorResilientCELP)
        config.epConfig = reader.ReadBits(2);
}

OSStatus readChannels(CABitReader& reader, AudioSpecificConfig& config)
{
    auto& program = config.programConfig;
    // ParseProgramConfigElement sets the optional mixdown fields only when they are present, so
    // values from an earlier parse would survive without this.
    program = {};
    if (config.channelConfiguration == 0) {
        ParseProgramConfigElement(reader, program);
        const bool hasOwnFrequency = config.samplingFrequencyIndex == kFrequencyFollows;
        // With an explicit frequency, the element must name the same one through its table index.
        // The size is compared first because the four-bit index can be 13 to 15, past the end of
        // the table.
        if (hasOwnFrequency
            && (program.samplingFrequencyIndex >= std::size(kFrequencies)
                || kFrequencies[program.samplingFrequencyIndex] != config.samplingFrequency))
            return kUnexpectedDescriptor;
        // Otherwise the configuration's index wins over the one stored in the element.
        if (!hasOwnFrequency)
            program.samplingFrequencyIndex = config.samplingFrequencyIndex;
        return 0;
    }
    program.objectType = 1;
    program.samplingFrequencyIndex = config.samplingFrequencyIndex;
    // An explicit frequency that equals a table entry gets that entry's index: 44100 becomes 4,
    // while 44056 has no exact match and stays 15.
    if (config.samplingFrequencyIndex == kFrequencyFollows) {
        const auto* same = std::ranges::find(kFrequencies, config.samplingFrequency);
        program.samplingFrequencyIndex =
            same == std::end(kFrequencies) ? kFrequencyFollows : uint32_t(same - std::begin(kFrequencies));
    }
    return 0;
}

void readExtension(CABitReader& reader, AudioSpecificConfig& config)
{
    const uint32_t type = config.audioObjectType;
    if (type == kErrorResilientBSAC) {
        config.numOfSubFrame = reader.ReadBits(5);
        config.layer_length = reader.ReadBits(11);
    }
    if (type == kErrorResilientLC || (type >= kErrorResilientLTP && type <= 27)) {
        config.aacSectionDataResilienceFlag = reader.ReadBits(1);
        config.aacScalefactorDataResilienceFlag = reader.ReadBits(1);
        config.aacSpectralDataResilienceFlag = reader.ReadBits(1);
    }
    config.extensionFlag3 = reader.ReadBits(1);
}

// Reads the extensions that are stored after the configuration itself, where older decoders don't look for them.
void readHiddenExtensions(CABitReader& reader, size_t end, AudioSpecificConfig& config)
{
    constexpr uint32_t kSBRFollows = 0x2B7, kParametricStereoFollows = 0x548;
    // `end` is the end of the configuration, not of the reader's data, so bytes that follow it in
    // a descriptor are not mistaken for an extension.
    const auto hasBits = [&](size_t count) { return reader.BitsRead() + count <= end; };
    // Sixteen bits are the 11-bit marker and the 5-bit object type. The marker is consumed even if
    // it does not match, so the reader's position means nothing to the caller afterwards.
    if (!hasBits(16) || reader.ReadBits(11) != kSBRFollows)
        return;
    // Stored even if it is not kSBR, so sbrPresentFlag, not this type, tells whether SBR was
    // found.
    config.extensionAudioObjectType = reader.ReadBits(5);
    if (config.extensionAudioObjectType != kSBR)
        return;
    config.sbrPresentFlag = reader.ReadBits(1);
    if (!config.sbrPresentFlag)
        return;
    readExtensionFrequency(reader, config);
    // Twelve bits are the second marker and its one flag.
    if (hasBits(12) && reader.ReadBits(11) == kParametricStereoFollows)
        config.psPresentFlag = reader.ReadBits(1);
}

uint32_t celpFrameLength(const AudioSpecificConfig& config)
{
    const uint32_t mode = config.MPE_Configuration;
    // Configuration 1 is tested first, so the second test covers 0, 2 and 3, and 4 to 7 give 0.
    if (config.ExcitationMode)
        return config.RPE_Configuration == 1 ? 160 : config.RPE_Configuration <= 3 ? 240 : 0;
    if (config.SampleRateMode)
        return mode <= 15 ? 320 : mode <= 31 ? 160 : 0;
    // The limits are tested in ascending order, so each range begins where the one before ends:
    // mode 10 fails <= 2 and <= 5, passes <= 21 and gives 160.
    const uint32_t length = mode <= 2 ? 320
        : mode <= 5                   ? 240
        : mode <= 21                  ? 160
        : mode <= 26                  ? 80
        : mode == 27                  ? 240
                                      : 0;
    return config.BandwidthScalabilityMode && config.BWS_configuration ? 2 * length : length;
}

OSStatus parseDecoderConfigHeader(CABitReader& reader, DecoderConfigInfo& info)
{
    constexpr uint32_t kDecoderConfigTag = 4, kDecoderSpecificInfoTag = 5;
    if (reader.ReadBits(8) != kDecoderConfigTag)
        return kUnexpectedDescriptor;
    // The length is read only to move past it, since the fields up to the next tag have fixed
    // sizes.
    readLength(reader);
    info.objectTypeIndication = reader.ReadBits(8);
    info.streamType = reader.ReadBits(6);
    info.upStream = reader.ReadBits(1);
    reader.SkipBits(1);
    info.bufferSizeDB = reader.ReadBits(24);
    info.maxBitrate = reader.ReadBits(32);
    info.avgBitrate = reader.ReadBits(32);
    if (reader.ReadBits(8) != kDecoderSpecificInfoTag)
        return kUnexpectedDescriptor;
    // Leaves the reader on the first byte of the decoder's configuration, where parseAudioOf has
    // to start.
    info.audioSize = readLength(reader);
    return 0;
}

OSStatus parseAudioOf(CABitReader& reader, DecoderConfigInfo& info)
{
    constexpr uint32_t kMPEG4Audio = 0x40, kAudioStream = 5;
    // Both types are checked before any bit of the configuration is read, as another codec's data
    // would parse into meaningless fields.
    return info.objectTypeIndication == kMPEG4Audio && info.streamType == kAudioStream
        ? ParseAudioSpecificConfig(reader, info.audioSize, info.audio)
        : kUnexpectedDescriptor;
}

}  // namespace

// ---- Channels

uint32_t ProgramConfigInfo::numChannels() const
{
    // Associated data and coupling elements add no channels. One single and one pair in front, one
    // pair at the back and one low-frequency element make 3 + 2 + 1 = 6.
    auto count = uint32_t(lfe.size());
    for (const auto* elements : {&front, &side, &back})
        for (const auto& element : *elements)
            count += element.isPair ? 2 : 1;
    return count;
}

uint32_t AudioSpecificConfig::numChannels() const
{
    // Configuration 7 is the one value translated to a different count.
    constexpr uint32_t kSevenPointOne = 7;
    return channelConfiguration == 0             ? programConfig.numChannels()
        : channelConfiguration == kSevenPointOne ? 8
                                                 : channelConfiguration;
}

uint32_t ParseProgramConfigElement(CABitReader& reader, ProgramConfigInfo& info)
{
    const size_t start = reader.BitsRead();
    info.elementInstanceTag = reader.ReadBits(4);
    info.objectType = reader.ReadBits(2);
    info.samplingFrequencyIndex = reader.ReadBits(4);
    struct List {
        ProgramConfigInfo::Elements& elements;
        uint32_t countBits;
        bool hasFlags;
    };
    // The order is that of the stream and serves both loops below: first come the counts of all
    // lists, each with its own width, and only later the elements.
    const List lists[] = {{info.front, 4, true}, {info.side, 4, true}, {info.back, 4, true}, {info.lfe, 2, false},
        {info.associatedData, 3, false}, {info.coupling, 4, true}};
    for (const auto& list : lists)
        list.elements.resize(reader.ReadBits(list.countBits));
    if (reader.ReadBits(1))
        info.monoMixdownElement = uint8_t(reader.ReadBits(4));
    if (reader.ReadBits(1))
        info.stereoMixdownElement = uint8_t(reader.ReadBits(4));
    if (reader.ReadBits(1))
        info.matrixMixdown = uint8_t(reader.ReadBits(3));
    for (const auto& list : lists)
        for (auto& element : list.elements) {
            // Lists without flags skip the read through the short circuit, so their elements take
            // four bits instead of five.
            element.isPair = list.hasFlags && reader.ReadBits(1);
            element.tag = uint8_t(reader.ReadBits(4));
        }
    // The rounding counts from the start of the reader's data, not of this element, and the
    // padding is part of the returned number of bits.
    reader.AlignToByte();
    info.comment = readText(reader);
    return uint32_t(reader.BitsRead() - start);
}

// ---- Configuration

OSStatus ParseAudioSpecificConfig(CABitReader& reader, uint32_t size, AudioSpecificConfig& config)
{
    // Taken before the first read, while the position is still the start of the configuration. The
    // size is widened first, since its number of bits may not fit in 32 bits.
    const size_t end = reader.BitsRead() + size_t(size) * 8;
    config.audioObjectType = reader.ReadBits(5);
    config.samplingFrequency = readFrequency(reader, config.samplingFrequencyIndex);
    config.channelConfiguration = reader.ReadBits(4);
    config.extensionSamplingFrequency = config.samplingFrequency;
    // Here the first type only announces SBR. The type of the underlying codec comes after the
    // extension's frequency and replaces it, so 5 followed by 2 ends as type 2 with sbrPresentFlag
    // set.
    if (config.audioObjectType == kSBR || config.audioObjectType == kParametricStereo) {
        config.extensionAudioObjectType = kSBR;
        config.sbrPresentFlag = true;
        config.psPresentFlag = config.audioObjectType == kParametricStereo;
        readExtensionFrequency(reader, config);
        config.audioObjectType = reader.ReadBits(5);
    }

    // Copied only now, because the block above may have changed the type.
    const uint32_t type = config.audioObjectType;
    if (type == kCELP || type == kErrorResilientCELP)
        readCELP(reader, config);
    // Still a success: the type, frequency and channel configuration are filled in, and the
    // remaining fields keep their values.
    if (!isGeneralAudio(type))
        return 0;
    config.frameLengthFlag = reader.ReadBits(1);
    config.dependsOnCoreCoder = reader.ReadBits(1);
    if (config.dependsOnCoreCoder)
        config.coreCoderDelay = reader.ReadBits(14);
    config.extensionFlag = reader.ReadBits(1);
    if (const OSStatus status = readChannels(reader, config))
        return status;
    if (type == kScalable || type == kErrorResilientScalable)
        config.layerNr = reader.ReadBits(3);
    if (config.extensionFlag)
        readExtension(reader, config);
    if (type == kErrorResilientTwinVQ)
        config.epConfig = reader.ReadBits(2);
    // SBR that was announced at the start needs no search at the end.
    if (!config.sbrPresentFlag)
        readHiddenExtensions(reader, end, config);
    return 0;
}

OSStatus ParseDecoderConfig(CABitReader& reader, DecoderConfigInfo& info)
{
    const OSStatus status = parseDecoderConfigHeader(reader, info);
    return status != 0 ? status : parseAudioOf(reader, info);
}

OSStatus ParseESDescriptor(CABitReader& reader, ESDescriptorInfo& info)
{
    const OSStatus status = ParseESDescriptorHeader(reader, info);
    return status != 0 ? status : parseAudioOf(reader, info.decoder);
}

OSStatus ParseESDescriptorHeader(CABitReader& reader, ESDescriptorInfo& info)
{
    constexpr uint32_t kESTag = 3;
    const size_t start = reader.BitsRead();
    // Has a status of its own, so a caller can tell data that is no ES descriptor from one with
    // unexpected contents.
    if (reader.ReadBits(8) != kESTag)
        return kNotAnESDescriptor;
    info.length = readLength(reader);
    // Adds the tag and the length field to the length they state: one tag byte, one length byte
    // and a length of 25 give 27.
    info.totalLength = uint32_t((reader.BitsRead() - start) / 8) + info.length;
    info.ES_ID = reader.ReadBits(16);
    // The declarators are evaluated from left to right, which matches the order of the flags in
    // the stream.
    const bool dependsOnStream = reader.ReadBits(1), hasURL = reader.ReadBits(1), hasClockStream = reader.ReadBits(1);
    info.streamPriority = reader.ReadBits(5);
    if (dependsOnStream)
        info.dependsOn_ES_ID = reader.ReadBits(16);
    if (hasURL)
        info.URLstring = readText(reader);
    // The value is not kept, but its bits must be passed to reach the decoder's tag.
    if (hasClockStream)
        reader.SkipBits(16);
    return parseDecoderConfigHeader(reader, info.decoder);
}

// ---- Description

AudioStreamBasicDescription DescriptionFromAudioSpecificConfig(const AudioSpecificConfig& config)
{
    constexpr uint32_t kFlagsOfAAC = 2;
    const uint32_t shorter = config.frameLengthFlag ? 1 : 0;
    AudioStreamBasicDescription format {.sampleRate = double(config.samplingFrequency),
        .framesPerPacket = 1024,
        .channelsPerFrame = config.numChannels()};
    switch (config.audioObjectType) {
    case kTwinVQ:
    case kErrorResilientTwinVQ: format.formatID = bytes::fourCC("twvq"); break;
    case kHVXC:
    case kErrorResilientHVXC: format.formatID = bytes::fourCC("hvxc"); break;
    case kCELP:
    case kErrorResilientCELP:
        format.formatID = bytes::fourCC("celp");
        format.framesPerPacket = celpFrameLength(config);
        break;
    case 1:
    case kLowComplexity:
    case 3:
    case 4:
    case kSBR:
    case kScalable:
    case kErrorResilientLC:
    case kErrorResilientLTP:
    case kErrorResilientScalable:
    case kErrorResilientLD:
        format.formatID = kFormatAAC;
        format.formatFlags = kFlagsOfAAC;
        break;
    }
    // The shorter variant has 1024 - 64 = 960 frames.
    if (config.audioObjectType == kLowComplexity)
        format.framesPerPacket = 1024 - 64 * shorter;
    if (config.audioObjectType == kSBR)
        format.framesPerPacket = 2048 - 128 * shorter;
    return format;
}

}  // namespace audioformat
