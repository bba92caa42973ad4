/*
 * Parses a sample into commands, changes the descriptors inside them and serialises the commands
 * again; the sample's bytes are replaced at the very end. On the way to a file, each ES descriptor
 * gives way to a place in the track's 'mpod' reference, to which its ID is added. On the way back,
 * a place is looked up in that reference, and MP4MovieMakeTrackESDescriptor builds a full
 * descriptor for the track found. Places count from 1 and mean nothing without the reference they
 * were made with.
 */
#include "kxfiles/Source/MP4/MP4ObjectDescriptorStream.h"

#include "kxfiles/Source/MP4/Descriptors/MP4Commands.h"
#include "kxfiles/Source/MP4/Descriptors/MP4IPMPDescriptors.h"
#include "kxfiles/Source/MP4/Descriptors/MP4ObjectDescriptor.h"
#include "kxfiles/Source/MP4/MP4StreamForm.h"
#include "kxfiles/Source/MP4/MP4Track.h"

using bytes::fourCC;

namespace {

// Commands follow one another without a count, so parsing goes on until the bytes are used up. An
// empty sample gives no commands and succeeds.
MP4Err parseCommands(const MP4Handle& accessUnit, MP4Descriptors& commands)
{
    MP4InputStream stream(accessUnit);
    while (stream.available() > 0) {
        std::unique_ptr<MP4Descriptor> command;
        if (const MP4Err error = MP4ParseCommand(stream, command))
            return error;
        commands.push_back(std::move(command));
    }
    return MP4ErrNone;
}

// Collects the output separately and assigns `accessUnit` last, so that it keeps its old bytes if
// a command cannot be serialised. This relies on `serialise` replacing the contents of `one`
// instead of appending to them.
MP4Err writeCommands(const MP4Descriptors& commands, MP4Handle& accessUnit)
{
    MP4Handle all, one;
    for (const auto& command : commands) {
        if (const MP4Err error = command->serialise(one))
            return error;
        all.insert(all.end(), one.begin(), one.end());
    }
    accessUnit = std::move(all);
    return MP4ErrNone;
}

// Null means that this type of descriptor has no list of pointers, which callers report as a bad
// argument; an empty list is no error.
const MP4Descriptors* pointersIn(const MP4Descriptor& descriptor)
{
    if (const auto* object = dynamic_cast<const MP4ObjectDescriptor*>(&descriptor))
        return &object->ipmpPointers;
    if (const auto* stream = dynamic_cast<const MP4ES_Descriptor*>(&descriptor))
        return &stream->ipmpPointers;
    return nullptr;
}

// The descriptor must be an object or ES descriptor, as the result of pointersIn is dereferenced
// unchecked: listObject tests this beforehand, and listStreams passes ES descriptors. The list is
// const but its elements are not, so they are changed in place. If stream 7 gets the third place
// in the reference, its pointer changes from 7 to 3. The values 0 and 0xFFFF stand for no single
// stream and stay.
void listPointers(const MP4Descriptor& descriptor, MP4TrackReferenceTypeAtom& reference)
{
    constexpr uint16_t kNoStream = 0, kAnyStream = 0xFFFF;
    for (const auto& pointer : *pointersIn(descriptor))
        if (auto* const typed = dynamic_cast<MP4IPMPDescriptorPointer*>(pointer.get());
            typed && typed->ipmpEsId != kNoStream && typed->ipmpEsId != kAnyStream)
            typed->ipmpEsId = uint16_t(reference.addTrackID(typed->ipmpEsId));
}

// `Owner` is an object descriptor or an update of one.
template <typename Owner>
void listStreams(Owner& owner, MP4TrackReferenceTypeAtom& reference)
{
    // An ES descriptor whose ID gets place 2 is replaced by a reference with index 2. The
    // originals are removed only after the loop, which still reads them.
    for (const auto& descriptor : owner.esDescriptors) {
        const auto& stream = static_cast<const MP4ES_Descriptor&>(*descriptor);  // as its tag states
        const uint32_t place = reference.addTrackID(stream.ESID);
        listPointers(stream, reference);
        owner.addDescriptor(std::make_unique<MP4ES_ID_RefDescriptor>(uint16_t(place)));
    }
    owner.removeESDescriptors();
}

// Pointers are translated for both accepted types, but only an object descriptor also has streams
// to list and a tag that differs in files.
MP4Err listObject(MP4Descriptor& descriptor, MP4TrackReferenceTypeAtom& reference)
{
    if (!pointersIn(descriptor))
        return MP4ErrBadArgument;
    listPointers(descriptor, reference);
    if (auto* const object = dynamic_cast<MP4ObjectDescriptor*>(&descriptor)) {
        object->tag = mp4::kFileObjectDescriptorTag;
        listStreams(*object, reference);
    }
    return MP4ErrNone;
}

template <typename Owner>
MP4Err resolveStreams(Owner& owner, const MP4TrackAtom& track, int64_t mediaTime,
    const MP4TrackReferenceTypeAtom& reference, const MP4SLConfig* slTemplate)
{
    // Emptying the list first means that the owner ends up with full descriptors in place of the
    // references, not with both.
    for (const auto& descriptor : std::exchange(owner.esIdRefs, {})) {
        const uint32_t place = static_cast<const MP4ES_ID_RefDescriptor&>(*descriptor).refIndex;  // as its tag states
        // With track IDs {5, 9}, place 2 selects track 9, while 0 and 3 are rejected.
        if (place == 0 || place > reference.trackIDs.size())
            return MP4ErrBadArgument;
        std::unique_ptr<MP4ES_Descriptor> stream;
        if (const MP4Err error = MP4MovieMakeTrackESDescriptor(
                *track.movie, reference.trackIDs[place - 1], mediaTime, slTemplate, stream))
            return error;
        // The pointers in a stored ES descriptor are places as well, and a player needs IDs.
        if (const MP4Err error = MP4ResolveIPMPPointerESIDs(*stream, reference))
            return error;
        owner.addDescriptor(std::move(stream));
    }
    return MP4ErrNone;
}

}  // namespace

