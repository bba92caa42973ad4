// Prints the metadata of loop files: loopinfo [--transients SENSITIVITY] FILE...
// With a sensitivity from 0 to 100, detects transients in the sound. Otherwise prints those that the file lists.
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "kxloopmanagement/loop/Files/IFile.h"
#include "kxloopmanagement/loop/ReadLoopFile.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "platform/midi/NoteNames.h"

using namespace loop;

namespace {

std::string keyText(int rootNote, KeyType type)
{
    // Zero and negative notes mean that there is no root. Others are reduced to a note name
    // without the octave: with twelve names, 61 gives the entry 1.
    const std::string root = rootNote > 0 ? midi::noteNames[size_t(rootNote) % midi::noteNames.size()] : "none";
    // Any type but minor and major leaves the root alone.
    return type == KeyType::Minor ? root + " minor" : type == KeyType::Major ? root + " major" : root;
}

void printMusic(const LoopFile& file)
{
    const auto& info = file.additionalFileInfo;
    std::printf("length=%g\nbeats=%d\nsignature=%d/%d\nkey=%s\n", double(file.duration), info.numberOfBeats,
        file.timeSignature.topNumber, file.timeSignature.bottomNumber, keyText(info.rootNote, file.keyType).c_str());
    // kNoLoop is a marker and not a speed, so it must not be printed as a number.
    if (info.tempo == AdditionalFileInfo::kNoLoop)
        std::puts("tempo=none, a one-shot");
    else
        std::printf("tempo=%g\n", double(info.tempo));
    std::printf("midi=%d\n", file.contentFileType == ContentFileType::Midi);
}

// Needs a parser that has already parsed the categories and text chunks. Without search tags, the
// instrument, genre and descriptor lines are left out.
void printTags(const IFileParser& parser)
{
    if (const auto& tags = parser.searchTags()) {
        std::printf("instrument=%s\ninstrument_type=%s\ngenre=%s\n", tags->category.c_str(), tags->subcategory.c_str(),
            tags->genre.c_str());
        for (const auto& descriptor : tags->descriptors)
            std::printf("descriptor=%s\n", descriptor.c_str());
    }
    const auto& texts = parser.texts();
    // The first pair is spelled out to give the list its element type, which the braces after it
    // need. The pointers avoid copying the texts.
    for (const auto& [name, text] : {std::pair("name", &texts.name), {"author", &texts.author},
             {"copyright", &texts.copyright}, {"annotation", &texts.annotation}}) {
        if (!text->empty())
            std::printf("%s=%s\n", name, text->c_str());
    }
}

// The sensitivity has to be set before the detection that uses it, and the markers are read
// afterwards. Positions count sample frames and are printed in seconds: 22050 at a rate of 44100
// gives 0.500.
void printTransients(IFileParser& parser, int sensitivity)
{
    parser.setSensitivity(sensitivity);
    parser.detectTransients();
    for (const auto& marker : parser.getTransients())
        std::printf(
            "transient=%.3f%s\n", marker.position / parser.getFormat().sampleRate, marker.isOnGrid ? " grid" : "");
}

}  // namespace

int main(int argc, char** argv)
{
    // -1 stands for a missing option, since 0 is a valid sensitivity.
    int sensitivity = -1, result = 0, i = 1;
    // Checks the count first so that argv[2] exists. Files then begin at 3; if none follows, the
    // usage text is printed.
    if (argc > 2 && std::string_view(argv[1]) == "--transients") {
        sensitivity = std::atoi(argv[2]);
        i = 3;
    }
    if (i >= argc)
        return std::fputs("loopinfo [--transients SENSITIVITY] FILE...\n", stderr), 2;
    for (; i < argc; ++i) {
        std::printf("file=%s\n", argv[i]);
        // Inside the loop, so that a file that fails does not keep the others from being printed.
        try {
            printMusic(readLoopFile(argv[i]));
            // Opens the file again because the tags and transients are asked of a parser, which
            // the LoopFile above does not offer here. file must stay alive while parser is used.
            const auto file = IFile::createFile(argv[i]);
            auto& parser = *file->parser();
            parser.parse(ParseFlag::BasicInfo | ParseFlag::Category | ParseFlag::TextChunks);
            printTags(parser);
            // Without the option, no transient lines are printed.
            if (sensitivity >= 0)
                printTransients(parser, sensitivity);
        } catch (const ztcore::CException& problem) {
            // Goes to standard output, so that the error stands below the name of its file.
            std::printf("error=%s\n", problem.what());
            result = 1;
        }
    }
    return result;
}
