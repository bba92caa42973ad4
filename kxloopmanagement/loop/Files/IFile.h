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
        Create,   // makes an empty file when there is none
        Offline,  // touches no file: a placeholder without contents, the same for every path
    };

    // Throws a CException when the file cannot be opened, or when its extension is not one of a loop file. What is in
    // the file is looked at by the parser, which refuses another format.
    static IFileRef createFile(const std::string& path, Open mode = Open::Existing);

    const IFileDataRef& fileData() const { return m_fileData; }
    const IFileParserRef& parser() const { return m_parser; }

    // Has samples converted piece by piece as they are read, for a file too long to have them all in memory.
    void useDiskData();

    bool isOneShot();

private:
    IFile(std::string path, ByteOrder order, IFileDataRef fileData, IFileParserRef parser);
    static IFileRef offlineFile();

    std::string m_path;
    ByteOrder m_order;
    IFileDataRef m_fileData;
    IFileParserRef m_parser;
};

}  // namespace loop
