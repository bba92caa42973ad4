// A temporary folder, deleted with its contents when the object is destroyed.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <string_view>

inline namespace platform_testing {

class TemporaryFolder {
public:
    TemporaryFolder()
    {
        auto name = (std::filesystem::temp_directory_path() / "corvina-test-XXXXXX").string();
        if (!mkdtemp(name.data()))
            throw std::runtime_error("No temporary folder could be made: " + name);
        m_path = name;
    }
    ~TemporaryFolder()
    {
        std::error_code ignored;
        std::filesystem::remove_all(m_path, ignored);
    }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    const std::filesystem::path& path() const { return m_path; }

    // Writes a file, creating its parent folders, and returns its path.
    std::string write(const std::string& name, std::string_view contents = {}) const
    {
        const auto path = m_path / name;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary) << contents;
        return path;
    }

private:
    std::filesystem::path m_path;
};

}  // namespace platform_testing
