// The untyped values of properties, as callers pass them, with the checks of their sizes.
#pragma once

#include <algorithm>
#include <cstring>
#include <memory>

#include "kxfiles/Source/XStream/XStreamTypes.h"

struct XStreamPropertyInfo {
    uint32_t size = 0;
    bool isWritable = false;
};

// The caller's place for a value. `size` has its room first, and then the size of what was put there.
struct XStreamPropertyCell {
    // The room must be the value's size.
    template <typename T>
    OSStatus put(const T& value) const
    {
        static_assert(std::is_trivially_copyable_v<T>);
        if (size != sizeof(T))
            return kXStreamWrongSize;
        std::memcpy(data, &value, sizeof(T));
        return 0;
    }

    // The room may be larger.
    OSStatus putBytes(std::span<const uint8_t> value) const
    {
        if (size < value.size())
            return kXStreamWrongSize;
        size = putWhatFits(value);
        return 0;
    }

    // Copies as many whole items as fit, and returns their size. Leaves `size` as it is.
    template <typename T>
    uint32_t putWhatFits(std::span<const T> items) const
    {
        const auto bytes = std::as_bytes(items.first(std::min<size_t>(items.size(), size / sizeof(T))));
        std::ranges::copy(bytes, static_cast<std::byte*>(data));
        return uint32_t(bytes.size());
    }

    // The place is a std::unique_ptr<T>.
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

// Calls `use` with the T that the bytes are, and returns its status; '!siz' when they are of another size.
template <typename T>
OSStatus withValue(std::span<const uint8_t> data, auto use)
{
    T value;
    if (data.size() != sizeof value)
        return kXStreamWrongSize;
    std::memcpy(&value, data.data(), sizeof value);
    return use(value);
}

// The same when the bytes are a pointer to a T.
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
