// What a plug-in of the library asks of its host, and tells it. Main thread, unless an operation says otherwise.
#pragma once

#include <cstdint>

#include "frameworks/KxCore/core/AudioBusFormat.h"

class CFileRef;
class MDAudioDataProvider;

// Why a plug-in reports a control. A host negates the hint of a change that it has asked for itself.
namespace AutomationHint {
enum : int32_t { UserMoved = 2, PlugInMoved = 3, ChannelGroupChanged = 9, ChannelBypassChanged = 10 };
}

class CHost {
public:
    virtual ~CHost() = default;

    // A control has changed. From any thread, also those that play. Control numbers below 0 are requests to the host.
    virtual void AutomationEvent(int32_t control, int32_t hint) = 0;
    virtual void ParameterChanged(int32_t /*control*/) {}

    virtual float GetTuningReference() { return 0; }
    virtual int32_t HostCapability() { return 1; }

    // Of the channel at `index` in the list that Process gets for a bus of that format. From any thread.
    virtual float GetChannelAngle(TAudioBusFormat, int32_t /*index*/) { return kNoAngle; }
    virtual const char* GetChannelLabelFor(TAudioBusFormat, int32_t /*index*/) { return nullptr; }
    virtual int32_t GetChannelSlot(TAudioBusFormat, int32_t /*index*/) { return -1; }

    // The caller owns the results of these two.
    virtual MDAudioDataProvider* CreateAudioDataProvider(const CFileRef&) { return nullptr; }
    virtual CFileRef* CopyProjectFolder() { return nullptr; }

    using FileFilter = int (*)(void* context, const CFileRef*, int);
    virtual int32_t OpenFileDialog(int32_t /*type*/, int32_t /*options*/, const char* /*prompt*/, FileFilter,
        void* /*context*/, CFileRef* /*chosen*/)
    {
        return 0;
    }
    virtual bool SaveFileDialog(int32_t /*type*/, const char* /*prompt*/, CFileRef* /*chosen*/) { return false; }

    // Gives a plug-in the use of sampler instruments. The result is a number or an object's address.
    enum class SamplerRequest : int32_t {
        NewInstrument = 0,
        DeleteInstrument = 1,
        LoadInstrument = 2,  // the object is a CFileRef
        IncRefCount = 3,
        DecRefCount = 4,
        FirstZone = 5,
        DeleteMarkedObjects = 6,
        NextObject = 7,
        VelocityLow = 8,  // of a zone, up to UnmarkObject
        VelocityHigh = 9,
        Volume = 10,
        VolumeKeyScale = 11,
        SampleFile = 12,
        FileRef = 13,  // of a sample file, into the CFileRef at `value`
        KeyLow = 14,
        KeyHigh = 15,
        RootKey = 16,
        PitchOff = 17,
        MarkObject = 18,
        UnmarkObject = 19,
        Channels = 20,  // of a sample file, as the next three
        Frames = 21,
        SampleRate = 22,
        ReadAudioData = 23  // into the floats at `value`
    };
    virtual intptr_t SamplerAccess(SamplerRequest, void* /*instrument*/, void* /*object*/, void* /*value*/)
    {
        return 0;
    }
};
