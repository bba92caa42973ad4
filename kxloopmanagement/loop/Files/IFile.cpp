/*
 * Chooses a parser and byte order by the path's extension, and joins them with the file's data in
 * one object. File and parser hold references to the same data object, so they share its reading
 * position, and replacing it must update both.
 */
#include "kxloopmanagement/loop/Files/IFile.h"

#include "kxloopmanagement/loop/Files/CAIFFileParser.h"
#include "kxloopmanagement/loop/Files/CCAFFileParser.h"
#include "kxloopmanagement/loop/Files/CDiskFileData.h"
#include "kxloopmanagement/loop/Files/CMemoryFileData.h"
#include "kxloopmanagement/loop/Files/COfflineFile.h"
#include "kxloopmanagement/loop/Files/CWAVFileParser.h"
#include "kxloopmanagement/loop/Files/NodeTypesHelper.h"
#include "kxloopmanagement/ztcore/CException.h"

using ztcore::makeRef;

namespace loop {

IFile::IFile(std::string path, ByteOrder order, IFileDataRef fileData, IFileParserRef parser)
    : m_path(std::move(path)), m_order(order), m_fileData(std::move(fileData)), m_parser(std::move(parser))
{
}

IFileRef IFile::createFile(const std::string& path, Open mode)
{
    if (mode == Open::Offline)
        return offlineFile();
    const auto type = NodeTypesHelper::nodeTypeFromExtension(path);
    // Types that the helper knows but no parser reads, such as movies, are refused like unknown
    // extensions.
    if (type != NodeType::AIFF && type != NodeType::WAVE && type != NodeType::CAF)
        ztcore::CParamException("was not able to allocate IFile subclass for URL = '%s'", path.c_str()).raise();

    // RIFF stores its numbers in little-endian order, AIFF and CAF in big-endian order.
    const auto order = type == NodeType::WAVE ? ByteOrder::Little : ByteOrder::Big;
    const IFileDataRef fileData = makeRef<CMemoryFileData>(path, mode == Open::Create, order);
    const IFileParserRef parser = type == NodeType::AIFF ? IFileParserRef(makeRef<CAIFFileParser>(fileData))
        : type == NodeType::WAVE                         ? IFileParserRef(makeRef<CWAVFileParser>(fileData))
                                                         : IFileParserRef(makeRef<CCAFFileParser>(fileData));
    return IFileRef(new IFile(path, order, fileData, parser));
}

IFileRef IFile::offlineFile()
{
    // All offline files are this one object, made on the first call. The data must be declared
    // first, as the parser is built from them.
    static const IFileDataRef fileData = makeRef<COfflineFileData>();
    static const IFileRef file(new IFile({}, ByteOrder::Big, fileData, makeRef<COfflineFileParser>(fileData)));
    return file;
}

void IFile::useDiskData()
{
    m_fileData = makeRef<CDiskFileData>(m_path, m_order);
    // The parser has its own reference and would otherwise go on using the old data. What it has
    // already parsed is kept.
    m_parser->setFileData(m_fileData);
}

bool IFile::isOneShot()
{
    m_parser->parse(ParseFlag::BasicInfo | ParseFlag::Category);
    return m_parser->isOneShot();
}

}  // namespace loop
