// A loop file: an AIFF, WAVE or CAF file with a parser that knows its chunks. One thread at a time uses it.
//
//     const auto file = IFile::createFile("/loops/Funky Beat 03.aif");
//     file->parser()->parse(ParseFlag::BasicInfo);
#pragma once

#include <string>

#include "kxloopmanagement/loop/Files/IFileParser.h"

namespace loop {

class IFile;
using IFileRef = ztcore::Ref<IFile>;

class IFile : public ztcore::CSharedObject {
public:
    enum class Open {
        Existing,
        Create,   // creates an empty file if it does not exist
        Offline,  // does not access any file: an empty placeholder for any path
    };

    // Throws a CException if the file cannot be opened or its extension is not that of a loop file. The contents are
    // only checked later by the parser.
    static IFileRef createFile(const std::string& path, Open mode = Open::Existing);

    const IFileDataRef& fileData() const { return m_fileData; }
    const IFileParserRef& parser() const { return m_parser; }

    bool isOneShot();

    // ---- Offered: Corvina does not call these ----

    // Converts samples in blocks on demand, for files that are too long to keep all samples in memory.
    void useDiskData();

private:
    IFile(std::string path, ByteOrder order, IFileDataRef fileData, IFileParserRef parser);
    static IFileRef offlineFile();

    std::string m_path;
    ByteOrder m_order;
    IFileDataRef m_fileData;
    IFileParserRef m_parser;
};

}  // namespace loop
