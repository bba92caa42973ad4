// The program's log, precondition checks, and the text that a crash report shows. Not real-time safe.
#pragma once

#include <functional>
#include <string>
#include <string_view>

// Writes one line to the log (standard error). Thread-safe.
void logText(std::string_view line);
[[gnu::format(printf, 1, 2)]] void logMessage(const char* format, ...);

// Checks a precondition at the start of a function:
//     if (!satisfied(index < count, "index < count"))
//         return;
// A violated condition is logged as "Invalid parameter not satisfying: " with its text, which also becomes the crash
// text.
bool satisfied(bool condition, const char* text);
// Sets a function that is called with the text of each violated precondition; test programs use it to fail the test.
// Without a handler, violations stop the program if the environment variable CORVINA_FATAL_PRECONDITIONS is set, as
// tests do for the programs that they start.
void setRefusalHandler(void (*handler)(std::string_view text));

// For impossible states: logs the text, makes it the crash text and aborts the program.
[[noreturn]] void stopProgram(const std::string& text);

// The text that a crash report shows. Set it before work that may crash.
void setCrashText(std::string_view text);
std::string crashText();

// For tests: captures log lines instead of writing them to standard error. One at a time.
class LogCapture {
public:
    LogCapture();
    ~LogCapture();
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;

    // Returns the lines logged since the last call, each with a line feed.
    std::string take();
};
