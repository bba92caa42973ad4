// Lists the library's plug-ins and makes them. Main thread only.
#pragma once

#include <cstdint>
#include <memory>

class KxDSPPlugIn;

// The kind of host.
enum class TDSPLibType : int32_t { Standard = 1, Host4 = 4, Reduced = 8, Host32 = 32 };

class CDSPLibLoader {
public:
    // Returns the number of plug-ins; all kinds of hosts get the same. Each call is paired with UnInitPlugIns.
    static int32_t InitPlugInsForHost(TDSPLibType host);
    static void UnInitPlugIns();

    // 0 and null for an index outside the list, and while no host uses the library.
    static uint32_t GetPlugInIDByIndex(int32_t index);
    static std::unique_ptr<KxDSPPlugIn> NewPlugInByIndex(int32_t index);
};
