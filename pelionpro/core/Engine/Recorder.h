// The recording of an output pair. Main thread.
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
    PnRecordError start(
        CDriver* engine, const std::string& path, int32_t outputPair, std::function<void(PnRecordError)> hasEnded);
    PnRecordError stop();
    bool isOn() const { return m_file != nullptr; }

    // Notices a recording that has ended by itself, and says so. Outside the MIDI lock.
    void idle();
    // The last moment to ask the engine.
    void engineWillStop();

private:
    PnRecordError conclude();

    CDriver* m_engine = nullptr;
    MDFile* m_file = nullptr;  // null: no recording
    short m_output = 0;
    std::function<void(PnRecordError)> m_hasEnded;
    std::optional<PnRecordError> m_untold;  // why it has ended by itself
};

}  // namespace pelion
