// Calls code of other makers, such as a plug-in's. An exception that it throws would otherwise end the program.
//
//     if (!returnsNormally([&] { plugIn.restore(settings); }))
//         return false;
#pragma once

#include <cxxabi.h>

// False when the code has thrown. On any thread.
template <typename Work>
[[nodiscard]] bool returnsNormally(Work work)
{
    try {
        work();
        return true;
    } catch (const abi::__forced_unwind&) {
        throw;  // the thread is being cancelled
    } catch (...) {
        return false;
    }
}
