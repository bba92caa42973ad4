// The one loop that the user listens to, and what the loop browser is told of the song: see PnAudition.h. Main thread.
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
    // To be called before the engine or the transport goes.
    void stop();
    bool isPlaying() const { return m_stream != nullptr; }

    void setVolume(float volume);
    float volume() const { return m_volume; }

    // The song's, for any thread.
    double tempo() const { return m_tempo; }

    // Without a song the transport is null.
    void idle(const Transport* transport);

private:
    std::unique_ptr<AuditionStream> m_stream;  // while a loop plays
    std::string m_path;
    int32_t m_key = 0;
    bool m_wasTooSlow = false;
    float m_volume = 0.75F;
    std::atomic<double> m_tempo;
    bool m_isSongPlaying = false;
};

}  // namespace pelion
