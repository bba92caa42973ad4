/*
 * Reads and writes the XML format. For reading, expat reports the start, text and end of elements;
 * XmlReader keeps the open ones on a stack, and as each ends, turns it into a value and hands it
 * to its parent. For writing, XmlWriter walks the tree recursively and appends lines to one
 * string. The parse functions and the add() overloads are counterparts, so a change to how a type
 * is written needs one to how it is read. Both directions count values and nesting as they go, and
 * throw Error when a limit is passed.
 */
#include <expat.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <ctime>
#include <utility>

#include "platform/base/plist/Formats.h"

namespace plist::detail {

namespace {

constexpr std::string_view base64Digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view spaces = " \t\r\n";
// Reading and writing share this format. It has whole seconds and stands for UTC.
constexpr const char* dateFormat = "%Y-%m-%dT%H:%M:%SZ";
constexpr const char* uidKey = "CF$UID";  // a dictionary with only this key is a Uid

// ---- Reading -------------------------------------------------------------------------------------------------------

std::string_view trimmed(std::string_view text)
{
    // If there are only spaces, find_first_not_of() returns npos, which min() turns into the whole
    // length.
    text.remove_prefix(std::min(text.find_first_not_of(spaces), text.size()));
    // For an empty rest, npos + 1 wraps around to 0 and gives an empty text.
    return text.substr(0, text.find_last_not_of(spaces) + 1);
}

// These return an empty value if the text is damaged.

template <typename Number>
Value parseNumber(std::string_view digits, auto... base)
{
    // std::from_chars() does not accept a plus sign.
    if (digits.starts_with('+'))
        digits.remove_prefix(1);
    Number number {};
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number, base...);
    // The digits must be used up, so 12abc gives an empty value, as does a number out of range.
    return error == std::errc() && end == digits.data() + digits.size() ? Value(number) : Value();
}

// Without a minus sign, the number is read as unsigned to reach 2^64 - 1; Value then stores it as
// int64_t if it fits. The text 0x1F gives 31, but a minus sign before a hexadecimal number is
// refused.
Value parseInteger(std::string_view digits)
{
    if (digits.starts_with("0x") || digits.starts_with("0X"))
        return parseNumber<uint64_t>(digits.substr(2), 16);
    return digits.starts_with('-') ? parseNumber<int64_t>(digits) : parseNumber<uint64_t>(digits);
}

Value parseData(std::string_view text)
{
    Data data;
    uint32_t bits = 0;
    int numBits = 0;
    // Padding is cut off at the end together with spaces, so an equals sign further in counts as
    // damage. Text without digits gives data of length zero, which is not an empty value.
    for (const char letter : text.substr(0, text.find_last_not_of(" \t\r\n=") + 1)) {
        const auto digit = base64Digits.find(letter);
        if (digit == std::string_view::npos) {
            if (spaces.find(letter) == std::string_view::npos)
                return {};
            continue;
        }
        // Each digit adds six bits, and a byte is taken off as soon as eight are there. S2k= has
        // the digits 18, 54 and 36: after the second, 1206 >> 4 gives 75, after the third, 77220
        // >> 2 gives 105 in its low byte. The two bits left over are dropped.
        bits = bits << 6 | uint32_t(digit);
        if ((numBits += 6) >= 8)
            data.push_back(uint8_t(bits >> (numBits -= 8)));
    }
    return data;
}

Value parseDate(const std::string& text)
{
    std::tm parts {};
    const char* end = strptime(text.c_str(), dateFormat, &parts);
    // The whole text must match. timegm() takes the parts as UTC whatever the local time zone is,
    // and 2001-01-01T00:00:00Z gives 0.
    return end && *end == '\0' ? Value(Date {double(timegm(&parts)) - Date::epoch}) : Value();
}

// Spaces belong to a string but are ignored around numbers and dates; parseData() skips them
// itself. An unknown name gives an empty value, which valueOf() reports as damage.
Value parsePlain(std::string_view name, std::string text)
{
    if (name == "string")
        return text;
    if (name == "true" || name == "false")
        return name == "true";
    if (name == "integer")
        return parseInteger(trimmed(text));
    if (name == "real")
        return parseNumber<double>(trimmed(text));
    if (name == "data")
        return parseData(text);
    return name == "date" ? parseDate(std::string(trimmed(text))) : Value();
}

// Builds the value from the elements as they come, without recursion.
class XmlReader {
public:
    Value read(std::span<const uint8_t> bytes)
    {
        // Creating the parser fails if memory runs out. That says nothing about the file, so it is
        // no Error.
        if (!m_parser)
            throw std::bad_alloc();
        setHandlers();
        const auto* text = reinterpret_cast<const char*>(bytes.data());
        const bool isWellFormed = XML_Parse(m_parser.get(), text, int(bytes.size()), true) == XML_STATUS_OK;
        // Comes before the parser's own result, which after a stop would merely say that parsing
        // was aborted.
        if (m_failure)
            std::rethrow_exception(m_failure);
        // Text that breaks off before a plist element was seen is taken for another kind of file;
        // after that, the message names the line.
        require(isWellFormed || m_hasBegun, "The file is no property list.");
        if (!isWellFormed) {
            throw Error("The property list is damaged in line "
                + std::to_string(XML_GetCurrentLineNumber(m_parser.get())) + ": "
                + XML_ErrorString(XML_GetErrorCode(m_parser.get())));
        }
        return m_result;
    }

private:
    // An element whose end has not come yet. Plain ones collect text, an array and the plist
    // element itself fill the list, and a dict fills the dictionary.
    struct Element {
        std::string name;
        std::string text {};
        List list {};
        Dictionary dictionary {};
        std::optional<std::string> key {};  // of the member that comes next

