// Sets an environment variable until the object is destroyed. In a fixture, declare it above the members that read it:
//
//     const TemporaryFolder folder;
//     const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
//     WsDocumentController documents;
#pragma once

#include <cstdlib>
#include <optional>
#include <string>

inline namespace platform_testing {

class EnvironmentVariable {
public:
    EnvironmentVariable(const char* name, const std::string& value) : m_name(name)
    {
        if (const char* before = std::getenv(name))
            m_before = before;
        setenv(name, value.c_str(), 1);
    }
    ~EnvironmentVariable() { m_before ? setenv(m_name, m_before->c_str(), 1) : unsetenv(m_name); }
    EnvironmentVariable(const EnvironmentVariable&) = delete;
    EnvironmentVariable& operator=(const EnvironmentVariable&) = delete;

private:
    const char* m_name;
    std::optional<std::string> m_before;
};

}  // namespace platform_testing
