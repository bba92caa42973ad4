// The engine. It holds the host's settings and the processing parts. Device drivers derive from it and drive it. See
// CDriver for the host's interface, and README.md for an overview of the parts.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "kxaudioengine/Engine/Devices/DeviceCallback.h"
#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Playing/ProcessThreads.h"
#include "kxaudioengine/Engine/Playing/StreamProcessor.h"
#include "kxaudioengine/Engine/Playing/TailRunner.h"
#include "kxaudioengine/Engine/Routing/RoutingCompiler.h"

class MDPlug;

inline namespace kxaudioengine {

// When to compile the routing.
enum class Compile {
    Later = 0,  // after a change: at the next Idle or GetActMeters
    Now = 1,    // immediately
};

}  // namespace kxaudioengine

class MD : public CDriver {
public:
    MD();
    ~MD() override;

    // Used by streams, plug-ins and the engine's own parts.
    EngineParts& parts() { return m_parts; }
    TailRunner& tails() { return m_tails; }
    MDStream* GetStream(Long kind, Long index) const { return m_parts.streams.find(kind, index); }
    void CompileRouting(Compile when);
    // Creates the output stream with this index if it does not exist, even beyond the device's outputs.
    void makeOutput(Long index);
    // The device's position in frames.
    virtual Position GetDriverLocation();
    // Ticks of 1/60 s.
    static uint32_t GetTickCount();
    static void ThreadDelay(uint32_t ticks);

    // Start and stop: MDLife.cpp.
    Long Init(int fileBlockFactor, bool dspHost32) override;
    Long Exit() override;
    Long Idle() override;

    // Rates and positions: MD.cpp.
    void SetTempo(float tempo) override;
    Long GetSupportedSampleRate(int index, bool ofDevice) override;
    void AddAvailableHWSampleRate(Long rate);
    Long SetSampleRate(Long rate) override;
    Long GetSampleRate() override;
    Long SetVariPitchDelta(Long delta) override;
    Long EnableScrub(Long on) override;
    Long Primed() override;
    Long Prime() override;
    Long UnPrime() override;
    void PrepareForStart(Long touchMemory) override;
    Long Start(unsigned char mode) override;
    Long Stop(unsigned char mode) override;
    Long Started() override;
    Long SetSyncCallback(SyncCallback callback) override;
    Long SetLocation(Long position) override;
    Long GetLocation() override;
    Long SetPunchInOut(Long punchIn, Long punchOut) override;

    // Events and meters: MDPlaying.cpp.
    Long MidiEvent(short kind, short index, const MidiRegion* event, int mode) override;
    Long GetActMeters(Long preFader) override;
    Long GetMeter(short kind, short index, short channel) override;

    // Streams and tracks: MDStreams.cpp.
    void MDStreamSetVolume(MDStream& stream, Long left, Long right);
    Long SetStreamVolume(short kind, short index, Long left, Long right) override;
    Long SetStreamSendVolume(short kind, short index, short send, Long left, Long right) override;
    Long DriverRecordEnable() override;
    Long DriverRecordDisable() override;
    Long SetStreamMode(short kind, short index, TChannelMode mode) override;
    Long SetLinkedStream(short kind, short index, short partner) override;
    Long SetStreamInput(short kind, short index, const StreamInputDescriptor* input) override;
    Long SetStreamOutput(short kind, short index, short output, short second) override;
    Long SetStreamPreGain(short kind, short index, float gain) override;
    Long SetStreamSendOutput(short kind, short index, short send, short output, short second, short mode) override;
    Long EnableStream(short kind, short index, short on) override;
    Long SetStreamFeederVal(short kind, short index, void* value) override;
    Long SetRealTimeStream(short kind, short index, short value) override;
    void SetRealTimeStream(MDStream* stream);
    CDriverTrack* NewTrack(short index) override;
    Long DisposeTrack(CDriverTrack* track) override;
    Long TrackRecordEnable(short index, short on) override;

    // Other values: MDSelectors.cpp.
    Long DrvGetInfo(short selector) override;
    Long DrvSetInfo(short selector, Long value) override;
    Long GetObjectName(short kind, short index, short size, char* name) override;
    Long StreamGetInfo(short kind, short index, short selector) override;
    Long StreamSetInfo(short kind, short index, short selector, Long value) override;

    // Plug-ins: MDPlugSlots.cpp.
    CPlugIn* GetProtoPlug(short id) override;
    Long ReleaseProtoPlug(CPlugIn* plugIn) override;
    Long NewPlug(CPlugIn** plugIn, short id, Long inputs, Long outputs, Long configuration) override;
    Long DisposePlug(CPlugIn* plugIn) override;
    Long InsertPlug(CPlugIn* plugIn, short kind, short index, short slot) override;
    Long RemovePlug(CPlugIn* plugIn, short kind, short index) override;
    Long SetFreezeRegion(short kind, short index, AREGION* region, bool bypassed, bool shifted) override;

    // Files, recordings and bounces: MDDisk.cpp. See MDFile, FilePlayer and Recording.
    Long NumberOfFiles() override;
    MDFile* GetFile(short index) override;
    Long NewFile(const CFileRef& ref, MDFile** file, const UserFileInfo* info, int withoutMarkers) override;
    Long DisposeFile(MDFile* file, short mode) override;
    Long RefreshFileInfo(MDFile* file, const UserFileInfo* info) override;
    Long FileRecordEnable(MDFile* file, int64_t position) override;
    Long FileRecordDisable(MDFile* file) override;
    Long FileRecordEnabled(MDFile* file) override;
    const CFileRef* GetFileRef(MDFile* file) override;
    Long FileReadAudioData(const MDFile* file, void* buffer, int64_t position, Long count) override;
    Long FileLink(MDFile* file, MDFile* other) override;
    Long AttachOverviewHandle(MDFile* file, std::vector<char>* overview) override;
    std::vector<char>* GetOverviewHandle(MDFile* file) override;
    CChunkData* PitchChunk(MDFile* file) override;
    void SetPitchChunk(MDFile* file, CChunkData* chunk) override;
    void SetPlayFeeder(Feeder feeder) override;
    void SetRecFeeder(Feeder feeder) override;
    Long ValidDrive(short drive) override;
    Long SetBounceRegion(short kind, short index, AREGION* region) override;
    float LastBouncePeak() override;
    void EnableOfflineBounce(int on) override;
    Long OfflineBounce(BounceProgress progress, Long argument, Long end) override;
    Long RenderElasticRegionToFile(const CFileRef& ref, const AREGION* region, int index) override;

