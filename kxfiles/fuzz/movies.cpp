// Opens the input as an MPEG-4 movie, reads its samples in all ways, and writes it again. An input without a movie in
// it is parsed as descriptors and commands.
#include "kxfiles/Offered/MP4/MP4TrackReader.h"
#include "kxfiles/Source/MP4/Descriptors/MP4Descriptor.h"
#include "kxfiles/Source/MP4/MP4StreamForm.h"

namespace {

// Bounds the loop over packets, so that a track with a huge number of samples cannot make one run
// last long.
constexpr uint32_t kMostSamples = 50;

void parseDescriptors(const MP4Handle& input)
{
    // Each parser gets a fresh stream at the start of the input, and continues until the data end
    // or it reports an error.
    for (const auto parse : {MP4ParseDescriptor, MP4ParseCommand}) {
        MP4InputStream stream(input);
        std::unique_ptr<MP4Descriptor> descriptor, copy;
        while (stream.available() > 0 && parse(stream, descriptor) == MP4ErrNone)
            MP4CopyDescriptor(*descriptor, copy);
    }
}

void readTrack(MP4Movie& movie, MP4TrackAtom& track)
{
    MP4Handle data;
    MP4Sample sample;
    uint64_t duration = 0;
    uint32_t count = 0;
    MP4MediaAtom* media = nullptr;
    std::unique_ptr<MP4TrackReader> reader;
    std::unique_ptr<MP4ES_Descriptor> descriptor;
    MP4TrackGetDuration(track, duration);
    MP4MovieMakeTrackESDescriptor(movie, MP4TrackGetID(track), 0, nullptr, descriptor);
    // All that follows dereferences `media`, so a track without one ends here.
    if (MP4TrackGetMedia(track, media) != MP4ErrNone)
        return;
    MP4MediaGetSampleCount(*media, count);
    // A count of 10 asks for samples 1, 2, 5, 10 and 11, the last being one too many. An empty
    // track is still asked for 0, 1 and 2.
    for (const uint32_t number : {1U, 2U, count / 2, count, count + 1})
        MP4MediaGetSample(*media, number, data, sample);
    for (const int64_t time : {int64_t(0), int64_t(duration / 2), int64_t(duration)})
        MP4MediaGetSLPacketAtTime(*media, 1, time, data, sample);
    if (MP4CreateTrackReader(track, reader) == MP4ErrNone)
        for (uint32_t i = 0; i < kMostSamples && reader->getNextPacket(data) == MP4ErrNone; ++i)
            ;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const MP4Handle input(data, data + size);
    MP4Handle output;
    std::unique_ptr<MP4Movie> movie;
    if (MP4MovieOpenFromHandle(movie, input, kMP4AnyContent) != MP4ErrNone) {
        parseDescriptors(input);
        return 0;
    }
    for (auto* track : movie->movieAtom->tracks())
        readTrack(*movie, *track);
    // Statuses are dropped here as well: an error is a normal outcome for a fuzzed input, and only
    // a crash or a sanitizer's report is a finding.
    MP4MovieGetInitialObjectDescriptor(*movie, nullptr, output);
    MP4MovieWriteToHandle(*movie, output);
    return 0;
}
