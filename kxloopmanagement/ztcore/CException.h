// The exception of the loop library. raise() always throws a CException, even for derived classes: catch that, and
// distinguish errors by their type.
//
//     CParamException("fileID must be greater than 0 (received %d)", fileID).raise();
//     CException(ErrorType::IO, SystemError {errno}).appendMessage("failed to open file '%s'", path.c_str()).raise();
#pragma once

#include <cstdarg>
#include <cstdint>
#include <exception>
#include <string>

namespace ztcore {

enum class ErrorType : uint8_t {
    None = 0,
    Param = 1,        // a bad argument, misuse, a failed conversion or lookup
    NullPointer = 2,  // something needed is missing
    File = 3,         // the file utilities
    IO = 4,           // the system refused to open, read or write a file
    Thread = 6,       // threads and mutexes
    Signal = 10,
};

// An errno value. The message then begins with "System Error = ", the number and the system's text for it.
struct SystemError {
    int number = 0;
};

class CException : public std::exception {
public:
    static constexpr size_t kMaxMessage = 1023;  // bytes; longer messages are cut

    CException() = default;
    [[gnu::format(printf, 3, 4)]] CException(ErrorType type, const char* format, ...);
    CException(ErrorType type, SystemError error);

    [[gnu::format(printf, 2, 3)]] CException& appendMessage(const char* format, ...);

    // Up to three numbers that specify the error in more detail.
    CException& setSubtypes(uint8_t first, uint8_t second = 0, uint8_t third = 0);

    // Throws a copy of this as a CException.
    [[noreturn]] void raise() const;

    ErrorType type() const { return m_type; }
    uint32_t typeWord() const { return uint32_t(m_type) << 24 | m_subtypes; }  // 0x03020100: type 3 with 2, 1 and 0
    int error() const { return m_error; }                                      // errno; 0: not a system error
    const std::string& message() const { return m_message; }
    const char* what() const noexcept override { return m_message.c_str(); }
    std::string reason() const;  // everything in one line, for reporting to another program

    // ---- Offered: Corvina does not call these ----

    bool hasType() const { return m_type != ErrorType::None; }

protected:
    void append(const char* format, va_list arguments);

    ErrorType m_type = ErrorType::None;
    uint32_t m_subtypes = 0;  // three bytes, the first one on top
    int m_error = 0;
    std::string m_message;
};

class CParamException : public CException {
public:
    [[gnu::format(printf, 2, 3)]] explicit CParamException(const char* format, ...);
};

// "Error: NAME is null!"
class CNullPointerException : public CException {
public:
    explicit CNullPointerException(const char* name) : CException(ErrorType::NullPointer, "Error: %s is null!", name) {}
};

}  // namespace ztcore