        bool hasMembers() const { return name == "dict" || name == "array" || name == "plist"; }
    };

    // No exception may pass through the parser.
    static void handle(void* self, auto step)
    {
        auto& reader = *static_cast<XmlReader*>(self);
        try {
            // expat can still make some calls after it was stopped. They are skipped, so the first
            // failure is the one that is kept.
            if (!reader.m_failure)
                step(reader);
        } catch (...) {
            reader.m_failure = std::current_exception();
            XML_StopParser(reader.m_parser.get(), false);
        }
    }

    void setHandlers()
    {
        auto* parser = m_parser.get();
        XML_SetUserData(parser, this);
        XML_SetStartElementHandler(parser, [](void* self, const char* name, const char**) {
            handle(self, [&](XmlReader& reader) { reader.begin(name); });
        });
        XML_SetEndElementHandler(
            parser, [](void* self, const char*) { handle(self, [](XmlReader& reader) { reader.end(); }); });
        XML_SetCharacterDataHandler(parser, [](void* self, const char* text, int length) {
            handle(self, [&](XmlReader& reader) { reader.addText({text, size_t(length)}); });
        });
        // Entities that refer to each other let a short text expand enormously, so declaring one
        // is refused outright. The predefined ones, such as that for an ampersand, need no
        // declaration.
        XML_SetEntityDeclHandler(parser, [](void* self, auto...) {
            handle(self, [](XmlReader&) { throw Error("The property list declares entities."); });
        });
    }

    void begin(std::string_view name)
    {
        if (m_open.empty()) {
            require(name == "plist", "The file is no property list.");
            m_hasBegun = true;
        } else {
            const auto& parent = m_open.back();
            // The plist element does not count: the value directly in it has depth 0, as in the
            // writers.
            checkDepth(m_open.size() - 1);
            // Keys count as values too, as they do in XmlWriter.
            m_extent.add({.values = 1});
            require(parent.hasMembers(), "The property list has an element inside a plain value.");
            // Without a waiting key, a dict accepts nothing but a key element. A second key in a
            // row gets past this check as if it were the value, and valueOf() then refuses it.
            if (parent.name == "dict")
                require(parent.key || name == "key", "The property list has a value without a key.");
        }
        m_open.push_back({std::string(name)});
    }

    void addText(std::string_view text)
    {
        // expat may deliver one text in several pieces, so they are joined. Text between members,
        // such as indentation, is dropped. There is an open element here, since expat reports text
        // just inside the root.
        if (!m_open.back().hasMembers())
            m_open.back().text += text;
    }

    void end()
    {
        // Moved out before pop_back() destroys it, and before the parent becomes the last element.
        auto element = std::move(m_open.back());
        m_open.pop_back();
        if (m_open.empty()) {
            // The first value in the plist element counts, further ones are ignored. If there is
            // none, the empty result makes plist::read() fail.
            m_result = element.list.empty() ? Value() : element.list.front();
            return;
        }
        auto& parent = m_open.back();
        // In a dict, an element that ends while no key waits must be a key, as begin() has
        // checked. The next one is its value and uses the key up, so that another key has to
        // follow. Of equal keys the last one wins.
        if (parent.name != "dict")
            parent.list.push_back(valueOf(element));
        else if (!parent.key)
            parent.key = std::move(element.text);
        else
            parent.dictionary.insert_or_assign(*std::exchange(parent.key, std::nullopt), valueOf(element));
    }

    // Moves the content out of the element, which is of no use afterwards.
    static Value valueOf(Element& element)
    {
        if (element.name == "array")
            return std::move(element.list);
        if (element.name == "dict") {
            require(!element.key, "The property list has a key without a value.");
            // A value that is negative, or no integer at all, becomes at least 2^63 as unsigned,
            // which uidOf() refuses.
            if (element.dictionary.size() == 1 && element.dictionary.contains(uidKey))
                return uidOf(uint64_t(element.dictionary[uidKey].integer().value_or(-1)));
            return std::move(element.dictionary);
        }
        // The condition tests for an empty value, so false and 0 are returned like others.
        if (auto value = parsePlain(element.name, std::move(element.text)))
            return value;
        throw Error("The property list holds a damaged value of type \"" + element.name + "\".");
    }

