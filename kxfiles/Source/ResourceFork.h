// The resource fork of a file: small blocks of data with a type and an id, which older systems stored alongside the
// contents. Here it is stored in a sidecar file "._NAME", in the container format of RFC 1740 or, as some programs
// write it, without a container.
//     ResourceFork fork(path);
//     fork.set(type, 128, {}, data);
//     if (fork.save() == kFileOk) ...
// Not real-time safe; use it from one thread at a time.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

inline namespace kxfiles {

class ResourceFork {
public:
    // Reads the resources of the file with that path. Without a sidecar there are none. From a damaged sidecar, reads
    // the resources before the damage.
    explicit ResourceFork(const std::string& path);

    // Null when there is no such resource. It lives until the next change.
    const std::vector<uint8_t>* find(uint32_t type, int16_t id) const;
    const std::vector<uint8_t>* find(uint32_t type, std::string_view name) const;

    // These change the resources in memory.
    void set(uint32_t type, int16_t id, std::string_view name, std::span<const uint8_t> data);
    void remove(uint32_t type, int16_t id);
    void remove(uint32_t type, std::string_view name);

    // Writes the sidecar, preserving its other contents. Returns a FileStatus. A sidecar that could not be read
    // completely is not changed.
    int32_t save() const;

private:
    struct Resource {
        uint32_t type = 0;
        int16_t id = 0;
        uint8_t attributes = 0;
        std::string name;
        std::vector<uint8_t> data;
    };

    bool parse(std::span<const uint8_t> fork);
    std::vector<uint8_t> storedForm() const;

    std::string m_sidecar;
    std::vector<Resource> m_resources;
    int32_t m_readStatus = 0;
};

}  // namespace kxfiles

std::string sidecarPath(const std::string& path);
// True for the sidecar of a file that exists: what moves or deletes that file does the same to it.
bool isSidecar(const std::string& path);
// Whether the file has a sidecar. Where several people can write, somebody may have given that name to another file of
// the user, which must not be copied, replaced or deleted with this one.
bool hasSidecar(const std::string& path);
// Deletes the file's sidecar, if it is one.
void removeSidecar(const std::string& path);
// The length of the resource fork in the file's sidecar; 0 when it has none.
int64_t resourceForkSize(const std::string& path);
// Gives the file a sidecar with an empty resource fork. False when it has a sidecar already, or none can be written.
bool createResourceFork(const std::string& path);
