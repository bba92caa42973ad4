/*
 * Turns what a format's parser reports into the values that the index stores. readLoopFile() opens
 * and parses the file, copies its music data, and converts its search tags with keywordsOf() and
 * its length and beats with tempoOf(). Exceptions of opening and parsing pass through to the
 * caller.
 */
#include "kxloopmanagement/loop/ReadLoopFile.h"

#include <algorithm>

#include "kxloopmanagement/loop/Files/IFile.h"

namespace loop {
namespace {

KeywordSet keywordsOf(const SearchTags& tags)
{
    // The set compares keys alone and keeps the first, so a subcategory equal to its category
    // stays an instrument.
    KeywordSet keywords;
    const auto insert = [&](const std::string& key, KeywordCategory category, const std::string& parent = {}) {
        if (!key.empty())
            keywords.insert({SearchKey(key), category, SearchKey(parent)});
    };
    insert(tags.category, KeywordCategory::Instrument);
    insert(tags.subcategory, KeywordCategory::InstrumentSubType, tags.category);
    insert(tags.genre, KeywordCategory::Genre);
    for (const auto& descriptor : tags.descriptors)
        insert(descriptor, KeywordCategory::Descriptor);
    return keywords;
}

float tempoOf(const IFileParser& parser)
{
    const auto& info = parser.basicInfo();
    if (parser.isOneShot())
        return AdditionalFileInfo::kNoLoop;
    // Guards both divisions below; a tempo of 0 means unknown.
    if (info.signatureDenominator == 0 || parser.duration() <= 0)
        return 0;
    // Beats are counted in units of the denominator: 12 beats of 6/8 in 4 s are 12 * 4 / 8 = 6
    // quarters, and 6 * 60 / 4 = 90.
    return float(info.numberOfBeats * 4.0 / info.signatureDenominator * 60 / parser.duration());
}

}  // namespace

LoopFile readLoopFile(const std::string& path)
{
    const auto opened = IFile::createFile(path);
    // The parser is used by reference, so the opened file is held until the end.
    auto& parser = *opened->parser();
    parser.parse(ParseFlag::BasicInfo | ParseFlag::Category | ParseFlag::TransientCheck);

    const auto& info = parser.basicInfo();
    LoopFile file;
    file.duration = parser.duration();
    file.timeSignature = {info.signatureNumerator, info.signatureDenominator};
    file.keyType = KeyType(info.keyType);
    file.contentFileType = parser.isMidiFile() ? ContentFileType::Midi : ContentFileType::Audio;
    if (parser.searchTags())
        file.searchTags = keywordsOf(*parser.searchTags());
    // Tags whose texts are all empty count as none here, although searchTagsDerived stays false
    // for them.
    file.needsNameKeywords = file.searchTags.empty();

    auto& numbers = file.additionalFileInfo;
    numbers.tempo = tempoOf(parser);
    numbers.rootNote = info.rootNote;
    // Limits the unsigned count before the cast, which would otherwise make huge counts negative.
    numbers.numberOfBeats = int32_t(std::min<uint32_t>(info.numberOfBeats, INT32_MAX));
    numbers.numberOfBeatsDerived = int64_t(parser.beatsAsStored()) != parser.quarterNoteCount();
    numbers.transientsDerived = !parser.areTransientsValid();
    numbers.searchTagsDerived = !parser.searchTags();
    return file;
}

}  // namespace loop
