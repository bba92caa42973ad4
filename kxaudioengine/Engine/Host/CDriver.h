// The host's interface to the audio engine: streams, plug-ins, files and transport. The host creates an engine with
// MDCoreAudioNewDriver and calls all functions on one thread, the host thread. Exceptions: any thread may call
// MidiEvent, and also SetStreamVolume and SetStreamSendVolume while changes take effect immediately
// (CMDPelionInterface::AutomationSamplePosition below 0). These never block.
//
// Order of use:
//  1. Install the callback tables (CMDConfiguration, CMDPelionInterface, CMDNodeInterface), then make the engine.
//  2. Init; on 0 go on.
//  3. SetSampleRate, then build: plug-ins, stream settings, tracks and files. All of it may change at any time later.
//  4. To play live: SetInputMonitoring(1). To run the transport: Prime, SetLocation, PrepareForStart, Start.
//  5. Idle and GetActMeters, again and again.
//  6. Stop, UnPrime, SetInputMonitoring(0), Exit, DisposeDriver.
//
// Streams are identified by kind (StreamKind) and index. Results are 0 or a negative error code. All functions have
// default implementations, so a host can call them on any driver.
#pragma once

#include <vector>

#include "kxaudioengine/Engine/Host/HostRecords.h"
#include "kxaudioengine/Engine/Host/HostTypes.h"

struct CChunkData;
class CDriverTrack;
class CFileRef;

class CDriver {
public:
    // Returns the regions that play in [start, end) on the stream with this `feederValue`. Called on the disk thread.
    using Feeder = AREGION* (*)(Long start, Long end, void* feederValue);
    using SyncCallback = void (*)(Long, Long, TAudioSync);
    using BounceProgress = short (*)(Long, Long, Long);

    virtual ~CDriver() = default;

    // Start and stop. `fileBlockFactor` (2 to 8) multiplies the length of disk buffers.
    virtual Long Init(int fileBlockFactor, bool dspHost32);
    virtual Long Exit();
    virtual Long DisposeDriver();

    // Call it about 25 times a second: handles reports of the engine's threads. Returns the last error.
    virtual Long Idle();
    virtual void SetTempo(float tempo);

    // Copies a stream's name into a buffer of `size` bytes, including the terminator. Returns the copied length, or the
    // length of the whole name if `size` is 0.
    virtual Long GetObjectName(short kind, short index, short size, char* name);

    // Values without their own function: see Selectors.h.
    virtual Long DrvGetInfo(short selector);
    virtual Long DrvSetInfo(short selector, Long value);

    // Sample rates in Hz. Returns an entry of the device's list or of the fixed list; 0 past the end.
    virtual Long GetSupportedSampleRate(int index, bool ofDevice);
    virtual Long SetSampleRate(Long rate);
    virtual Long GetSampleRate();

    // Transport. Call Prime, PrepareForStart and Start in this order; otherwise Start does nothing.
    virtual Long Prime();
    virtual Long UnPrime();
    virtual Long Primed();
    virtual void PrepareForStart(Long touchMemory);
    virtual Long Start(unsigned char mode);
    virtual Long Stop(unsigned char mode);
    virtual Long Started();
    virtual Long SetLocation(Long position);
    virtual Long GetLocation();
    virtual Long DriverRecordEnable();

    // Meters. GetActMeters fetches the peaks since its last call (and applies routing changes); then GetMeter returns
    // the peak of one channel. Full scale is 2^31. There is a new peak every 2048 frames or more; in between, meters
    // read 0.
    virtual Long GetActMeters(Long preFader);
    virtual Long GetMeter(short kind, short index, short channel);

    // Enables live playing without the transport.
    virtual void SetInputMonitoring(short mode);
    virtual Long SetBounceRegion(short kind, short index, AREGION* region);
    virtual Long SetStreamMode(short kind, short index, TChannelMode mode);

    // Plug-ins. A slot beyond the end of the chain appends; slot 12345 is the stream's pan plug-in. When RemovePlug
    // returns, no thread uses the plug-in any more.
    virtual Long InsertPlug(CPlugIn* plugIn, short kind, short index, short slot);
    virtual Long RemovePlug(CPlugIn* plugIn, short kind, short index);

