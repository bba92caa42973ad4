// The files of sampler instruments: lists them, and makes new ones of the user's recordings.
#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>
#include <iterator>
#include <map>
#include <optional>
#include <ranges>
#include <regex>
#include <set>

#include "kxaudioengine/Sampler/MDSampler.h"
#include "kxaudioengine/Sampler/Samples/RootKeyOfName.h"
#include "kxaudioengine/Sampler/Samples/SampleSearch.h"
#include "kxfiles/Source/CAudioFileIO.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/PlugIns/SortByName.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/FilesBelow.h"
#include "platform/base/Folders.h"
#include "platform/base/HangingDisks.h"

using namespace pelion;
using std::filesystem::path;

namespace {

constexpr const char* kInstrumentExtension = ".ovt";

path instrumentFolder(const path& all, const PnPlugInRecord& sampler)
{
    return sampler.isForCategory ? all / sampler.menuName : all;
}

// Also in the folders below. In the library, they can stand among very many samples.
std::vector<std::string> instrumentsIn(const path& folder, size_t mostItems = 1'000'000)
{
    const auto files = filesBelow(folder, {.extension = kInstrumentExtension, .mostItems = mostItems});
    return {files.begin(), files.end()};
}

constexpr int8_t kUnknownKey = 0;
constexpr int8_t kMiddleC = 60;
constexpr int8_t kFirstKey = 36;  // of sounds without a root key: the bass drum of General MIDI
constexpr int8_t kHighestKey = 127;
constexpr int8_t kHighestVelocity = 127;
constexpr int kLowestKeyInNames = 21;  // see rootKeyOfName()

bool isShorterThan(int seconds, const CSamplerFile& sample)
{
    return sample.data.length / seconds < sample.data.sampleRate;
}

// A hit plays on when its key is let go, as those of drum pads are at once. Longer sounds, such as rain, end with it.
bool isHit(const CSamplerFile& sample) { return isShorterThan(10, sample); }

// The highest sample from a frame on, within three seconds.
float peakFrom(int64_t frame, CAudioFileIO& file)
{
    constexpr int64_t kSeconds = 3, kHighestRate = 192'000;  // a file can name any sample rate
    constexpr int kSamplesAtOnce = 1 << 16;
    const auto& info = file.info();
    const int channels = std::max<int>(info.numChannels, 1);
    const int atOnce = std::max(kSamplesAtOnce / channels, 1);
    const auto end =
        std::min(int64_t(info.numFrames), frame + kSeconds * std::min<int64_t>(info.sampleRate, kHighestRate));
    std::vector<float> samples(size_t(atOnce) * size_t(channels));
    float peak = 0;
    for (; frame < end; frame += atOnce) {
        if (file.Read(samples.data(), int32_t(frame), int32_t(std::min<int64_t>(atOnce, end - frame))) != kFileOk)
            return 0;
        for (const float sample : samples)
            peak = std::max(peak, std::abs(sample));
    }
    return peak;
}

struct Peaks {
    explicit Peaks(CAudioFileIO& file)
        : atBeginning(peakFrom(0, file)), nearEnd(peakFrom(int64_t(file.info().numFrames) * 9 / 10, file))
    {
    }
    float atBeginning = 0;  // where the hammer, pick or bow strikes
    float nearEnd = 0;      // in the last tenth
};

// A file for a new instrument. To open a long compressed one takes a while, as its packets are counted. So each is
// opened once, and its peaks are measured at once, even if they may not be needed.
class Sound {
public:
    explicit Sound(const std::string& path) : m_path(path)
    {
        CAudioFileIO file(CFileRef(path.c_str()), CFileIO::kReadOnly);
        m_info = file.info();
        m_isSound =
            file.isOpen() && m_info.readError == 0 && !m_info.isRaw && m_info.numFrames > 0 && m_info.numChannels > 0;
        if (m_isSound && m_info.isCompressed)
            m_peaks.emplace(file);
    }
    // Otherwise it is no sound, or cannot be read.
    bool isSound() const { return m_isSound; }
    const AudioFileInfo& info() const { return m_info; }
    const Peaks& peaks()
    {
        if (!m_peaks) {
            CAudioFileIO file(CFileRef(m_path.c_str()), CFileIO::kReadOnly);
            m_peaks.emplace(file);
        }
        return *m_peaks;
    }
    // Whether its end is much softer, unlike that of a note which is held.
    bool diesAway()
    {
        constexpr float kMuchSofter = 0.2F;
        return peaks().nearEnd < kMuchSofter * peaks().atBeginning;
    }

private:
    std::string m_path;
    AudioFileInfo m_info;
    bool m_isSound = false;
    std::optional<Peaks> m_peaks;
};

using Sounds = std::map<std::string, Sound>;  // by path
using SoundsOfZones = std::map<const CSamplerZone*, Sound*>;

// Recordings of one key share its velocities: as their files say, or else the loudest one above. One alone has them
// all.
void shareVelocities(std::vector<CSamplerZone*> zones, const SoundsOfZones& sounds)
{
    const auto lowOf = [](const CSamplerZone* zone) { return int(zone->data.velocityLow); };
    std::ranges::stable_sort(zones, {}, lowOf);
    if (std::ranges::adjacent_find(zones, {}, lowOf) != zones.end()) {
        std::ranges::stable_sort(
            zones, {}, [&](const CSamplerZone* zone) { return sounds.at(zone)->peaks().atBeginning; });
        for (size_t i = 0; i < zones.size(); ++i)
            zones[i]->data.velocityLow = int8_t(1 + i * kHighestVelocity / zones.size());
    }
    for (size_t i = 0; i < zones.size(); ++i) {
        auto& own = zones[i]->data;
        own.velocityLow = i == 0 ? int8_t(0) : own.velocityLow;
        own.velocityHigh = i + 1 < zones.size() ? int8_t(lowOf(zones[i + 1]) - 1) : kHighestVelocity;
        own.flags = uint8_t(zones.size() > 1 ? own.flags | kZoneVelocityOn : own.flags & ~kZoneVelocityOn);
    }
}

using Recordings = std::map<int8_t, std::vector<CSamplerZone*>>;  // by root key

// The words of a file's name in small letters, without the names of notes: "piano" and "soft" of "PianoC3 Soft".
std::set<std::string> wordsOf(const std::string& name)
{
    std::set<std::string> words;
    std::string word;
    const auto end = [&] {
        const bool isNote = word.size() == 2 && word[0] <= 'h' && (word[1] == 'b' || word[1] == 's');  // "Eb", "Gs"
        if (word.size() > 1 && !isNote)
            words.insert(word);
        word.clear();
    };
    char previous = ' ';
    for (const char letter : path(name).stem().string()) {
        const bool isOfWord = std::isalpha(uint8_t(letter)) || uint8_t(letter) >= 0x80;  // also other alphabets
        if (!isOfWord || (std::isupper(uint8_t(letter)) && std::islower(uint8_t(previous))))
            end();
        if (isOfWord)
            word += char(std::tolower(uint8_t(letter)));
        previous = letter;
    }
    end();
    return words;
}

// Whether these are hits rather than the notes of one instrument. Then most keys have a word of their own, as "Kick 36"
// and "Snare 38" do, and "Piano C2" and "Piano C3" do not. Several recordings of a single key are told by their length.
bool areHits(const Recordings& recordings)
{
    constexpr int kLongestOfOneKey = 3;  // seconds
    if (recordings.size() == 1) {
        const auto& zones = recordings.begin()->second;
        return zones.size() > 1
            && std::ranges::all_of(zones, [](auto* zone) { return isShorterThan(kLongestOfOneKey, *zone->file); });
    }
    std::map<std::string, std::set<int8_t>> keysOfWords;
    for (const auto& [key, zones] : recordings) {
        for (const CSamplerZone* zone : zones) {
            for (const auto& word : wordsOf(zone->file->fileName()))
                keysOfWords[word].insert(key);
        }
    }
    std::set<int8_t> keysWithOwnWord;
    for (const auto& [word, keys] : keysOfWords) {
        if (keys.size() == 1)
            keysWithOwnWord.insert(*keys.begin());
    }
    return 2 * keysWithOwnWord.size() > recordings.size();
}

using ZoneAtKey = std::array<CSamplerZone*, kHighestKey + 1>;

// Upwards from the first key, and then downwards. All further sounds share the highest key.
int8_t freeKey(const ZoneAtKey& atKey)
{
    for (int key = kFirstKey; key <= kHighestKey; ++key) {
        if (!atKey[size_t(key)])
            return int8_t(key);
    }
    for (int key = kFirstKey - 1; key != kUnknownKey; --key) {
        if (!atKey[size_t(key)])
            return int8_t(key);
    }
    return kHighestKey;
}

// Zones with the same root key share a key range. If there are several, those without a root key get one key each.
void spreadOverKeys(const std::vector<CSamplerZone*>& zones, const SoundsOfZones& sounds)
{
    if (zones.size() == 1 && zones.front()->data.rootKey == kUnknownKey)
        zones.front()->data.rootKey = kMiddleC;

    ZoneAtKey atKey {};  // a zone with this root key
    std::vector<CSamplerZone*> notes;
    for (CSamplerZone* zone : zones) {
        if (zone->data.rootKey == kUnknownKey)
            continue;
        atKey[size_t(zone->data.rootKey)] = zone;
        notes.push_back(zone);
    }
    for (CSamplerZone* zone : zones) {
        auto& own = zone->data;
        if (own.rootKey != kUnknownKey)
            continue;
        own.rootKey = own.keyLow = own.keyHigh = freeKey(atKey);
        atKey[size_t(own.rootKey)] = zone;
        if (isHit(*zone->file))
            own.flags |= kZoneOneShot;
    }

    // Notes share the keys up to the next note, or have all of them up to a single key.
    for (CSamplerZone* note : notes) {
        auto& own = note->data;
        const auto end = [&](int step) {
            int key = own.rootKey + step;
            while (key >= 0 && key <= kHighestKey && !atKey[size_t(key)])
                key += step;
            if (key < 0 || key > kHighestKey || std::ranges::find(notes, atKey[size_t(key)]) == notes.end())
                return int8_t(key - step);
            const int halfway = (own.rootKey + key) / 2;
            return int8_t(step > 0 ? halfway : halfway + 1);
        };
        own.keyLow = end(-1);
        own.keyHigh = end(1);
    }

    Recordings recordings, ofNotes;
    for (CSamplerZone* zone : zones)
        recordings[zone->data.rootKey].push_back(zone);
    for (const auto& [key, ofKey] : recordings)
        shareVelocities(ofKey, sounds);

    for (CSamplerZone* note : notes)
        ofNotes[note->data.rootKey].push_back(note);
    if (!areHits(ofNotes))
        return;
    for (CSamplerZone* note : notes) {
        if (isHit(*note->file) && sounds.at(note)->diesAway())
            note->data.flags |= kZoneOneShot;
    }
}

// A number in a file's name that may be its place in a series. Files of the same series have the same `series`.
struct FileNumber {
    std::string series;
    int number = 0;
};

// Both the number at the beginning, as in "01 Bell" and "02 Owl", and the last one, as in "Hit 01" and "Hit 02".
std::vector<FileNumber> numbersOf(const path& file)
{
    constexpr const char* digits = "0123456789";
    constexpr size_t mostDigits = 9;
    const auto name = file.stem().string();
    std::vector<FileNumber> numbers;
    const auto add = [&](size_t first, size_t end, std::string series) {
        if (first < end && end - first <= mostDigits)
            numbers.push_back({std::move(series), std::atoi(name.substr(first, end - first).c_str())});
    };
    add(0, std::min(name.find_first_not_of(digits), name.size()), {});
    const auto end = name.find_last_of(digits) + 1;
    const auto first = name.substr(0, end).find_last_not_of(digits) + 1;
    add(first, end, name.substr(0, first) + '#' + name.substr(end));
    return numbers;
}

// What the names of several sounds of a song begin with, such as "Beat 92" for "Beat 92 Kick" and "Beat 92 Snare".
// Fewer sounds may be the soft and loud ones of a key.
std::string nameOfSong(const std::vector<std::string>& audioFiles)
{
    constexpr size_t fewestSounds = 5;
    if (audioFiles.size() < fewestSounds)
        return {};
    auto begin = path(audioFiles.front()).stem().string();
    for (const auto& file : audioFiles) {
        const auto name = path(file).stem().string();
        begin.erase(std::ranges::mismatch(begin, name).in1, begin.end());
    }
    constexpr const char* digits = "0123456789";
    begin.erase(begin.find_last_not_of(digits) + 1);  // the names can go on with other digits
    begin.erase(begin.find_last_of(digits) + 1);      // or with the same note, as in "Organ 60 C2" and "Organ 60 C3"
    return begin;
}

// Returns the numbers in each file's name that are no keys.
std::map<std::string, std::set<int>> countsOf(const std::vector<std::string>& audioFiles, int lowestOctave)
{
    // A series with two consecutive numbers below the lowest key counts the files.
    std::map<std::string, std::set<int>> series, counts;
    for (const auto& file : audioFiles) {
        for (const auto& [name, number] : numbersOf(file))
            series[name].insert(number);
    }
    for (const auto& file : audioFiles) {
        for (const auto& [name, number] : numbersOf(file)) {
            const auto& all = series[name];
            const auto isFollowed = [&](int one) { return all.contains(one) && all.contains(one + 1); };
            if (std::ranges::any_of(std::views::iota(0, kLowestKeyInNames), isFollowed))
                counts[file].insert(number);
        }
    }

    // So do the last numbers in a choice from sample packs, such as "Kick 14", "Snare 36" and "Clap 52": the sounds are
    // of many kinds, and one number is too low for a key.
    std::set<std::string> kinds;
    bool isOneTooLow = false;
    for (const auto& file : audioFiles) {
        const auto numbers = numbersOf(file);
        if (numbers.empty())
            continue;
        const auto& [kind, number] = numbers.back();
        kinds.insert(kind);
        isOneTooLow |= number < kLowestKeyInNames && !counts[file].contains(number)
            && !rootKeyOfName(path(file).filename().string(), 0, lowestOctave);
    }
    if (isOneTooLow && kinds.size() > std::max<size_t>(2, audioFiles.size() / 3)) {
        for (const auto& file : audioFiles) {
            if (const auto numbers = numbersOf(file); !numbers.empty())
                counts[file].insert(numbers.back().number);
        }
    }

    const auto song = nameOfSong(audioFiles);
    for (const auto& [name, number] : numbersOf(song + ".wav")) {
        for (const auto& file : audioFiles) {
            const auto rest = path(file).filename().string().substr(song.size());
            if (rootKeyOfName(rest, 0, lowestOctave) != number)
                counts[file].insert(number);
        }
    }
    return counts;
}

// Whether names such as "A1 Kick" to "A16 Zap" count the pads of a controller: the numbers go on above the highest
// note. So do those of an instrument whose middle C is called C4, but it also has sharps, flats or an octave 0.
bool countPads(const std::vector<std::string>& audioFiles, int lowestOctave)
{
    static const std::regex pad("(^|[^A-Za-z])([A-Ha-h])([1-9])(?![0-9])");
    static const std::regex note("(^|[^A-Za-z])[A-Ha-h]((#|b|s|is)-?[0-9]|-?0)(?![0-9])");
    std::set<std::string> pads;
    for (const auto& file : audioFiles) {
        const auto name = path(file).stem().string();
        if (std::regex_search(name, note))
            return false;
        for (std::sregex_iterator found(name.begin(), name.end(), pad), end; found != end; ++found)
            pads.insert(found->str(2) + found->str(3));
    }
    return std::ranges::any_of(pads, [&](std::string name) {
        const bool isAboveNotes = !rootKeyOfName(name, 0, lowestOctave);
        --name.back();
        return isAboveNotes && pads.contains(name);
    });
}

// Many editors write middle C into each file. So if most of several files have that key or none, their keys tell
// nothing, unless they divide the velocities of a key.
bool haveUsualKey(const Sounds& sounds)
{
    const auto hasUsualKey = [](const auto& entry) {
        const AudioFileInfo& info = entry.second.info();
        const bool hasAllVelocities = info.lowVelocity <= 1 && (info.highVelocity == 0 || info.highVelocity == 127);
        return (info.rootKey == 0 || info.rootKey == kMiddleC) && hasAllVelocities;
    };
    return sounds.size() > 1 && 2 * size_t(std::ranges::count_if(sounds, hasUsualKey)) > sounds.size();
}

// Whether the file is named after the German note H, such as "Cello H2". With a C in its place, the name tells another
// key.
bool isNoteH(const path& file, int lowestOctave)
{
    auto name = file.filename().string();
    const auto key = rootKeyOfName(name, 0, lowestOctave);
    std::ranges::replace_if(
        name, [](char letter) { return letter == 'H' || letter == 'h'; }, 'c');
    return key && key != rootKeyOfName(name, 0, lowestOctave);
}

// Uses the name of the files' folder or, for a single file, its own name.
std::string instrumentNameFor(const std::vector<std::string>& audioFiles)
{
    const path first = audioFiles.front();
    const std::string name = audioFiles.size() == 1 ? first.stem() : first.parent_path().filename();
    return name.empty() || name.starts_with('.') ? "Instrument" : name;
}

// True if these are the sounds of that instrument, which lay elsewhere before: it has taken their new places. So all
// channel strips and concerts that play it get them back.
bool takesMovedSounds(const path& instrumentFile, const std::vector<std::string>& audioFiles)
{
    const CFileRef place(instrumentFile.c_str());
    CSamplerInst instrument(false);
    if (!place.IsFile() || instrument.Load(place) != 0)
        return false;
    std::map<std::string, std::string> chosen;  // by name
    for (const auto& file : audioFiles)
        chosen[path(file).filename()] = file;
    const auto samples = instrument.all<CSamplerFile>();
    const auto hasMoved = [&](CSamplerFile& sample) {
        CFileRef before;
        const auto now = chosen.find(sample.fileName());
        return now != chosen.end() && SampleSearch::hasSizeOf(sample, now->second) && sample.GetFileRef(before)
            && !isThere(std::string(before));
    };
    if (samples.size() != chosen.size() || !std::ranges::all_of(samples, hasMoved))
        return false;
    for (auto& sample : samples)
        sample.SetFileRef(CFileRef(chosen[sample.fileName()].c_str()));
    return instrument.Save(&place) == 0;
}

path unusedPath(const path& folder, const std::string& name)
{
    path file = folder / (name + kInstrumentExtension);
    std::error_code error;
    for (int number = 2; exists(symlink_status(file, error)); ++number)
        file = folder / (name + " " + std::to_string(number) + kInstrumentExtension);
    return file;
}

}  // namespace

