/*
 * Connects a KxDSPPlugIn to the engine as a node and offers the plug-in the host's services in
 * return. Calls from the host pass through to m_plugIn, with fallbacks for a node that has none,
 * and many go to nodeTwin as well, so that the counterpart on another machine keeps in step. Load
 * must have succeeded before blocks are played; Process then turns the bus lists into flat pointer
 * lists for the plug-in. Changes that the plug-in reports come back through AutomationEvent, which
 * uses s_beingSet to tell the host's own changes from others.
 */
#include "kxaudioengine/Engine/PlugIns/MDPlugTovel.h"

#include <filesystem>
#include <utility>

#include "frameworks/KxDSP/KxDSPPlugIn.h"
#include "frameworks/KxPlugInGUI/ImageStore.h"
#include "kxaudioengine/Engine/Disk/FileAudioData.h"
#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/PlugIns/AutosavedSounds.h"
#include "kxaudioengine/Engine/PlugIns/PlugInSoundFiles.h"
#include "kxaudioengine/Engine/Streams/MDStream.h"
#include "kxaudioengine/Sampler/Instrument/SamplerAccess.h"
#include "kxfiles/Source/CFileRef.h"

namespace {

constexpr const char* kImageCategory = "MDPlugTovel";
constexpr uint32_t kPlugInThatIgnoresItsInput = 247;
// In bytes. Longer text counts as unreadable and does not reach the plug-in.
constexpr size_t kLongestTypedText = 255;

// The control that the host is currently setting on this thread. The main thread and the MIDI thread can each set one.
struct ControlBeingSet {
    // Null while this thread sets no control.
    const MDPlugTovel* node = nullptr;
    Long control = 0;
    Long value = 0;
};
thread_local ControlBeingSet s_beingSet;

// Lists the channels of all buses, each bus in the order of its format.
template <typename BusList>
void flatten(const BusList* list, std::span<float*> pointers)
{
    // A stereo signal with a mono side chain gives three pointers, left, right and side chain,
    // followed by nulls. A null list gives nothing but nulls.
    size_t count = 0;
    for (Long index = 0; list && index < list->numBuses; ++index) {
        const auto& [format, channels] = list->buses[size_t(index)];
        // The format's order turns the channel number into the slot where the bus keeps its
        // pointer.
        for (int channel = 0; channel < channelCount(format) && count < pointers.size(); ++channel)
            pointers[count++] = channels ? channels[channelOrder(format)[size_t(channel)]] : nullptr;
    }
    // Clears what the previous block left in the list, so that the plug-in sees no old pointers.
    std::ranges::fill(pointers.subspan(count), nullptr);
}

Long addFiles(const std::vector<std::string>& paths, std::vector<CFileRef>& files)
{
    // Appends: files that the caller has already collected stay in the list.
    for (const auto& path : paths)
        files.emplace_back(path.c_str());
    return 0;
}

Long put(const std::string& text, short size, char* buffer)
{
    copyText(text, size, buffer);
    return 0;
}

}  // namespace

MDPlugTovel::MDPlugTovel(uint32_t plugInID, std::unique_ptr<KxDSPPlugIn> plugIn) : m_plugIn(std::move(plugIn))
{
    typeCode = plugInID;
    makerCode = kMakerCode;
    controlCount = 1;
    if (plugInID == kPlugInThatIgnoresItsInput)
        routingFlags &= ~kProcessesInput;
    if (m_plugIn) {
        // The cast to MDPlug* is needed because PlugInMessageCallback gets a void* and turns it
        // back into exactly that type.
        m_plugIn->SetHost(this);
        m_plugIn->SetMessageCallback(&MDPlug::PlugInMessageCallback, static_cast<MDPlug*>(this));
        isGenerator = m_plugIn->IsGenerator();
    }
    // Counts as having played from the start, so that settle() and forgetSound() do not pass over
    // a plug-in that has not yet processed a block.
    hasProcessed = 1;
}

// The image is kept in the image store under an id, so it does not go away with the node by
// itself.
MDPlugTovel::~MDPlugTovel() { removeGraphic(); }

// ---- Names and facts

Long MDPlugTovel::PlugName(short size, char* name) { return put(m_plugIn ? m_plugIn->GetName() : "", size, name); }

Long MDPlugTovel::PlugMenuName(short size, char* name)
{
    return put(m_plugIn ? m_plugIn->GetMenuName() : "", size, name);
}

