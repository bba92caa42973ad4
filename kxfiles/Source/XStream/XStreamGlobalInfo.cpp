// Information about file formats, and settings for all streams.
#include "kxfiles/Source/XStream/XStream.h"

#include "kxfiles/Source/XStream/Files/XStreamFormatRegistry.h"
#include "kxfiles/Source/XStream/Utility/XStreamPreferences.h"
#include "kxfiles/Source/XStream/Utility/XStreamPropertyValue.h"

namespace preferences = xstream::preferences;

namespace {

// Stores a value in the caller's memory, or only its size if there is no memory.
class Answer {
public:
    // Keeps a reference to the caller's size, which is how the const methods below can change it.
    // The size must outlive the answer.
    Answer(uint32_t& size, void* value) : m_cell {size, value} {}

    OSStatus number(uint32_t value) const { return m_cell.data ? m_cell.put(value) : sizeIs(sizeof value); }
    OSStatus object(auto value) const
    {
        // The caller's memory holds a std::unique_ptr, so the size to report is that of a pointer,
        // however long the list or name is.
        return m_cell.data ? m_cell.putObject(std::move(value)) : sizeIs(sizeof(void*));
    }

    // These copy as many items as fit. The first returns their size, the second the size of all items.
    template <typename T>
    OSStatus someOf(const std::vector<T>& items) const
    {
        // With 4-byte items and a capacity of 10, two items are copied and the size becomes 8.
        // Without memory, three items give 12.
        return sizeIs(m_cell.data ? m_cell.putWhatFits<T>(items) : items.size() * sizeof(T));
    }
    OSStatus allOf(const std::vector<uint32_t>& items) const
    {
        // Must run before the size is replaced, because it takes the capacity from the same
        // variable. With a capacity of 8 and three keys, two are copied and the size becomes 12,
        // which tells the caller that some are missing.
        someOf(items);
        return sizeIs(items.size() * sizeof(uint32_t));
    }

    OSStatus nothing(OSStatus status) const
    {
        // Clears the size, so that the capacity passed in is not mistaken for the size of a
        // result.
        m_cell.size = 0;
        return status;
    }

private:
    OSStatus sizeIs(size_t size) const
    {
        m_cell.size = uint32_t(size);
        return 0;
    }

