// A process that runs one interpreter for the program: see ScriptMessages.h. Whatever a script does there, the program
// goes on. Use it from one thread at a time.
#pragma once

#include <sys/types.h>

#include <memory>
#include <optional>
#include <span>

#include "platform/base/Descriptor.h"
#include "platform/scripts/ScriptMessages.h"

class ScriptProcess {
public:
    // Returns a process with a new interpreter, or null if none can be started. A process that another script has
    // finished with is used again, as starting one takes milliseconds. Real-time priority is that of the calling
    // thread.
    static std::unique_ptr<ScriptProcess> begin(uint64_t timeOfCall, size_t memory);
    // Keeps the process for the next script, or ends it.
    static void end(std::unique_ptr<ScriptProcess> process);

    ~ScriptProcess();
    ScriptProcess(const ScriptProcess&) = delete;
    ScriptProcess& operator=(const ScriptProcess&) = delete;

    // Sends a request, and returns the answer, a ScriptAnswer with its value or text; valid until the next call. Logs
    // what the script prints. Returns nullopt if the process has ended: hasTimedOut() tells why.
    std::optional<std::span<const uint8_t>> ask(const ByteWriter& request);
    bool hasTimedOut() const { return m_hasTimedOut; }
    // How long it has computed, in microseconds. Unlike the time of a call, this does not grow on a busy machine.
    uint64_t processorTime() const;

private:
    ScriptProcess(int socket, pid_t process);
    static std::unique_ptr<ScriptProcess> start();
    bool beginInterpreter(uint64_t timeOfCall, size_t memory);
    void finish();

    const Descriptor m_descriptor;
    ScriptSocket m_socket;
    pid_t m_process;  // 0 once it has ended
    bool m_hasTimedOut = false;
};
