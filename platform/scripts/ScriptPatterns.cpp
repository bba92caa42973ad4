/*
 * Implements the pattern functions of Lua's string table on a backtracking matcher. Each library
 * function reads its arguments as views of Lua's strings, creates one Matcher and tries it at
 * successive places of the text; the Matcher keeps the captures of the last attempt, which are
 * then pushed as results or put into a replacement. Loops in the matcher report their steps to the
 * ScriptState, and functions that build a text ask it for room as the text grows. Errors in a
 * pattern are raised as Lua errors while matching, so a faulty part that is not reached goes
 * unnoticed.
 */
#include <algorithm>
#include <array>
#include <cctype>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "platform/scripts/ScriptState.h"

namespace {

constexpr char escape = '%';

// Matches a pattern against a text, starting at any position.
class Matcher {
public:
    // Keeps pointers into both texts, so the Lua strings must stay on the stack or in upvalues as
    // long as the matcher is used.
    Matcher(lua_State* lua, std::string_view text, std::string_view pattern)
        : m_lua(lua),
          m_state(ScriptState::of(lua)),
          m_text(text.data()),
          m_textEnd(m_text + text.size()),
          m_patternEnd(pattern.data() + pattern.size())
    {
    }

    // Returns the end of the match that starts at `place`, or null.
    const char* matchFrom(const char* place, const char* pattern)
    {
        // One matcher serves many starting places; captures of the previous attempt must not count
        // for this one.
        m_captureCount = 0;
        return match(place, pattern);
    }

    // Pushes the captures or, if there are none, the whole match. Returns the number of pushed values.
    int pushCaptures(const char* start, const char* end, bool wholeIfNone = true) const
    {
        // With no captures, index 0 makes pushCapture() push the whole match. string.find passes
        // false, as it has already pushed the place of the match.
        const int count = m_captureCount == 0 && wholeIfNone ? 1 : m_captureCount;
        // A C function is only sure of 20 free stack slots, and there can be 32 captures.
        luaL_checkstack(m_lua, count, "too many captures");
        for (int i = 0; i < count; ++i)
            pushCapture(i, start, end);
        return count;
    }

    // `index` counts from 0, so "%1" is index 0. Without captures, index 0 stands for the whole
    // match and a higher one is an error.
    void pushCapture(int index, const char* start, const char* end) const
    {
        if (index >= m_captureCount) {
            if (index != 0)
                luaL_error(m_lua, "invalid capture index");
            lua_pushlstring(m_lua, start, size_t(end - start));
            return;
        }
        const auto& [begin, length] = m_captures[size_t(index)];
        // Lua counts from 1: "()" at the start of the text gives 1.
        if (length == isPosition)
            lua_pushinteger(m_lua, begin - m_text + 1);
        else if (length == isOpen)
            luaL_error(m_lua, "unfinished capture");
        else
            lua_pushlstring(m_lua, begin, size_t(length));
    }

private:
    // Real lengths are not negative, so negative values can mark a capture that has no closing
    // bracket yet, or one that only records a place.
    static constexpr ptrdiff_t isOpen = -1;
    static constexpr ptrdiff_t isPosition = -2;
    // match() calls itself through captures and repetitions; the limit keeps a long pattern from
    // using up the C stack.
    static constexpr int deepest = 200;  // of calls within each other
    struct Capture {
        const char* start;
        ptrdiff_t length;
    };

    // Counts one call of match() for as long as it runs; the destructor covers its many return
    // statements.
    struct Level {
        explicit Level(Matcher& matcher) : depth(matcher.m_depth)
        {
            if (++depth > deepest)
                luaL_error(matcher.m_lua, "pattern too complex");
        }
        ~Level() { --depth; }
        int& depth;
    };

