// What the program and its script processes send each other, through a socket. A request is a ScriptRequest and its
// fields; an answer is a ScriptAnswer and one value or text. Numbers are little-endian.
//
// A value is a ScriptType and its content: a whole number, a number, a text, or the count of a list or map and its
// items.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/Bytes.h"

enum class ScriptRequest : uint8_t {
    Begin,        // a new interpreter: time limit and memory limit (64 bits), real-time priority (32 bits; 0: none)
    Run,          // name, source
    Call,         // name, whether it may be missing (8 bits), count of arguments (32 bits), arguments
    HasFunction,  // name
    PlaceOf,      // name
    Global,       // name
    SetGlobal,    // name, value
    End,          // frees the interpreter; without an answer, like Begin
};

enum class ScriptAnswer : uint8_t {
    Value,
    Error,    // a text
    Printed,  // a text; the real answer follows
};

enum class ScriptType : uint8_t { Nil, False, True, Whole, Number, Text, List, Map };

constexpr int kDeepestScriptValue = 32;

// How much longer than its time limit a call may take because the machine is busy, in microseconds. The program waits
// for its answer a second more.
constexpr uint64_t kLongestScriptDelay = 4'000'000;

// Exit status of a script process that has exceeded its time limit.
constexpr int kScriptTimeoutStatus = 75;

inline void writeScriptText(ByteWriter& writer, std::string_view text)
{
    writer.write<uint32_t>(uint32_t(text.size()));
    writer.writeText(text);
}

inline std::string_view readScriptText(ByteReader& reader)
{
    const auto bytes = reader.readBytes(reader.read<uint32_t>());
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// One end of the socket. Blocks.
class ScriptSocket {
public:
    explicit ScriptSocket(int socket) : m_socket(socket) {}

    [[nodiscard]] bool send(const ByteWriter& message);
    // Returns nullopt when the other end is closed, or does not answer in the socket's time. The message is valid until
    // the next call.
    std::optional<std::span<const uint8_t>> receive();

private:
    bool receive(size_t size);

    const int m_socket;
    std::vector<uint8_t> m_message;
    size_t m_size = 0;  // of what has been received
};
