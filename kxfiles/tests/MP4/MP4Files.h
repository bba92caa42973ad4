// Atoms and descriptors in tests, as the bytes of a file.
#pragma once

#include <gtest/gtest.h>

#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"
#include "kxfiles/Source/MP4/Descriptors/MP4Descriptor.h"
#include "kxfiles/tests/AudioChunks.h"

inline namespace mp4_tests {

using bytes::fourCC;

inline MP4Handle handleOf(const std::string& data) { return {data.begin(), data.end()}; }
inline std::string textOf(const MP4Handle& handle) { return {handle.begin(), handle.end()}; }

inline std::string atom(const std::string& type, const std::string& body)
{
    return big(uint32_t(8 + body.size())) + type + body;
}
inline std::string fullAtom(const std::string& type, const std::string& body) { return atom(type, zeros(4) + body); }

template <typename Atom = MP4Atom>
struct Parsed {
    explicit Parsed(const std::string& file) : bytes(handleOf(file)), stream(bytes)
    {
        error = MP4ParseAtom(stream, record);
    }
    Atom* operator->() const { return dynamic_cast<Atom*>(record.get()); }

    const MP4Handle bytes;
    MP4InputStream stream;
    std::unique_ptr<MP4Atom> record;
    MP4Err error;
};

inline std::string written(MP4Record& record)
{
    MP4Handle handle;
    EXPECT_EQ(record.serialise(handle), MP4ErrNone);
    return textOf(handle);
}

// What is left of an atom after reading and writing it; the error when it cannot be read.
inline std::string rewritten(const std::string& file)
{
    const Parsed parsed(file);
    return parsed.error != MP4ErrNone ? "error " + std::to_string(parsed.error) : written(*parsed.record);
}

}  // namespace mp4_tests
