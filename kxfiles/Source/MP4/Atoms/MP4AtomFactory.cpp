// The types of atoms that are modelled.
#include "kxfiles/Source/MP4/Atoms/MP4FileTypeAtoms.h"
#include "kxfiles/Source/MP4/Atoms/MP4MediaHeaders.h"
#include "kxfiles/Source/MP4/Atoms/MP4MovieFragmentAtoms.h"

using bytes::fourCC;

namespace {

// Returns the base type, so that the instances for all atom classes have the same signature and
// fit into one table. The class needs a default constructor.
template <typename Atom>
std::unique_ptr<MP4Atom> make()
{
    return std::make_unique<Atom>();
}

// Pairs a four-character code with the function that creates its atom. The function is a plain
// pointer, so the table can be a constant expression.
struct Kind {
    uint32_t type;
    std::unique_ptr<MP4Atom> (*make)();
};

// Sorted by the numeric value of the code, which follows the character codes: "!gnr" precedes the
// letters, and "jP  " precedes "jp2h" because capitals come before small letters. A new type has
// to be inserted at its place. Several types may share a class, as 'free' and 'skip' or 'stsz' and
// 'stz2' do.
constexpr Kind kKinds[] = {
    {fourCC("!gnr"), make<MP4GenericSampleEntryAtom>},
    {fourCC("bpcc"), make<MP4JPEG2000BitsPerComponentAtom>},
    {fourCC("co64"), make<MP4ChunkLargeOffsetAtom>},
    {fourCC("colr"), make<MP4JPEG2000ColorSpecificationAtom>},
    {fourCC("cprt"), make<MP4CopyrightAtom>},
    {fourCC("crhd"), make<MP4ClockReferenceMediaHeaderAtom>},
    {fourCC("ctts"), make<MP4DecodingOffsetAtom>},
    {fourCC("dinf"), make<MP4DataInformationAtom>},
    {fourCC("dpnd"), make<MP4TrackReferenceTypeAtom>},
    {fourCC("dref"), make<MP4DataReferenceAtom>},
    {fourCC("edts"), make<MP4EditAtom>},
    {fourCC("elst"), make<MP4EditListAtom>},
    {fourCC("esds"), make<MP4ESDAtom>},
    {fourCC("free"), make<MP4FreeSpaceAtom>},
    {fourCC("ftyp"), make<MP4FileTypeAtom>},
    {fourCC("hdlr"), make<MP4HandlerReferenceAtom>},
    {fourCC("hint"), make<MP4TrackReferenceTypeAtom>},
    {fourCC("hmhd"), make<MP4HintMediaHeaderAtom>},
    {fourCC("ihdr"), make<MP4JPEG2000ImageHeaderAtom>},
    {fourCC("iods"), make<MP4ObjectDescriptorAtom>},
    {fourCC("jP  "), make<MP4JPEG2000SignatureAtom>},
    {fourCC("jp2h"), make<MP4JPEG2000HeaderAtom>},
    {fourCC("mdat"), make<MP4MediaDataAtom>},
    {fourCC("mdhd"), make<MP4MediaHeaderAtom>},
    {fourCC("mdia"), make<MP4MediaAtom>},
    {fourCC("mfhd"), make<MP4MovieFragmentHeaderAtom>},
    {fourCC("minf"), make<MP4MediaInformationAtom>},
    {fourCC("moof"), make<MP4MovieFragmentAtom>},
    {fourCC("moov"), make<MP4MovieAtom>},
    {fourCC("mp4a"), make<MP4AudioSampleEntryAtom>},
    {fourCC("mp4s"), make<MP4MPEGSampleEntryAtom>},
    {fourCC("mp4v"), make<MP4VisualSampleEntryAtom>},
    {fourCC("mpod"), make<MP4TrackReferenceTypeAtom>},
    {fourCC("mvex"), make<MP4MovieExtendsAtom>},
    {fourCC("mvhd"), make<MP4MovieHeaderAtom>},
    {fourCC("nmhd"), make<MP4MpegMediaHeaderAtom>},
    {fourCC("odhd"), make<MP4ObjectDescriptorMediaHeaderAtom>},
    {fourCC("padb"), make<MP4PaddingBitsAtom>},
    {fourCC("sdhd"), make<MP4SceneDescriptionMediaHeaderAtom>},
    {fourCC("skip"), make<MP4FreeSpaceAtom>},
    {fourCC("smhd"), make<MP4SoundMediaHeaderAtom>},
    {fourCC("stbl"), make<MP4SampleTableAtom>},
    {fourCC("stco"), make<MP4ChunkOffsetAtom>},
    {fourCC("stdp"), make<MP4DegradationPriorityAtom>},
    {fourCC("stsc"), make<MP4SampleToChunkAtom>},
    {fourCC("stsd"), make<MP4SampleDescriptionAtom>},
    {fourCC("stsh"), make<MP4ShadowSyncAtom>},
    {fourCC("stss"), make<MP4SyncSampleAtom>},
    {fourCC("stsz"), make<MP4SampleSizeAtom>},
    {fourCC("stts"), make<MP4TimeToSampleAtom>},
    {fourCC("stz2"), make<MP4SampleSizeAtom>},
    {fourCC("sync"), make<MP4TrackReferenceTypeAtom>},
    {fourCC("tfhd"), make<MP4TrackFragmentHeaderAtom>},
    {fourCC("tkhd"), make<MP4TrackHeaderAtom>},
    {fourCC("traf"), make<MP4TrackFragmentAtom>},
    {fourCC("trak"), make<MP4TrackAtom>},
    {fourCC("tref"), make<MP4TrackReferenceAtom>},
    {fourCC("trex"), make<MP4TrackExtendsAtom>},
    {fourCC("trun"), make<MP4TrackFragmentRunAtom>},
    {fourCC("udta"), make<MP4UserDataAtom>},
    {fourCC("url "), make<MP4DataEntryURLAtom>},
    {fourCC("urn "), make<MP4DataEntryURNAtom>},
    {fourCC("vmhd"), make<MP4VideoMediaHeaderAtom>},
};
// The binary search in MP4CreateAtom() depends on this order, and an entry in the wrong place
// stops the build. Equal neighbours would pass, but only the first of them would be found.
static_assert(std::ranges::is_sorted(kKinds, {}, &Kind::type));

}  // namespace

std::unique_ptr<MP4Atom> MP4CreateAtom(uint32_t type)
{
    // Finds the first entry whose type is not less than the wanted one, which may be a different
    // type or the end of the table.
    const auto* kind = std::ranges::lower_bound(kKinds, type, {}, &Kind::type);
    // The end must be ruled out before the entry is read. For 'abcd' the search stops at 'bpcc';
    // the types differ, so the result is an unknown atom, which keeps its contents as raw bytes.
    auto atom = kind != std::end(kKinds) && kind->type == type ? kind->make() : make<MP4UnknownAtom>();
    // Needed where the class does not determine the type: one class serves both 'free' and 'skip',
    // and an unknown atom starts with type 0.
    atom->type = type;
    return atom;
}
