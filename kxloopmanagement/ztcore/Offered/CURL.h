// Splits a URL into its percent-decoded parts. For files, use paths and std::filesystem::path instead.
//
//     CURL::ofFile("/loops/a b.aif").getString();           // "file:///loops/a%20b.aif"
//     CURL("file:///loops/a%20b.aif").getPath();            // "/loops/a b.aif"
#pragma once

#include <optional>
#include <string>
#include <string_view>

class CURL {
public:
    // Throws a CException if the text does not begin with a scheme, such as "http:".
    explicit CURL(std::string url);
    static CURL ofFile(std::string_view path, bool isDirectory = false);

    const std::string& getString() const { return m_url; }
    std::string getUnescapedString() const;
    std::string getScheme() const;
    std::string getPath() const;  // without parameters

    // Returns nullopt if the URL has no host.
    std::optional<std::string> getHostName() const;
    std::optional<std::string> getUserName() const;
    std::optional<std::string> getPassword() const;
    std::optional<int> getPortNumber() const;
    // The value "2" of "b" in "http://host/file;a=1&b=2". Throws a CException when the URL has no parameters at all.
    std::optional<std::string> getParameter(std::string_view name) const;

    friend bool operator==(const CURL&, const CURL&) = default;

private:
    struct Parts;
    Parts parts() const;

    std::string m_url;
};