std::vector<std::string> PnSamplerInstrumentPaths(int32_t plugIn, PNDOCUMENT document)
{
    std::vector<std::string> paths;
    const auto* record = PnPlugInRecordAt(plugIn);
    if (!record)
        return paths;
    for (const path& all : {instrumentLibrary(Domain::User), instrumentLibrary(Domain::Machine), factoryInstruments()})
        std::ranges::move(instrumentsIn(instrumentFolder(all, *record)), std::back_inserter(paths));
    const bool isProject = document && !document->path.empty() && PnDocumentGetFlag(document, kPnIsProject);
    if (const path folder = isProject ? ProjectFolder(document->path).instruments() : path();
        !record->isForCategory && !folder.empty() && isThere(folder)) {
        // Its copies of the instruments above are left out. Where the original is not known, the name tells.
        std::set<path> names;
        std::ranges::transform(paths, std::inserter(names, names.end()), [](const path& file) { return file.stem(); });
        auto originals = document->originals;
        for (const auto& [original, copy] : document->copies)
            originals[copy.path] = original;
        // They are all in one menu, and a stranger may have sent the project, or others put any number of items there.
        constexpr size_t most = 1000, mostItems = 20'000;
        auto own = instrumentsIn(folder, mostItems);
        std::erase_if(own, [&](const std::string& file) {
            const auto known = originals.find(file);
            return known == originals.end() ? names.contains(path(file).stem())
                                            : std::ranges::find(paths, known->second) != paths.end();
        });
        own.resize(std::min(own.size(), most));
        std::ranges::move(own, std::back_inserter(paths));
    }
    sortByName(paths);
    return paths;
}

