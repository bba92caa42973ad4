// Implements PnRecord.h. Main thread only.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "pelionpro/core/Engine/PnRecord.h"

class CDriver;
class MDFile;

namespace pelion {

class Recorder {
public:
    // One recording at a time.
    PnRecordError start(CDriver* engine, const std::string& path, int32_t outputPair,
        std::function<void(PnRecordError)> hasEnded, std::function<std::string()> nextPath = {});
    PnRecordError stop();
    // Also true until `hasEnded` has been called.
    bool isOn() const { return m_file || m_untold; }

    // Detects that a recording has stopped by itself and calls `hasEnded`, or begins the next file. Do not hold the
    // MIDI lock.
    void idle();
    // Finishes the recording while the engine still exists.
    void engineWillStop();

    // The length at which idle() begins the next file: two hours at 48 kHz. The file has room for three more minutes,
    // in case the main thread is busy.
    int32_t framesPerFile = 2 * 60 * 60 * 48000;

private:
    PnRecordError recordTo(const std::string& path);
    void beginNextFile();
    PnRecordError conclude();

    CDriver* m_engine = nullptr;
    MDFile* m_file = nullptr;  // null: no recording
    short m_output = 0;
    std::function<void(PnRecordError)> m_hasEnded;
    std::function<std::string()> m_nextPath;
    std::optional<PnRecordError> m_untold;  // why it has stopped by itself; not yet reported
};

}  // namespace pelion