    // For drivers, while the device callback is not running: MDPriming.cpp. Call EndPrepareForStart after
    // PrepareForStart, once the device is ready. PrepareForMonitoring prepares live playing without the transport;
    // CheckMonitoring returns to that after the transport has stopped, and returns whether there is anything to play.
    void EndPrepareForStart();
    Long PrepareForMonitoring();
    Long CheckMonitoring();

protected:
    // Processes one period of the device, see DeviceCallback. Called on the device's thread.
    Long DriverCallback(const IODriverAudioPB& period) { return m_callback.DriverCallback(period); }
    // Restarts measuring the real rate of a separate input device.
    void measureInputRate() { m_callback.measureInputRate(); }

    // Drivers set the sizes and the state in m_parts before Init, and keep them up to date.
    EngineParts m_parts;
    MDPref m_ownPreferences;
    const MDPref* m_preferences = &m_ownPreferences;  // or the host's
    Long m_inputMonitoring = 0;
    Long m_primedState = 0;  // 0: not primed; 1: primed; 2: prepared by a driver
    Long m_location = 0;
    Long m_locationBefore = 0;  // start location of what was played before the last stop

private:
    // The device's position on the engine's timeline.
    Position playedPosition();

    // Start and stop.
    Long createStreams();
    std::shared_ptr<MDStream> addStream(StreamKind kind, Long index, uint32_t channels, bool withEventQueues = false);
    bool actOnError(Long code);
    void idleNodes();
    void watchPreferences();

    // Priming. PrimeProcess lets every level process its initial lead over the device.
    void chooseKeptStreams();
    Long PrimeProcess(Position start);
    void resetControllersSoon();

    // Streams.
    MDSend* findSend(Long kind, Long index, Long send) const;
    void setDestinations(MDSend& path, MDStream* first, MDStream* second);
    void takeExtraOutput(MDStream& aux, const StreamInputDescriptor& input);
    bool queueLevels(MDVolume& volume, Long position);
    bool isForOtherEngine(Long position) const;
    Long instrumentId(const MDStream& stream) const;
    Long nodePlugIndex(MDStream& stream) const;
    Long nodeStatus(MDStream& stream) const;
    Long setNodeStatus(MDStream& stream, bool on);
    Long setInfo(MDStream& stream, short selector, Long value);
    Long freeze(MDStream& stream, FreezeState state);
    void putToSleep(MDStream& stream, Long milliseconds);
    void wake(MDStream& stream);
    void resetStream(MDStream& stream, bool touchMemory);

    // Files and recordings.
    void updateFileTracks();
    Long beginBounce(MDStream& output, const AREGION& region);
    Long endBounce(MDStream& output);
    void beginTrackRecordings();
    void endTrackRecordings();
    void endRecordings();
    Long endRecording(std::shared_ptr<Recording>& recording);

    // Plug-ins.
    std::shared_ptr<MDPlug> makePlug(short id);
    std::shared_ptr<MDPlug> findPlug(const CPlugIn* plugIn) const;
    Long insertPlug(const std::shared_ptr<MDPlug>& plug, MDStream& stream, short slot);
    void settlePlug(MDPlug& plug, MDStream& stream, short slot);
    Long removePlug(MDPlug& plug, MDStream& stream);
    void removeBouncePlug(MDStream& stream);
    void disposePlugs(MDStream& stream);
    Long endDisposedPlugs();
    void primeInstrumentAndTwin(MDStream& stream);

    RoutingCompiler m_routing { *this };
    StreamProcessor m_processor { m_parts };
    ProcessThreads m_threads;
    DeviceCallback m_callback { m_parts, m_processor, m_threads };
    TailRunner m_tails {m_parts};

    std::vector<std::shared_ptr<MDPlug>> m_plugs;  // to which the host has a pointer
    std::vector<std::shared_ptr<MDPlug>> m_disposedPlugs;
    bool m_isReWireOpen = false;
    Long m_numDSPPlugIns = 0;
    Long m_numHostPlugIns = 0;

    std::weak_ptr<MDStream> m_realTimeTrack;
    std::weak_ptr<MDStream> m_realTimeInstrument;
    std::vector<Long> m_deviceRates;
    float m_tempo = 120;
    SyncCallback m_syncCallback = nullptr;
    int m_rampSeen = -1;
    bool m_reopenStreams = false;
    bool m_watchRecordLevel = false;
    Feeder m_recordFeeder = nullptr;
    std::map<MDStream*, AREGION> m_bounceRegions;
    std::vector<std::shared_ptr<Recording>> m_lostRecordings;  // kept alive because a hanging thread may still use them
    float m_bouncePeak = 0;
    Long m_outputLatencyBefore = 0;  // saved during an offline bounce, which has no latency
    Position m_lastInstrumentWake = 0;
    Long m_numStarts = 0;
};

// ---- Offered: Corvina does not call these ----

// The CPU load of remote machines, if the newest engine uses any.
Long MDGetCPULoadSpider(int, int);
