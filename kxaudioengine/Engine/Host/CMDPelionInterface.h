// Callbacks from the engine to its host. All are optional. Those marked "playing" are called on real-time threads and
// must not block; all others are called on the host thread.
#pragma once

#include <string>

#include "kxaudioengine/Engine/Host/HostCall.h"
#include "kxaudioengine/Engine/Host/HostMessages.h"
#include "kxaudioengine/Engine/Host/HostRecords.h"

class CFileRef;
class CMusicalContext;
class MDPlug;
class MDSamplerInstManager;
class MDSamplerPrefs;

// Requests from a ReWire device to the host, with two arguments.
enum EReWireMessage : Long {
    kReWireStop = 1,
    kReWirePlay = 2,
    kReWireReposition = 3,
    kReWireTempo = 4,
    kReWireLoopRange = 5,     // start and end
    kReWireLoopOn = 6,
    kReWireSignature = 7,     // numerator and denominator
    kReWireRevealTarget = 8,  // bus and channel
    kReWireTargetsChanged = 9
};
enum eApogeeDeviceID : Long {};

class CMDPelionInterface {
public:
    // Messages to the user.
    HOST_CALL(SetMDalertCB, MDalertArguments, int(EMsgID, const MessageArgument&, const MessageArgument&), 0)
    static int MDalert(EMsgID message, const MessageArgument& first = {}, const MessageArgument& second = {})
    {
        return MDalertArguments(message, first, second);
    }
    HOST_CALL(SetMDalmmessCB, MDalmmess, void(EAlmMsgID))
    HOST_CALL(SetMDStartupTextCB, MDStartupText, void(EStartupMsgID))
    HOST_CALL(SetMDbusyInitCB, MDbusyInit, void())
    HOST_CALL(SetMDbusyCB, MDbusy, void())
    HOST_CALL(SetMDbusyExitCB, MDbusyExit, void())
    HOST_CALL(SetMegaStringCB, MegaString, std::string(int64_t))  // formats a size in bytes
    HOST_CALL(SetCreateProgressBarHolderCB, CreateProgressBarHolder, void*(), nullptr)
    HOST_CALL(SetReleaseProgressBarHolderCB, ReleaseProgressBarHolder, void(void*))

    // Devices. LaunchAudioDevice requests a new engine on another device; called from CDriver::Idle.
    HOST_CALL(SetGetAudioDeviceNameCB, GetAudioDeviceName, std::string(int))
    HOST_CALL(SetLaunchAudioDeviceCB, LaunchAudioDevice, short(int), -1)
    HOST_CALL(SetGetAudioDriverCB, GetAudioDriver, void*(int), nullptr)
    HOST_CALL(SetSendApogeeSettingsCB, SendApogeeSettings, void(eApogeeDeviceID))
    HOST_CALL(SetApogeeDeviceFoundCB, ApogeeDeviceFound, void(eApogeeDeviceID, const std::string&))
    HOST_CALL(SetSetCanQuitFunctionCB, SetCanQuitFunction, void(int (*)()))

    // Timeline and automation. With a sample position below 0, changes of controls and volumes take effect immediately.
    HOST_CALL(SetAutomationSamplePositionCB, AutomationSamplePosition, Long(), 0)
    HOST_CALL(SetGetProcessLookAHeadCB, GetProcessLookAHead, Long(), 441)
    HOST_CALL(SetGetVirtualInstrumentPrimeDeviceCB, GetVirtualInstrumentPrimeDevice, int(), -1)
    HOST_CALL(SetGetFastPunchStatusCB, GetFastPunchStatus, int(), 0)                  // playing
    HOST_CALL(SetLowLevelMovieSyncCB, LowLevelMovieSync, void(Long, Long))            // playing, once a period
    HOST_CALL(SetCSongGetTempoCB, CSongGetTempo, float(), 120.0F)
    HOST_CALL(SetCSongIsvsongPresentCB, IsvsongPresent, bool(), false)
    HOST_CALL(SetPrimeVirtualInstrumentCB, PrimeVirtualInstrument, void())
    HOST_CALL(SetUpdatePlugDelayCB, UpdatePlugDelay, void())
    HOST_CALL(SetUpdateAudioThruInstParameterCB, UpdateAudioThruInstParameter, void())

