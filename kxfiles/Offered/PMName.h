// A name that can be saved in a file: its length, followed by its bytes, without terminator or padding.
#pragma once

#include <cstdint>
#include <exception>
#include <string>
#include <string_view>
#include <vector>

class CFileIO;

// Thrown for names with an invalid length.
class PMNameException : public std::exception {};

class PMName {
public:
    PMName() = default;
    explicit PMName(std::string_view name) : m_name(name) {}

    const std::string& name() const { return m_name; }
    void Cat(std::string_view more) { m_name += more; }

    // Writes at the file's current position. The length has 16 bits if `shortLength` is set, otherwise 32. Returns a
    // FileStatus: kFileBadParameter for a name that is too long for 16 bits.
    int32_t ToFile(CFileIO& file, bool shortLength) const;

    // Reads at the file's current position. Keeps the current name if the stored one is empty or incomplete. Throws
    // PMNameException for a negative length.
    int32_t FromFile(CFileIO& file, bool shortLength);

    // Appends the parts between the separators to `elements`. A separator at the start or the end makes no empty part, two
    // in a row make one.
    void GetElements(char separator, std::vector<PMName>& elements) const;

private:
    std::string m_name;
};
