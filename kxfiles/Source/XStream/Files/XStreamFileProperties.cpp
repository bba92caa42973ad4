// The properties that every XStreamFile has.
#include "kxfiles/Source/XStream/Files/XStreamFile.h"

#include "kxfiles/Source/XStream/Files/InfoDictionary.h"
#include "kxfiles/Source/XStream/Files/XStreamDeviceTable.h"
#include "kxfiles/Source/XStream/Utility/CAChannelLayout.h"

using bytes::fourCC;
using xstream::withObject;
using xstream::withValue;

namespace {

// Gives the type code under which the Finder knows a file of this format. Only three formats have
// one that differs from their key; AIFC, for instance, is reported as AIFF. Other keys come back
// unchanged.
uint32_t finderTypeOf(uint32_t fileType)
{
    switch (fileType) {
    case fourCC("m4af"): return fourCC("M4A ");
    case fourCC("mp4f"): return fourCC("mpg4");
    case fourCC("AIFC"): return fourCC("AIFF");
    default: return fileType;
    }
}

// Lets `fill` work on a local object and moves it into the cell only if that succeeded. After a
// failure, putObject is not reached and the status of `fill` is returned.
template <typename T>
OSStatus getObject(XStreamPropertyCell cell, auto fill)
{
    T object;
    if (const OSStatus status = fill(object))
        return status;
    return cell.putObject(std::move(object));
}

// The caller has filled in one field of the record, and `translate` fills in the others.
OSStatus getTranslation(XStreamPropertyCell cell, auto translate)
{
    // The lambda takes the record by value, so `translate` changes a copy. It is written back only
    // on success, and a failed translation leaves the caller's record as it was.
    return withValue<XStreamPacketTranslation>(cell.bytes(), [&](XStreamPacketTranslation record) {
        const OSStatus status = translate(record);
        return status != 0 ? status : cell.put(record);
    });
}

}  // namespace

// For the properties of fixed size, the flag is true for those that SetProperty has a case for, so
// both switches must be changed together. The sizes must also match the types that GetProperty
// puts into the cell.
OSStatus XStreamFile::GetPropertyInfo(uint32_t id, XStreamPropertyInfo& info)
{
    // Cleared first, so that an unsupported id does not leave old values in `info`.
    info = {};
    switch (id) {
    case kXStreamDataFormat: info = {sizeof m_dataFormat, true}; return 0;
    case kXStreamByteCount:
    case kXStreamPacketCount: info = {sizeof(int64_t), true}; return 0;
    case kXStreamFileFormat:
    case kXStreamMaxPacketSize:
    case kXStreamPacketSizeUpperBound:
    case kXStreamIsOptimized: info = {sizeof(uint32_t), false}; return 0;
    case kXStreamDataOffset: info = {sizeof(int64_t), false}; return 0;
    case kXStreamDeferSizeUpdates: info = {sizeof(uint32_t), true}; return 0;
    case kXStreamPacketToFrame:
    case kXStreamFrameToPacket: info = {sizeof(XStreamPacketTranslation), false}; return 0;
    // From here on the answer can depend on the format, so a method that a file class can replace
    // fills in `info`. ADTSAudioFile does this for its cookie and its layout.
    case kXStreamMagicCookie: return GetMagicCookieDataInfo(info);
    case kXStreamMarkerList: return GetMarkerListInfo(info);
    case kXStreamRegionList: return GetRegionListInfo(info);
    case kXStreamChannelLayout: return GetChannelLayoutInfo(info);
    case kXStreamInfoDictionary: return GetInfoDictionaryInfo(info);
    default: return kXStreamUnsupportedProperty;
    }
}

// Simple values come straight from the fields, while lists and the dictionary are built anew for
// each call. An id without a case here is passed to getSourceProperty, which has the last word on
// whether it is supported.
OSStatus XStreamFile::GetProperty(uint32_t id, XStreamPropertyCell cell)
{
    std::vector<uint8_t> data;
    switch (id) {
    case kXStreamDataFormat: return cell.put(m_dataFormat);
    case kXStreamFileFormat: return cell.put(m_fileType);
    case kXStreamFinderType: return cell.put(finderTypeOf(m_fileType));
    // A method is asked and not a field, because a format may have to work the number out:
    // ADTSAudioFile takes it from the size of the source.
    case kXStreamByteCount: return cell.put(GetNumBytes());
    case kXStreamPacketCount: return cell.put(GetNumPackets());
    case kXStreamMaxPacketSize:
    case kXStreamPacketSizeUpperBound: return cell.put(m_maxPacketSize);
    case kXStreamDataOffset: return cell.put(m_dataOffset);
    // Widened to the four bytes that GetPropertyInfo announces for this property.
    case kXStreamIsOptimized: return cell.put(uint32_t(m_optimized));
    case kXStreamDeferSizeUpdates: return cell.put(m_deferSizeUpdates);
    case kXStreamPacketToFrame:
        return getTranslation(cell, [this](auto& record) { return PacketToFrame(record.packet, record.frame); });
    // The opposite direction: `frame` is the input, and both the packet and the position of the
    // frame within it are filled in.
    case kXStreamFrameToPacket:
        return getTranslation(cell,
            [this](auto& record) { return FrameToPacket(record.frame, record.packet, record.frameOffsetInPacket); });
    case kXStreamMagicCookie:
        if (const OSStatus status = GetMagicCookieData(data)) {
            cell.size = 0;
            return status;
        }
        return cell.putBytes(data);
    case kXStreamChannelLayout:
        if (const OSStatus status = GetChannelLayout(data))
            return status;
        // The cell must have exactly the size of the layout. A larger one is refused as well, so
        // callers should ask GetPropertyInfo for the size first.
        return cell.size == data.size() ? cell.putBytes(data) : kXStreamWrongSize;
    case kXStreamMarkerList:
        return getObject<XStreamMarkerList>(cell, [this](auto& list) { return GetMarkerList(list); });
    case kXStreamRegionList:
        return getObject<XStreamRegionList>(cell, [this](auto& list) { return GetRegionList(list); });
    case kXStreamInfoDictionary:
        return getObject<CADictionary>(cell, [this](auto& info) { return GetInfoDictionary(info); });
    default: return getSourceProperty(id, cell);
    }
}