    // Returns the end of the match of the whole remaining pattern, or null. Items with a single
    // way to match are handled in the loop; captures and repetitions call match() again for the
    // rest, so that they can try another way if it fails.
    const char* match(const char* place, const char* pattern)
    {
        const Level level(*this);
        while (pattern != m_patternEnd) {
            m_state.countStep(m_lua);
            // A "%" at the end of the pattern gets '\0' here, matches none of the special cases
            // and reaches itemEnd(), which raises the error.
            const char second = pattern + 1 < m_patternEnd ? pattern[1] : '\0';
            // The called function also matches all that follows the bracket, so its result is
            // final.
            if (*pattern == '(')
                return second == ')' ? capture(place, pattern + 2, isPosition) : capture(place, pattern + 1, isOpen);
            if (*pattern == ')')
                return endCapture(place, pattern + 1);
            // Elsewhere in the pattern, "$" is an ordinary character: "a$b" matches itself.
            if (*pattern == '$' && pattern + 1 == m_patternEnd)
                return place == m_textEnd ? place : nullptr;
            if (*pattern == escape && second == 'b') {
                place = balanced(place, pattern + 2);
                // Skips "%b" and its two marks; balanced() has raised an error if they are not
                // both there.
                pattern += 4;
            } else if (*pattern == escape && second == 'f') {
                const char* set = pattern + 2;
                if (set >= m_patternEnd || *set != '[')
                    luaL_error(m_lua, "missing '[' after '%%f' in pattern");
                // Moves only the pattern: "%f[set]" tests the border between two characters and
                // uses up no text.
                pattern = itemEnd(set);
                // Both ends of the text count as '\0'. In "2 go", "%f[%a]" fits before the "g":
                // the space is outside the set and "g" is in it.
                const char before = place == m_text ? '\0' : place[-1];
                const char after = place == m_textEnd ? '\0' : *place;
                if (isInSet(before, set, pattern - 1) || !isInSet(after, set, pattern - 1))
                    return nullptr;
            } else if (*pattern == escape && std::isdigit(uint8_t(second))) {
                place = repeated(place, second);
                pattern += 2;
            } else {
                const char* end = itemEnd(pattern);
                const char suffix = end < m_patternEnd ? *end : '\0';
                // The bool becomes the least count: 1 for "+", 0 for "*".
                if (suffix == '*' || suffix == '+')
                    return longest(place, pattern, end, suffix == '+');
                if (suffix == '-')
                    return shortest(place, pattern, end);
                const bool fits = matchesOne(place, pattern, end);
                if (suffix == '?') {
                    // First tries with the item, then goes on without it. For "a?ab" and the text
                    // "ab", taking the "a" leaves "b", which does not match "ab"; without it, the
                    // match succeeds.
                    const char* found = fits ? match(place + 1, end + 1) : nullptr;
                    if (found)
                        return found;
                    pattern = end + 1;
                    continue;
                }
                place = fits ? place + 1 : nullptr;
                pattern = end;
            }
            // Reached with null when a step above did not fit; the next round would read from it.
            if (!place)
                return nullptr;
        }
        return place;
    }

    // Takes as many characters as fit, then gives them back one by one until the rest matches. For
    // "a*ab" and "aaab", it counts 3, fails at "b", and succeeds with 2. With fewer than `least`,
    // the second loop does not run.
    const char* longest(const char* place, const char* item, const char* itemEnd, ptrdiff_t least)
    {
        ptrdiff_t count = 0;
        while (matchesOne(place + count, item, itemEnd))
            ++count;
        for (; count >= least; --count) {
            if (const char* found = match(place + count, itemEnd + 1))
                return found;
        }
        return nullptr;
    }

    // Tries the rest before each further character: "<.->" finds "<a>" in "<a><b>", where "<.*>"
    // would take all. Ends at the latest with the text, where matchesOne() is false.
    const char* shortest(const char* place, const char* item, const char* itemEnd)
    {
        while (true) {
            if (const char* found = match(place, itemEnd + 1))
                return found;
            if (!matchesOne(place, item, itemEnd))
                return nullptr;
            ++place;
        }
    }

