/*
 * Keeps a project's strips, turns them into data to save and builds them again from such data.
 * setData() empties the project, then makes each strip with create() and gives it its content with
 * fill(). A strip has two parts: a Strip in m_strips for the main thread, and a LiveStrip that
 * other threads find through m_live. The LiveStrip stays when the strip is removed and is used
 * again for the next one with that number. create() and remove() change m_strips under the MIDI
 * lock, together with m_sound, which is null while nothing is played.
 */
#include "pelionpro/core/Project/PnProject.h"

#include <algorithm>

#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/PlugIns/SlotEditing.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Tuning/SamplerTuning.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/MovedFiles.h"

using namespace pelion;

PnProject::PnProject() : m_soloRouting(engineAccess::passes()) { PnRuntime::shared().projects.push_back(this); }

PnProject::~PnProject()
{
    // Comes first because clear() restores the state it finds: an active project would be switched
    // on again while it is being destroyed.
    setActiveProject(false);
    clear();
    auto& runtime = PnRuntime::shared();
    std::erase(runtime.projects, this);
    if (runtime.activeProject == this)
        runtime.activeProject = nullptr;
}

// ---- Data -----------------------------------------------------------------------------------------------------------

std::string PnProject::storedPath(const std::string& file) const
{
    const auto known = copies.find(file);
    if (known == copies.end())
        return presentPath(file);
    const auto& copy = known->second.path;
    // The added slash keeps a neighbour out: for the concert /a/Set, the file /a/Set2/x.wav does
    // not match.
    if (copy.starts_with(path + '/'))
        return copy;  // in the concert itself, which may just be being written
    if (known->second.isOutdated && isThere(presentPath(file)))
        return presentPath(file);  // for a backup copy of a concert that was not saved since
    // A copy outside the concert lies one folder below the project folder, so the parent of its
    // folder is compared. With an error code, equivalent() returns false instead of throwing, and
    // the original is considered.
    const auto folderOfCopies = std::filesystem::path(copy).parent_path();
    std::error_code error;
    const bool isCopyThere = isThere(copy);
    // The folder of another project may be inside this concert's folder.
    if (isCopyThere && std::filesystem::equivalent(folderOfCopies.parent_path(), ProjectFolder(path).path, error))
        return copy;
    const auto original = presentPath(file);
    // A copy in some other project's folder is the last resort, used only if the original is gone.
    // If both are missing, the original's path is kept.
    return isCopyThere && !isThere(original) ? copy : original;
}

ProjectData PnProject::data(bool isBackup) const
{
    PnRuntime::shared().lv2PlugIns.concertFolder = path;
    ProjectData data {song, {}, m_unknown, interfaceSettings, {}};
    // Meter and tuning are kept outside `song` while the project is open, so they are put back
    // here.
    data.song.meter = transport.meter;
    data.song.tuning = tuning.get();
    for (const auto& [instance, strip] : m_strips) {
        auto& saved = data.strips.emplace_back(dataOf(*strip));
        // Values that the strip has lent are replaced by its own, except in a backup, which keeps
        // what is heard.
        if (!isBackup)
            saved.values = strip->live.withOwnValues(saved.values);
    }
    return data;
}

bool PnProject::setData(ProjectData data, const std::function<bool()>& isCancelled)
{
    clear();
    song = data.song;
    // A tempo out of range becomes the default in `song`, too. An invalid meter is corrected in
    // the transport, from which data() takes it.
    if (!PnIsTempo(song.tempo))
        song.tempo = SongData().tempo;
    transport.tempo = song.tempo;
    transport.meter = PnIsMeter(song.meter) ? song.meter : PnMeter();
    applyTempo();
    tuning.set(song.tuning);
    m_unknown = std::move(data.unknown);
    interfaceSettings = std::move(data.interfaceSettings);
    originals = std::move(data.originals);
    for (auto& strip : data.strips) {
        if (isCancelled && isCancelled()) {
            // Also removes the strips made so far, so a cancelled project is empty rather than
            // half loaded.
            clear();
            return false;
        }
        // create() returns null for a number that occurs twice or is beyond the limit; the data of
        // that strip are then left out.
        if (Strip* made = create(PnTypeOfInstance(strip.instance), PnIndexOfInstance(strip.instance)))
            fill(*made, std::move(strip));
    }
    // create() updates the solo before fill() brings the strip's values, so the last strip needs
    // this.
    updateSolo();
    return true;
}

// Removes the strips while the project is inactive, then restores its state, so an active project
// stays active but empty. The path is kept, as PnDocumentOpen() sets it before it comes here
// through setData().
void PnProject::clear()
{
    const bool wasActive = m_isActive;
    setActiveProject(false);
    // remove() erases the entry, so each round starts from the first one again instead of holding
    // an iterator.
    while (!m_strips.empty())
        remove(m_strips.begin()->first);
    song = {};
    copies.clear();
    originals.clear();
    knownFiles = {};
    foundPlaces.clear();
    chosenFiles.clear();
    transport.tempo = song.tempo;
    transport.meter = song.meter;
    m_unknown.clear();
    interfaceSettings.clear();
    setActiveProject(wasActive);
}

// ---- Strips ---------------------------------------------------------------------------------------------------------

