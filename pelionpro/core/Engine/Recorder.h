// Implements PnRecord.h. Main thread only.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "pelionpro/core/Engine/PnRecord.h"
#include "platform/base/Descriptor.h"

class CDriver;
class MDFile;

namespace pelion {

class Recorder {
public:
    // One recording at a time.
    PnRecordError start(CDriver* engine, const std::string& path, int32_t outputPair,
        std::function<void(PnRecordError)> hasEnded, std::function<std::string()> nextPath = {});
    PnRecordError stop();
    // Also true while the engine restarts, and until `hasEnded` has been called.
    bool isOn() const { return m_file || m_pause || m_untold; }

    // Detects that a recording has stopped by itself and calls `hasEnded`, or begins the next file. Do not hold the
    // MIDI lock.
    void idle();
    // Completes the file while the engine still exists.
    void engineWillStop();
    // Goes on in the same file, after a silence as long as the restart. Ends the recording if the sample rate is
    // another.
    void engineDidStart(CDriver* engine);

    // The length at which idle() begins the next file: two hours at 48 kHz. The file has room for three more minutes,
    // in case the main thread is busy.
    int32_t framesPerFile = 2 * 60 * 60 * 48000;

private:
    // The file while there is no engine.
    struct Pause {
        Long sampleRate = 0;
        uint64_t since = 0;  // microseconds
        Descriptor file {-1};
    };
    PnRecordError recordTo(const std::string& path, Descriptor& file);
    PnRecordError createFile(const std::string& path, Descriptor& file) const;
    PnRecordError writeTo(const Descriptor& file, int64_t start);
    bool isThere(const Descriptor& file) const;
    void removeIfEmpty() const;
    void beginNextFile();
    PnRecordError conclude();

    CDriver* m_engine = nullptr;
    MDFile* m_file = nullptr;  // null: no recording
    std::string m_path;        // where the file was created
    // m_file opens the file through this one: others may be able to write to its folder, and put another file or a link
    // in its place. So the recording also goes on if the user renames the file.
    Descriptor m_held {-1};
    int64_t m_start = 0;  // where the engine has begun in the file, in frames
    std::optional<Pause> m_pause;
    short m_output = 0;
    std::function<void(PnRecordError)> m_hasEnded;
    std::function<std::string()> m_nextPath;
    std::optional<PnRecordError> m_untold;  // why it has stopped by itself; not yet reported
};

}  // namespace pelion
