#include "platform/base/Log.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <utility>

namespace {

std::mutex g_mutex;
std::string g_crashText;
std::string* g_captured = nullptr;
std::atomic<void (*)(std::string_view)> g_refusalHandler = nullptr;

}  // namespace

void logText(std::string_view line)
{
    std::lock_guard lock(g_mutex);
    if (g_captured)
        g_captured->append(line).append("\n");
    else
        std::fprintf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
}

void logMessage(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    va_list again;
    va_copy(again, arguments);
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
    return std::exchange(*g_captured, {});
}