// Negative if the plug-in does not know the selector.
Long MDPlugTovel::infoOfPlugIn(short selector) const
{
    // Needs a plug-in: PlugInfo checks this before the call.
    constexpr short kIsOwn = 527, kInfoCount = 531, kFirstInfo = 532, kLastInfo = 540;
    constexpr short kPassedOn[] = {516, kInfoHasEditor, 518, kInfoCategory, kInfoAlwaysRuns, kInfoStillSounds, 530, 548,
        549, 550, 551, 552, 553, 554};
    switch (selector) {
    case kInfoIsInstrument: return m_plugIn->IsGenerator();
    case kInfoLatency: return m_plugIn->GetLatency();
    case kIsOwn: return 1;
    case kInfoCount: return m_plugIn->GetInfoCount();
    case kInfoNumConfigurations: return m_plugIn->GetNumConfigurations();
    default: break;
    }
    // With an info count of 3, selectors 532 to 534 give the plug-in's values and 535 to 540 give
    // 0. As 0 is an answer, the base class is not asked for these.
    if (selector >= kFirstInfo && selector <= kLastInfo)
        return m_plugIn->GetInfoCount() > selector - kFirstInfo ? m_plugIn->GetInfoAt(selector - kFirstInfo) : 0;
    return std::ranges::count(kPassedOn, selector) > 0 ? m_plugIn->GetInfo(selector) : -1;
}

Long MDPlugTovel::PlugInfo(short selector)
{
    const Long answer = m_plugIn ? infoOfPlugIn(selector) : -1;
    // Whatever the plug-in does not know or answers with a negative number, the base class
    // answers, for example the control count and the flags.
    return answer >= 0 ? answer : MDPlug::PlugInfo(selector);
}

std::string MDPlugTovel::PlugInfoText(short selector)
{
    return m_plugIn && selector == kInfoCategory ? m_plugIn->GetCategory() : MDPlug::PlugInfoText(selector);
}

Long MDPlugTovel::GetNumBuses(Long configuration, Long ofInput)
{
    // MDPlug::SetIO asks this and GetBusFormat for the buses of a configuration. Without a plug-in
    // there are none, and the format is unknown.
    if (!m_plugIn)
        return 0;
    return ofInput ? m_plugIn->GetNumInputBuses(configuration) : m_plugIn->GetNumOutputBuses(configuration);
}

Long MDPlugTovel::GetBusFormat(Long configuration, Long ofInput, Long bus)
{
    if (!m_plugIn)
        return kBusUnknown;
    return ofInput ? m_plugIn->GetInputBusFormat(configuration, bus) : m_plugIn->GetOutputBusFormat(configuration, bus);
}

// ---- Controls

Long MDPlugTovel::GetControlName(short control, short size, char* name)
{
    return put(m_plugIn ? m_plugIn->GetControlName(control) : "", size, name);
}

Long MDPlugTovel::GetControlPath(short control, short size, char* path)
{
    return put(m_plugIn ? m_plugIn->GetControlPath(control) : "", size, path);
}

Long MDPlugTovel::GetControlUnit(short control, short size, char* unit)
{
    return put(m_plugIn ? m_plugIn->GetControlUnit(control) : "", size, unit);
}

Long MDPlugTovel::GetControlValueString(short control, Long value, short size, char* text)
{
    // Control 0 is the bypass, which belongs to the node and not to the plug-in.
    if (control <= 0 || !m_plugIn)
        return MDPlug::GetControlValueString(control, value, size, text);
    return put(m_plugIn->GetControlValueText(control, value), size, text);
}

Long MDPlugTovel::GetControlValueFromString(short control, const std::string& text, Long& value)
{
    const auto parsed =
        m_plugIn && text.size() <= kLongestTypedText ? m_plugIn->ParseValueText(control, text) : std::nullopt;
    // On failure both the value and the result are -1.
    value = parsed.value_or(-1);
    return parsed ? 0 : -1;
}

Long MDPlugTovel::GetControlFlags(short control) { return m_plugIn ? m_plugIn->GetControlFlags(control) : 0; }

Long MDPlugTovel::GetControlValueLimit(short control)
{
    // The bypass goes from 0 to 1. For other controls 0 means that there is nothing to set, which
    // is also the answer without a plug-in. Callers rely on this: a limit other than 0 for a
    // control above 0 proves that m_plugIn is not null.
    return control <= 0 ? 1 : m_plugIn ? m_plugIn->GetControlLimit(control) : 0;
}

