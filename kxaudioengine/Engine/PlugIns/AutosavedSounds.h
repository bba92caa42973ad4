// Recordings that only autosaved copies of the concert refer to; deleted together with those copies, or else they would
// fill the disk. Each copy replaces the one before. Main thread only.
//
//     uint32_t copy;
//     {
//         const AutosavedSounds::Collecting collecting(sounds);
//         copy = collecting.copy();
//         data = ...;                                       // collects the plug-ins' settings
//     }
//     sounds.copyWasWritten(copy);                          // when it is on the disk
#pragma once

#include <cstdint>
#include <string>

inline namespace kxaudioengine {

class AutosavedSounds {
public:
    AutosavedSounds() = default;
    ~AutosavedSounds();  // does not delete the files
    AutosavedSounds(const AutosavedSounds&) = delete;
    AutosavedSounds& operator=(const AutosavedSounds&) = delete;

    class Collecting {
    public:
        explicit Collecting(AutosavedSounds& sounds);
        ~Collecting();
        Collecting(const Collecting&) = delete;
        Collecting& operator=(const Collecting&) = delete;
        uint32_t copy() const { return m_copy; }

    private:
        const uint32_t m_copy;
    };

    void copyWasWritten(uint32_t copy);
    // Call it when all autosaved copies have been deleted.
    void allAreGone();

    // Called by the plug-ins' host: when a plug-in has written a file, and when saved settings refer to one. Files that
    // the concert itself refers to are kept.
    static void fileWasWritten(const std::string& path);
    static void fileIsStored(const std::string& path);

private:
    uint32_t m_lastCopy = 0;
};

}  // namespace kxaudioengine