PnNewInstrument PnSamplerMakeInstrument(int32_t plugIn, const std::vector<std::string>& audioFiles, int lowestOctave,
    const std::function<bool(size_t done)>& goesOn, const std::string& present)
{
    PnNewInstrument result;
    Sounds sounds;
    for (size_t done = 0; done < audioFiles.size(); ++done) {
        if (goesOn && !goesOn(done)) {
            result.isCancelled = true;
            return result;
        }
        if (Sound sound(audioFiles[done]); sound.isSound())
            sounds.emplace(audioFiles[done], std::move(sound));
    }
    CSamplerInst instrument(false);
    std::vector<CSamplerZone*> zones;
    SoundsOfZones soundsOfZones;
    auto counts = countsOf(audioFiles, lowestOctave);
    const bool arePads = countPads(audioFiles, lowestOctave);
    const bool isKeyInName = haveUsualKey(sounds);
    const auto isH = [&](const std::string& file) { return isNoteH(file, lowestOctave); };
    const bool isBBelowH = std::ranges::any_of(audioFiles, isH);  // as it is called in German
    for (const auto& audioFile : audioFiles) {
        const auto sound = sounds.find(audioFile);
        if (sound == sounds.end()) {
            result.unreadableFiles.push_back(audioFile);
            continue;
        }
        const CFileRef file(audioFile.c_str());
        const auto& info = sound->second.info();
        auto sample = std::make_unique<CSamplerFile>(file, info);
        auto zone = std::make_unique<CSamplerZone>(instrument.GetNextIndex(kSamplerZone));
        zone->data.rootKey = kUnknownKey;
        sample->SearchInstrument(info, zone->data, true, false, lowestOctave);
        if (isKeyInName)
            zone->data.rootKey = int8_t(rootKeyOfName(file.GetFileName(), 0, lowestOctave).value_or(kUnknownKey));
        if (isKeyInName && isBBelowH && zone->data.rootKey % 12 == 11 && !isH(audioFile))
            --zone->data.rootKey;
        if ((isKeyInName || info.rootKey == 0) && (arePads || counts[audioFile].contains(zone->data.rootKey)))
            zone->data.rootKey = kUnknownKey;
        zone->file = instrument.AddObject(std::move(sample));
        zones.push_back(instrument.AddObject(std::move(zone)));
        soundsOfZones[zones.back()] = &sound->second;
    }
    const auto* record = PnPlugInRecordAt(plugIn);
    if (zones.empty() || !record)
        return result;
    spreadOverKeys(zones, soundsOfZones);
    // So that the instrument does not sound with the settings of the one that the sampler played before. Those that
    // come along have such voices and release, too: a pedal holds more than 16 notes, and a note ends without a click.
    MDSampler settings;
    settings.SetAbsControlValue(kControlVoices, 64);
    settings.SetAbsControlValue(kControlEnv2Release, 30);
    settings.StoreParamToInstrument(false, &instrument);

    const path folder = instrumentFolder(instrumentLibrary(Domain::User), *record);
    std::error_code error;
    create_directories(folder, error);
    const auto name = instrumentNameFor(audioFiles);
    // A single file tells too little: the "Riff.wav" of another song may have the same size.
    const path sameName = audioFiles.size() > 1 ? folder / (name + kInstrumentExtension) : path();
    for (const path& known : {path(present), sameName}) {
        if (known.parent_path() == folder && takesMovedSounds(known, audioFiles)) {
            result.path = known;
            return result;
        }
    }
    const path target = unusedPath(folder, name);
    instrument.setName(target.stem().string());
    if (const CFileRef file(target.c_str()); instrument.Save(&file) == 0)
        result.path = target;
    return result;
}
