/*
 * Keeps a URL as its original text and splits it anew whenever a part is asked for. parts() cuts
 * the text into views, still with percent codes, and the getters decode just the piece that they
 * return. As the splitting comes first, an encoded separator such as %2F or %40 remains part of
 * its text.
 */
#include "kxloopmanagement/ztcore/Offered/CURL.h"

#include <charconv>

#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/PercentCodes.h"

namespace {

using Text = std::optional<std::string_view>;

// Lacks '?', '#' and ';', at which parts() would cut the path when it is read back.
constexpr std::string_view kPlain = "/-._~!$&'()*+,=:@";

std::optional<std::string> decoded(const Text& text)
{
    return text ? std::optional(withoutPercentCodes(*text)) : std::nullopt;
}

// Truncates the text at the first of these characters, and returns the part after it.
Text takeTail(std::string_view& text, const char* separators)
{
    // Without a separator the result is nullopt, which differs from an empty tail: "a=" gives "",
    // but "a" gives nullopt.
    const auto end = text.find_first_of(separators);
    if (end == text.npos)
        return {};
    const auto tail = text.substr(end + 1);
    text = text.substr(0, end);
    return tail;
}

}  // namespace

// These views point into m_url, so they must not outlive the CURL.
struct CURL::Parts {
    std::string_view scheme, path;
    Text user, password, host, port, parameters;
};

CURL::Parts CURL::parts() const
{
    Parts parts;
    parts.scheme = m_url;
    parts.path = takeTail(parts.scheme, ":").value_or("");
    takeTail(parts.path, "?#");
    if (parts.path.starts_with("//")) {
        auto host = parts.path.substr(2);
        const auto end = std::min(host.find('/'), host.size());
        parts.path = host.substr(end);
        host = host.substr(0, end);
        if (const auto at = host.rfind('@'); at != host.npos) {
            parts.user = host.substr(0, at);
            parts.password = takeTail(*parts.user, ":");
            host.remove_prefix(at + 1);
        }
        // An IPv6 address contains colons itself, but is in brackets.
        if (const auto colon = host.rfind(':'); colon != host.npos && host.find(']', colon) == host.npos) {
            parts.port = host.substr(colon + 1);
            host = host.substr(0, colon);
        }
        if (!host.empty())
            parts.host = host;
    }
    // Without a slash, npos + 1 is 0, and the search starts at the beginning. Semicolons in
    // earlier folders stay in the path.
    const auto name = parts.path.rfind('/') + 1;
    if (const auto semicolon = parts.path.find(';', name); semicolon != parts.path.npos) {
        parts.parameters = parts.path.substr(semicolon + 1);
        parts.path = parts.path.substr(0, semicolon);
    }
    return parts;
}

CURL::CURL(std::string url) : m_url(std::move(url))
{
    // The first of these characters has to be a colon with something before it, so "/a:b" and ":b"
    // are refused.
    const auto colon = m_url.find_first_of(":/?#");
    if (colon == 0 || colon == m_url.npos || m_url[colon] != ':')
        ztcore::CNullPointerException("m_urlRef").raise();
}

CURL CURL::ofFile(std::string_view path, bool isDirectory)
{
    return CURL("file://" + withPercentCodes(path, kPlain) + (isDirectory && !path.ends_with('/') ? "/" : ""));
}

std::string CURL::getUnescapedString() const { return withoutPercentCodes(m_url); }
std::string CURL::getScheme() const { return std::string(parts().scheme); }
std::string CURL::getPath() const { return withoutPercentCodes(parts().path); }
std::optional<std::string> CURL::getHostName() const { return decoded(parts().host); }
std::optional<std::string> CURL::getUserName() const { return decoded(parts().user); }
std::optional<std::string> CURL::getPassword() const { return decoded(parts().password); }

std::optional<int> CURL::getPortNumber() const
{
    const auto text = parts().port.value_or("");
    int port = 0;
    const auto read = std::from_chars(text.data(), text.data() + text.size(), port);
    // The whole text must be a number: "80a" and an empty port give nullopt.
    return read.ec == std::errc() && read.ptr == text.data() + text.size() ? std::optional(port) : std::nullopt;
}

std::optional<std::string> CURL::getParameter(std::string_view name) const
{
    auto left = parts().parameters;
    if (!left)
        ztcore::CParamException("Paramter %s does not exist", std::string(name).c_str()).raise();
    while (left) {
        auto parameter = *left;
        left = takeTail(parameter, "&");
        const auto value = takeTail(parameter, "=");
        // Parameters without "=" are skipped, and the first of several with the same name counts.
        if (value && withoutPercentCodes(parameter) == name)
            return withoutPercentCodes(*value);
    }
    return {};
}
