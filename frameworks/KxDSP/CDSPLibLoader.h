// Lists and creates the library's plug-ins. Main thread only.
#pragma once

#include <cstdint>
#include <memory>

class KxDSPPlugIn;

// The kind of host.
enum class TDSPLibType : int32_t { Standard = 1, Host4 = 4, Reduced = 8, Host32 = 32 };

class CDSPLibLoader {
public:
    // Returns the number of plug-ins, which is the same for all hosts. Pair each call with UnInitPlugIns.
    static int32_t InitPlugInsForHost(TDSPLibType host);
    static void UnInitPlugIns();

    // Return 0 or null for invalid indices, and while the library is not initialised.
    static uint32_t GetPlugInIDByIndex(int32_t index);
    static std::unique_ptr<KxDSPPlugIn> NewPlugInByIndex(int32_t index);
};