    const char* capture(const char* place, const char* pattern, ptrdiff_t length)
    {
        if (size_t(m_captureCount) == m_captures.size())
            luaL_error(m_lua, "too many captures");
        // The entry must be there before the rest is matched, as the closing bracket and "%1" look
        // it up.
        m_captures[size_t(m_captureCount++)] = {place, length};
        const char* found = match(place, pattern);
        // Captures opened later have removed themselves by now, so this removes the one added
        // above and the caller can try another way.
        if (!found)
            --m_captureCount;
        return found;
    }

    const char* endCapture(const char* place, const char* pattern)
    {
        // The innermost open capture is closed first: in "((a)b)", the first ")" ends the second
        // capture and the last ")" the first one. Finished and position captures are passed over.
        int index = m_captureCount - 1;
        while (index >= 0 && m_captures[size_t(index)].length != isOpen)
            --index;
        if (index < 0)
            luaL_error(m_lua, "invalid pattern capture");
        auto& length = m_captures[size_t(index)].length;
        length = place - m_captures[size_t(index)].start;
        const char* found = match(place, pattern);
        // Opens it again for the next attempt. With "(a*)ab" and "aaab", the capture is closed
        // after three characters, reopened, and then closed after two.
        if (!found)
            length = isOpen;
        return found;
    }

    // The text of an earlier capture once more.
    const char* repeated(const char* place, char digit) const
    {
        // "%0" gives -1 and is an error, as is a capture that is still open, such as in "(a%1)".
        const int index = digit - '1';
        if (index < 0 || index >= m_captureCount || m_captures[size_t(index)].length == isOpen)
            luaL_error(m_lua, "invalid capture index");
        const auto& [start, length] = m_captures[size_t(index)];
        // A position capture has a negative length and never matches here. The room left is
        // compared before memcmp() reads the text.
        const bool isThere =
            length >= 0 && m_textEnd - place >= length && std::memcmp(start, place, size_t(length)) == 0;
        return isThere ? place + length : nullptr;
    }

    // Returns the place after the mark that closes the first one: for "%b()" and "(a(b)c)d", the
    // depth goes 1, 2, 1, 0 and the match is "(a(b)c)".
    const char* balanced(const char* place, const char* marks) const
    {
        if (m_patternEnd - marks < 2)
            luaL_error(m_lua, "unbalanced pattern");
        if (place == m_textEnd || *place != marks[0])
            return nullptr;
        for (int depth = 1; ++place < m_textEnd;) {
            m_state.countStep(m_lua);
            // The closing mark is tested first, so that two equal marks work: "%b''" ends at the
            // next quote.
            if (*place == marks[1]) {
                if (--depth == 0)
                    return place + 1;
            } else if (*place == marks[0]) {
                ++depth;
            }
        }
        return nullptr;
    }

    // The end of the character, class or set that begins there.
    const char* itemEnd(const char* item) const
    {
        // Callers must not pass the end of the pattern. A suffix such as "*" is not part of the
        // item.
        const char first = *item++;
        if (first == escape) {
            if (item == m_patternEnd)
                luaL_error(m_lua, "malformed pattern (ends with '%%')");
            return item + 1;
        }
        if (first != '[')
            return item;
        if (item < m_patternEnd && *item == '^')
            ++item;
        do {  // a "]" that comes first belongs to the set
            if (item == m_patternEnd)
                luaL_error(m_lua, "malformed pattern (missing ']')");
            m_state.countStep(m_lua);
            // Also skips the character after "%", so the first bracket in "[%]]" does not end the
            // set. If the pattern ends here, the loop runs once more to raise the error.
            if (*item++ == escape && item < m_patternEnd)
                ++item;
        } while (item == m_patternEnd || *item != ']');
        return item + 1;
    }

    bool matchesOne(const char* place, const char* item, const char* itemEnd) const
    {
        m_state.countStep(m_lua);
        // No item matches the end of the text, not even "."; the lines below may therefore read
        // `place`.
        if (place == m_textEnd)
            return false;
        switch (*item) {
        case '.': return true;
        case escape: return isInClass(*place, item[1]);
        // The last character of a set item is its closing bracket, which isInSet() expects.
        case '[': return isInSet(*place, item, itemEnd - 1);
        default: return *place == *item;
        }
    }

