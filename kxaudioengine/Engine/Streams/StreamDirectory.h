// All streams of an engine by kind and index. Host's thread only.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "kxaudioengine/Engine/Streams/MDStream.h"

inline namespace kxaudioengine {

class StreamDirectory {
public:
    using Streams = std::vector<std::shared_ptr<MDStream>>;

    // The stream, or null. One with an index above 255 is found only while 255 exists.
    MDStream* find(Long kind, Long index) const;

    void add(std::shared_ptr<MDStream> stream);
    // Takes a stream out, and out of all other streams that name it. It lives on while a plan plays it.
    void remove(MDStream* stream);
    void clear();

    // The streams of a kind by index.
    const Streams& ofKind(Long kind) const;
    // The one after it of its kind, or null.
    MDStream* next(const MDStream* stream) const;
    void forEach(const std::function<void(MDStream&)>& visit) const;

private:
    std::array<Streams, 8> m_kinds;
    std::array<std::array<MDStream*, 256>, 6> m_table {};
};

}  // namespace kxaudioengine
