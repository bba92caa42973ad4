/*
 * Builds the messages of exceptions from printf formats and throws them. The constructors and
 * appendMessage all hand their arguments to append, which alone keeps the message within
 * kMaxMessage.
 */
#include "kxloopmanagement/ztcore/CException.h"

#include <cstdarg>
#include <cstdio>
#include <system_error>

#include "platform/base/TextEncoding.h"

namespace ztcore {

CException::CException(ErrorType type, const char* format, ...) : m_type(type)
{
    va_list arguments;
    va_start(arguments, format);
    append(format, arguments);
    va_end(arguments);
}

CException::CException(ErrorType type, SystemError error) : m_type(type), m_error(error.number)
{
    appendMessage("System Error = %d {%s}, ", error.number, std::generic_category().message(error.number).c_str());
}

CException& CException::appendMessage(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    append(format, arguments);
    va_end(arguments);
    return *this;
}

CException& CException::setSubtypes(uint8_t first, uint8_t second, uint8_t third)
{
    // Leaves the top byte free for the type: 2, 1 and 0 give 0x020100.
    m_subtypes = uint32_t(first << 16 | second << 8 | third);
    return *this;
}

std::string CException::reason() const
{
    return "type = " + std::to_string(typeWord()) + ", error = " + std::to_string(m_error) + ", message = " + m_message;
}

void CException::append(const char* format, va_list arguments)
{
    // The buffer limits the new piece, firstCharacters the whole message. Once that is full,
    // further text is dropped without an error.
    char text[kMaxMessage + 1];
    std::vsnprintf(text, sizeof text, format, arguments);
    m_message += text;
    m_message = firstCharacters(m_message, kMaxMessage);
}

void CException::raise() const { throw CException(*this); }

CParamException::CParamException(const char* format, ...)
{
    // Set here because the base is default-constructed: variable arguments cannot be passed on to
    // its constructor.
    m_type = ErrorType::Param;
    va_list arguments;
    va_start(arguments, format);
    append(format, arguments);
    va_end(arguments);
}

}  // namespace ztcore
