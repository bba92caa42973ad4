/*
 * Plays one loop at a time in the tempo of the song. start() opens the loop, makes a stream with
 * its node in the engine if there is none, and hands the loop to the node. idle() has to be called
 * regularly: it reports changes of tempo and transport, looks after the node and stops when the
 * loop has ended. The stream lives from a successful start until stop(), while the volume is kept
 * beyond it.
 */
#include "pelionpro/core/Audition/Audition.h"

#include <algorithm>
#include <utility>

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "pelionpro/core/Audition/AuditionNode.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/ProjectData.h"
#include "pelionpro/core/Time/Transport.h"

namespace pelion {

// Runs the node on its own aux stream, whose number is above those of all strips.
class AuditionStream {
public:
    AuditionStream(CDriver& engine, const Transport* transport);
    ~AuditionStream();

    AuditionNode* node() const { return m_node; }
    void setVolume(float volume);

private:
    CDriver& m_engine;
    // With 64 auxes this is 61, before 62 and 63.
    const short m_stream;
    // Null if none could be made; then the engine is left untouched, and start() drops the stream.
    AuditionNode* const m_node;
};

AuditionStream::AuditionStream(CDriver& engine, const Transport* transport)
    : m_engine(engine),
      m_stream(short(engine.DrvGetInfo(kDrvNumAuxes) - 3)),  // followed by the tuner and the metronome
      m_node(static_cast<AuditionNode*>(OwnNode::make(engine, OwnNode::Loop, 2)))
{
    if (!m_node)
        return;
    // Set before the node is inserted, as the engine may run it from then on.
    m_node->transport = transport;
    const MidiLock lock;
    m_engine.SetStreamMode(kAuxStream, m_stream, kModeStereo);
    m_engine.InsertPlug(m_node, kAuxStream, m_stream, 0);
    // Takes output 1, or 0 when the engine has only one.
    m_engine.SetStreamOutput(kAuxStream, m_stream, 0, short(std::min(m_engine.DrvGetInfo(kDrvNumOutputs) - 1, 1)));
    m_engine.EnableStream(kAuxStream, m_stream, 1);
    m_engine.StreamSetInfo(kAuxStream, m_stream, kStreamSleep, -1);
    m_engine.StreamSetInfo(kAuxStream, m_stream, kStreamLive, 1);
}

AuditionStream::~AuditionStream()
{
    if (!m_node)
        return;
    // Destroyed after the lock is released: closing files on a slow disk can take long, and patch changes wait for this
    // lock.
    const auto loops = m_node->loops();
    // Locals are destroyed in reverse order, so the lock has to be declared after the loops.
    const MidiLock lock;
    m_engine.EnableStream(kAuxStream, m_stream, 0);
    m_engine.GetActMeters(0);
    m_engine.RemovePlug(m_node, kAuxStream, m_stream);
    m_engine.DisposePlug(m_node);
    m_engine.SetStreamOutput(kAuxStream, m_stream, -1, -1);
}

// The engine squares levels.
void AuditionStream::setVolume(float volume)
{
    // A volume of 0.5 is passed as half the unity level, which the squaring turns into a quarter.
    const Long level = Long(volume * float(kUnityLevel));
    m_engine.SetStreamVolume(kAuxStream, m_stream, level, level);
}

Audition::Audition() : m_tempo(SongData().tempo) {}
Audition::~Audition() = default;

bool Audition::start(CDriver* engine, const Transport* transport, const std::string& path, int32_t key)
{
    const double tempo = transport ? transport->tempo.load() : SongData().tempo;
    // The same loop again needs no file to be opened, just the new key and tempo.
    if (m_stream && path == m_path && m_stream->node()->canPlayAgain()) {
        m_stream->node()->playAgain(key, tempo);
        m_key = key;
        return true;
    }
    m_wasTooSlow = false;
    auto loop = engine ? LoopVoice::open(path, key, engine->GetSampleRate(), tempo, m_wasTooSlow) : nullptr;
    // Nothing has been changed up to here, so a loop that is already playing goes on when the new
    // one cannot be opened.
    if (!loop)
        return false;
    if (!m_stream) {
        auto stream = std::make_unique<AuditionStream>(*engine, transport);
        if (!stream->node())
            return false;
        stream->setVolume(m_volume);
        m_stream = std::move(stream);
    }
    m_stream->node()->play(std::move(loop));
    // Remembered only after success, because idle() starts the node again with this key.
    m_path = path;
    m_key = key;
    return true;
}

void Audition::stop()
{
    if (!m_stream)
        return;
    // The stream is gone before the callback runs, so the callback can start another loop.
    m_stream = nullptr;
    if (callbacks.ended)
        callbacks.ended();
}

void Audition::setVolume(float volume)
{
    m_volume = std::clamp(volume, 0.0F, 1.0F);
    if (m_stream)
        m_stream->setVolume(m_volume);
}

void Audition::idle(const Transport* transport)
{
    const double tempo = transport ? transport->tempo.load() : SongData().tempo;
    // The exchange stores the new tempo even without a callback, so each change is reported once.
    if (m_tempo.exchange(tempo) != tempo && callbacks.matchesChanged)
        callbacks.matchesChanged();
    const bool isSongPlaying = transport && transport->isPlaying();
    if (std::exchange(m_isSongPlaying, isSongPlaying) != isSongPlaying && callbacks.transportChanged)
        callbacks.transportChanged();
    // Asked after the callbacks, since one of them may have called stop().
    if (!m_stream)
        return;
    m_stream->node()->idle();
    // stop() destroys the node, so it must not be asked for a lost beat afterwards.
    if (m_stream->node()->hasEnded())
        stop();
    else if (m_stream->node()->takeLostBeat())
        m_stream->node()->playAgain(m_key, tempo);
}

}  // namespace pelion