    // Routing. Output numbers count the device's outputs first, then the buses; -1: none. Two numbers form a stereo
    // pair.
    virtual Long SetLinkedStream(short kind, short index, short partner);
    virtual Long SetStreamInput(short kind, short index, const StreamInputDescriptor* input);
    virtual Long SetStreamOutput(short kind, short index, short output, short second);
    virtual Long SetStreamVolume(short kind, short index, Long left, Long right);
    virtual Long SetStreamPreGain(short kind, short index, float gain);
    virtual Long SetStreamSendOutput(short kind, short index, short send, short output, short second, short mode);
    virtual Long SetStreamSendVolume(short kind, short index, short send, Long left, Long right);
    virtual Long EnableStream(short kind, short index, short on);
    virtual Long StreamGetInfo(short kind, short index, short selector);
    virtual Long StreamSetInfo(short kind, short index, short selector, Long value);

    // Plays an event on an instrument. Thread-safe.
    virtual Long MidiEvent(short kind, short index, const MidiRegion* event, int mode);

    // Create plug-ins: GetProtoPlug for queries, NewPlug for use. `configuration` -1 selects one that fits the channel
    // counts.
    virtual CPlugIn* GetProtoPlug(short id);
    virtual Long ReleaseProtoPlug(CPlugIn* plugIn);
    virtual Long NewPlug(CPlugIn** plugIn, short id, Long inputs, Long outputs, Long configuration);
    virtual Long DisposePlug(CPlugIn* plugIn);

    // Files for playback and recording. A handle is valid until DisposeFile.
    virtual Long NewFile(const CFileRef& ref, MDFile** file, const UserFileInfo* info, int withoutMarkers);
    virtual Long DisposeFile(MDFile* file, short mode);
    virtual Long FileRecordEnable(MDFile* file, int64_t position);
    virtual Long FileRecordDisable(MDFile* file);
    virtual Long FileRecordEnabled(MDFile* file);
    virtual const CFileRef* GetFileRef(MDFile* file);

    // ---- Offered: Corvina does not call these ----

    virtual Long SetVariPitchDelta(Long delta);
    virtual Long EnableScrub(Long on);
    virtual Long SetSyncCallback(SyncCallback callback);
    virtual Long SetPunchInOut(Long punchIn, Long punchOut);
    virtual Long DriverRecordDisable();
    virtual void EnableOfflineBounce(int on);
    virtual float LastBouncePeak();
    virtual Long ValidDrive(short drive);
    virtual void SetPlayFeeder(Feeder feeder);
    virtual void SetRecFeeder(Feeder feeder);
    virtual Long SetFreezeRegion(short kind, short index, AREGION* region, bool bypassed, bool shifted);
    virtual Long SetStreamPan(short kind, short index, Long pan, char law);
    virtual Long SetStreamFeederVal(short kind, short index, void* value);
    virtual Long SetRealTimeStream(short kind, short index, short value);
    virtual Long NumberOfFiles();
    virtual MDFile* GetFile(short index);
    virtual Long RefreshFileInfo(MDFile* file, const UserFileInfo* info);
    virtual Long FileDataChanged(MDFile* file, Long start, Long length);
    virtual Long FileReadAudioData(const MDFile* file, void* buffer, int64_t position, Long count);
    virtual Long FileLink(MDFile* file, MDFile* other);
    virtual Long AttachOverviewHandle(MDFile* file, std::vector<char>* overview);
    virtual std::vector<char>* GetOverviewHandle(MDFile* file);
    virtual CChunkData* PitchChunk(MDFile* file);
    virtual void SetPitchChunk(MDFile* file, CChunkData* chunk);
    virtual CDriverTrack* NewTrack(short index);
    virtual Long DisposeTrack(CDriverTrack* track);
    virtual Long TrackRecordEnable(short index, short on);
    virtual Long SetSurroundPan(short kind, short index, SurroundPan* pan);
    // Renders up to the position `end` as fast as possible. Calls `progress` with (position, frames until the next
    // call, `argument`); a result other than 0 aborts the bounce and is returned.
    virtual Long OfflineBounce(BounceProgress progress, Long argument, Long end);
    virtual Long RenderElasticRegionToFile(const CFileRef& ref, const AREGION* region, int index);

protected:
    CDriver() = default;
    CDriver(const CDriver&) = delete;
    CDriver& operator=(const CDriver&) = delete;
};