    // Levels and tuning. The tuning table has 128 floats: cents for each key. The engine passes it to plug-ins only in
    // blocks for which GlobalCentOffsets_Changed returns true.
    HOST_CALL(SetGetDimGainCB, GetDimGain, float(), 1.0F)                             // playing
    // playing; argument: process level
    HOST_CALL(SetGlobalCentOffsets_ChangedCB, GlobalCentOffsets_Changed, char(int), 0)
    HOST_CALL(SetGlobalCentOffsetsCB, GlobalCentOffsets, const float*(), nullptr)     // playing
    HOST_CALL(SetGlobalTuningReferenceCB, GlobalTuningReference, float(), 0.0F)
    HOST_CALL(SetGlobalIsDynamicTuningModeCB, GlobalIsDynamicTuningMode, bool(), false)

    // Plug-ins that the host provides. The engine takes ownership.
    HOST_CALL(SetInitMDAudioUnitPlugInsCB, InitMDAudioUnitPlugIns, Long(), 0)         // returns their number
    HOST_CALL(SetExitMDAudioUnitPlugInsCB, ExitMDAudioUnitPlugIns, void())
    HOST_CALL(SetNewAudioUnitPlugInCB, NewAudioUnitPlugIn, MDPlug*(Long), nullptr)
    HOST_CALL(SetNewBouncePlugInCB, NewBouncePlugIn, MDPlug*(AREGION*), nullptr)
    HOST_CALL(SetGetLocalizedStringForkTxMonoCB, GetLocalizedStringForkTxMono, const char*(), nullptr)
    HOST_CALL(SetGetMidiDestMaxCB, GetMidiDestMax, Long(), 0)
    HOST_CALL(SetGetMidiDestStringCB, MidiDestString, std::string(Long))
    HOST_CALL(SetdrawFlippedImageCB, drawFlippedImage, void(float, float, float, float, void*))

    // Files.
    using FileFilter = int (*)(void*, const CFileRef*, int);
    HOST_CALL(SetFileSaveDialogCB, FileSaveDialog, bool(Long, const char*, CFileRef*), false)
    HOST_CALL(SetDSPFileOpenDialogCB, DSPFileOpenDialog, Long(Long, Long, const char*, FileFilter, void*, CFileRef*), 0)
    HOST_CALL(SetCopyProjectFolderPathCB, CopyProjectFolderPath, CFileRef*(), nullptr)  // the caller deletes it
    HOST_CALL(SetDeleteSampleFileCB, DeleteSampleFile, short(const CFileRef&), -43)
    HOST_CALL(SetCheckOSErrorCB, CheckOSError, unsigned char(short), 1)
    HOST_CALL(SetRBXREXDriverFileCB, RBXREXDriverFile, MDFile*(MDFile*, unsigned char), nullptr)
    HOST_CALL(SetRBXGetREXBufferCB, RBXGetREXBuffer, void(float*, float*))

    // ReWire.
    HOST_CALL(SetCalcReWireParamsCB, CalcReWireParams, void(Long, Long, CMusicalContext*, bool))  // playing
    HOST_CALL(SetReWireMessageReceivedCB, ReWireMessageReceived, void(EReWireMessage, Long, Long))

    // Stored values.
    using FileUsage = short (*)(const CFileRef&);
    static Long GetOutputSurroundConst() { return s_outputSurroundConst; }
    static Long GetInputSurroundConst() { return s_inputSurroundConst; }
    static void SetMDSamplerPrefs(MDSamplerPrefs* preferences) { s_samplerPrefs = preferences; }
    static MDSamplerPrefs* GetMDSamplerPrefs() { return s_samplerPrefs; }
    static void SetMDSamplerInstManager(MDSamplerInstManager* manager) { s_samplerInstManager = manager; }
    static MDSamplerInstManager* GetMDSamplerInstManager() { return s_samplerInstManager; }
    static FileUsage GetCheckFileUsageCB() { return s_checkFileUsage; }

    // ---- Offered: Corvina does not call these ----

    static void SetInitializingString(std::string text) { s_initializingString = std::move(text); }
    static const std::string& GetInitializingString() { return s_initializingString; }
    static void GetMidiDestString(char* buffer, Long size, Long destination);
    static void SetOutputSurroundConst(Long value) { s_outputSurroundConst = value; }
    static void SetInputSurroundConst(Long value) { s_inputSurroundConst = value; }
    static void SetCheckFileUsageCB(FileUsage check) { s_checkFileUsage = check; }

private:
    static inline Long s_outputSurroundConst = -2;
    static inline Long s_inputSurroundConst = -2;
    static inline std::string s_initializingString;
    static inline MDSamplerPrefs* s_samplerPrefs = nullptr;
    static inline MDSamplerInstManager* s_samplerInstManager = nullptr;
    static inline FileUsage s_checkFileUsage = nullptr;
};