    XStreamPropertyCell m_cell;
};

// Takes the test as a pointer to a member function, so one loop serves both readable and writable
// formats. The keys keep the order of the registry.
std::vector<uint32_t> keysOfFormatsThat(bool (XStreamFormat::*can)() const)
{
    std::vector<uint32_t> keys;
    for (const auto& format : XStreamFormatRegistry::Shared().All())
        if ((*format.*can)())
            keys.push_back(format->FileType());
    return keys;
}

// Combines the lists of all formats, without duplicates.
template <typename T>
std::vector<T> ofAllFormats(const std::vector<T>& (XStreamFormat::*list)() const)
{
    std::vector<T> items;
    // An item stays where it first appeared, so the order of the registry decides the order of the
    // result.
    for (const auto& format : XStreamFormatRegistry::Shared().All())
        for (const auto& item : (*format.*list)())
            if (std::ranges::find(items, item) == items.end())
                items.push_back(item);
    return items;
}

// The specifier starts with the key of the format. Only a question for descriptions adds a format
// ID, which makes 8 bytes instead of 4.
OSStatus answerForFormat(uint32_t property, std::span<const uint8_t> specifier, const Answer& answer)
{
    struct {
        uint32_t key = 0;
        uint32_t formatID = 0;
    } asked;
    const bool hasFormatID = property == kXStreamDescriptionsOfFormat;
    // The longer specifier may have further bytes, which are ignored; the short one must be
    // exactly 4 bytes. A wrong size leaves the caller's size unchanged.
    if (hasFormatID ? specifier.size() < sizeof asked : specifier.size() != sizeof asked.key)
        return kXStreamWrongSize;
    // Copied as bytes, since the caller's memory need not be aligned for a uint32_t.
    std::copy_n(specifier.begin(), hasFormatID ? sizeof asked : sizeof asked.key, reinterpret_cast<uint8_t*>(&asked));
    const auto* format = XStreamFormatRegistry::Shared().FindByKey(asked.key);
    if (!format)
        return answer.nothing(kXStreamUnknownFileType);

    switch (property) {
    case kXStreamExtensionsOfFormat: return answer.object(format->GetExtensions());
    case kXStreamFinderTypesOfFormat: return answer.someOf(format->GetHFSCodes());
    case kXStreamFormatIDsOfFormat: return answer.someOf(format->GetAvailableFormatIDs());
    case kXStreamNameOfFormat: return answer.object(format->GetFileTypeName());
    // Only kXStreamDescriptionsOfFormat gets here, as answerFor() passes on just the five
    // properties of a format. A new one needs a case in both functions. No descriptions is an
    // error, whereas the other lists may be empty and still return 0.
    default:
        const auto descriptions = format->GetAvailableStreamDescriptions(asked.formatID);
        return descriptions.empty() ? answer.nothing(kXStreamUnsupportedFormat) : answer.someOf(descriptions);
    }
}

// Returns nullopt for an unknown property.
std::optional<OSStatus> answerFor(
    uint32_t property, uint32_t specifierSize, const void* specifier, const Answer& answer)
try {
    // A null specifier becomes an empty span whatever its stated size, so questions about one
    // format then end with kXStreamWrongSize.
    switch (property) {
    case kXStreamReadableTypes: return answer.allOf(keysOfFormatsThat(&XStreamFormat::CanRead));
    case kXStreamWritableTypes: return answer.allOf(keysOfFormatsThat(&XStreamFormat::CanWrite));
    case kXStreamAllFinderTypes: return answer.allOf(ofAllFormats(&XStreamFormat::GetHFSCodes));
    case kXStreamAllExtensions: return answer.object(ofAllFormats(&XStreamFormat::GetExtensions));
    case kXStreamSwitches: return answer.number(preferences::switches());
    case kXStreamReadAhead: return answer.number(preferences::readAhead());
    case kXStreamFeederRange: return answer.number(preferences::feederRange());
    case kXStreamExtensionsOfFormat:
    case kXStreamFinderTypesOfFormat:
    case kXStreamFormatIDsOfFormat:
    case kXStreamNameOfFormat:
    case kXStreamDescriptionsOfFormat:
        return answerForFormat(
            property, {static_cast<const uint8_t*>(specifier), specifier ? specifierSize : 0}, answer);
    default: return std::nullopt;
    }
} catch (...) {
    return kXStreamUnspecified;
}

}  // namespace

OSStatus XStreamGetGlobalInfoSize(uint32_t property, uint32_t specifierSize, const void* specifier, uint32_t* size)
{
    if (!size)
        return kFileBadParameter;
    // The null memory makes the answer store sizes only. An unknown property is an error here.
    return answerFor(property, specifierSize, specifier, {*size, nullptr}).value_or(kXStreamUnspecified);
}

OSStatus XStreamGetGlobalInfo(
    uint32_t property, uint32_t specifierSize, const void* specifier, uint32_t* size, void* value)
{
    if (!size || !value)
        return kFileBadParameter;
    // An unknown property returns 0 here, with `size` and `value` left as they were.
    return answerFor(property, specifierSize, specifier, {*size, value}).value_or(0);
}

OSStatus XStreamSetGlobalInfo(uint32_t property, uint32_t, const void*, uint32_t size, const void* value)
{
    if (!value || size == 0)
        return kFileBadParameter;
    // Other properties are accepted without effect, so 0 does not prove that a value was stored.
    if (property != kXStreamFeederRange)
        return 0;
    // The value must have exactly 4 bytes.
    return xstream::withValue<uint32_t>({static_cast<const uint8_t*>(value), size}, [](uint32_t frames) {
        preferences::setFeederRange(frames);
        return 0;
    });
}