Long MDPlugTovel::GetControlValueDefault(short control)
{
    if (control <= 0 || GetControlValueLimit(control) == 0)
        return CPlugIn::GetControlValueDefault(control);
    // The plug-in states its default in its own units, so it is converted to the host's value; -1
    // if that fails.
    return m_plugIn->ConvertToValue(control, m_plugIn->GetControlDefault(control)).value_or(-1);
}

Long MDPlugTovel::GetControlValue(short control)
{
    return control > 0 && m_plugIn ? m_plugIn->GetControlValue(control) : MDPlug::GetControlValue(control);
}

Long MDPlugTovel::SetControlValue(short control, Long value)
{
    if (control <= 0)
        return MDPlug::SetControlValue(control, value);
    if (nodeTwin)
        nodeTwin->SetControlValue(control, value);
    if (GetControlValueLimit(control) != 0) {
        // While it takes this value, the plug-in may report changes or cause another control to be
        // set on the same thread. The outer entry is therefore kept and put back afterwards, so
        // that nested calls each see their own control.
        const auto outer = std::exchange(s_beingSet, {this, control, value});
        m_plugIn->SetControlValue(control, value);
        s_beingSet = outer;
    }
    return 0;
}

// There is one listener: a new one replaces the old.
void MDPlugTovel::SetAutomationCallBack(AutomationCallback callback, void* refCon) { m_listener = {callback, refCon}; }

void MDPlugTovel::AutomationEvent(Long control, Long hint)
{
    if (!m_listener.callback)
        return;
    const bool isMove = hint == AutomationHint::UserMoved || hint == AutomationHint::PlugInMoved;
    // Set for the host's own changes too, as these alter the picture just as much.
    if (isMove)
        m_isGraphicDirty = true;
    // True if the plug-in reports from within SetControlValue of this node on this thread,
    // whichever control it names.
    const bool isEcho = control >= 0 && s_beingSet.node == this;
    // The reduced engine gets each report, with a negative hint for echoes. Otherwise an echo is
    // dropped if it only repeats the move that the host has just made. If the host sets 130 and
    // the plug-in settles on 127, the values differ, and the report goes out.
    if (CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine))
        m_listener.report(control, isEcho ? -hint : hint);
    else if (!isEcho || !isMove || control != s_beingSet.control
        || m_plugIn->GetControlValue(control) != s_beingSet.value)
        m_listener.report(control, hint);
}

void MDPlugTovel::ParameterChanged(Long control)
{
    // Sends the value that the plug-in holds now, so that the twin follows changes that did not
    // come through SetControlValue.
    if (nodeTwin)
        nodeTwin->SetControlValue(short(control), GetControlValue(short(control)));
}

// ---- Settings

Long MDPlugTovel::GetFactorySettingName(int index, short size, char* name)
{
    const auto found = m_plugIn ? m_plugIn->GetFactorySettingName(index) : std::nullopt;
    // The name is written in any case: it is empty if there is no such setting.
    put(found.value_or(""), size, name);
    return found ? 0 : -1;
}

Long MDPlugTovel::GetProgram() { return m_plugIn ? m_plugIn->GetProgram() : 0; }
Long MDPlugTovel::SetProgram(Long program) { return m_plugIn ? m_plugIn->SetProgram(program) : 0; }
Long MDPlugTovel::SettingsCompatible(const void* settings)
{
    return m_plugIn && m_plugIn->SettingsCompatible(settings);
}

Long MDPlugTovel::GetSettings(void* settings)
{
    // Only outside a stream, where no real-time thread can be playing the plug-in.
    if (m_plugIn && !stream)
        m_plugIn->Stop();
    // Keeps the measured settings, so that the second call returns exactly these bytes, even if the plug-in has changed
    // meanwhile.
    if (!settings || m_measuredSettings.empty())
        m_measuredSettings = m_plugIn ? m_plugIn->GetSettings() : std::vector<uint8_t>();
    const auto size = Long(m_measuredSettings.size());
    // The caller asks with null for the size first and then passes a buffer of at least that size.
    // Handing the bytes out also empties the store, so the next request takes fresh settings.
    if (settings)
        std::ranges::copy(std::exchange(m_measuredSettings, {}), static_cast<uint8_t*>(settings));
    return size;
}

