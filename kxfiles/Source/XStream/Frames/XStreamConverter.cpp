/*
 * Joins a file object to an audio converter and manages the life of both. Open() reads the file's
 * properties, SetClientFormat() decides whether frames need conversion and makes a decoder or
 * encoder, and Close() flushes an encoder before it lets go of everything. m_mode decides which of
 * these steps is allowed. The public operations here hold the lock of m_poolEntry while they run;
 * that entry also owns the converter, so that the shared pool can free a decoder.
 */
#include "kxfiles/Source/XStream/Frames/XStreamConverter.h"

#include "kxfiles/Source/XStream/Utility/CAStreamFormat.h"
#include "kxfiles/Source/XStream/Utility/CAXException.h"
#include "platform/audio/codecs/AudioConverter.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/base/Clock.h"

namespace {

constexpr uint32_t kInputBufferBytes = 65536;
// Limits memory usage, as the packet size comes from the file's header.
constexpr uint32_t kLargestPacket = 1 << 20;

// Only such a description is definite enough to pass frames through unconverted. 16-bit stereo,
// for instance, needs 4 bytes both per frame and per packet.
bool isCompletePCM(const AudioStreamBasicDescription& format)
{
    return format.formatID == kLinearPCM && format.framesPerPacket == 1 && format.channelsPerFrame > 0
        && format.bitsPerChannel > 0 && format.bytesPerFrame > 0 && format.bytesPerFrame == format.bytesPerPacket;
}

// A layout that names no speakers does not count as different.
bool nameOtherSpeakers(const CAChannelLayout& a, const CAChannelLayout& b)
{
    const auto ofA = audioformat::speakersOf(a.Layout()), ofB = audioformat::speakersOf(b.Layout());
    return !ofA.empty() && !ofB.empty() && ofA != ofB;
}

}  // namespace

// The entry is a member, so it has to leave the shared pool before it is destroyed.
XStreamConverter::~XStreamConverter() { XStreamConverterPool::Shared().Remove(m_poolEntry); }

void XStreamConverter::Open(std::shared_ptr<XStreamFile> file, bool forWriting)
{
    const auto busy = becomeBusy();
    if (m_mode != Mode::Closed)
        throw CAXException {"file already open", kXStreamOutOfOrder};
    m_file = std::move(file);
    // Set before the properties are read, as readFileProperties() reads more of them in reading
    // mode.
    m_mode = forWriting ? Mode::OpenedForWriting : Mode::Reading;
    readFileProperties();
    if (forWriting)
        prepareFileForWriting();
}

void XStreamConverter::Close()
{
    const auto busy = becomeBusy();
    try {
        // Only an encoder that has been given frames can hold some back; without conversion there
        // is nothing to flush.
        if (m_mode == Mode::Writing && m_converts)
            finishWrittenFile();
    } catch (...) {
        release();
        throw;
    }
    release();
}

void XStreamConverter::release()
{
    m_mode = Mode::Closed;
    m_poolEntry.converter.reset();
    // Assigning a new vector gives the memory back, which clear() would not do.
    m_inputBuffer = std::vector<uint8_t>();
    m_packetDescriptions = std::vector<AudioStreamPacketDescription>();
    m_file.reset();
}

// ---- The file

OSStatus XStreamConverter::getFileProperty(uint32_t id, XStreamPropertyCell cell)
{
    return m_file->Gate().pass([&] { return m_file->GetProperty(id, cell); });
}

std::vector<uint8_t> XStreamConverter::getFileData(uint32_t id, const char* operation)
{
    XStreamPropertyInfo info;
    // A property that the file lacks is not an error and gives an empty result. Only a failure to
    // read one that was announced throws.
    if (m_file->Gate().pass([&] { return m_file->GetPropertyInfo(id, info); }) != 0 || info.size == 0)
        return {};
    std::vector<uint8_t> data(info.size);
    CAXException::ThrowIfError(getFileProperty(id, {info.size, data.data()}), operation);
    data.resize(info.size);
    return data;
}

