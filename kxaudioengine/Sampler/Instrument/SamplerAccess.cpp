/*
 * Serves requests about instruments and their objects through one function that takes a request
 * code and untyped pointers. The result is an integer that holds a number, a truth value, a status
 * or an object's address, depending on the request. Requests about an instrument are told apart by
 * their position in the enumeration, the others by the dynamic type of the object. Deleting
 * objects takes two steps: they are marked one by one, then a request to their instrument deletes
 * the marked ones together.
 */
#include "kxaudioengine/Sampler/Instrument/SamplerAccess.h"

#include <algorithm>

#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"

namespace {

using Request = CHost::SamplerRequest;

intptr_t addressOf(CSamplerObject* object) { return reinterpret_cast<intptr_t>(object); }

intptr_t accessInstrument(Request request, CSamplerInst& instrument, void* object)
{
    // `object` is a file reference when loading, and the object to continue from when stepping
    // through a list. After DeleteInstrument the caller's pointer is invalid.
    switch (request) {
    case Request::DeleteInstrument: delete &instrument; return 0;
    case Request::LoadInstrument: return object ? instrument.Load(*static_cast<const CFileRef*>(object)) : kParamErr;
    case Request::IncRefCount: instrument.IncRefCount(true); return 0;
    case Request::DecRefCount: instrument.DecRefCount(); return 0;
    case Request::FirstZone: return addressOf(instrument.FindObject(kSamplerZone, 0));
    case Request::DeleteMarkedObjects:
        instrument.SetObjectFlags(kAllSamplerTypes, kObjectDeleted, kObjectPlugInMark);
        instrument.CheckDeletedObjects();
        return 0;
    default: break;
    }
    // Searches the list for the given object and returns its successor of the same type: after
    // index 2 comes index 3. Returns 0 after the last one, or if the object is not in this
    // instrument.
    const auto* before = static_cast<CSamplerObject*>(object);
    for (Long index = 0; const auto* found = before ? instrument.FindObject(before->type(), index) : nullptr; ++index) {
        if (found == before)
            return addressOf(instrument.FindObject(before->type(), index + 1));
    }
    return 0;
}

intptr_t accessZone(Request request, CSamplerZone& zone)
{
    const CSamplerGroup* group = zone.livingGroup();
    const bool hasRange = zone.data.flags & kZoneVelocityOn;
    switch (request) {
    // The zone's range is narrowed by its group's: 40 to 100 within 60 to 127 gives 60 to 100. If
    // they do not overlap, the low value exceeds the high one.
    case Request::VelocityLow:
        return std::max(hasRange ? zone.data.velocityLow : 0, group ? group->data.velocityLow : 0);
    case Request::VelocityHigh:
        return std::min(hasRange ? zone.data.velocityHigh : 127, group ? group->data.velocityHigh : 127);
    case Request::Volume: return zone.data.volume + (group ? group->data.volume : 0);
    case Request::VolumeKeyScale: return zone.data.volumeKeyScale;
    case Request::SampleFile: return addressOf(zone.file);
    case Request::KeyLow: return zone.data.keyLow;
    case Request::KeyHigh: return zone.data.keyHigh;
    case Request::RootKey: return zone.data.rootKey;
    // Returns the flag's own bit, so callers must test for nonzero, not for 1.
    case Request::PitchOff: return zone.data.flags & kZonePitchOff;
    default: return 0;
    }
}

intptr_t accessFile(Request request, CSamplerFile& file, const CSamplerInst* instrument, void* value)
{
    switch (request) {
    case Request::FileRef: return value && file.GetFileRef(*static_cast<CFileRef*>(value));
    case Request::Channels: return file.data.channels;
    case Request::Frames: return file.data.length;
    case Request::SampleRate: return file.data.sampleRate;
    case Request::ReadAudioData:
        return instrument && value ? file.ReadAudioData(*instrument, static_cast<float*>(value)) : kParamErr;
    default: return 0;
    }
}

}  // namespace

intptr_t accessSamplerObjects(Request request, CSamplerInst* instrument, void* object, void* value)
{
    if (request == Request::NewInstrument)
        return reinterpret_cast<intptr_t>(new CSamplerInst(true));
    // Relies on the order of the enumeration: what lies after NewInstrument, up to NextObject,
    // needs an instrument.
    if (request > Request::NewInstrument && request <= Request::NextObject)
        return instrument ? accessInstrument(request, *instrument, object) : 0;

    // The pointer must have been a CSamplerObject pointer, as addressOf() returns it. Marking is
    // handled before the type is examined, so it works for all types.
    auto* target = static_cast<CSamplerObject*>(object);
    if (target && request == Request::MarkObject)
        target->header.flags |= kObjectPlugInMark;
    else if (target && request == Request::UnmarkObject)
        target->header.flags &= ~uint32_t(kObjectPlugInMark);
    else if (auto* zone = dynamic_cast<CSamplerZone*>(target))
        return accessZone(request, *zone);
    else if (auto* file = dynamic_cast<CSamplerFile*>(target))
        return accessFile(request, *file, instrument, value);
    return 0;
}