Long MDPlugTovel::SetSettings(const void* settings, Long size, Long mode)
{
    // The holder spans the whole change, including that of the twin, and must be released on each
    // way out. This is why a failure is only reported at the end.
    void* progress = CMDPelionInterface::CreateProgressBarHolder();
    if (nodeTwin)
        nodeTwin->SetSettings(settings, size, mode);
    // Set even if the plug-in refuses the settings; the cost is then one more rendering.
    m_isGraphicDirty = true;
    const bool isTaken =
        m_plugIn && size > 0 && m_plugIn->SetSettings({static_cast<const uint8_t*>(settings), size_t(size)}, mode);
    CMDPelionInterface::ReleaseProgressBarHolder(progress);
    return isTaken ? 0 : -1;
}

Long MDPlugTovel::GetUsedFiles(std::vector<CFileRef>& files)
{
    return m_plugIn ? addFiles(m_plugIn->GetUsedFiles(), files) : 0;
}

Long MDPlugTovel::GetUsedFiles(const void* settings, Long size, std::vector<CFileRef>& files)
{
    // A negative size counts as empty, as it would become a huge number when converted to size_t.
    const std::span data(static_cast<const uint8_t*>(settings), size_t(std::max(size, 0)));
    return m_plugIn ? addFiles(m_plugIn->GetUsedFilesOfSettings(data), files) : 0;
}

Long MDPlugTovel::SetUsedFiles(const std::vector<CFileRef>& files)
{
    std::vector<std::string> paths;
    for (const auto& file : files)
        paths.emplace_back(file);
    return m_plugIn ? m_plugIn->SetUsedFiles(paths) : 0;
}

// ---- Displays

void* MDPlugTovel::MakeEditorNSView(Long, TGroupID) { return m_plugIn ? m_plugIn->MakeEditorView() : nullptr; }
void* MDPlugTovel::MakeViewDataSource(int kind) { return m_plugIn ? m_plugIn->MakeViewDataSource(kind) : nullptr; }

void MDPlugTovel::CloseEditor()
{
    if (m_plugIn)
        m_plugIn->CloseEditor();
}

Long MDPlugTovel::ExtParsVisibilityChange(bool visible)
{
    if (m_plugIn)
        m_plugIn->ExtParsVisibilityChange(visible);
    return 0;
}

void MDPlugTovel::removeGraphic()
{
    // The id goes back to 0, which means that there is no image, so a second call does nothing.
    if (m_graphicId != 0)
        GRemoveImage(kImageCategory, std::exchange(m_graphicId, 0));
}

Long MDPlugTovel::BlitMiniGraphic(Long left, Long top, Long width, Long height, void* target)
{
    // The mark is cleared before rendering. A change that comes during the rendering sets it
    // again, and the next call renders anew.
    if (m_isGraphicDirty.exchange(false))
        removeGraphic();
    // An image is rendered once and then used again until a control or the settings change.
    if (m_graphicId == 0 && m_plugIn)
        m_graphicId = m_plugIn->RenderMiniGraphic(kImageCategory, width, height);
    const GImage* image = GCGImageRefForCategoryAndID(kImageCategory, m_graphicId);
    if (!image)
        return 0;
    // The full engine draws the image itself. The reduced one copies the image's description to
    // the target and leaves the drawing to the caller. The result is 1 only if there was something
    // to draw or to hand over.
    if (!CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine)) {
        CMDPelionInterface::drawFlippedImage(
            float(left), float(top), float(width), float(height), const_cast<GImage*>(image));
        return 1;
    }
    if (target)
        *static_cast<GImage*>(target) = *image;
    return target != nullptr;
}

Long MDPlugTovel::GetXYPath(Long kind, Long& count, float** x, float** y)
{
    const bool isAsked = m_plugIn && !CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32);
    const KxDSPPath path = isAsked ? m_plugIn->GetXYPath(kind) : KxDSPPath();
    // This is 0 without a plug-in or with kFeatureDSPHost32 enabled.
    count = Long(path.x.size());
    *x = path.x.data();
    *y = path.y.data();
    return 0;
}

// ---- Playing

void MDPlugTovel::SetIO(Long inputs, Long outputs, Long configuration)
{
    // Unlike the base class, this does not derive buses from the channel counts: the previous ones
    // stay.
    if (configuration < 0)
        return;
    if (m_plugIn)
        m_plugIn->SelectConfiguration(configuration);
    MDPlug::SetIO(inputs, outputs, configuration);
    if (nodeTwin)
        nodeTwin->SetIO(inputs, outputs, configuration);
}