// Answers for the data source and not for the sound. Apart from the device record, these
// properties need m_dataSource to be set.
OSStatus XStreamFile::getSourceProperty(uint32_t id, XStreamPropertyCell cell)
{
    switch (id) {
    case kXStreamReadOrder: return cell.put(m_dataSource->GetReadOrder());
    case kXStreamTransactionGroup: return cell.put(m_dataSource->GetTransactionGroup());
    case kXStreamTransactionSubgroup: return cell.put(m_dataSource->GetTransactionSubgroup());
    case kXStreamTransactionCount: return cell.put(m_dataSource->GetTransactionCount());
    case kXStreamPrerollMode: return cell.put(uint8_t(m_dataSource->GetPrerollMode()));
    case kXStreamPhysicalPosition: {
        int64_t position = 0;
        const OSStatus status = m_dataSource->GetPhysicalPos(position);
        // The position is stored only if the source could tell it; otherwise the cell is not
        // written.
        return status != 0 ? status : cell.put(position);
    }
    case kXStreamDeviceRecord:
        // The cell is input and output at once: it arrives with a 16-bit index, and the pointer to
        // the record with that index is then put into it.
        return withObject<uint16_t>(
            cell.bytes(), [&](uint16_t index) { return cell.put(xstream::deviceRecord(index)); });
    default: return kXStreamUnsupportedProperty;
    }
}

// Turns the raw bytes into the type that belongs to the property and passes that to the method
// which applies it. The status of that method becomes the result.
OSStatus XStreamFile::SetProperty(uint32_t id, std::span<const uint8_t> data)
{
    switch (id) {
    case kXStreamDataFormat:
        return withValue<AudioStreamBasicDescription>(data, [this](auto& format) { return SetDataFormat(format); });
    case kXStreamByteCount: return withValue<int64_t>(data, [this](int64_t count) { return shortenToBytes(count); });
    case kXStreamPacketCount:
        return withValue<int64_t>(data, [this](int64_t count) { return shortenToPackets(count); });
    case kXStreamDeferSizeUpdates:
        return withValue<uint32_t>(data, [this](uint32_t defers) {
            // Kept as given and not reduced to 0 or 1, so GetProperty returns the same number.
            m_deferSizeUpdates = defers;
            return 0;
        });
    case kXStreamMagicCookie: return SetMagicCookieData(data);
    case kXStreamChannelLayout: {
        // Bytes that form no valid layout are refused here, before SetChannelLayout is called.
        const auto layout = CAChannelLayout::FromBytes(data);
        return layout ? SetChannelLayout(*layout) : kXStreamWrongSize;
    }
    case kXStreamMarkerList:
        return withObject<XStreamMarkerList>(data, [this](auto& list) { return SetMarkerList(list); });
    case kXStreamRegionList:
        return withObject<XStreamRegionList>(data, [this](auto& list) { return SetRegionList(list); });
    case kXStreamInfoDictionary:
        return withObject<CADictionary>(data, [this](auto& info) { return SetInfoDictionary(info); });
    case kXStreamDeviceRecord:
        // The data holds a pointer to the record, not the record itself. Its index selects the
        // entry to overwrite; a null pointer or an index without an entry changes nothing and also
        // returns 0.
        return withValue<const XStreamDeviceRecord*>(data, [](const XStreamDeviceRecord* record) {
            if (auto* stored = record ? xstream::deviceRecord(record->index) : nullptr)
                *stored = *record;
            return 0;
        });
    default: return kXStreamUnsupportedProperty;
    }
}

OSStatus XStreamFile::GetInfoDictionaryInfo(XStreamPropertyInfo& info)
{
    // The size of a pointer, however many entries the dictionary has.
    info = {sizeof(CADictionary*), false};
    return 0;
}

// Adds just the duration, computed from packets of equal length: 100 packets of 1024 frames at
// 44100 Hz give 102400 frames, or about 2.32 seconds. If the format has no fixed number of frames
// per packet, the dictionary is left as it is, which is no error.
OSStatus XStreamFile::GetInfoDictionary(CADictionary& dictionary)
{
    if (m_dataFormat.framesPerPacket > 0)
        AddDuration(dictionary, double(GetNumPackets()) * m_dataFormat.framesPerPacket);
    return 0;
}

void XStreamFile::AddDuration(CADictionary& dictionary, double frames) const
{
    // The rate can be 0, for example after ADTSAudioFile has read a rate number outside its table.
    // The duration is then 0 instead of the result of a division by zero.
    const double seconds = m_dataFormat.sampleRate > 0 ? frames / m_dataFormat.sampleRate : 0;
    dictionary.SetValue(xstream::info::kDuration, xstream::info::formatDecimal(seconds));
}
