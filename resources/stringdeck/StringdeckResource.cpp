/*
 * The flags given at construction decide whether the bytes are borrowed, copied or taken over, and
 * later whether the destructor frees them.
 */
#include "resources/stringdeck/StringdeckResource.h"

#include <cstdlib>
#include <cstring>

StringdeckResource::StringdeckResource(uint32_t type, uint32_t subtype, int32_t id, const std::string& name,
    int32_t flags, int32_t size, void* data)
    : m_type(type), m_subtype(subtype), m_id(id), m_name(name), m_flags(flags), m_size(size), m_data(data)
{
    if (!(flags & copiesData))
        return;
    // malloc(0) may return a non-null pointer, so empty data are set to null here.
    m_data = size > 0 && data ? std::malloc(size_t(size)) : nullptr;
    if (m_data)
        std::memcpy(m_data, data, size_t(size));
}

StringdeckResource::~StringdeckResource()
{
    if (m_flags & (copiesData | ownsData))
        std::free(m_data);
}
