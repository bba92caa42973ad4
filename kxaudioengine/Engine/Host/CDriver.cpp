/*
 * Answers the host's calls for a driver that overrides nothing: queries yield fixed values, most
 * settings are accepted with 0 and dropped, and requests such as playing an event or bouncing
 * return an error code. No default stores anything, so a setter never affects the matching getter;
 * a driver that overrides one of such a pair needs the other as well. For the same reason the
 * defaults need no locks, but DisposeDriver must come last because it ends the object's life.
 */
#include "kxaudioengine/Engine/Host/CDriver.h"

Long CDriver::Init(int, bool) { return 0; }
Long CDriver::Exit() { return 0; }
Long CDriver::DisposeDriver()
{
    // Requires an object made with plain `new`, and no use of the pointer afterwards. The virtual
    // destructor destroys the derived driver too; returning is still allowed because it reads no
    // member.
    delete this;
    return 0;
}

Long CDriver::Idle() { return 0; }
void CDriver::SetTempo(float) {}
Long CDriver::GetObjectName(short, short, short size, char* name)
{
    // With size 0 the caller only asks for the length, so not even the terminator may be written.
    // The name is empty, hence the length 0 in both cases.
    if (name && size > 0)
        *name = 0;
    return 0;
}

Long CDriver::DrvGetInfo(short selector) { return selector == 14 ? 1 : 0; }
Long CDriver::DrvSetInfo(short, Long) { return kParamErr; }
// The fixed list holds one rate and the device's list none: index 0 gives 44100, or 0 if
// `ofDevice` is set, and index 1 gives 0, which ends the list.
Long CDriver::GetSupportedSampleRate(int index, bool ofDevice) { return index == 0 && !ofDevice ? 44100 : 0; }
Long CDriver::SetSampleRate(Long) { return 0; }
Long CDriver::GetSampleRate() { return 44100; }
Long CDriver::SetVariPitchDelta(Long) { return 0; }
// Switching off succeeds because scrubbing is never on here.
Long CDriver::EnableScrub(Long on) { return on ? kUnsupported : 0; }
Long CDriver::Prime() { return 0; }
Long CDriver::UnPrime() { return 0; }
Long CDriver::Primed() { return 0; }
void CDriver::PrepareForStart(Long) {}
Long CDriver::Start(unsigned char) { return 0; }
Long CDriver::Stop(unsigned char) { return 0; }
Long CDriver::Started() { return 0; }
Long CDriver::SetSyncCallback(SyncCallback) { return 0; }
Long CDriver::SetLocation(Long) { return 0; }
Long CDriver::GetLocation() { return 0; }
Long CDriver::SetPunchInOut(Long, Long) { return 0; }
Long CDriver::DriverRecordEnable() { return 0; }
Long CDriver::DriverRecordDisable() { return 0; }
void CDriver::EnableOfflineBounce(int) {}
float CDriver::LastBouncePeak() { return 0; }
Long CDriver::GetActMeters(Long) { return 0; }
// Half of full scale, about -6 dB: 0x40000000 is 2^30, against 2^31. It does not depend on the
// stream or on playback.
Long CDriver::GetMeter(short, short, short) { return 0x40000000; }
void CDriver::SetInputMonitoring(short) {}
Long CDriver::ValidDrive(short) { return 1; }
void CDriver::SetPlayFeeder(Feeder) {}
void CDriver::SetRecFeeder(Feeder) {}
Long CDriver::SetBounceRegion(short, short, AREGION*) { return 0; }
Long CDriver::SetFreezeRegion(short, short, AREGION*, bool, bool) { return 0; }
Long CDriver::SetStreamMode(short, short, TChannelMode) { return 0; }
Long CDriver::InsertPlug(CPlugIn*, short, short, short) { return kCannotInsert; }
Long CDriver::RemovePlug(CPlugIn*, short, short) { return 0; }
Long CDriver::SetLinkedStream(short, short, short) { return 0; }
Long CDriver::SetStreamInput(short, short, const StreamInputDescriptor*) { return 0; }
Long CDriver::SetStreamOutput(short, short, short, short) { return 0; }
Long CDriver::SetStreamVolume(short, short, Long, Long) { return 0; }
Long CDriver::SetStreamPan(short, short, Long, char) { return 0; }
Long CDriver::SetStreamPreGain(short, short, float) { return 0; }
Long CDriver::SetStreamSendOutput(short, short, short, short, short, short) { return 0; }
Long CDriver::SetStreamSendVolume(short, short, short, Long, Long) { return 0; }
Long CDriver::EnableStream(short, short, short) { return 0; }
Long CDriver::SetStreamFeederVal(short, short, void*) { return 0; }
Long CDriver::StreamGetInfo(short, short, short) { return 0; }
Long CDriver::StreamSetInfo(short, short, short, Long) { return kUnsupported; }
Long CDriver::SetRealTimeStream(short, short, short) { return kUnsupported; }
Long CDriver::MidiEvent(short, short, const MidiRegion*, int) { return kUnsupported; }
CPlugIn* CDriver::GetProtoPlug(short) { return nullptr; }
Long CDriver::ReleaseProtoPlug(CPlugIn*) { return 0; }
Long CDriver::NewPlug(CPlugIn**, short, Long, Long, Long) { return 0; }
Long CDriver::DisposePlug(CPlugIn*) { return 0; }
Long CDriver::NumberOfFiles() { return 0; }
MDFile* CDriver::GetFile(short) { return nullptr; }
// The result 0 does not mean that a file exists: callers must test the handle, which is cleared
// here. `file` itself must not be null.
Long CDriver::NewFile(const CFileRef&, MDFile** file, const UserFileInfo*, int)
{
    *file = nullptr;
    return 0;
}

Long CDriver::DisposeFile(MDFile*, short) { return 0; }
Long CDriver::RefreshFileInfo(MDFile*, const UserFileInfo*) { return 0; }
Long CDriver::FileDataChanged(MDFile*, Long, Long) { return 0; }
Long CDriver::FileRecordEnable(MDFile*, int64_t) { return 0; }
Long CDriver::FileRecordDisable(MDFile*) { return 0; }
Long CDriver::FileRecordEnabled(MDFile*) { return 0; }
const CFileRef* CDriver::GetFileRef(MDFile*) { return nullptr; }
// Leaves the buffer untouched, so its contents mean nothing after this error.
Long CDriver::FileReadAudioData(const MDFile*, void*, int64_t, Long) { return kUnsupported; }
Long CDriver::FileLink(MDFile*, MDFile*) { return kUnsupported; }
Long CDriver::AttachOverviewHandle(MDFile*, std::vector<char>*) { return 0; }
std::vector<char>* CDriver::GetOverviewHandle(MDFile*) { return nullptr; }
CChunkData* CDriver::PitchChunk(MDFile*) { return nullptr; }
void CDriver::SetPitchChunk(MDFile*, CChunkData*) {}
CDriverTrack* CDriver::NewTrack(short) { return nullptr; }
Long CDriver::DisposeTrack(CDriverTrack*) { return 0; }
Long CDriver::TrackRecordEnable(short, short) { return 0; }
Long CDriver::SetSurroundPan(short, short, SurroundPan*) { return kUnsupported; }
// Refuses without calling `progress`, so the result is the host's only sign that nothing was
// rendered.
Long CDriver::OfflineBounce(BounceProgress, Long, Long) { return kUnsupported; }
Long CDriver::RenderElasticRegionToFile(const CFileRef&, const AREGION*, int) { return kUnsupported; }
