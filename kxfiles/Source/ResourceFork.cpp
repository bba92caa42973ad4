/*
 * Loads the resources of a file from its "._" sidecar, lets callers change them in memory, and
 * writes them back. Sidecar splits the file into entries and finds the fork; parse() turns the
 * fork into m_resources, and storedForm() does the reverse. save() reads the sidecar again and
 * exchanges only the fork, so the other entries survive, and it refuses if the first read was not
 * complete. The free functions locate, recognise, measure, remove and create sidecars without
 * parsing resources.
 */
#include "kxfiles/Source/ResourceFork.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>

#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/Source/FileSystem.h"
#include "platform/base/Bytes.h"
#include "platform/base/Descriptor.h"
#include "platform/base/FileRemoval.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/OpenFile.h"
#include "platform/base/ReadFile.h"
#include "platform/base/ReplaceFile.h"

namespace {

constexpr uint32_t kSidecarMagic = 0x00051607;
constexpr uint32_t kSidecarVersion = 0x00020000;
// The magic number and the version take 8 bytes, followed by 16 that are written as zeros and
// skipped when read.
constexpr size_t kEntryCountAt = 24;
constexpr size_t kSidecarHeaderSize = 26;
constexpr size_t kSidecarEntrySize = 12;
constexpr uint32_t kResourceForkEntry = 2;
constexpr uint32_t kFileInfoEntry = 9;
constexpr uint32_t kFileInfoSize = 32;

constexpr uint32_t kForkHeaderSize = 256;
constexpr size_t kMapHeaderSize = 28;
constexpr size_t kTypeSize = 8;
// The id, the offset of the name, a byte of attributes with a 24-bit offset of the data, and 4
// zeros: 2 + 2 + 4 + 4 bytes.
constexpr size_t kReferenceSize = 12;
constexpr uint16_t kNoName = 0xFFFF;
constexpr uint32_t kLargestOffset = 0xFFFFFF;

// The contents of a sidecar, and the location of the resource fork in it.
class Sidecar {
public:
    // A missing or empty sidecar has no resource fork. Nor has a link: in a stranger's folder it could lead to any file
    // of the user, which would then be copied as resources.
    int32_t read(const std::string& path)
    {
        struct stat status {};
        const Descriptor file(openFile(path, O_RDONLY | O_NOFOLLOW, status));
        if (!file.isOpen() && (errno == ENOENT || errno == ENAMETOOLONG || errno == ELOOP))
            return kFileOk;
        if (!file.isOpen())
            return fileStatusFromErrno(errno);
        std::error_code error;
        m_bytes = readFile(pathOf(file.get()), largest::sidecar, &error).value_or(std::vector<uint8_t>());
        if (error || m_bytes.empty())
            return fileStatusFromErrno(error.value());
        // Entries read before the damage stay in m_entries, so fork() can still find a resource
        // fork among them.
        return readEntries() ? kFileOk : kFileBadFormat;
    }

    std::span<const uint8_t> fork() const
    {
        if (m_isBare)
            return m_bytes;
        const auto entry = std::ranges::find(m_entries, kResourceForkEntry, &Entry::id);
        return entry == m_entries.end() ? std::span<const uint8_t>() : contentsOf(*entry);
    }

    // The contents of the sidecar with another resource fork, which comes last.
    std::vector<uint8_t> with(std::span<const uint8_t> fork) const
    {
        if (m_isBare)
            return {fork.begin(), fork.end()};
        // The parts only refer to their bytes, so m_bytes and the caller's fork must stay in place
        // until they are written below.
        std::vector<std::pair<uint32_t, std::span<const uint8_t>>> parts;
        for (const auto& entry : m_entries)
            if (entry.id != kResourceForkEntry)
                parts.emplace_back(entry.id, contentsOf(entry));
        // Other programs expect the resource fork after this entry, without checking.
        static constexpr uint8_t kNoFileInfo[kFileInfoSize] = {};
        if (parts.empty())
            parts.emplace_back(kFileInfoEntry, kNoFileInfo);
        parts.emplace_back(kResourceForkEntry, fork);

        ByteWriter sidecar;
        sidecar.write<uint32_t>(kSidecarMagic);
        sidecar.write<uint32_t>(kSidecarVersion);
        sidecar.writeZeros(kEntryCountAt - sidecar.size());
        sidecar.write<uint16_t>(uint16_t(parts.size()));
        // The contents follow the table without gaps. With blank file info and an empty fork, they
        // start at 26 + 2 * 12 = 50 and at 50 + 32 = 82.
        auto offset = kSidecarHeaderSize + parts.size() * kSidecarEntrySize;
        for (const auto& [id, contents] : parts) {
            for (const auto field : {size_t(id), offset, contents.size()})
                sidecar.write<uint32_t>(uint32_t(field));
            offset += contents.size();
        }
        for (const auto& part : parts)
            sidecar.writeBytes(part.second);
        return sidecar.takeData();
    }

private:
    struct Entry {
        uint32_t id;
        uint32_t offset;
        uint32_t size;
    };