Long MDPlugTovel::Load(Long blockSize, Long sampleRate, Long largestBlock)
{
    // The twin's result is not looked at: only the plug-in here decides whether loading succeeds.
    if (nodeTwin)
        nodeTwin->Load(blockSize, sampleRate, largestBlock);
    if (!m_plugIn)
        return kMemFullErr;
    // The plug-in must know rate, block sizes and tempo before Start(), which prepares it for
    // them.
    m_plugIn->SetSampleRate(float(sampleRate));
    m_plugIn->SetBlockSize(blockSize);
    m_plugIn->SetMaxFrames(largestBlock);
    m_plugIn->SetTempo(CMDPelionInterface::CSongGetTempo());
    // A missing plug-in and one that does not start give the same error.
    if (m_plugIn->Start() != 0)
        return kMemFullErr;
    // Until now the count was 1, for the bypass alone.
    controlCount = m_plugIn->GetControlCount();
    return 0;
}

Long MDPlugTovel::UnLoad()
{
    if (nodeTwin)
        nodeTwin->UnLoad();
    return 0;
}

void MDPlugTovel::Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position,
    Long frames, Long, const float* centOffsets, eProcessLevel)
{
    if (!m_plugIn || !outputs)
        return;
    flatten(inputs, m_inputPointers);
    const TAudioBusFormat format = outputs->buses[0].format;
    // In place is possible only if the plug-in's single output bus has the format of the stream's
    // signal and that signal was not converted. The base class's field tells others where the
    // result lies.
    inPlace = inputs && inputs->numBuses > 0 && !inputs->converted && inputs->buses[0].format == format
        && outputs->numBuses == 1;
    // Only the channels of the first bus are copied. With a stereo signal these are pointers 0 and
    // 1; those after them belong to the side chain, which must not be written to.
    if (inPlace)
        std::copy_n(m_inputPointers.begin(), channelCount(format), m_outputPointers.begin());
    else
        flatten(outputs, m_outputPointers);
    if (centOffsets)
        m_plugIn->SetBlockFloats(centOffsets);
    m_plugIn->Process({position, frames, m_inputPointers.data(), m_outputPointers.data()});
}

void MDPlugTovel::MidiEvent(const MidiRegion* event, bool live)
{
    if (nodeTwin)
        nodeTwin->MidiEvent(event, live);
    if (m_plugIn) {
        // Splits the status byte: 0x93 becomes type 0x90 and channel 3. The last value is signed,
        // so a byte of 0xCE arrives as -50.
        m_plugIn->MidiEvent({event->time, uint8_t(event->status & 0xF0), uint8_t(event->status & 0x0F), event->data1,
            event->data2, float(int8_t(event->data3))});
    }
}

Long MDPlugTovel::Prime()
{
    // reset() calls this while no thread processes the node. Sound that survives it is left to
    // runOutTail.
    if (m_plugIn)
        m_plugIn->Prime();
    if (nodeTwin)
        nodeTwin->Prime();
    return 0;
}

void MDPlugTovel::TouchMemory()
{
    if (m_plugIn)
        m_plugIn->TouchMemory();
}

void MDPlugTovel::SetTempo(float tempo)
{
    if (nodeTwin)
        nodeTwin->SetTempo(tempo);
    if (m_plugIn)
        m_plugIn->SetTempo(tempo);
}

Long MDPlugTovel::GetRegionGate() { return m_plugIn ? m_plugIn->GetRegionGate() : 0; }

Long MDPlugTovel::Idle()
{
    if (!m_plugIn)
        return 0;
    m_plugIn->Idle();
    // Gives 1 while the load is below 100, and 0 from there on or without a plug-in.
    return !(m_plugIn->GetIdleLoad() >= 100);
}

void MDPlugTovel::SetFreezeBypass()
{
    if (m_plugIn)
        m_plugIn->SetFreezeBypass();
    MDPlug::SetFreezeBypass();
}

void MDPlugTovel::DelFreezeBypass()
{
    // The plug-in is told first, as clearing the flag can let real-time threads process it again
    // at once.
    if (m_plugIn)
        m_plugIn->DelFreezeBypass();
    MDPlug::DelFreezeBypass();
}

void MDPlugTovel::BusPlacementChanged()
{
    // The base class's field onBus must be up to date before this is called.
    if (m_plugIn)
        m_plugIn->SetOnBus(onBus != 0);
}

