// Callbacks for distributed processing of streams on other machines. They are optional: without them all streams are
// processed locally. Entries marked "playing" are called on real-time threads.
#pragma once

#include <atomic>
#include <string>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "kxaudioengine/Engine/Host/HostCall.h"

class MDPlug;
class MDStream;
struct MDPlugInputBusList;
struct MDProcInfo;

// The handle that CreateNodeMaster returned, or null.
using NodeMaster = void*;

// State of a stream's remote processing.
enum NodeButtonStatus : int { kNodeOff = 0, kNodeWaiting = 2, kNodeOn = 3 };

class CMDNodeInterface {
public:
    using StatusChanged = void (*)();

    HOST_CALL(SetCreateNodeMasterCB, CreateNodeMaster, NodeMaster(Long, Long), nullptr)  // sample rate, device block
    HOST_CALL(SetReleaseNodeMasterCB, ReleaseNodeMaster, void(NodeMaster))
    HOST_CALL(SetPrepareForStartCB, PrepareForStart, void(NodeMaster))
    HOST_CALL(SetStopCB, Stop, void(NodeMaster))
    HOST_CALL(SetIdleCB, Idle, unsigned(NodeMaster), 0)
    HOST_CALL(SetSetSampleRateCB, SetSampleRate, void(NodeMaster, Long))
    HOST_CALL(SetGetNumConnectionsCB, GetNumConnections, int(NodeMaster), 0)
    HOST_CALL(SetGetProcessDelayCB, GetProcessDelay, int(NodeMaster), 0)
    HOST_CALL(SetGetLoadCB, GetLoad, int(NodeMaster), 0)
    HOST_CALL(SetGetErrorDetailsCB, GetErrorDetails, std::string())
    HOST_CALL(SetPerformanceChangedCB, PerformanceChanged, void(NodeMaster, unsigned, void*, unsigned))

    // Streams and their plug-ins.
    HOST_CALL(SetCreateStreamCB, CreateStream, int(NodeMaster, MDStream*, StatusChanged, const char*), 0)
    HOST_CALL(SetDeleteStreamCB, DeleteStream, void(NodeMaster, MDStream*))
    HOST_CALL(SetResetStreamCB, ResetStream, void(NodeMaster, MDStream*))
    HOST_CALL(SetCreatePluginCB, CreatePlugin, MDPlug*(NodeMaster, MDPlug*, void*, void*), nullptr)
    HOST_CALL(SetDeletePluginCB, DeletePlugin, void(NodeMaster, MDPlug*))
    HOST_CALL(SetAddPluginToStreamCB, AddPluginToStream, void(NodeMaster, MDPlug*, MDStream*, int))
    HOST_CALL(SetRemovePluginFromStreamCB, RemovePluginFromStream, void(NodeMaster, MDPlug*, MDStream*))
    HOST_CALL(SetSetGUIOpenCB, SetGUIOpen, void(NodeMaster, MDPlug*, bool))
    HOST_CALL(SetCMDNodeAUSetGroupedControlValueCB, CMDNodeAUSetGroupedControlValue, void(void*, Long, Long, Long))
    HOST_CALL(SetGetButtonStatusVoidCB, ButtonStatus, int(NodeMaster), 0)
    HOST_CALL(SetGetButtonStatusStreamCB, StreamButtonStatus, int(NodeMaster, MDStream*), 0)  // playing
    HOST_CALL(SetGetFirstNodePluginIndexCB, GetFirstNodePluginIndex, int(NodeMaster, MDStream*), -1)  // playing
    static int GetButtonStatus(NodeMaster master) { return ButtonStatus(master); }
    static int GetButtonStatus(NodeMaster master, MDStream* stream) { return StreamButtonStatus(master, stream); }

    // Processing of one block. All called on real-time threads.
    HOST_CALL(SetStartBlockCB, StartBlock, void(NodeMaster, Long, Long, unsigned))
    HOST_CALL(SetStartStreamCB, StartStream, int(NodeMaster, MDStream*, MDPlugInputBusList*), 0)
    HOST_CALL(SetEndStreamCB, EndStream, void(NodeMaster, MDStream*, MDProcInfo*, int))
    HOST_CALL(SetEndBlockCB, EndBlock, void(NodeMaster))

    // ---- Offered: Corvina does not call these ----

    static void SetNodeFeature(bool enabled) { s_bNodeEnabled = enabled; }

private:
    static inline bool s_bNodeEnabled = false;
};

// Incremented when the state of remote streams changes. Polled by the host.
extern std::atomic<uint32_t> gSpiderStatusChanged;