OSStatus XStreamConverter::setFileProperty(uint32_t id, std::span<const uint8_t> data)
{
    return m_file->Gate().pass([&] { return m_file->SetProperty(id, data); });
}

void XStreamConverter::readFileProperties()
{
    CAXException::ThrowIfError(getFileValue(kXStreamDataFormat, m_fileFormat), "get audio file's data format");
    const auto layout = getFileData(kXStreamChannelLayout, "get audio file's channel layout");
    m_fileLayout = CAChannelLayout::FromBytes(layout).value_or(CAChannelLayout());
    if (m_mode != Mode::Reading)
        return;
    m_magicCookie = getFileData(kXStreamMagicCookie, "get audio file's magic cookie");
    // Judged by codec: compressed packets cannot be buffered without a limit for their size, while
    // a PCM packet is a single frame, whose size is known.
    const OSStatus status = getFileValue(kXStreamPacketSizeUpperBound, m_maxPacketSize);
    if (m_fileFormat.formatID != kLinearPCM)
        CAXException::ThrowIfError(status, "get audio file's maximum packet size");
    else if (status != 0 || m_maxPacketSize == 0)
        m_maxPacketSize = m_fileFormat.bytesPerFrame;
}

// Called on first use, as many streams use only one of their two converters.
void XStreamConverter::sizeInputBuffer()
{
    if (!m_inputBuffer.empty())
        return;
    // The upper bound may have been 0, so the file is asked for the actual maximum.
    if (m_maxPacketSize == 0)
        getFileValue(kXStreamMaxPacketSize, m_maxPacketSize);
    if (m_maxPacketSize > kLargestPacket)
        throw CAXException {"get audio file's maximum packet size", kXStreamMaxPacketSizeUnknown};
    // Packets of 4 bytes get 65536 bytes, room for 16384 of them. A packet of 100000 bytes gets a
    // buffer of just that size, which holds one.
    m_inputBuffer.resize(std::max(kInputBufferBytes, m_maxPacketSize));
    // The maximum packet size of an empty file is 0.
    const size_t numPackets = m_maxPacketSize > 0 ? m_inputBuffer.size() / m_maxPacketSize : 1;
    m_packetDescriptions.resize(audioformat::isExternallyFramed(m_fileFormat) ? numPackets : 0);
}

// ---- The formats

void XStreamConverter::SetClientFormat(const AudioStreamBasicDescription& format, const CAChannelLayout* layout)
{
    const auto busy = becomeBusy();
    if (format.formatID != kLinearPCM)
        throw CAXException {"non-PCM client format on audio file", kXStreamNonPCMClientFormat};
    if (layout && layout->ChannelCount() > 0 && layout->ChannelCount() != format.channelsPerFrame)
        throw CAXException {"inappropriate channel map", kXStreamInvalidChannelMap};
    if (m_mode != Mode::Reading && m_mode != Mode::OpenedForWriting)
        throw CAXException {"audio file format not yet known", kXStreamOutOfOrder};
    // With a single channel both arrangements are the same, so that case is let through.
    if (m_mode == Mode::Reading && format.formatFlags & kPCMIsNonInterleaved && format.channelsPerFrame != 1)
        throw CAXException {"create audio converter", kXStreamUnsupportedFormat};
    // Keeps the present converter and position, so repeating a call does not interrupt a
    // continuous read.
    if (format == m_clientFormat && (!layout || *layout == m_clientLayout))
        return;

    if (layout)
        m_clientLayout = *layout;
    // The next read has to seek, as a new converter knows nothing of the frames before it.
    m_clientPosition.reset();
    m_poolEntry.converter.reset();
    m_converts = needsConversion(format);
    // Without conversion the file's format takes over, which also fills in values that the caller
    // left at 0.
    m_clientFormat = m_converts ? format : m_fileFormat;
    try {
        if (m_converts)
            makeConverter();
        if (m_mode == Mode::OpenedForWriting) {
            // A file format without a rate takes the caller's, and it must be in place before the
            // file is prepared.
            if (m_fileFormat.sampleRate == 0)
                m_clientFormat.sampleRate = format.sampleRate;
            prepareFileForWriting();
        }
    } catch (...) {
        m_clientFormat = {};  // so that nothing is read or written in a format that the caller does not expect
        m_poolEntry.converter.reset();
        m_converts = true;
        throw;
    }
}