    // False when an entry leads outside the file or the table is cut off. Bytes without the magic
    // number are accepted here as a bare fork, and it is left to parse() to check them.
    bool readEntries()
    {
        ByteReader reader(m_bytes);
        m_isBare = reader.read<uint32_t>() != kSidecarMagic;
        if (m_isBare)
            return true;
        reader.seek(kEntryCountAt);
        size_t total = 0;
        for (int count = reader.read<uint16_t>(); count > 0; --count) {
            // Braces evaluate from left to right, so the three reads follow the order in the file.
            const Entry entry {reader.read<uint32_t>(), reader.read<uint32_t>(), reader.read<uint32_t>()};
            // The sum is limited too, as entries can overlap and with() copies them separately:
            // two entries of 60 bytes in a file of 100 may each fit, but their total of 120 is
            // refused.
            total += entry.size;
            if (reader.failed() || size_t(entry.offset) + entry.size > m_bytes.size() || total > m_bytes.size())
                return false;
            m_entries.push_back(entry);
        }
        return !reader.failed();
    }

    std::span<const uint8_t> contentsOf(const Entry& entry) const
    {
        return std::span(m_bytes).subspan(entry.offset, entry.size);
    }

    std::vector<uint8_t> m_bytes;
    std::vector<Entry> m_entries;
    bool m_isBare = false;
};

}  // namespace

// Parses what it can even if read() has reported damage; the status then keeps save() from writing
// an incomplete list back. An empty fork is skipped, as it has no header and would count as
// damaged.
ResourceFork::ResourceFork(const std::string& path) : m_sidecar(sidecarPath(path))
{
    Sidecar sidecar;
    m_readStatus = sidecar.read(m_sidecar);
    if (!sidecar.fork().empty() && !parse(sidecar.fork()))
        m_readStatus = kFileBadFormat;
}

const std::vector<uint8_t>* ResourceFork::find(uint32_t type, int16_t id) const
{
    const auto found = std::ranges::find_if(m_resources, [&](auto& one) { return one.type == type && one.id == id; });
    return found == m_resources.end() ? nullptr : &found->data;
}

const std::vector<uint8_t>* ResourceFork::find(uint32_t type, std::string_view name) const
{
    const auto found =
        std::ranges::find_if(m_resources, [&](auto& one) { return one.type == type && one.name == name; });
    return found == m_resources.end() ? nullptr : &found->data;
}

// Removing first replaces all resources with that type and id, even duplicates from a fork. The
// new one goes to the end with attributes of 0, and its name is cut to 255 bytes, as storedForm()
// writes the length as one byte.
void ResourceFork::set(uint32_t type, int16_t id, std::string_view name, std::span<const uint8_t> data)
{
    remove(type, id);
    m_resources.push_back({type, id, 0, std::string(name.substr(0, UINT8_MAX)), {data.begin(), data.end()}});
}

void ResourceFork::remove(uint32_t type, int16_t id)
{
    std::erase_if(m_resources, [&](auto& one) { return one.type == type && one.id == id; });
}

void ResourceFork::remove(uint32_t type, std::string_view name)
{
    std::erase_if(m_resources, [&](auto& one) { return one.type == type && one.name == name; });
}

// The first status tells whether m_resources is complete, the second whether the sidecar as it is
// now can be taken apart. The disk is not touched until the new fork has been built.
int32_t ResourceFork::save() const
{
    if (m_readStatus != kFileOk)
        return m_readStatus;
    Sidecar sidecar;
    if (const auto status = sidecar.read(m_sidecar); status != kFileOk)
        return status;
    const auto fork = storedForm();
    // Even without resources a fork has a header and a map, so empty only means that they did not
    // fit.
    if (fork.empty())
        return kFileTooLarge;
    if (std::error_code error; std::filesystem::is_symlink(m_sidecar, error))
        std::filesystem::remove(m_sidecar, error);  // rather than write to where it leads
    return fileStatusFromErrno(replaceFile(m_sidecar, sidecar.with(fork)).value());
}

