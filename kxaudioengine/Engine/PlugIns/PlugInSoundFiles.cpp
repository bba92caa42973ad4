/*
 * Serves sound files to plug-ins as stereo floats at the sample rate they ask for, and saves their
 * loops as WAVE files. Opening a file sets up a converter if the rates differ, and scales the
 * markers to the requested rate. Reads then come straight from the file, or through the converter,
 * which pulls its input from a callback that wraps around the file's end. The converter keeps its
 * place between reads, so a read that starts where the last one ended continues it, while another
 * restarts it.
 */
#include "kxaudioengine/Engine/PlugIns/PlugInSoundFiles.h"

#include <algorithm>
#include <ctime>
#include <limits>
#include <optional>

#include "kxfiles/Source/CAudioFileIO.h"
#include "platform/audio/codecs/AudioConverter.h"
#include "platform/base/DiskRoom.h"
#include "platform/base/FileBeginning.h"
#include "platform/base/Folders.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/TextEncoding.h"

inline namespace kxaudioengine {

namespace {

// Bounds the input handed to the converter at a time as well as the blocks that writeSoundFile()
// requests.
constexpr int64_t kFramesAtOnce = 4096;
constexpr uint32_t kOpenFlags = kAcceptsEstimatedLength | kAcceptsAnyMovie | kKeepsSampleRate;

AudioStreamBasicDescription stereoFloats(double sampleRate)
{
    constexpr uint32_t size = 2 * sizeof(float);
    // A packet holds one frame of two 4-byte floats, so packet and frame are both 8 bytes.
    return {sampleRate, kLinearPCM, kPCMIsFloat | kPCMIsPacked, size, 1, size, 2, 32};
}

// Workstations write the timeline of a song into markers, too.
bool isOfWorkstation(std::string_view marker)
{
    constexpr std::string_view kPrefixes[] = {"Timestamp: ", "Tempo: ", "Time Signature: ", "Key Signature: "};
    return std::ranges::any_of(kPrefixes, [&](auto prefix) { return marker.starts_with(prefix); });
}

bool isSound(const CAudioFileIO& file)
{
    const auto& info = file.info();
    return file.isOpen() && info.readError == 0 && !info.isRaw && info.numFrames > 0 && info.numChannels > 0
        && info.sampleRate > 0;
}

// A file is usable if numFrames is above zero, which prepare() ensures when it succeeds; the
// functions that hand out files test this. Reading changes the buffers and the converter's place,
// so one object cannot serve two readers at once.
class LibrarySoundFile : public KxDSPSoundFile {
public:
    LibrarySoundFile(const std::string& path, const CFileRef& file, double sampleRate)
        : m_file(file, kOpenFlags), m_beginning(m_file.descriptor()), m_rate(int64_t(sampleRate))
    {
        m_followed.emplace(path, m_file.descriptor());
        if (prepare())
            readMarkers(file);
    }
    // The copy builds its own converter, so its place is independent of the other's. It does not
    // read the markers again, and leaves m_followed empty.
    explicit LibrarySoundFile(const LibrarySoundFile& other)
        : m_file(other.m_file), m_beginning(m_file.descriptor()), m_rate(other.m_rate)
    {
        prepare();
    }

    std::unique_ptr<KxDSPSoundFile> openAgain() override
    {
        auto again = std::make_unique<LibrarySoundFile>(*this);
        return again->numFrames > 0 && m_beginning.isSame() ? std::move(again) : nullptr;
    }

    bool read(int64_t start, std::span<float> left, std::span<float> right) override
    {
        // The length of `left` decides how many frames are read; `right` must be at least as long.
        std::vector<float> frames(2 * left.size());
        const bool isRead = (m_converter ? convert(start, frames) : readFile(start, frames)) && m_beginning.isSame();
        // A failed read gives silence for the whole block, even if some of its frames had arrived.
        if (!isRead)
            std::ranges::fill(frames, 0.0F);
        for (size_t i = 0; i < left.size(); ++i) {
            left[i] = frames[2 * i];
            right[i] = frames[2 * i + 1];
        }
        return isRead;
    }

private:
    // Scales a frame from the file's rate to the requested one, rounded to the nearest. From 44100
    // to 48000, frame 6 lies at 6.53 and becomes 7. Needs m_fileRate, so prepare() must have
    // succeeded.
    int64_t converted(int64_t frame) const { return (frame * m_rate + m_fileRate / 2) / m_fileRate; }

    bool prepare()
    {
        if (!isSound(m_file))
            return false;
        const auto& info = m_file.info();
        m_fileRate = info.sampleRate;
        if (m_fileRate != m_rate
            && AudioConverter::make(stereoFloats(double(m_fileRate)), stereoFloats(double(m_rate)), m_converter) != 0)
            return false;
        numChannels = info.numChannels;
        // One frame at 192000 would round to 0 frames at 48000, and the file would count as
        // unusable; hence the minimum of 1.
        numFrames = std::max<int64_t>(converted(info.numFrames), 1);
        return true;
    }

    void readMarkers(const CFileRef& file)
    {
        const auto& info = m_file.info();
        // The description of a WAVE or CAF file leaves out markers without names, and all of compressed sound.
        const bool isDescribed =
            !info.isCompressed && info.fileType != bytes::fourCC("WAVE") && info.fileType != bytes::fourCC("caff");
        if (isDescribed)
            readDescribedMarkers(file, info.numMarkers);
        else if (m_file.stream())
            readStreamMarkers(m_file.stream());
        else
            openForMarkers(file);
    }

    void readDescribedMarkers(const CFileRef& file, int32_t count)
    {
        std::vector<AudioFileMarker> records(size_t(std::max(count, 0)));
        AudioFileInfo info;
        // On failure the markers stay empty, but the sound can still be used.
        if (records.empty()
            || GetAudioFileInfo(file, kOpenFlags, &info, records.data(),
                   int32_t(records.size() * sizeof(AudioFileMarker)), eGetMarkers)
                != 0)
            return;
        for (const auto& record : records) {
            // The text may fill its array without a terminating zero, so the search for its end is
            // bounded. A name that cannot be decoded becomes empty, but its marker is kept.
            const std::string_view name(record.text, strnlen(record.text, sizeof record.text));
            markers.push_back({decodeLegacyText(name).value_or(""), converted(record.position)});
        }
    }

    void openForMarkers(const CFileRef& file)
    {
        XStreamRef stream = nullptr;
        if (XStreamOpenWithFileRef(file, streamFlagsOf(kOpenFlags), kXStreamRead, 0, nullptr, nullptr, &stream) != 0)
            return;
        readStreamMarkers(stream);
        XStreamClose(stream);
    }

    void readStreamMarkers(XStreamRef stream)
    {
        std::unique_ptr<XStreamMarkerList> list;
        if (XStreamGetProperty(stream, kXStreamMarkerList, list) == 0 && list) {
            for (const auto& marker : list->markers) {
                const auto name = marker.name.value_or("");
                // Compared at the file's own rate, before conversion. A marker at numFrames, just
                // past the last frame, is dropped.
                const bool isInSong = marker.framePosition >= 0 && marker.framePosition < m_file.info().numFrames;
                if (marker.type == 0 && isInSong && !isOfWorkstation(name))
                    markers.push_back({name, converted(int64_t(marker.framePosition))});
            }
        }
    }

    // Reads stereo frames at the file's own sample rate.
    bool readFile(int64_t start, std::span<float> frames)
    {
        const auto channels = size_t(numChannels);
        const size_t count = frames.size() / 2;
        m_samples.resize(channels * count);
        const bool isRead = m_file.Read(m_samples.data(), int32_t(start), int32_t(count)) == 0;
        // Mono goes to both sides; of more than two channels, the first two are used. With 6
        // channels, frame 10 comes from samples 60 and 61.
        for (size_t i = 0; i < count; ++i) {
            frames[2 * i] = m_samples[channels * i];
            frames[2 * i + 1] = m_samples[channels * i + (channels > 1 ? 1 : 0)];
        }
        return isRead;
    }

    // Resamples as if the file repeated endlessly, starting one second ahead of the requested frame.
    bool convert(int64_t start, std::span<float> frames)
    {
        bool isRead = true;
        if (start != m_convertedEnd) {
            // One second is m_rate frames of output and m_fileRate frames of input, so adding one
            // and subtracting the other cancels out. It leaves room for the converter's lead-in:
            // for start 0, the source frame may end up negative, which produce() wraps to the end
            // of the file.
            const auto from = m_converter->startingPointFor(start + m_rate);
            m_converter->reset();
            m_source = from.sourceFrame - m_fileRate;
            std::vector<float> discarded(2 * size_t(from.framesToDiscard));
            isRead = produce(discarded);
        }
        m_convertedEnd = start + int64_t(frames.size() / 2);
        // produce() stands first so that `frames` is filled even if the lead-in could not be read.
        return produce(frames) && isRead;
    }

    // A file of a few frames can state any sample rate, and would be read a million times for a second of sound.
    void repeatWhole(int64_t length)
    {
        // Needs one whole pass of the file at the start of m_input. A length of 3 frames gives
        // 1365 passes, or 4095 frames. No pass is cut off, so the next input starts at frame 0
        // again.
        const auto whole = size_t(2 * length);
        m_input.resize(whole * size_t(kFramesAtOnce / length));
        for (size_t done = whole; done < m_input.size(); done += whole)
            std::copy_n(m_input.begin(), whole, m_input.begin() + ptrdiff_t(done));
    }

    bool produce(std::span<float> frames)
    {
        bool isRead = true;
        const auto supply = [&](uint32_t, AudioPackets& packets) -> OSStatus {
            const int64_t length = m_file.info().numFrames;
            // The remainder of a negative number is negative in C++, hence the second step: with a
            // length of 1000, source frame -10 gives place 990. The 10 frames up to the end are
            // supplied, and the next call starts at 0.
            const int64_t place = (m_source % length + length) % length;
            m_input.resize(2 * size_t(std::min(kFramesAtOnce, length - place)));
            // Reads even after an earlier failure, and remembers that failure for the result.
            isRead = readFile(place, m_input) && isRead;
            if (place == 0 && length < kFramesAtOnce)
                repeatWhole(length);
            m_source += int64_t(m_input.size() / 2);
            // The packets point to these members, which outlast the callback.
            m_inputBuffer = {2, uint32_t(m_input.size() * sizeof(float)), m_input.data()};
            packets = {{&m_inputBuffer, 1}, uint32_t(m_input.size() / 2)};
            return 0;
        };
        // The converter may deliver fewer frames than requested, so the rest is requested again.
        // If it delivers none, the rest is silenced, as the loop would never end.
        while (!frames.empty()) {
            AudioBuffer buffer {2, uint32_t(frames.size_bytes()), frames.data()};
            AudioPackets output {{&buffer, 1}, uint32_t(frames.size() / 2)};
            if (m_converter->fill(supply, output) != 0 || output.count == 0) {
                std::ranges::fill(frames, 0.0F);
                return false;
            }
            frames = frames.subspan(2 * size_t(output.count));
        }
        return isRead;
    }

    CAudioFileIO m_file;
    std::optional<FollowedFile> m_followed;
    // Declared after m_file, whose descriptor it takes during construction.
    FileBeginning m_beginning;
    const int64_t m_rate;
    int64_t m_fileRate = 0;
    std::vector<float> m_samples;

    std::unique_ptr<AudioConverter> m_converter;  // null if the sample rates are equal
    // The output frame after the last conversion, at the requested rate; -1 before the first.
    int64_t m_convertedEnd = -1;
    // Next input frame at the file's rate, not wrapped: it may be negative or beyond the file's
    // length.
    int64_t m_source = 0;
    std::vector<float> m_input;
    AudioBuffer m_inputBuffer;
};

std::filesystem::path pathForLoop()
{
    const auto folder = applicationSupportFolder(Domain::User) / "Pelion" / "Recorded Loops";
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    const std::time_t now = std::time(nullptr);
    std::tm local {};
    localtime_r(&now, &local);
    char name[64];
    std::strftime(name, sizeof name, "Loop %Y-%m-%d %H.%M.%S", &local);
    auto path = folder / (std::string(name) + ".wav");
    // The name is exact to the second, so a further loop within that second gets " 2" before the
    // extension, then " 3".
    for (int number = 2; std::filesystem::exists(path, error); ++number)
        path = folder / (std::string(name) + ' ' + std::to_string(number) + ".wav");
    return path;
}

}  // namespace

bool isSoundFile(const std::string& path) { return isSound(CAudioFileIO(CFileRef(path.c_str()), kOpenFlags)); }

std::unique_ptr<KxDSPSoundFile> openSoundFile(const std::string& known, double sampleRate)
{
    const auto path = presentPath(known);
    std::error_code error;
    if (!isThere(path) || !std::filesystem::is_regular_file(path, error))
        return nullptr;
    // The file is opened at its present path, but followed under the path that the caller knows.
    auto file = std::make_unique<LibrarySoundFile>(known, CFileRef(path.c_str()), sampleRate);
    return file->numFrames > 0 ? std::move(file) : nullptr;
}

std::string writeSoundFile(double sampleRate, int32_t channels, int64_t frames, const CHost::SoundSupply& supply)
{
    // CreateAndOpen and Write take 32-bit frame numbers, so longer sounds are refused before a
    // file is made.
    if (frames <= 0 || frames > std::numeric_limits<int32_t>::max())
        return {};
    const auto path = pathForLoop();
    if (!leavesRoomToSave(path.parent_path(), uintmax_t(frames * channels) * sizeof(float)))
        return {};
    CAudioFileIO file;
    bool isWritten = file.CreateAndOpen(CFileRef(path.c_str()), int32_t(frames), channels > 1 ? kBusStereo : kBusMono,
                         32, int32_t(sampleRate), bytes::fourCC("WAVE"))
        == 0;
    std::vector<float> samples;
    // 10000 frames are written as 4096, 4096 and 1808.
    for (int64_t start = 0; isWritten && start < frames; start += kFramesAtOnce) {
        const auto count = int32_t(std::min(kFramesAtOnce, frames - start));
        samples.resize(size_t(count) * size_t(channels));
        supply(start, samples);
        isWritten = file.Write(samples.data(), int32_t(start), count) == 0;
    }
    // Close() stands first so that it runs even after a failed write; its own failure counts, too.
    isWritten = file.Close() == 0 && isWritten;
    if (isWritten)
        return path.string();
    std::error_code error;
    // Leaves no partial file behind.
    std::filesystem::remove(path, error);
    return {};
}

}  // namespace kxaudioengine
