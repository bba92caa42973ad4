/*
 * Builds styled text from runs, and writes and reads it with a Coder. Both styled() and
 * initWithCoder() add their text through append(), which keeps empty runs out and merges equal
 * neighbours. Reading sets limits: to the number and size of the fonts, and to the length of the
 * text, where large fonts use up the allowance faster.
 */
#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"

#include <QSet>
#include <algorithm>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Mappings/UsedByConcert.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/archives/Coder.h"

// A QFont has its size in points or in pixels and returns -1 for the other, so the larger value is
// the one that was set.
static double sizeOf(const QFont& font) { return std::max(font.pointSizeF(), double(font.pixelSize())); }

QFont TextAttributes::fontFromString(const QString& description)
{
    constexpr double largestSize = 1000;  // Qt's text fields also hang with a few huge letters
    QFont font;
    // The comma is required because fromString() also accepts a bare family name.
    if (description.contains(',') && font.fromString(description) && sizeOf(font) <= largestSize)
        return font;
    font = stageFont();
    font.setPointSize(16);
    // Goes through a string, so that the fallback has the same form as a stored font. The second
    // call returns at once: this string has commas, and 16 is below the limit.
    return fontFromString(font.toString());
}

TextAlignment TextAttributes::alignmentFromNumber(int number)
{
    return number >= 0 && number <= int(TextAlignment::Justified) ? TextAlignment(number) : TextAlignment::Left;
}

qsizetype TextAttributes::mostLetters(const QFont& font)
{
    // At size 20, a twentieth of largest::text. Sizes below 1 count as 1, which also rules out a
    // division by zero.
    return qsizetype(largest::text / std::max(sizeOf(font), 1.0));
}

Qt::Alignment qtAlignment(TextAlignment alignment)
{
    // In the order of TextAlignment, whose value is the index: Center is 2 and gives AlignHCenter.
    constexpr Qt::AlignmentFlag flags[] = {Qt::AlignLeft, Qt::AlignRight, Qt::AlignHCenter, Qt::AlignJustify};
    return flags[int(alignment)];
}

AttributedString AttributedString::styled(const QString& text, const TextAttributes& attributes)
{
    AttributedString string;
    string.append(text, attributes);
    return string;
}

void AttributedString::append(const QString& text, const TextAttributes& attributes)
{
    // An empty text of the same style lands here too, and changes nothing.
    if (!empty() && back().attributes() == attributes)
        back().text += text;
    else if (!text.isEmpty())
        push_back({text, attributes.font, attributes.color, attributes.alignment});
}

QString AttributedString::string() const
{
    QString plain;
    for (const auto& run : *this)
        plain += run.text;
    return plain;
}

void AttributedString::encodeWithCoder(Coder& coder) const
{
    QVariantList runs;
    // initWithCoder() reads these four values by their position.
    for (const auto& run : *this)
        runs << QVariant(QVariantList {run.text, run.font.toString(), run.color, int(run.alignment)});
    coder.encodeObjectForKey(runs, "runs");
}

void AttributedString::initWithCoder(Coder& coder)
{
    // The system searches all its fonts for each that is missing.
    static UsedByConcert<QSet<QString>> usedFonts;
    auto& fonts = usedFonts.of(coder);
    const auto fontFrom = [&](const QString& description) {
        // Once the set is full, fonts that are in it still pass. New ones, and descriptions that
        // are too long, get the fallback font.
        const bool isNew = description.size() <= largest::name && fonts.size() < largest::fontsInConcert;
        if (isNew)
            fonts.insert(description);
        return TextAttributes::fontFromString(isNew || fonts.contains(description) ? description : QString());
    };
    // The share of the allowance that is left, whatever the font. If one font allows 1000 letters
    // and the next 500, then 250 letters in the first leave 0.75, and so 375 in the second.
    double room = 1;
    for (const auto& stored : coder.decodeObjectForKey("runs").toList()) {
        const auto run = stored.toList();
        const auto font = fontFrom(run.value(1).toString());
        // value() returns an empty QVariant for a missing entry, so a run that is too short gets
        // white and left alignment.
        const auto color = run.value(2).value<QColor>();
        const auto most = double(TextAttributes::mostLetters(font));
        const auto text = run.value(0).toString().left(qsizetype(room * most));
        room -= double(text.size()) / most;
        append(text,
            {font, color.isValid() ? color : Qt::white, TextAttributes::alignmentFromNumber(run.value(3).toInt())});
    }
    for (auto& run : *this)  // once whole: a letter's accents can come in several runs
        run.text = withFewAccents(run.text);
}
