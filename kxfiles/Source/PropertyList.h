// Small property lists, as records of files and folders are stored in them. From any thread.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

// A tree of values in libplist's form; null for none.
struct PropertyListDeleter {
    void operator()(void* node) const;
};
using PropertyList = std::unique_ptr<void, PropertyListDeleter>;

namespace plist {

// Reads the binary and the XML form. Null for damaged data, and for lists of more values than the records here have:
// nothing protects from what a few bytes of foreign data could expand to but a small size.
PropertyList read(std::span<const uint8_t> data);
// The binary form; empty for null.
std::vector<uint8_t> write(const PropertyList& list);

PropertyList dictionary();
// Each does nothing, or answers none, when the node is no dictionary or its value is of another kind.
void setText(void* dictionary, const char* key, const std::string& value);
void setData(void* dictionary, const char* key, std::span<const uint8_t> value);
std::optional<std::string> text(void* dictionary, const char* key);
std::optional<std::vector<uint8_t>> data(void* dictionary, const char* key);

// An archive of one object, whose own values stand at the archive's top.
PropertyList archive(PropertyList top);
// The top of an archive; null when the list is none. It belongs to the list.
void* topOfArchive(const PropertyList& archive);

}  // namespace plist
