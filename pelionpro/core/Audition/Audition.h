// Implements PnAudition.h: plays a loop from the browser, and reports changes of the song to the browser. Main thread
// only.
#pragma once

#include <atomic>
#include <memory>

#include "pelionpro/core/Audition/PnAudition.h"
#include "pelionpro/core/PnTypes.h"

class CDriver;

namespace pelion {

class AuditionStream;
class Transport;

class Audition {
public:
    Audition();
    ~Audition();

    PnAuditionCallbacks callbacks;

    bool start(CDriver* engine, const Transport* transport, const std::string& path, int32_t key);
    bool wasTooSlow() const { return m_wasTooSlow; }
    // Call this before the engine or the transport is destroyed.
    void stop();
    bool isPlaying() const { return m_stream != nullptr; }

    void setVolume(float volume);
    float volume() const { return m_volume; }

    // The song's tempo. Thread-safe.
    double tempo() const { return m_tempo; }

    // `transport` is null if there is no song.
    void idle(const Transport* transport);

private:
    std::unique_ptr<AuditionStream> m_stream;  // null unless a loop is playing
    std::string m_path;
    int32_t m_key = 0;
    bool m_wasTooSlow = false;
    float m_volume = 0.75F;
    std::atomic<double> m_tempo;
    bool m_isSongPlaying = false;
};

}  // namespace pelion