// A fork contains the data of the resources, each preceded by its length, and a map: a list of types, a list of
// references for each type, and the names.
bool ResourceFork::parse(std::span<const uint8_t> fork)
{
    ByteReader reader(fork);
    const size_t dataAt = reader.read<uint32_t>();
    const size_t mapAt = reader.read<uint32_t>();
    // The last 4 bytes of the map's header are the offsets of the type list and the names, both
    // counted from the start of the map.
    reader.seek(mapAt + kMapHeaderSize - 4);
    const size_t typesAt = mapAt + reader.read<uint16_t>();
    const size_t namesAt = mapAt + reader.read<uint16_t>();
    reader.seek(typesAt);
    // Counts are stored less one. An empty list has 0xFFFF, which the cast turns into 0 types. The
    // count of references below is not cast, as a listed type has at least one.
    const size_t numTypes = uint16_t(reader.read<uint16_t>() + 1);

    size_t taken = 0;  // total size, as references can share the same bytes, and must not multiply them
    for (size_t typeIndex = 0; typeIndex < numTypes && !reader.failed(); ++typeIndex) {
        reader.seek(typesAt + 2 + typeIndex * kTypeSize);
        const auto type = reader.read<uint32_t>();
        const size_t count = size_t(reader.read<uint16_t>()) + 1;
        const size_t referencesAt = typesAt + reader.read<uint16_t>();
        for (size_t index = 0; index < count; ++index) {
            reader.seek(referencesAt + index * kReferenceSize);
            const auto id = reader.read<int16_t>();
            const auto nameAt = reader.read<uint16_t>();
            const auto place = reader.read<uint32_t>();
            reader.seek(dataAt + (place & kLargestOffset));
            const auto data = reader.readBytes(reader.read<uint32_t>());
            taken += kReferenceSize + data.size();
            // In an intact fork each reference has its own 12 bytes and its own data. If
            // references in a fork of 1000 bytes share a block of 200, each counts 212, and the
            // fifth ends the reading at 1060, with four resources kept.
            if (reader.failed() || taken > fork.size() || m_resources.size() == largest::resources)
                return false;
            // A reader of its own, so that a bad name does not count as damage to the fork.
            ByteReader names(fork);
            names.seek(namesAt + nameAt);
            const auto name = names.readBytes(nameAt == kNoName ? 0 : names.read<uint8_t>());
            m_resources.push_back(
                {type, id, uint8_t(place >> 24), {name.begin(), name.end()}, {data.begin(), data.end()}});
        }
    }
    return !reader.failed();
}

