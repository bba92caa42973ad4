// The shared memory page between a client and Remotehost. The client writes an argument and request data, then the
// command. Remotehost executes it, writes the result and reply data, then clears the command. Numbers have native byte
// order; only the first two are aligned.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <optional>
#include <span>

namespace remotehost {

enum class Command : uint32_t {
    None = 0,
    KeepAlive = 1,
    Open = 2,          // request: ComponentDescription. Closes the open component, and opens the first match
    PropertyInfo = 3,  // reply: PropertyInfo
    GetProperty = 4,   // request: PropertyRequest. Loads the property for ReadReply
    ReadReply = 5,     // reply: the next bytes; the argument is their number
    Quit = 255
};

enum Result : int16_t { NoError = 0, CannotOpen = -1, NoComponent = -10875, NoInstance = -10863, NoProperty = -10879 };

// 0 matches any code.
struct ComponentDescription {
    uint32_t type = 0;
    uint32_t subtype = 0;
    uint32_t manufacturer = 0;
    uint32_t flags = 0;
    uint32_t flagsMask = 0;
};
constexpr uint32_t kBundleType = 0x626E646C;       // 'bndl': bundles
// 'desc': description of a plug-in of any type, without loading its code
constexpr uint32_t kDescriptionType = 0x64657363;

struct PropertyInfo {
    uint32_t property = 0;
    uint32_t scope = 0;
    uint32_t element = 0;
    uint32_t size = 0;      // reply, like the next member
    uint32_t writable = 0;  // only one byte is used
};
struct PropertyRequest {
    uint32_t property = 0;
    uint32_t scope = 0;
    uint32_t element = 0;
    uint32_t size = 0;  // in: requested size; out: actual size
};

enum Property : uint32_t {
    ReplacedPlugIns = 4000,  // array of OtherPlugIn
    Contents = 64000,        // BundleContents
    Description = 64001      // a PlugIn
};
struct OtherPlugIn {
    uint32_t format = 0;
    uint32_t type = 0;
    uint32_t subtype = 0;
    uint32_t manufacturer = 0;
};

class Page {
public:
    static constexpr size_t kSize = 4096;
    static constexpr size_t kPayloadSize = 4086;

    // Returns nullopt if the file cannot be opened or is too small.
    static std::optional<Page> map(const std::filesystem::path& file);
    Page(Page&& other) noexcept;
    Page& operator=(Page&&) = delete;
    ~Page();

    Command command() const;
    void setCommand(Command command);
    uint32_t argument() const { return read<uint32_t>(kArgument); }
    void setArgument(uint32_t argument) { write(kArgument, argument); }
    int16_t result() const { return read<int16_t>(kResult); }
    void setResult(int16_t result) { write(kResult, result); }

    std::span<uint8_t> payload() { return {m_bytes + kPayload, kPayloadSize}; }
    template <typename Request>
    Request request() const
    {
        return read<Request>(kPayload);
    }
    template <typename Request>
    void setRequest(const Request& request)
    {
        write(kPayload, request);
    }

private:
    enum : size_t { kArgument = 4, kResult = 8, kPayload = 10 };
    explicit Page(uint8_t* bytes) : m_bytes(bytes) {}
    template <typename T>
    T read(size_t at) const
    {
        T value;
        std::memcpy(&value, m_bytes + at, sizeof value);
        return value;
    }
    template <typename T>
    void write(size_t at, const T& value)
    {
        std::memcpy(m_bytes + at, &value, sizeof value);
    }

    uint8_t* m_bytes;
};

}  // namespace remotehost
