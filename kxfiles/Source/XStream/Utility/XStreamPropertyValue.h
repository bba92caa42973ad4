// Access to the untyped property values of callers, with checks of their sizes.
#pragma once

#include <algorithm>
#include <cstring>
#include <memory>

#include "kxfiles/Source/XStream/XStreamTypes.h"

struct XStreamPropertyInfo {
    uint32_t size = 0;
    bool isWritable = false;
};

// The caller's memory for a value. `size` is its capacity first, then the size of the stored value.
struct XStreamPropertyCell {
    // The capacity must equal the size of the value.
    template <typename T>
    OSStatus put(const T& value) const
    {
        static_assert(std::is_trivially_copyable_v<T>);
        if (size != sizeof(T))
            return kXStreamWrongSize;
        std::memcpy(data, &value, sizeof(T));
        return 0;
    }

    // The capacity can be larger.
    OSStatus putBytes(std::span<const uint8_t> value) const
    {
        if (size < value.size())
            return kXStreamWrongSize;
        size = putWhatFits(value);
        return 0;
    }

    // Copies as many complete items as fit, and returns their size. Does not change `size`.
    template <typename T>
    uint32_t putWhatFits(std::span<const T> items) const
    {
        const auto bytes = std::as_bytes(items.first(std::min<size_t>(items.size(), size / sizeof(T))));
        std::ranges::copy(bytes, static_cast<std::byte*>(data));
        return uint32_t(bytes.size());
    }

    // The caller's memory contains a std::unique_ptr<T>.
    template <typename T>
    OSStatus putObject(T object) const
    {
        if (size != sizeof(std::unique_ptr<T>))
            return kXStreamWrongSize;
        *static_cast<std::unique_ptr<T>*>(data) = std::make_unique<T>(std::move(object));
        return 0;
    }

    std::span<const uint8_t> bytes() const { return {static_cast<const uint8_t*>(data), size}; }

    uint32_t& size;
    void* data;
};

namespace xstream {

// Calls `use` with the bytes as a T, and returns its status. Returns '!siz' if the size is wrong.
template <typename T>
OSStatus withValue(std::span<const uint8_t> data, auto use)
{
    T value;
    if (data.size() != sizeof value)
        return kXStreamWrongSize;
    std::memcpy(&value, data.data(), sizeof value);
    return use(value);
}

// The same for bytes that are a pointer to a T.
template <typename T>
OSStatus withObject(std::span<const uint8_t> data, auto use)
{
    return withValue<const T*>(
        data, [&](const T* object) -> OSStatus { return object ? use(*object) : kFileBadParameter; });
}

template <typename T>
std::span<const uint8_t> bytesOf(const T& value)
{
    return {reinterpret_cast<const uint8_t*>(&value), sizeof value};
}

}  // namespace xstream