    // `end` is the closing bracket.
    bool isInSet(char character, const char* set, const char* end) const
    {
        // Ranges compare unsigned bytes; as a signed char, a byte above 127 would come before all
        // of ASCII.
        const auto code = uint8_t(character);
        const bool isInverted = set[1] == '^';
        for (set += isInverted ? 2 : 1; set < end; ++set) {
            m_state.countStep(m_lua);
            if (*set == escape) {
                // Moves on to the letter after "%"; the loop then steps past it. A class cannot
                // begin a range: in "[%a-z]", "-" and "z" stand for themselves.
                if (isInClass(character, *++set))
                    return !isInverted;
            } else if (set + 2 < end && set[1] == '-') {
                // A "-" just before the closing bracket is no range: "[a-]" holds "a" and "-".
                if (uint8_t(set[0]) <= code && code <= uint8_t(set[2]))
                    return !isInverted;
                // With the step of the loop, this passes all three characters of the range.
                set += 2;
            } else if (*set == character) {
                return !isInverted;
            }
        }
        return isInverted;
    }

    static bool isInClass(char character, char name)
    {
        // The functions of <cctype> are undefined for negative values other than EOF, which a
        // plain char may have.
        const int code = uint8_t(character);
        const auto isIn = [=](int lowerName) -> std::optional<bool> {
            switch (lowerName) {
            case 'a': return std::isalpha(code);
            case 'c': return std::iscntrl(code);
            case 'd': return std::isdigit(code);
            case 'l': return std::islower(code);
            case 'p': return std::ispunct(code);
            case 's': return std::isspace(code);
            case 'u': return std::isupper(code);
            case 'w': return std::isalnum(code);
            case 'x': return std::isxdigit(code);
            case 'z': return code == 0;
            default: return {};
            }
        }(std::tolower(uint8_t(name)));
        // Not a class letter, so "%" only takes away a special meaning: "%." matches a dot.
        if (!isIn)
            return character == name;
        // An upper-case letter is the opposite class: "%D" matches what is not a digit.
        return std::isupper(uint8_t(name)) ? !*isIn : *isIn;
    }