namespace {

// Closes the plug-ins' own windows, which can take some time.
void closeWindows(const Strip& strip)
{
    for (const auto& slot : strip.plugInSlots) {
        if (slot && slot->editing())
            slot->editing()->closeWindow();
    }
}

}  // namespace

Strip* PnProject::find(int32_t instance) const
{
    const auto found = m_strips.find(instance);
    return found == m_strips.end() ? nullptr : found->second.get();
}

PlugInSlot* pelion::slotAt(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const Strip* strip = document ? document->find(instance) : nullptr;
    return strip && slot >= 0 && slot < kPnNumSlots ? strip->plugInSlots[size_t(slot)].get() : nullptr;
}

LiveStrip* PnProject::live(int32_t instance) const
{
    const auto type = size_t(PnTypeOfInstance(instance));
    const auto index = size_t(PnIndexOfInstance(instance));
    // A negative type becomes a huge size_t and fails the check. The index can be up to 65535, so
    // it is checked against the 256 places as well.
    return type < m_live.size() && index < kMostStrips ? m_live[type][index].load() : nullptr;
}

Strip* PnProject::create(int32_t type, int32_t index)
{
    if (index < 0 || index >= PnStripLimit(type) || find(PnInstance(type, index)))
        return nullptr;
    const auto hearsSource = [](const auto& entry) { return entry.second->hearsSource(); };
    const int32_t instance = PnInstance(type, index);
    auto& live = m_live[size_t(type)][size_t(index)];
    // Made once per number and owned by m_liveStrips until the project is deleted, so a pointer
    // that another thread got from live() outlasts the strip.
    if (!live) {
        m_liveStrips.push_back(std::make_unique<LiveStrip>(type));
        live = m_liveStrips.back().get();
    }
    auto strip = std::make_unique<Strip>(instance, *live);
    // Strips that hear a source are counted over all types. This one is not in m_strips yet and is
    // simply dropped if there are too many.
    if (strip->hearsSource() && std::ranges::count_if(m_strips, hearsSource) >= PnStripLimit(type))
        return nullptr;
    // The LiveStrip may come from a removed strip, so its old events, values and loans are cleared
    // before `exists` is set.
    strip->live.forgetEvents();
    strip->live.setValues({});
    strip->live.forgetLoans();
    strip->live.panLaw = song.panLaw;
    strip->live.isActive = true;
    strip->live.setCutOff(false, nullptr);
    strip->live.numChannels = strip->settings.numChannels;
    strip->live.exists = true;
    if (strip->isSource() && type != kPnTunerStrip)
        strip->settings.output = { PnStripOutput::Outputs, 0 };

    // Taken only after the strip has been built, and held to the end, so that the map and the
    // sound change together.
    const MidiLock lock;
    Strip& made = *(m_strips[instance] = std::move(strip));
    if (m_sound)
        m_sound->add(made);
    updateSolo();
    if (made.isInput())
        updateFeedbackWatches();
    return &made;
}

void PnProject::remove(int32_t instance)
{
    Strip* strip = find(instance);
    if (!strip)
        return;
    // Done before the lock is taken, as MIDI would otherwise wait for the windows.
    closeWindows(*strip);
    const MidiLock lock;
    m_feedbackWatches.erase(instance);
    if (m_sound)
        m_sound->remove(*strip);
    // The sound has let go of the strip by now, so its plug-ins can be taken out.
    for (size_t slot = 0; slot < strip->plugInSlots.size(); ++slot)
        take(*strip, slot);
    strip->live.exists = false;
    // Noted now, as erase() destroys the strip.
    const bool wasProtected = strip->isFeedbackProtected;
    // Keys are stored by index alone; without this, the next instrument strip with this index
    // would find the old ones.
    if (strip->isInstrument())
        SamplerTuning::shared().keys.clear(PnIndexOfInstance(instance));
    m_strips.erase(instance);
    updateSolo();
    if (wasProtected)
        updateFeedbackWatches();
}

void PnProject::fill(Strip& strip, StripData data)
{
    strip.unknown = std::move(data.unknown);
    strip.live.takeValues(data.values);
    // Called before the settings are overwritten, while the strip still has its previous number of
    // channels to compare with.
    setNumChannels(strip, data.settings.numChannels);
    strip.settings = data.settings;
    for (size_t slot = 0; slot < strip.plugInSlots.size(); ++slot) {
        auto& plugIn = data.plugInSlots[slot];
        // If the plug-in already there accepts the new data, it plays on. Otherwise setPlugIn()
        // replaces it, or empties the slot if the data have none.
        if (plugIn && strip.plugIn(slot) && strip.plugInSlots[slot]->takeOver(*plugIn)) {
            addFilesOf(*plugIn, knownFiles);
            // The plug-in stays, so it must be told the bypass state of the new settings.
            strip.plugIn(slot)->SetControlValue(0, strip.isBypassed(slot));
        } else if (plugIn || strip.plugInSlots[slot]) {
            setPlugIn(strip, slot, std::move(plugIn));
        }
    }
    // The settings already hold these values; the setters are called to bring sends, input and
    // output to the engine.
    for (size_t send = 0; send < strip.settings.sends.size(); ++send)
        setSend(strip, send, strip.settings.sends[send]);
    setInput(strip, strip.settings.input);
    setOutput(strip, strip.settings.output);
    // Without a sound there is no engine to apply the levels to.
    if (m_sound)
        strip.live.applyLevels(*PnRuntime::shared().audio.engine());
}
