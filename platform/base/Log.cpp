/*
 * Sends log lines, with control characters made visible, to standard error or into the buffer of a
 * LogCapture. Violated preconditions and fatal stops take the same way and also leave their text
 * as the crash text. One mutex guards that text and the buffer. The refusal handler is atomic
 * instead and is called without the lock, so it may log, too.
 */
#include "platform/base/Log.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <utility>

namespace {

std::mutex g_mutex;
std::string g_crashText;
std::string* g_captured = nullptr;
std::atomic<void (*)(std::string_view)> g_refusalHandler = nullptr;

// Texts from files could otherwise control the terminal.
std::string withVisibleControls(std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto byte = uint8_t(text[i]);
        // In UTF-8 these are C2 80 to C2 9F: 0x9B / 0x20 is 4, while the A9 of C2 A9 gives 5 and
        // stays as it is.
        const bool isLong = byte == 0xC2 && i + 1 < text.size() && uint8_t(text[i + 1]) / 0x20 == 4;  // U+0080-U+009F
        if ((byte >= 0x20 && byte != 0x7F && !isLong) || byte == '\n' || byte == '\t') {
            result += text[i];
            continue;
        }
        char visible[8];
        // Of a long one only the second byte is shown, C2 9B as \x9B, and ++i keeps the loop from
        // reading it again.
        std::snprintf(visible, sizeof visible, "\\x%02X", isLong ? uint8_t(text[++i]) : byte);
        result += visible;
    }
    return result;
}

}  // namespace

void logText(std::string_view line)
{
    const auto visible = withVisibleControls(line);
    std::lock_guard lock(g_mutex);
    if (g_captured)
        g_captured->append(visible).append("\n");
    else
        std::fprintf(stderr, "%s\n", visible.c_str());
}

void logMessage(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    va_list again;
    va_copy(again, arguments);
    // The first pass only measures and uses up the arguments, hence the copy for the second. A
    // format error gives a negative length and so an empty text.
    std::string text(static_cast<size_t>(std::max(0, std::vsnprintf(nullptr, 0, format, arguments))), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    va_end(arguments);
    logText(text);
}

bool satisfied(bool condition, const char* text)
{
    if (!condition) {
        const auto message = std::string("Invalid parameter not satisfying: ") + text;
        logText(message);
        setCrashText(message);
        // A handler takes precedence over the environment variable. If it returns, the caller
        // still gets false and can leave its function.
        if (const auto handler = g_refusalHandler.load())
            handler(text);
        else if (std::getenv("CORVINA_FATAL_PRECONDITIONS"))
            std::abort();
    }
    return condition;
}

void setRefusalHandler(void (*handler)(std::string_view text))
{
    g_refusalHandler = handler;
}

void stopProgram(const std::string& text)
{
    logText(text);
    setCrashText(text);
    std::abort();
}

void setCrashText(std::string_view text)
{
    std::lock_guard lock(g_mutex);
    g_crashText = text;
}

std::string crashText()
{
    std::lock_guard lock(g_mutex);
    return g_crashText;
}

LogCapture::LogCapture()
{
    std::lock_guard lock(g_mutex);
    g_captured = new std::string;
}

LogCapture::~LogCapture()
{
    std::lock_guard lock(g_mutex);
    delete g_captured;
    g_captured = nullptr;
}

std::string LogCapture::take()
{
    std::lock_guard lock(g_mutex);
    // Leaves an empty buffer behind, so capturing goes on.
    return std::exchange(*g_captured, {});
}