// ---- Other machines

void* MDPlugTovel::GetNodeDataSource()
{
    // Without a plug-in the caller gets the standard source instead of null.
    return m_plugIn ? m_plugIn->GetNodeDataSource() : KxDSPPlugIn::GetStdGUIDataSource();
}

void MDPlugTovel::SetNodeDataSource(Long kind, void* source)
{
    // Sources of other kinds are ignored.
    if (kind == 1 && m_plugIn)
        m_plugIn->SetNodeDataSource(source);
}

void MDPlugTovel::SetNodeProcessing(bool remote)
{
    if (m_plugIn)
        m_plugIn->SetNodeProcessing(remote);
}

void MDPlugTovel::HostHookA(Long value)
{
    if (m_plugIn)
        m_plugIn->HostHookA(value);
}

void MDPlugTovel::HostHookB(Long value)
{
    if (m_plugIn)
        m_plugIn->HostHookB(value);
}

float MDPlugTovel::HostQueryFloat(Long value) { return m_plugIn ? m_plugIn->HostQueryFloat(value) : 1.0F; }

// ---- The host's services

std::unique_ptr<KxDSPSoundFile> MDPlugTovel::OpenSoundFile(const std::string& path, double sampleRate)
{
    return openSoundFile(path, sampleRate);
}

std::string MDPlugTovel::WriteSoundFile(
    double sampleRate, Long channels, int64_t frames, const SoundSupply& supply)
{
    auto path = writeSoundFile(sampleRate, channels, frames, supply);
    // AutosavedSounds hears of the file as soon as it is written, and again through
    // SoundFileIsStored.
    AutosavedSounds::fileWasWritten(path);
    return path;
}

void MDPlugTovel::SoundFileIsStored(const std::string& path) { AutosavedSounds::fileIsStored(path); }

void MDPlugTovel::SoundFileFails(const std::string& path)
{
    // An empty path selects the message without a file name. For "/Loops/Take.wav" the other
    // message names "Take.wav" and "/Loops".
    const std::filesystem::path file(path);
    if (path.empty())
        CMDPelionInterface::MDalert(kMsgLoopNotSaved);
    else
        CMDPelionInterface::MDalert(kMsgSoundFileFails, file.filename().string(), file.parent_path().string());
}

bool MDPlugTovel::isHeard() const
{
    // The node must be in a stream. One side with a gain above 0 is enough.
    const auto& volume = stream->mainOutput().volume;
    return volume.gainLeft > 0 || volume.gainRight > 0;
}

float MDPlugTovel::GetTuningReference() { return CMDPelionInterface::GlobalTuningReference(); }
float MDPlugTovel::GetChannelAngle(TAudioBusFormat format, Long index) { return AngleForChannel(format, index); }
MDAudioDataProvider* MDPlugTovel::CreateAudioDataProvider(const CFileRef& file)
{
    // The caller takes over the provider and must delete it.
    return FileAudioData::make(file).release();
}
CFileRef* MDPlugTovel::CopyProjectFolder() { return CMDPelionInterface::CopyProjectFolderPath(); }

Long MDPlugTovel::GetChannelSlot(TAudioBusFormat format, Long index)
{
    // An index outside the format gives slot 0, so GetChannelLabelFor then returns the label of
    // that slot.
    return index >= 0 && index < channelCount(format) ? channelOrder(format)[size_t(index)] : 0;
}

const char* MDPlugTovel::GetChannelLabelFor(TAudioBusFormat format, Long index)
{
    return GetChannelLabel(GetChannelSlot(format, index));
}

Long MDPlugTovel::OpenFileDialog(
    Long type, Long options, const char* prompt, FileFilter filter, void* context, CFileRef* chosen)
{
    return CMDPelionInterface::DSPFileOpenDialog(type, options, prompt, filter, context, chosen);
}

bool MDPlugTovel::SaveFileDialog(Long type, const char* prompt, CFileRef* chosen)
{
    return CMDPelionInterface::FileSaveDialog(type, prompt, chosen);
}

intptr_t MDPlugTovel::SamplerAccess(SamplerRequest request, void* instrument, void* object, void* value)
{
    // The request decides what the untyped pointers mean; the instrument must point to a
    // CSamplerInst.
    return accessSamplerObjects(request, static_cast<CSamplerInst*>(instrument), object, value);
}
