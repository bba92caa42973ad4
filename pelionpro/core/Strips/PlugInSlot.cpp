/*
 * Keeps a plug-in's saved data and its running instance in step. load() creates the instance from
 * the data, data() reads the current settings back, and unload() stores them before it destroys
 * the instance, so that the next load() starts from them. What a song or loop was playing is set
 * aside in m_playing across that gap, until playOn() hands it to the new instance or releases it.
 * For samplers, choose() and waitFor() ask for an instrument file, and instrumentCame() completes
 * the change once the file is there or has failed.
 */
#include "pelionpro/core/Strips/PlugInSlot.h"

#include <algorithm>
#include <utility>

#include "frameworks/KxAudioUnitSupport/Instance.h"
#include "frameworks/KxDSP/KxDSPDataSources.h"
#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/PlugInSettings.h"
#include "kxaudioengine/Engine/PlugIns/MDPlugTovel.h"
#include "kxaudioengine/Sampler/MDSampler.h"
#include "pelionpro/core/Engine/EngineMessages.h"
#include "pelionpro/core/Files/UsedFiles.h"
#include "pelionpro/core/PlugIns/SlotEditing.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Time/Transport.h"
#include "platform/base/SpareMemory.h"
#include "platform/base/SpareThreads.h"

namespace pelion {

namespace {

// Returns the chosen configuration of an effect if it fits, otherwise the first one that keeps the number of channels,
// otherwise the first one that increases it; -1 if there is none.
int32_t configurationFor(const PnPlugInRecord& record, int32_t chosen, int32_t inputs, bool mayWiden)
{
    const auto& all = record.configurations;
    const auto fits = [&](const auto& one) {
        return one.inputs == inputs
            && (one.outputs == inputs || (mayWiden && one.outputs > inputs && one.outputs <= 2));
    };
    // A choice of -1 becomes a huge number in the cast and fails the size test, so it is never
    // used as an index.
    if (size_t(chosen) < all.size() && fits(all[size_t(chosen)]))
        return chosen;
    // Equal widths are searched for first: with one input, a 1-in, 1-out entry wins over a 1-in,
    // 2-out entry that is listed before it.
    auto found = std::ranges::find_if(all, [&](const auto& one) { return fits(one) && one.outputs == inputs; });
    if (found == all.end())
        found = std::ranges::find_if(all, fits);
    return found == all.end() ? -1 : int32_t(found - all.begin());
}

// How the transport knows the song that a plug-in plays.
const void* leaderOf(CPlugIn& plugIn) { return static_cast<const CHost*>(dynamic_cast<MDPlugTovel*>(&plugIn)); }

}  // namespace

PlugInSlot::PlugInSlot(PlugInData data) : m_data(std::move(data)) {}

PlugInSlot::~PlugInSlot()
{
    // The editing object was made from the plug-in, so it goes while the plug-in still exists.
    m_editing = nullptr;
    // After playOnInPlaceOf(), m_playing is empty and has to stay so. A new snapshot here would
    // make the code below report a loop as gone that plays on in the other slot.
    if (!m_playsElsewhere)
        keepPlaying();
    // A state that is still here was not picked up by playOn(), so its lead, its metronome count
    // and its loop have to be given back to the clock.
    if (m_playing && m_playing->clock) {
        m_playing->clock->endLead(m_playing->leader, {});
        if (m_playing->state.needsMetronome)
            m_playing->clock->removeSongWithMetronome();
        m_playing->clock->changeLoop(m_playing->state.loop, KxDSPSongClock::Loop::Gone);
    }
    if (m_live)
        m_engine->DisposePlug(&m_live->node);
}

void PlugInSlot::keepPlaying()
{
    // The first snapshot wins. unload() and the destructor call this again, and by then data() may
    // have stopped the loop.
    if (const auto* loop = loopPlugIn(); loop && !m_playing)
        m_playing = {loop->playing(), leaderOf(*plugIn()), static_cast<MDPlugTovel*>(plugIn())->songClock};
}

bool PlugInSlot::load(CDriver& engine, int32_t channels, bool mayWiden)
{
    auto& runtime = PnRuntime::shared();
    const int32_t place = runtime.catalogue.find(m_data);
    if (place < 0)
        return false;
    const auto& record = *runtime.catalogue.at(place);
    const Long inputs = record.isInstrument ? 0 : channels;
    // An effect without a fitting configuration gets -1, which is still passed to the engine. Its
    // number of outputs is then taken to be that of its inputs.
    const int32_t configuration =
        record.isInstrument ? m_data.configuration : configurationFor(record, m_data.configuration, channels, mayWiden);
    m_inputChannels = channels;
    m_outputChannels =
        record.isInstrument || configuration < 0 ? channels : record.configurations[size_t(configuration)].outputs;
    lv2::Instance::endOthers();  // those of a concert that was just closed, or of the former engine, make room
    // 128 * 2^20 = 134,217,728 bytes. Only a slot that was not loaded before has to pass this
    // test, but spare threads are required in both cases.
    constexpr int64_t mostOfPlugIn = 128 << 20;
    CPlugIn* plugIn = nullptr;
    // What was loaded before the engine began anew still has room.
    const Long error = (m_wasLoaded || hasSpareMemory(mostOfPlugIn)) && hasSpareThreads()
        ? engine.NewPlug(&plugIn, runtime.catalogue.prototype(place), inputs, m_outputChannels, configuration)
        : engineError::kPlugInOutOfMemory;
    // A lack of threads also arrives here, as the test above reports it with the same code.
    if (error == engineError::kPlugInOutOfMemory)
        showAlertOnce(
            "There is not enough memory for all plug-ins. The concert plays without the others, and keeps their "
            "settings. Close other programs, and open it again.");
    else if (error != 0 && !m_data.settings.empty())  // the user is told of a new one when it is chosen
        showAlertAbout(m_data.name, "The plug-in \"%@\" cannot be loaded.", {m_data.name});
    if (error != 0)
        return false;
    m_engine = &engine;
    m_live = std::make_unique<LivePlugIn>(*plugIn);
    // Without settings, the file is chosen anew, so that the instrument's own settings apply. With
    // settings, the file is only requested, and restore() below supplies the sound.
    if (takesInstruments() && !m_data.instrumentPath.empty()) {
        if (m_data.settings.empty())
            choose(m_data.instrumentPath);  // the instrument was chosen earlier, but had not been loaded
        else
            waitFor(m_data.instrumentPath);
    }
    // Rejected settings do not make the load fail. The alert is left out once the slot has been
    // loaded and unloaded before, as the user has seen it then.
    if (!restore(m_data)) {
        m_soundInstead = soundNow();
        if (!m_wasLoaded)
            showAlert(
                "The plug-in \"%@\" could not take its settings. They are kept until you change it.", {m_data.name});
    }
    m_editing = std::make_unique<SlotEditing>(*plugIn);
    return true;
}

void PlugInSlot::unload()
{
    if (!m_live)
        return;
    m_editing = nullptr;
    m_wasLoaded = true;
    // This has to come before data(), which can stop a loop.
    keepPlaying();
    // The position is dropped here, whereas playOnInPlaceOf() hands it on with the rest of the
    // state.
    if (m_playing)
        m_playing->state.position.reset();
    // data() needs the live plug-in, and compares its sound with m_soundInstead, so both must
    // outlast this call.
    m_data = data();
    m_soundInstead.reset();
    m_engine->DisposePlug(&m_live->node);
    m_live = nullptr;
    m_engine = nullptr;
}

void PlugInSlot::findSounds(const std::function<std::string(const std::string& path)>& present)
{
    replaceSounds(m_data, present);
}

void PlugInSlot::playOn(Transport& transport)
{
    // Moving the state out makes a second call do nothing, and keeps the destructor from giving
    // back what the transport has already taken over.
    const auto before = std::exchange(m_playing, {});
    if (!before)
        return;
    auto* loop = loopPlugIn();
    // After unload(), the former leader is the address of a plug-in that no longer exists. It only
    // identifies the song and must not be dereferenced.
    transport.replaceLeader(before->leader, loop ? leaderOf(*plugIn()) : nullptr);
    if (loop)
        loop->playOn(before->state);
    else if (before->state.needsMetronome)
        transport.removeSongWithMetronome();
    else
        transport.changeLoop(before->state.loop, KxDSPSongClock::Loop::Gone);
}

void PlugInSlot::playOnInPlaceOf(PlugInSlot& before, Transport& transport)
{
    // The state moves to this slot, and the flag keeps the destructor of `before` from taking
    // another snapshot, so that only one slot answers to the clock for the song.
    before.keepPlaying();
    m_playing = std::exchange(before.m_playing, {});
    before.m_playsElsewhere = true;
    playOn(transport);
}

LoopPlugIn* PlugInSlot::loopPlugIn() const
{
    // An unloaded slot needs no test of its own, because a dynamic_cast of null gives null.
    const auto* node = dynamic_cast<MDPlugTovel*>(plugIn());
    return node ? dynamic_cast<LoopPlugIn*>(node->plugIn()) : nullptr;
}

PlugInData PlugInSlot::data() const
{
    PlugInData data = m_data;
    CPlugIn* node = plugIn();
    if (!node)
        return data;
    if (!m_chosenInstrument.empty()) {
        // The instrument's own settings will be used.
        data.settings.clear();
        data.values.clear();
        data.instrumentPath = data.settingPath = m_chosenInstrument;
        return data;
    }
    // While the plug-in still has the sound with which it replaced the rejected settings, those in
    // m_data are returned. If nothing was rejected, m_soundInstead is empty and compares unequal
    // to any sound, so the current one is used.
    if (auto sound = soundNow(); sound != m_soundInstead) {
        data.settings = std::move(sound.settings);
        data.values = std::move(sound.values);
    }
    if (const auto path = PnRuntime::shared().instruments.pathPlayedBy(*node))
        data.instrumentPath = *path;
    return data;
}

// The plug-in must be loaded. Values are collected only if it has no settings, in the order in
// which apply() expects them: control 1 comes first.
PlugInSlot::Sound PlugInSlot::soundNow() const
{
    CPlugIn& node = *plugIn();
    Sound sound;
    sound.settings = settingsOf(node);
    for (Long control = 1; sound.settings.empty() && control <= node.PlugInfo(kInfoControlCount); ++control)
        sound.values.push_back(node.GetControlValue(short(control)));
    return sound;
}

bool PlugInSlot::takeSetting(const PlugInData& setting, const std::string& path)
{
    if (!setting.isSamePlugIn(m_data))
        return false;
    // Bare values are refused if the plug-in has settings of its own, as in apply(), but before
    // any instrument file is opened.
    if (m_live && setting.settings.empty() && setting.instrumentPath.empty() && plugIn()->GetSettings(nullptr) > 0)
        return false;
    if (!setting.instrumentPath.empty())
        PnRuntime::shared().instruments.open(setting.instrumentPath);
    if (m_live && !restore(setting))
        return false;
    // m_data changes only from here on, so a setting that the plug-in has rejected leaves the
    // slot's data as they were.
    m_soundInstead.reset();
    m_data.settings = setting.settings;
    m_data.values = setting.values;
    m_data.instrumentPath = setting.instrumentPath;
    m_data.settingPath = path;
    if (takesInstruments()) {
        m_chosenInstrument.clear();
        m_failedInstrument.clear();
        // The bypass is lifted first, and waitFor() sets it again if the file is not there and the
        // sampler plays nothing else.
        static_cast<MDSampler*>(plugIn())->DelFreezeBypass();
        if (!setting.instrumentPath.empty())
            waitFor(setting.instrumentPath);
    }
    return true;
}

bool PlugInSlot::takeOver(const PlugInData& other)
{
    if (!m_live || !other.isSamePlugIn(m_data) || other.configuration != m_data.configuration)
        return false;
    // The comparison uses data() rather than m_data, whose settings can be outdated while the
    // plug-in is loaded.
    if (other == data())
        return true;
    if (!takesInstruments()) {
        if (!takeSetting(other, other.settingPath))
            return false;
        // takeSetting() does not copy this field.
        m_data.unknown = other.unknown;
        return true;
    }
    // A sampler is only switched in place if its instrument is already there and the data contain
    // settings. Otherwise the caller has to recreate it.
    const bool isThere = other.instrumentPath.empty() || PnRuntime::shared().instruments.indexOf(other.instrumentPath);
    if (!isThere || other.settings.empty())
        return false;
    m_chosenInstrument.clear();
    m_failedInstrument.clear();
    m_soundInstead.reset();
    m_data = other;
    restore(other);
    static_cast<MDSampler*>(plugIn())->DelFreezeBypass();
    return true;
}

bool PlugInSlot::apply(const PlugInData& data)
{
    CPlugIn& node = *plugIn();
    if (data.settings.empty()) {
        // Only plug-ins without settings are stored so. Somebody else's concert could have a looper record with it, or
        // a sampler play the instruments of the concert before by their numbers, and the project would take these
        // along.
        if (!data.values.empty() && node.GetSettings(nullptr) > 0)
            return false;
        // Momentary parameters are not restored, as they trigger actions.
        for (size_t i = 0; i < data.values.size(); ++i) {
            // Controls are numbered from 1, so values[0] belongs to control 1.
            const auto control = short(i + 1);
            if (!(node.GetControlFlags(control) & ControlFlag::Momentary))
                node.SetControlValue(control, data.values[i]);
        }
        return true;
    }
    // Plug-ins identify settings by their header, which they read without knowing the size.
    constexpr size_t longestHead = 64;
    // The copy is padded with zeros so that reading the header stays within it: 10 bytes grow to
    // 64, while SetSettings() is still told 10.
    auto whole = data.settings;
    whole.resize(std::max(whole.size(), longestHead));
    return node.SettingsCompatible(whole.data()) && node.SetSettings(whole.data(), Long(data.settings.size()), 0) == 0;
}

bool PlugInSlot::isPlaying() const { return m_live && plugIn()->PlugInfo(kInfoStillSounds) > 0; }

bool PlugInSlot::isRecording() const
{
    const auto* loop = loopPlugIn();
    return loop && loop->isRecording();
}

bool PlugInSlot::takesAudioFiles() const
{
    return m_live && m_data.typeCode == kPnPlayback && m_data.makerCode == MDPlugTovel::kMakerCode;
}

// ---- Instruments ---------------------------------------------------------------------------------------------------

bool PlugInSlot::takesInstruments() const { return dynamic_cast<MDSampler*>(plugIn()) != nullptr; }

void PlugInSlot::playInstrument(const std::string& path)
{
    // Forgetting the failure lets instrumentCame() report it again if the user retries the same
    // damaged file.
    m_failedInstrument.clear();
    PnRuntime::shared().instruments.open(path, true);
    choose(path);
}

std::string PlugInSlot::instrumentPath() const
{
    if (!m_chosenInstrument.empty() || !plugIn())
        return m_chosenInstrument;
    // The stored path stands in while the sampler does not play any instrument yet.
    return PnRuntime::shared().instruments.pathPlayedBy(*plugIn()).value_or(m_data.instrumentPath);
}

const std::string& PlugInSlot::triedPath() const
{
    return !m_chosenInstrument.empty() ? m_chosenInstrument
        : !m_failedInstrument.empty()  ? m_failedInstrument
                                       : m_data.settingPath;
}

void PlugInSlot::choose(const std::string& path)
{
    // This must be set before instrumentCame(), which recognizes a chosen file by comparing the
    // path with it.
    m_chosenInstrument = path;
    auto& instruments = PnRuntime::shared().instruments;
    instruments.open(path);  // also if it is there without all its samples
    if (instruments.indexOf(path))
        instrumentCame(path);
    else
        waitFor(path);
}

// Starts loading the sampler's instrument. Silences a sampler without another instrument, as it would play a sine.
void PlugInSlot::waitFor(const std::string& path)
{
    auto& instruments = PnRuntime::shared().instruments;
    instruments.open(path);
    if (!instruments.indexOf(path) && !instruments.pathPlayedBy(*plugIn()))
        static_cast<MDSampler*>(plugIn())->SetFreezeBypass();
}

bool PlugInSlot::instrumentCame(const std::string& path)
{
    const bool isChosen = path == m_chosenInstrument;
    // The stored instrument counts only while no other is chosen, so a late arrival cannot
    // displace the user's newer choice.
    const bool isStored = m_chosenInstrument.empty() && path == m_data.instrumentPath;
    if (!takesInstruments() || (!isChosen && !isStored))
        return false;
    auto& instruments = PnRuntime::shared().instruments;
    const auto index = instruments.indexOf(path);
    if (index && isChosen) {
        m_chosenInstrument.clear();
        m_data.settingPath = path;
        // The control takes the index plus one: index 4 is sent as 5.
        plugIn()->SetControlValue(kControlInstrument, *index + 1);  // also applies the instrument's own settings
    } else if (index && !instruments.pathPlayedBy(*plugIn())) {
        // The settings were restored before their instrument was there, so they are applied once
        // more. A sampler that already plays an instrument is left alone.
        restore(data());
    }
    // If the chosen file has failed but another instrument plays, the choice is dropped and that
    // one goes on. If none plays, the path is kept.
    if (index || instruments.pathPlayedBy(*plugIn())) {
        m_chosenInstrument.clear();
        static_cast<MDSampler*>(plugIn())->DelFreezeBypass();
    }
    // The exchange runs only after a failure. If the same path fails twice in a row, the result is
    // true, then false.
    return !index && std::exchange(m_failedInstrument, path) != path;
}

bool PlugInSlot::restore(const PlugInData& data)
{
    auto& instruments = PnRuntime::shared().instruments;
    // The path is provided only for the duration of apply(), and is reset even if the settings are
    // rejected.
    instruments.restoredPath = data.instrumentPath;
    const bool isTaken = apply(data);
    instruments.restoredPath.reset();
    return isTaken;
}

}  // namespace pelion
