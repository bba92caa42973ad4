// Describes a file format: its names, supported data formats, and how to recognise its files. XStreamFormatRegistry has
// one immutable, thread-safe object for each format.
#pragma once

#include <memory>
#include <string_view>

#include "kxfiles/Source/XStream/XStreamTypes.h"

class XStreamDataSource;
class XStreamFile;
struct FSRef;

class XStreamFormat {
public:
    // A format that cannot tell is accepted only when the file's Finder type, its extension or the caller names it.
    enum class Probe { CannotTell = -1, No = 0, Yes = 1 };

    virtual ~XStreamFormat() = default;

    uint32_t FileType() const { return m_traits.fileType; }
    const std::string& GetFileTypeName() const { return m_traits.name; }
    const std::vector<std::string>& GetExtensions() const { return m_traits.extensions; }
    const std::vector<uint32_t>& GetHFSCodes() const { return m_traits.finderTypes; }
    virtual std::vector<uint32_t> GetAvailableFormatIDs() const { return m_traits.formatIDs; }
    // The variants of a data format that files support, without rate and channels; empty for an unsupported ID.
    virtual std::vector<AudioStreamBasicDescription> GetAvailableStreamDescriptions(uint32_t formatID) const;
    virtual bool CanRead() const { return true; }
    virtual bool CanWrite() const { return true; }

    // Case-insensitive.
    bool ExtensionIsThisFormat(std::string_view extension) const;
    // Does not close the descriptor.
    virtual Probe FileIsThisFormat(int descriptor) const;
    virtual Probe DataSourceIsThisFormat(XStreamDataSource& source) const = 0;

    virtual std::unique_ptr<XStreamFile> NewFileObject() const = 0;

    // ---- Offered: Corvina does not call these ----

    virtual bool FileRefIsThisFormat(const FSRef&) const { return false; }

protected:
    // Variants of packed linear PCM: these flags with each of the widths.
    struct PCMKinds {
        uint32_t flags;
        std::vector<uint32_t> bits;
    };

    struct Traits {
        uint32_t fileType = 0;  // the key in the registry
        std::string name;
        std::vector<std::string> extensions;
        std::vector<uint32_t> finderTypes;
        std::vector<uint32_t> formatIDs;
        std::vector<PCMKinds> linearPCM;
    };

    explicit XStreamFormat(Traits traits) : m_traits(std::move(traits)) {}

    // Whether there is this four-character code at the offset.
    static bool HasCodeAt(XStreamDataSource& source, int64_t offset, uint32_t code);

private:
    const Traits m_traits;
};
