// All streams of an engine by kind and index. Host thread only.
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

    // Returns the stream, or null. Indices above 255 are only found if stream 255 exists.
    MDStream* find(Long kind, Long index) const;

    void add(std::shared_ptr<MDStream> stream);
    // Removes a stream, and all references to it from other streams. It stays alive while a plan uses it.
    void remove(MDStream* stream);
    void clear();

    // The streams of a kind by index.
    const Streams& ofKind(Long kind) const;
    // The next stream of the same kind, or null.
    MDStream* next(const MDStream* stream) const;
    void forEach(const std::function<void(MDStream&)>& visit) const;

private:
    std::array<Streams, 8> m_kinds;
    std::array<std::array<MDStream*, 256>, 6> m_table {};
};

}  // namespace kxaudioengine