// Empty if the resources do not fit into a fork.
std::vector<uint8_t> ResourceFork::storedForm() const
{
    // The references of a type must come in a row, as the type list gives only their start and
    // number. Hence the resources are gone through once for each type.
    std::vector<uint32_t> types;
    for (const auto& resource : m_resources)
        if (std::ranges::find(types, resource.type) == types.end())
            types.push_back(resource.type);

    ByteWriter data, typeList, references, names;
    // Without types this wraps to 0xFFFF, which parse() reads as none.
    typeList.write<uint16_t>(uint16_t(types.size() - 1));
    for (const auto type : types) {
        typeList.write<uint32_t>(type);
        typeList.write<uint16_t>(uint16_t(std::ranges::count(m_resources, type, &Resource::type) - 1));
        // Counted from the start of the type list. With two types, the first having one reference,
        // this gives 2 + 2 * 8 = 18 and 18 + 12 = 30.
        typeList.write<uint16_t>(uint16_t(2 + types.size() * kTypeSize + references.size()));
        for (const auto& resource : m_resources) {
            if (resource.type != type)
                continue;
            // Both sizes become offsets below: the data's has 24 bits, the name's 16, where 0xFFFF
            // is taken by kNoName.
            if (data.size() > kLargestOffset || names.size() >= kNoName)
                return {};
            references.write<int16_t>(resource.id);
            references.write<uint16_t>(resource.name.empty() ? kNoName : uint16_t(names.size()));
            references.write<uint32_t>(uint32_t(resource.attributes) << 24 | uint32_t(data.size()));
            references.writeZeros(4);
            data.write<uint32_t>(uint32_t(resource.data.size()));
            data.writeBytes(resource.data);
            if (!resource.name.empty()) {
                names.write<uint8_t>(uint8_t(resource.name.size()));
                names.writeText(resource.name);
            }
        }
    }
    const auto namesAt = kMapHeaderSize + typeList.size() + references.size();
    // This also keeps the 16-bit counts and offsets above in range: 5458 references of one type
    // give 28 + 10 + 5458 * 12 = 65534, and one more is refused.
    if (namesAt > UINT16_MAX)
        return {};

    ByteWriter header;
    for (const auto field :
        {size_t(kForkHeaderSize), kForkHeaderSize + data.size(), data.size(), namesAt + names.size()})
        header.write<uint32_t>(uint32_t(field));
    ByteWriter fork;
    fork.writeBytes(header.data());
    fork.writeZeros(kForkHeaderSize - header.size());
    fork.writeBytes(data.data());
    fork.writeBytes(header.data());  // the map begins with a copy
    fork.writeZeros(8);
    fork.write<uint16_t>(kMapHeaderSize);
    fork.write<uint16_t>(uint16_t(namesAt));
    for (const auto* part : {&typeList, &references, &names})
        fork.writeBytes(part->data());
    return fork.takeData();
}

std::string sidecarPath(const std::string& path)
{
    return filesystem::join(filesystem::parentPath(path), "._" + filesystem::lastComponent(path));
}

bool isSidecar(const std::string& path)
{
    const auto name = filesystem::lastComponent(path);
    return name.starts_with("._") && filesystem::itemAt(filesystem::join(filesystem::parentPath(path), name.substr(2)));
}

namespace {

// Looks at the first bytes: a container, or the places of data and map in a bare resource fork. Or it is empty.
bool isSidecarByContents(const std::string& path)
{
    struct stat status {};
    std::array<uint8_t, 16> start {};
    const Descriptor file(openFile(path, O_RDONLY | O_NOFOLLOW, status));
    // A file that cannot be opened, such as a link, gives -1, distinct from the 0 of an empty
    // file, which counts as a sidecar.
    const auto length = file.isOpen() ? ::pread(file.get(), start.data(), start.size(), 0) : -1;
    ByteReader reader(std::span(start).first(size_t(std::max<ssize_t>(0, length))));
    const uint64_t dataAt = reader.read<uint32_t>(), mapAt = reader.read<uint32_t>();
    const uint64_t dataSize = reader.read<uint32_t>(), mapSize = reader.read<uint32_t>();
    const auto size = uint64_t(status.st_size);
    // The sums have 64 bits and cannot wrap. A fork without resources, as storedForm() makes it,
    // states 256, 256, 0 and 30; its map ends at 286, exactly the size of the file.
    const bool isBare = !reader.failed() && dataAt >= start.size() && dataAt + dataSize <= size
        && mapSize >= kMapHeaderSize && mapAt + mapSize <= size;
    return length == 0 || dataAt == kSidecarMagic || isBare;
}

}  // namespace

bool hasSidecar(const std::string& path) { return isSidecarByContents(sidecarPath(path)); }

void removeSidecar(const std::string& path)
{
    if (!hasSidecar(path))
        return;
    const std::filesystem::path sidecar = sidecarPath(path);
    // Checks the item again in the callback, as the name may have passed to another file since the
    // first look.
    FileRemoval(HeldFolder(sidecar.parent_path())).remove(sidecar.filename(), [](const HeldPlace& item) {
        return isSidecarByContents(item.path());
    });
}

int64_t resourceForkSize(const std::string& path)
{
    Sidecar sidecar;
    // The status is not needed: after a failed read the fork is either empty or one whose entry
    // came before the damage.
    sidecar.read(sidecarPath(path));
    return std::ssize(sidecar.fork());
}

bool createResourceFork(const std::string& path)
{
    // Whatever already has that name is left alone. A Sidecar that has read nothing counts as a
    // container without entries, so with() supplies blank file info and an empty fork.
    return !filesystem::itemAt(sidecarPath(path)) && !replaceFile(sidecarPath(path), Sidecar().with({}));
}
