/*
 * Builds the crash text for a program that is about to terminate. install() sets a process-wide
 * terminate handler, which joins the description from currentException() with one line per stack
 * frame from backTrace() and passes the text to stopProgram().
 */
#include "frameworks/KxCore/core/KxBacktracingException.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <memory>
#include <string>

#include "platform/base/Log.h"

namespace {

std::string readableName(const char* name)
{
    int status = 0;
    // The demangler allocates with malloc, so the result needs free. It returns null for names
    // that are not mangled, such as "main", which are then used as they are.
    const std::unique_ptr<char, decltype(&std::free)> readable(
        abi::__cxa_demangle(name, nullptr, nullptr, &status), &std::free);
    return readable ? readable.get() : name;
}

std::string currentException()
{
    // Null if std::terminate() was called without an exception, for example by destroying a
    // joinable std::thread.
    const auto current = std::current_exception();
    if (!current)
        return "The program stopped itself";
    const std::string type = readableName(abi::__cxa_current_exception_type()->name());
    // Rethrowing gives access to what(). For a thrown int, say, only the type is known.
    try {
        std::rethrow_exception(current);
    } catch (const std::exception& exception) {
        return "Uncaught exception " + type + ": " + exception.what();
    } catch (...) {
        return "Uncaught exception " + type;
    }
}

// Returns "corvina+0x1234 function name". If the name is missing, addr2line can find it from the offset.
std::string describeAddress(void* address)
{
    Dl_info info {};
    if (dladdr(address, &info) == 0 || !info.dli_fname)
        return "?";
    // Relative to the load address, so it is the same in each run: 0x5234 in a module loaded at
    // 0x4000 gives 0x1234.
    const auto offset = reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(info.dli_fbase);
    char number[32];
    std::snprintf(number, sizeof number, "+0x%zx ", static_cast<size_t>(offset));
    return info.dli_fname + std::string(number) + (info.dli_sname ? readableName(info.dli_sname) : "");
}

std::string backTrace()
{
    // Deeper stacks are cut after the 64 innermost frames.
    void* addresses[64];
    const int count = backtrace(addresses, 64);
    std::string text;
    for (int i = 0; i < count; ++i)
        text += "\n    " + describeAddress(addresses[i]);
    return text;
}

}  // namespace

void KxBacktracingException::install()
{
    std::set_terminate([] { stopProgram(currentException() + backTrace()); });
}
