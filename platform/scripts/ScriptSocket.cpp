/*
 * Exchanges messages over a stream socket, which keeps no boundaries, so each message follows its
 * length as four little-endian bytes. Receiving may read beyond one message; m_size counts the
 * bytes in the buffer, and the surplus serves the next call. The returned span points into that
 * buffer and is valid only until the next receive().
 */
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "platform/scripts/ScriptMessages.h"

namespace {

constexpr size_t kHeader = sizeof(uint32_t);
constexpr size_t kUsualMessage = 4096;
constexpr size_t kLargestMessage = 256 << 20;

}  // namespace

bool ScriptSocket::send(const ByteWriter& message)
{
    uint8_t header[kHeader];
    bytes::storeLittle(header, uint32_t(message.size()));
    iovec parts[] = {{header, kHeader}, {const_cast<uint8_t*>(message.data().data()), message.size()}};
    msghdr both {};
    both.msg_iov = parts;
    both.msg_iovlen = 2;
    for (size_t left = kHeader + message.size(); left > 0;) {
        const auto sent = sendmsg(m_socket, &both, MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR)
            continue;
        if (sent <= 0)
            return false;
        left -= size_t(sent);
        // The system may take only a part. With a body of 10 bytes and 6 sent, the header shrinks
        // to nothing, the body advances by 2 and 8 bytes are left.
        for (size_t taken = size_t(sent); auto& part : parts) {
            const size_t count = std::min(taken, part.iov_len);
            part.iov_base = static_cast<uint8_t*>(part.iov_base) + count;
            part.iov_len -= count;
            taken -= count;
        }
    }
    return true;
}

// Each side answers before the other one sends more, except for printed lines: a message may be followed by the next.
std::optional<std::span<const uint8_t>> ScriptSocket::receive()
{
    if (m_size > 0) {  // drop the last message
        const size_t last = kHeader + bytes::loadLittle<uint32_t>(m_message.data());
        // With 30 bytes in the buffer and a last message of 4 + 10, the remaining 16 move to the
        // front.
        std::copy(m_message.begin() + ptrdiff_t(last), m_message.begin() + ptrdiff_t(m_size), m_message.begin());
        m_size -= last;
    }
    if (!receive(kHeader))
        return std::nullopt;
    const size_t size = bytes::loadLittle<uint32_t>(m_message.data());
    // The length is checked before the buffer grows to it.
    if (size > kLargestMessage || !receive(kHeader + size))
        return std::nullopt;
    return std::span(m_message).subspan(kHeader, size);
}

// Receives until there are `size` bytes, and whatever else has come with them.
bool ScriptSocket::receive(size_t size)
{
    // Never smaller than m_size, or bytes of the next message would be lost.
    m_message.resize(std::max({size, kUsualMessage, m_size}));
    while (m_size < size) {
        const auto received = recv(m_socket, m_message.data() + m_size, m_message.size() - m_size, 0);
        if (received < 0 && errno == EINTR)
            continue;
        if (received <= 0)
            return false;
        m_size += size_t(received);
    }
    return true;
}
