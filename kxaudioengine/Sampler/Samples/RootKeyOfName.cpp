#include "kxaudioengine/Sampler/Samples/RootKeyOfName.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <string>

namespace {

constexpr int kMostNumbers = 16;
constexpr size_t kMostDigits = 9;

bool isDigit(char character) { return character >= '0' && character <= '9'; }

// Semitones above C.
std::optional<int> semitoneOf(char letter)
{
    switch (std::toupper(uint8_t(letter))) {
    case 'C': return 0;
    case 'D': return 2;
    case 'E': return 4;
    case 'F': return 5;
    case 'G': return 7;
    case 'A': return 9;
    case 'B':
    case 'H': return 11;
    default: return std::nullopt;
    }
}

bool isLetter(char character) { return std::isalpha(uint8_t(character)) != 0; }

// Whether the text ends with a Latin letter. In UTF-8, those with accents are two bytes, of which the first is 0xC3 to
// 0xCD.
bool endsWithLetter(std::string_view text)
{
    const auto first = text.size() > 1 ? uint8_t(text[text.size() - 2]) : 0;
    return !text.empty() && (isLetter(text.back()) || (first >= 0xC3 && first <= 0xCD));
}

// Whether the text ends with a word of several letters, such as "Snare" or "Batería", but not "ピアノc".
bool endsWithWord(std::string_view text)
{
    return !text.empty() && isLetter(text.back()) && endsWithLetter(text.substr(0, text.size() - 1));
}

// Whether the last letter belongs to a word, as in "Snare" and "SNARE", but not in "PianoC".
bool isLastLetterOfWord(std::string_view text)
{
    return endsWithWord(text) && !(std::isupper(uint8_t(text.back())) && !std::isupper(uint8_t(text[text.size() - 2])));
}

// Whether a unit follows a number, as in "120 BPM", "24bit", "96k" and "30s". In "60_s", the "s" may stand for "soft".
bool beginsWithUnit(std::string_view text)
{
    const bool isApart = !text.empty() && (text.front() == ' ' || text.front() == '_' || text.front() == '-');
    if (isApart)
        text.remove_prefix(1);
    std::string word;
    for (size_t i = 0; i < text.size() && isLetter(text[i]); ++i)
        word += char(std::tolower(uint8_t(text[i])));
    return word == "bpm" || word == "bit" || word == "k" || word == "khz" || word == "sec" || (word == "s" && !isApart);
}

// Whether the number at `position` belongs to a time or date, as in "18.14.36".
bool isOfTime(std::string_view name, size_t position)
{
    constexpr const char* characters = "0123456789.";
    const auto begin = name.find_last_not_of(characters, position) + 1;
    auto dotted = name.substr(begin, name.find_first_not_of(characters, position) - begin);
    if (dotted.ends_with('.'))  // before the extension
        dotted.remove_suffix(1);
    return std::ranges::count(dotted, '.') > 1;
}

// The semitones of a flat or sharp that ends the text, such as "Eb", "PianoEb", "Gs" and the German "Gis" and "Es", but
// not "Web".
std::optional<int> flatOrSharpAtEnd(std::string_view text)
{
    const size_t length = text.ends_with("is") ? 3 : 2;
    if (text.size() < length || isLastLetterOfWord(text.substr(0, text.size() - length + 1)))
        return std::nullopt;
    const auto letter = semitoneOf(text[text.size() - length]);
    if (letter && (text.back() == 'b' || text.ends_with("Es") || text.ends_with("es")))
        return *letter - 1;
    const bool hasSharp = letter && letter != semitoneOf('E') && letter != semitoneOf('B');
    if (hasSharp && text.back() == 's')
        return *letter + 1;
    return std::nullopt;
}

// Returns the semitones from the octave's C to the note name that ends before an octave number: "C", "C#", "#C", "Db",
// "Cs", "C_" or "C ".
std::optional<int> noteBefore(std::string_view text)
{
    if (const auto semitone = flatOrSharpAtEnd(text))
        return semitone;
    if (isLastLetterOfWord(text))
        return std::nullopt;
    int sharps = 0;
    const bool isLetterNext = !text.empty() && semitoneOf(text.back());
    if (!isLetterNext && !text.empty()) {
        if (text.back() == '#')
            sharps = 1;
        else if (text.back() != '_' && text.back() != ' ')
            return std::nullopt;
        text.remove_suffix(1);
        if (sharps == 0 && endsWithWord(text))
            return std::nullopt;
    }
    const auto semitone = text.empty() ? std::nullopt : semitoneOf(text.back());
    if (!semitone)
        return std::nullopt;
    if (isLetterNext && text.size() > 1 && text[text.size() - 2] == '#')
        sharps = 1;
    return *semitone + sharps;
}

}  // namespace

std::optional<int> rootKeyOfName(std::string_view name, int position, int lowestOctave)
{
    std::optional<int> best;
    size_t at = 0;
    for (int numbers = 0; numbers < kMostNumbers; ++numbers) {
        while (at < name.size() && !isDigit(name[at]))
            ++at;
        const auto start = at;
        while (at < name.size() && isDigit(name[at]))
            ++at;
        if (start == at)
            break;
        if (at - start > kMostDigits)
            continue;

        const bool isNegative = start > 0 && name[start - 1] == '-';
        const int magnitude = std::atoi(std::string(name.substr(start, at - start)).c_str());
        const int number = isNegative ? -magnitude : magnitude;
        const int octaveStart = 12 * (number - lowestOctave);
        const bool isOctave = at - start == 1 && octaveStart >= 0 && octaveStart <= 127;
        auto note = isOctave ? noteBefore(name.substr(0, start - isNegative)) : std::nullopt;
        if (note) {
            *note += octaveStart;
            if (*note < 0 || *note > 127)
                note.reset();
        }
        const bool isKey = number >= 21 && number <= 127 && !beginsWithUnit(name.substr(at)) && !isOfTime(name, start);
        const auto key = isKey ? std::optional(number) : note;
        if (position > 0 && start == size_t(position) - 1)
            return key;
        if (position <= 0 && (note || !best))
            best = note ? note : key;
    }
    return best;
}
