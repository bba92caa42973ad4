/*
 * Saves a name as a big-endian length and its bytes, reads it back, and splits it at a separator.
 * Reading checks the length against the rest of the file before it reserves memory, and changes
 * the name only after all bytes have arrived. Both directions must be given the same
 * `shortLength`, as the file does not record it.
 */
#include "kxfiles/Offered/PMName.h"

#include "kxfiles/Source/CFileIO.h"
#include "platform/base/Bytes.h"

int32_t PMName::ToFile(CFileIO& file, bool shortLength) const
{
    if (m_name.size() > (shortLength ? UINT16_MAX : INT32_MAX))
        return kFileBadParameter;
    uint8_t prefix[4];
    if (shortLength)
        bytes::storeBig(prefix, uint16_t(m_name.size()));
    else
        bytes::storeBig(prefix, int32_t(m_name.size()));
    // With a short length "abc" becomes the bytes 00 03 61 62 63. An empty name is just its
    // length.
    const auto status = file.Write(prefix, shortLength ? 2 : 4);
    return status == kFileOk && !m_name.empty() ? file.Write(m_name.data(), int32_t(m_name.size())) : status;
}

int32_t PMName::FromFile(CFileIO& file, bool shortLength)
{
    uint8_t prefix[4];
    if (const auto status = file.Read(prefix, shortLength ? 2 : 4); status != kFileOk)
        return status;
    const auto length = shortLength ? int32_t(bytes::loadBig<uint16_t>(prefix)) : bytes::loadBig<int32_t>(prefix);
    if (length < 0)
        throw PMNameException();
    if (length == 0)
        return kFileOk;
    if (length > file.GetEOF() - file.position())
        return kFileEnd;
    std::string stored(size_t(length), '\0');
    const auto status = file.Read(stored.data(), length);
    // The file's position is still behind all stored bytes, so what follows can be read.
    if (status == kFileOk)
        m_name = stored.c_str();  // an end mark inside ends it
    return status;
}

void PMName::GetElements(char separator, std::vector<PMName>& elements) const
{
    std::string_view left = m_name;
    if (left.starts_with(separator))
        left.remove_prefix(1);
    // "/a//b/" gives "a", "" and "b". Without another separator the rest is taken whole, which
    // ends the loop.
    while (!left.empty()) {
        const auto end = left.find(separator);
        elements.emplace_back(left.substr(0, end));
        left.remove_prefix(end == left.npos ? left.size() : end + 1);
    }
}