    lua_State* m_lua;
    ScriptState& m_state;
    const char* m_text;
    const char* m_textEnd;
    const char* m_patternEnd;
    // Only the first m_captureCount entries are valid; later ones may be left from earlier
    // attempts.
    std::array<Capture, 32> m_captures {};
    int m_captureCount = 0;
    int m_depth = 0;
};

// The view points into Lua's string and is valid while that value stays where it is. A number is
// converted to a string in its stack slot; other types raise an error.
std::string_view textArgument(lua_State* lua, int index)
{
    size_t length = 0;
    const char* text = luaL_checklstring(lua, index, &length);
    return {text, length};
}

// string.find, and with `wantsPlace` false string.match.
int search(lua_State* lua, bool wantsPlace)
{
    const auto text = textArgument(lua, 1), pattern = textArgument(lua, 2);
    const auto length = ptrdiff_t(text.size());
    ptrdiff_t from = luaL_optinteger(lua, 3, 1);
    // Turns Lua's place, counted from 1 or backwards from the end, into an offset within the text.
    // For a length of 5, 2 gives 1, -2 gives 3, and 0 and 9 are limited to 0 and 5.
    from = std::clamp<ptrdiff_t>(from < 0 ? from + length : from - 1, 0, length);
    const char* const textEnd = text.data() + length;

    // Plain search, on request or when the pattern has no special characters, gives the same
    // result without the matcher.
    if (wantsPlace && (lua_toboolean(lua, 4) || pattern.find_first_of("^$*+?.([%-") == std::string_view::npos)) {
        const auto rest = text.substr(size_t(from));
        const auto* found = static_cast<const char*>(memmem(rest.data(), rest.size(), pattern.data(), pattern.size()));
        if (!found) {
            lua_pushnil(lua);
            return 1;
        }
        lua_pushinteger(lua, found - text.data() + 1);
        // Lua's end is inclusive: "b" in "abc" gives 2 and 2. An empty pattern gives an end one
        // less than its start.
        lua_pushinteger(lua, found - text.data() + ptrdiff_t(pattern.size()));
        return 2;
    }

    const bool isAnchored = pattern.starts_with('^');
    Matcher matcher(lua, text, pattern);
    // The end of the text is a starting place too, as an empty match is possible there: "$" finds
    // 3, 2 in "ab".
    for (const char* start = text.data() + from; start <= textEnd; ++start) {
        // Steps over a leading "^", which match() would take for an ordinary character.
        if (const char* end = matcher.matchFrom(start, pattern.data() + isAnchored)) {
            if (!wantsPlace)
                return matcher.pushCaptures(start, end);
            lua_pushinteger(lua, start - text.data() + 1);
            lua_pushinteger(lua, end - text.data());
            return 2 + matcher.pushCaptures(start, end, false);
        }
        if (isAnchored)
            break;
    }
    lua_pushnil(lua);
    return 1;
}

// The function that string.gmatch returns, with the text, the pattern and the place to go on at.
int nextMatch(lua_State* lua)
{
    // The upvalues keep both strings alive between the calls of the iterator.
    const auto text = textArgument(lua, lua_upvalueindex(1)), pattern = textArgument(lua, lua_upvalueindex(2));
    Matcher matcher(lua, text, pattern);
    const char* const textEnd = text.data() + text.size();
    for (const char* start = text.data() + lua_tointeger(lua, lua_upvalueindex(3)); start <= textEnd; ++start) {
        // The pattern is passed whole, so here a leading "^" is an ordinary character and no
        // anchor.
        if (const char* end = matcher.matchFrom(start, pattern.data())) {
            // After an empty match, the next search starts one character later; otherwise it would
            // find the same match forever. At the end of the text this gives a place behind it,
            // and the next call finds nothing.
            lua_pushinteger(lua, end - text.data() + (end == start));
            lua_replace(lua, lua_upvalueindex(3));
            return matcher.pushCaptures(start, end);
        }
    }
    // A for loop in Lua takes no results as nil and ends.
    return 0;
}

int gmatch(lua_State* lua)
{
    // Checks the arguments now, so that an error is raised by gmatch itself and not by the first
    // step of the loop.
    textArgument(lua, 1);
    textArgument(lua, 2);
    // Drops additional arguments; the closure takes the top three values, which must be the text,
    // the pattern and the place 0.
    lua_settop(lua, 2);
    lua_pushinteger(lua, 0);
    lua_pushcclosure(lua, nextMatch, 3);
    return 1;
}

// Adds what argument 3 of gsub gives for one match: a text with "%0" to "%9" filled in, the entry
// of a table, or the result of a function.
void appendReplacement(lua_State* lua, const Matcher& matcher, const char* start, const char* end, std::string& result)
{
    const int type = lua_type(lua, 3);
    if (type == LUA_TSTRING || type == LUA_TNUMBER) {
        const auto replacement = textArgument(lua, 3);
        for (size_t i = 0; i < replacement.size(); ++i) {
            // `i` moves on only after a "%". What follows is added as it is unless it is a digit,
            // so "%%" gives "%"; a "%" at the very end adds nothing.
            if (replacement[i] != escape || ++i == replacement.size() || !std::isdigit(uint8_t(replacement[i]))) {
                if (i < replacement.size())
                    result += replacement[i];
                continue;
            }
            if (replacement[i] == '0') {
                result.append(start, end);
                continue;
            }
            matcher.pushCapture(replacement[i] - '1', start, end);
            result += textArgument(lua, -1);
            lua_pop(lua, 1);
            // Checked within the loop because a short replacement such as "%1%1%1" can repeat a
            // long capture many times.
            ScriptState::of(lua).checkRoomFor(lua, result.size());
        }
        return;
    }
    if (type == LUA_TTABLE) {
        // The key is the first capture, or the whole match if there is none.
        matcher.pushCapture(0, start, end);
        lua_gettable(lua, 3);
    } else {
        lua_pushvalue(lua, 3);
        // The captures are pushed while the arguments of lua_call() are evaluated, so they lie
        // above the function in time for the call.
        lua_call(lua, matcher.pushCaptures(start, end), 1);
    }
    // nil and false keep the matched text unchanged.
    if (!lua_toboolean(lua, -1))
        result.append(start, end);
    else if (lua_isstring(lua, -1))
        result += textArgument(lua, -1);
    else
        luaL_error(lua, "invalid replacement value (a %s)", luaL_typename(lua, -1));
    lua_pop(lua, 1);
}

int gsub(lua_State* lua)
{
    const auto text = textArgument(lua, 1), pattern = textArgument(lua, 2);
    const int type = lua_type(lua, 3);
    luaL_argcheck(lua, type == LUA_TNUMBER || type == LUA_TSTRING || type == LUA_TFUNCTION || type == LUA_TTABLE, 3,
        "string/function/table expected");
    // By default there is no real limit: each place can match once, and the end of the text counts
    // as one more.
    const auto most = luaL_optinteger(lua, 4, lua_Integer(text.size() + 1));
    const bool isAnchored = pattern.starts_with('^');
    Matcher matcher(lua, text, pattern);
    const char* const textEnd = text.data() + text.size();
    const char* place = text.data();
    std::string result;
    lua_Integer count = 0;
    while (count < most) {
        const char* end = matcher.matchFrom(place, pattern.data() + isAnchored);
        if (end) {
            ++count;
            appendReplacement(lua, matcher, place, end, result);
            ScriptState::of(lua).checkRoomFor(lua, result.size());
        }
        // After an empty match or none, one character is copied and the search moves on. Replacing
        // "x*" by "-" in "ab" gives "-a-b-" with a count of 3; at the end of the text, the last
        // branch ends the loop.
        if (end && end > place)
            place = end;
        else if (place < textEnd)
            result += *place++;
        else
            break;
        if (isAnchored)
            break;
    }
    // Adds what an anchored pattern or the limit has left untouched.
    result.append(place, textEnd);
    lua_pushlstring(lua, result.data(), result.size());
    lua_pushinteger(lua, count);
    return 2;
}

int repeat(lua_State* lua)
{
    const auto text = textArgument(lua, 1);
    // A negative count is treated as 0 and gives an empty string.
    const auto count = size_t(std::max<lua_Integer>(0, luaL_checkinteger(lua, 2)));
    if (text.empty() || count == 0) {
        lua_pushliteral(lua, "");
        return 1;
    }
    auto& state = ScriptState::of(lua);
    // Dividing first keeps the product from overflowing; a result beyond the memory limit is
    // reported as SIZE_MAX. The text is not empty here, so the division is valid. This must come
    // before reserve().
    state.checkRoomFor(lua, count > state.memory() / text.size() ? SIZE_MAX : text.size() * count);
    std::string result;
    result.reserve(text.size() * count);
    for (size_t i = 0; i < count; ++i)
        result += text;
    lua_pushlstring(lua, result.data(), result.size());
    return 1;
}

}  // namespace

// Expects the string table at the top of the stack and leaves it there. Entries with the same
// names are replaced.
void addPatternFunctions(lua_State* lua)
{
    const luaL_Reg functions[] = {{"find", [](lua_State* each) { return search(each, true); }},
        {"match", [](lua_State* each) { return search(each, false); }}, {"gmatch", gmatch}, {"gfind", gmatch},
        {"gsub", gsub}, {"rep", repeat}};
    for (const auto& [name, function] : functions) {
        lua_pushcfunction(lua, function);
        // The function just pushed is at -1, so the table is at -2; setting the field removes the
        // function again.
        lua_setfield(lua, -2, name);
    }
}