MP4Err MP4ReplaceESDescriptors(MP4TrackAtom& track, MP4Handle& accessUnit)
{
    MP4Descriptors commands;
    if (const MP4Err error = parseCommands(accessUnit, commands))
        return error;
    // Created if the track has none yet, but only once the sample has proved to be readable.
    auto& reference = track.require(track.trackReferenceAtom).requireReference(fourCC("mpod"));
    for (const auto& command : commands) {
        if (auto* const update = dynamic_cast<MP4ObjectDescriptorUpdate*>(command.get()))
            for (const auto* list : {&update->objectDescriptors, &update->otherDescriptors})
                for (const auto& descriptor : *list)
                    if (const MP4Err error = listObject(*descriptor, reference))
                        return error;
        if (auto* const update = dynamic_cast<MP4ESDescriptorUpdate*>(command.get()))
            listStreams(*update, reference);
    }
    return writeCommands(commands, accessUnit);
}

MP4Err MP4RewriteODCommands(const MP4TrackAtom& track, MP4Handle& accessUnit, int64_t mediaTime,
    const MP4TrackReferenceTypeAtom& reference, const MP4SLConfig* slTemplate)
{
    MP4Descriptors commands;
    // The places lead to other tracks, which can only be found through the movie.
    if (!track.movie)
        return MP4ErrNotFound;
    if (const MP4Err error = parseCommands(accessUnit, commands))
        return error;
    for (const auto& command : commands) {
        // The cast needs `objectDescriptors` to hold nothing but object descriptors; descriptors
        // of other types are kept in `otherDescriptors`, which is not translated here.
        if (auto* const update = dynamic_cast<MP4ObjectDescriptorUpdate*>(command.get()))
            for (const auto& descriptor : update->objectDescriptors)
                if (const MP4Err error = resolveStreams(
                        static_cast<MP4ObjectDescriptor&>(*descriptor), track, mediaTime, reference, slTemplate))
                    return error;
        if (auto* const update = dynamic_cast<MP4ESDescriptorUpdate*>(command.get()))
            if (const MP4Err error = resolveStreams(*update, track, mediaTime, reference, slTemplate))
                return error;
    }
    return writeCommands(commands, accessUnit);
}

MP4Err MP4ResolveIPMPPointerESIDs(MP4Descriptor& descriptor, const MP4TrackReferenceTypeAtom& reference)
{
    const auto* pointers = pointersIn(descriptor);
    if (!pointers)
        return MP4ErrBadArgument;
    for (const auto& pointer : *pointers) {
        auto* const typed = dynamic_cast<MP4IPMPDescriptorPointer*>(pointer.get());
        // Values outside the reference are left alone instead of failing, which preserves the
        // special value 0. With track IDs {5, 9}, pointer 2 becomes 9 and pointer 3 stays 3.
        if (typed && typed->ipmpEsId >= 1 && typed->ipmpEsId <= reference.trackIDs.size())
            typed->ipmpEsId = uint16_t(reference.trackIDs[typed->ipmpEsId - 1]);
    }
    return MP4ErrNone;
}
