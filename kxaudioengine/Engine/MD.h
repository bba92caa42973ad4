// The engine. It keeps the host's settings and the parts that play; a device driver derives from it and lets it run. See
// CDriver for what the host does with it, and README.md for how the parts fit together.
#pragma once

#include <memory>
#include <vector>

#include "kxaudioengine/Engine/CDriver.h"
#include "kxaudioengine/Engine/CMDConfiguration.h"
#include "kxaudioengine/Engine/EngineParts.h"
#include "kxaudioengine/Engine/RoutingCompiler.h"

class MDPlug;

class MD : public CDriver {
public:
    MD();
    ~MD() override;

    // For streams, plug-ins and the engine's own parts.
    EngineParts& parts() { return m_parts; }
    MDStream* GetStream(Long kind, Long index) const { return m_parts.streams.find(kind, index); }
    // 0: something changed; the routing is compiled with the next Idle or GetActMeters. Else compiles now what is pending.
    void CompileRouting(int now);
    // Where the device is, in frames.
    virtual Long GetDriverLocation();
    // Ticks of 1/60 s.
    static uint32_t GetTickCount();
    static void ThreadDelay(uint32_t ticks);

    // Life, rates and transport: MD.cpp.
    Long Init(int fileBlockFactor, bool dspHost32) override;
    Long Exit() override;
    Long Idle() override;
    void SetTempo(float tempo) override;
    Long GetSupportedSampleRate(int index, bool ofDevice) override;
    Long SetSampleRate(Long rate) override;
    Long GetSampleRate() override;
    Long SetVariPitchDelta(Long delta) override;
    Long EnableScrub(Long on) override;
    Long Primed() override;
    Long Start(unsigned char mode) override;
    Long Stop(unsigned char mode) override;
    Long Started() override;
    Long SetSyncCallback(SyncCallback callback) override;
    Long SetLocation(Long position) override;
    Long GetLocation() override;
    Long SetPunchInOut(Long punchIn, Long punchOut) override;

    // Streams and tracks: MDStreams.cpp.
    Long GetObjectName(short kind, short index, short size, char* name) override;
    Long DriverRecordEnable() override;
    Long DriverRecordDisable() override;
    Long SetStreamMode(short kind, short index, TChannelMode mode) override;
    Long SetLinkedStream(short kind, short index, short partner) override;
    Long SetStreamInput(short kind, short index, const StreamInputDescriptor* input) override;
    Long SetStreamOutput(short kind, short index, short output, short second) override;
    Long SetStreamPreGain(short kind, short index, float gain) override;
    Long SetStreamSendOutput(short kind, short index, short send, short output, short second, short mode) override;
    Long SetStreamSendVolume(short kind, short index, short send, Long left, Long right) override;
    Long EnableStream(short kind, short index, short on) override;
    Long SetStreamFeederVal(short kind, short index, void* value) override;
    Long SetRealTimeStream(short kind, short index, short value) override;
    CDriverTrack* NewTrack(short index) override;
    Long DisposeTrack(CDriverTrack* track) override;
    Long TrackRecordEnable(short index, short on) override;

    // What else the host can ask and set: MDSelectors.cpp.
    Long DrvGetInfo(short selector) override;
    Long DrvSetInfo(short selector, Long value) override;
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

protected:
    EngineParts m_parts;
    RoutingCompiler m_routing { m_parts };
};
