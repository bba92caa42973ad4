// Calls third-party code, such as a plug-in's, and catches its exceptions, which would otherwise terminate the program.
//
//     if (!returnsNormally([&] { plugIn.restore(settings); }))
//         return false;
#pragma once

#include <cxxabi.h>

// Returns false if the code has thrown. Can be called on any thread.
template <typename Work>
[[nodiscard]] bool returnsNormally(Work work)
{
    try {
        work();
        return true;
    } catch (const abi::__forced_unwind&) {
        throw;  // thread cancellation must go on
    } catch (...) {
        return false;
    }
}
