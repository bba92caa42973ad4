// A graphic or font for plug-in windows. The framework that draws these windows calls the virtual functions by their
// position in the vtable, so their order must not change. Thread-safe.
#pragma once

#include <cstdint>
#include <string>

// Codes of four characters, such as 'imag'. Their first character is the highest byte.
constexpr uint32_t fourCharacters(const char (&text)[5])
{
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 | uint32_t(uint8_t(text[2])) << 8
        | uint8_t(text[3]);
}

class StringdeckResource {
public:
    // Ownership of the data that are passed to the resource. Without either flag, the caller keeps and frees them.
    static constexpr int32_t copiesData = INT32_MIN;  // the resource makes a copy
    static constexpr int32_t ownsData = 0x40000000;   // the resource takes ownership; the data must come from malloc()

    StringdeckResource() = default;
    StringdeckResource(uint32_t type, uint32_t subtype, int32_t id, const std::string& name, int32_t flags,
        int32_t size, void* data);
    StringdeckResource(const StringdeckResource&) = delete;
    StringdeckResource& operator=(const StringdeckResource&) = delete;

    virtual ~StringdeckResource();
    virtual uint32_t type() const { return m_type; }
    virtual uint32_t subtype() const { return m_subtype; }
    virtual int32_t id() const { return m_id; }
    virtual const char* name() const { return m_name.c_str(); }
    virtual int32_t flags() const { return m_flags; }
    virtual int32_t size() const { return m_size; }
    virtual const void* data() const { return m_data; }

private:
    uint32_t m_type = 0;
    uint32_t m_subtype = 0;
    int32_t m_id = 0;
    std::string m_name;
    int32_t m_flags = 0;
    int32_t m_size = 0;
    void* m_data = nullptr;
};

class StringdeckBitmapFontResource : public StringdeckResource {
public:
    StringdeckBitmapFontResource(const std::string& name, int32_t flags, int32_t size, void* data)
        : StringdeckResource(fourCharacters("font"), fourCharacters("bitm"), 0, name, flags, size, data)
    {
    }
};

class StringdeckPngResource : public StringdeckResource {
public:
    StringdeckPngResource(const std::string& name, int32_t flags, int32_t size, void* data)
        : StringdeckResource(fourCharacters("imag"), fourCharacters("png "), 0, name, flags, size, data)
    {
    }
};

class StringdeckMpngResource : public StringdeckResource {
public:
    StringdeckMpngResource(const std::string& name, int32_t flags, int32_t size, void* data)
        : StringdeckResource(fourCharacters("imag"), fourCharacters("mpng"), 0, name, flags, size, data)
    {
    }
};

class StringdeckColResource : public StringdeckResource {
public:
    StringdeckColResource(const std::string& name, int32_t flags, int32_t size, void* data)
        : StringdeckResource(fourCharacters("imag"), fourCharacters("col "), 0, name, flags, size, data)
    {
    }
};

class StringdeckType1FontResource : public StringdeckResource {
public:
    StringdeckType1FontResource(const std::string& name, int32_t flags, int32_t size, void* data)
        : StringdeckResource(fourCharacters("font"), fourCharacters("typ1"), 0, name, flags, size, data)
    {
    }
};