// A 0 in the client format matches any value of the file's format, but not the other way round.
bool XStreamConverter::needsConversion(const AudioStreamBasicDescription& clientFormat) const
{
    // Compressed or incomplete file formats always need a converter. So do equal formats whose
    // layouts name different speakers, as channels then have to be rearranged or mixed.
    return !isCompletePCM(m_fileFormat) || !CAStreamFormat::Matches(clientFormat, m_fileFormat)
        || nameOtherSpeakers(m_fileLayout, m_clientLayout);
}

void XStreamConverter::makeConverter()
{
    const bool reads = m_mode == Mode::Reading;
    // A rate of 0 asks for no rate conversion.
    if (m_clientFormat.sampleRate == 0)
        m_clientFormat.sampleRate = m_fileFormat.sampleRate;
    std::unique_ptr<AudioConverter> made;
    // Reading converts from the file's format to the client's and writing the other way round; the
    // speakers below are swapped likewise.
    CAXException::ThrowIfError(
        AudioConverter::make(reads ? m_fileFormat : m_clientFormat, reads ? m_clientFormat : m_fileFormat, made),
        "create audio converter");
    if (reads && !m_magicCookie.empty())
        CAXException::ThrowIfError(made->setDecompressionCookie(m_magicCookie), "set audio converter property");
    made->setInputSpeakers(audioformat::speakersOf((reads ? m_fileLayout : m_clientLayout).Layout()));
    CAXException::ThrowIfError(
        made->setOutputSpeakers(audioformat::speakersOf((reads ? m_clientLayout : m_fileLayout).Layout())),
        "couldn't set converter's output channel layout");

    // Stored only after all settings succeeded, so a failure above leaves no half-configured
    // converter in the entry.
    m_poolEntry.converter = std::move(made);
    m_poolEntry.lastUsed = microsecondsNow();
    // Never pool an encoder: it contains frames that are not in the file yet.
    if (reads) {
        prepareDecoder();
        XStreamConverterPool::Shared().Add(m_poolEntry);
    }
}

void XStreamConverter::SetFileLayout(const CAChannelLayout& layout)
{
    const auto busy = becomeBusy();
    m_fileLayout = layout;
    if (m_mode != Mode::Reading)
        prepareFileForWriting();
}

OSStatus XStreamConverter::SetEncoderProperty(uint32_t id, uint32_t value)
{
    const auto busy = becomeBusy();
    // The pool is tested first: while it is on, encoder settings are refused whatever the mode.
    if (XStreamConverterPool::Shared().IsOn())
        return kXStreamPooledConverter;
    if (!converter())
        return kFileBadParameter;
    if (m_mode != Mode::OpenedForWriting)
        return kXStreamUnsupportedOperation;
    // Any ID other than kXStreamBitRate is taken for the bit rate mode, so callers must pass one
    // of the two.
    const OSStatus status = id == kXStreamBitRate ? converter()->setBitRate(value)
                                                  : converter()->setBitRateMode(AudioConverter::BitRateMode(value));
    // The file was prepared for the encoder's former setting, so this is done again. It is still
    // possible because no frames have been written in this mode.
    if (status == 0)
        prepareFileForWriting();
    return status;
}

AudioConverter* XStreamConverter::PlatformConverter()
{
    const auto busy = becomeBusy();
    // While the pool is on it may free the converter later, which would leave the caller with a
    // dangling pointer.
    return XStreamConverterPool::Shared().IsOn() ? nullptr : converter();
}
