// The program's log, refused preconditions, and the text that a crash report shows. Never called from threads that play.
#pragma once

#include <functional>
#include <string>
#include <string_view>

// Writes one line to the log (standard error). From any thread but those that play.
void logText(std::string_view line);
[[gnu::format(printf, 1, 2)]] void logMessage(const char* format, ...);

// For guards at the head of an operation:
//     if (!satisfied(index < count, "index < count"))
//         return;
// A condition that does not hold is logged as "Invalid parameter not satisfying: " and its text, and becomes the crash text.
bool satisfied(bool condition, const char* text);
// Has a function called with the text of each refused precondition, which is how they fail tests. Without one, the
// environment variable CORVINA_FATAL_PRECONDITIONS makes them stop the program: tests set it for programs they start.
void setRefusalHandler(void (*handler)(std::string_view text));

// For states that ordinary input does not reach: logs the text, makes it the crash text and stops the program.
[[noreturn]] void stopProgram(const std::string& text);

// The text that a crash report shows. Set it before work that may fail without return.
void setCrashText(std::string_view text);
std::string crashText();

// Collects what is logged while it lives, in place of standard error. For tests; one at a time.
class LogCapture {
public:
    LogCapture();
    ~LogCapture();
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;

    // Every line logged since the last call, each with a line feed.
    std::string take();
};