    const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> m_parser {
        XML_ParserCreate(nullptr), XML_ParserFree};
    std::vector<Element> m_open;
    Extent m_extent;
    bool m_hasBegun = false;
    std::exception_ptr m_failure;
    Value m_result;
};

// ---- Writing -------------------------------------------------------------------------------------------------------

std::string escaped(std::string_view text)
{
    // Passing through takeCharacter() replaces invalid UTF-8 with U+FFFD. Control characters other
    // than tab, line feed and carriage return match no branch and disappear, as XML 1.0 cannot
    // hold them even in escaped form.
    std::string result;
    while (!text.empty()) {
        const char32_t code = takeCharacter(text);
        if (code == '&')
            result += "&amp;";
        else if (code == '<')
            result += "&lt;";
        else if (code == '>')
            result += "&gt;";
        else if (code == '\r')  // readers would turn a plain one into a line feed
            result += "&#13;";
        else if ((code >= ' ' || code == '\t' || code == '\n') && code != 0xFFFE && code != 0xFFFF)
            appendCharacter(result, code);
    }
    return result;
}

std::string toBase64(std::span<const uint8_t> data)
{
    std::string text;
    // Three bytes make 24 bits, and these four digits. A last group of n bytes gives n + 1 digits
    // and is filled up with equals signs: 4B 69 becomes 0x4B6900, with the digits 18, 54 and 36,
    // so the text is S2k=.
    for (size_t first = 0; first < data.size(); first += 3) {
        const size_t count = std::min<size_t>(3, data.size() - first);
        uint32_t bits = 0;
        for (size_t i = 0; i < count; ++i)
            bits |= uint32_t(data[first + i]) << (16 - 8 * i);
        for (size_t i = 0; i < 4; ++i)
            text += i <= count ? base64Digits[bits >> (18 - 6 * i) & 63] : '=';
    }
    return text;
}

// It writes no DOCTYPE line, which would only name an outside address.
class XmlWriter {
public:
    std::string write(const Value& value)
    {
        m_text = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">\n";
        addValue(value);
        return m_text + "</plist>\n";
    }

private:
    void addValue(const Value& value)
    {
        // Checked before going deeper, which bounds the recursion.
        checkDepth(m_depth);
        m_extent.add({.values = 1});
        // The stored type selects the overload. A float has none of its own and goes to that for
        // double, so 0.1f is written as 0.10000000149011612.
        value.visit([this](const auto& content) { add(content); });
    }

    void add(std::monostate) { refuseNone(); }
    void add(bool truth) { line(truth ? "<true/>" : "<false/>"); }
    void add(int64_t number) { element("integer", std::to_string(number)); }
    void add(uint64_t number) { element("integer", std::to_string(number)); }
    void add(const std::string& text) { element("string", escaped(text)); }
    void add(const Data& data) { element("data", toBase64(data)); }
    // Takes the form that valueOf() recognises when reading, and therefore one more level of
    // nesting.
    void add(Uid uid) { add(Dictionary {{uidKey, uid.index}}); }

    void add(double number)
    {
        // std::to_chars() gives the shortest digits that read back as the same number, with a
        // decimal point in every locale.
        char digits[32];
        element("real", std::string(digits, std::to_chars(digits, std::end(digits), number).ptr));
    }

    void add(Date date)
    {
        // Comes before the conversion to std::time_t, which is undefined for NaN and for numbers
        // that do not fit.
        require(date.isInRange(), "The property list holds a date that is out of range.");
        // Fractions of a second are lost. Rounding down treats times before 1970 like later ones:
        // -0.5 becomes -1, not 0.
        const auto seconds = std::time_t(std::floor(date.seconds + Date::epoch));
        std::tm parts {};
        char text[64];
        element("date", std::string(text, std::strftime(text, sizeof text, dateFormat, gmtime_r(&seconds, &parts))));
    }

    void add(const List& list)
    {
        line("<array>");
        // The depth serves both the indentation and the nesting limit, so it has to be back at its
        // old value before the closing line.
        ++m_depth;
        for (const auto& member : list)
            addValue(member);
        --m_depth;
        line("</array>");
    }

    void add(const Dictionary& dictionary)
    {
        line("<dict>");
        ++m_depth;
        for (const auto& [key, member] : dictionary) {
            // The key does not go through addValue(), so it is counted here.
            m_extent.add({.values = 1});
            element("key", escaped(key));
            addValue(member);
        }
        --m_depth;
        line("</dict>");
    }

    void line(std::string_view text)
    {
        // Counted before it is appended, so that a text that grows too large stops early.
        // Indentation and line feeds are not included; plist::write() checks the final size.
        m_extent.add({.bytes = text.size()});
        m_text.append(m_depth, '\t').append(text) += '\n';
    }
    // The content must be escaped already. It stays on the line of its tags, as added spaces would
    // become part of a string.
    void element(const std::string& name, const std::string& content)
    {
        line('<' + name + '>' + content + "</" + name + '>');
    }

    std::string m_text;
    Extent m_extent;
    size_t m_depth = 0;
};

}  // namespace

Value readXml(std::span<const uint8_t> bytes) { return XmlReader().read(bytes); }

Data writeXml(const Value& value)
{
    const auto text = XmlWriter().write(value);
    return {text.begin(), text.end()};
}

}  // namespace plist::detail
