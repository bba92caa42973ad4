/*
 * Checks how numbers become text or other units, and how fields use this. The transformers are
 * called directly. The formatters are tested through real fields, which are typed into or dragged,
 * because a field has to parse the text, keep it within the range and report the result.
 */
#include <gtest/gtest.h>

#include <QLineEdit>

#include "corvina/Source/UI/Formatters/WsExtProgramChangeFormatter.h"
#include "corvina/Source/UI/Formatters/WsTimeSigFormatter.h"
#include "corvina/Source/UI/Formatters/WsValueTransformers.h"
#include "platform/testing/Screen.h"

namespace {

TEST(Transformers, cutCentsAndHertz)
{
    using Tuning = WsCentToHertzTransformer;
    using Floor = WsFloorTransformer;
    // Both sides are cut, not rounded: 100 cents are 466.16 Hz and give 466.1, and 12.9 cents
    // count as 12.
    for (const auto& [cents, hertz] : {std::pair {0.0, 440.0}, {100, 466.1}, {-100, 415.3}, {1200, 880}, {12.9, 443}})
        EXPECT_EQ(Tuning::transformedValue(cents).toDouble(), hertz);
    // Cents are cut towards zero, so a round trip can lose one: 100 cents give 466.1 Hz, which is
    // 99.76 and returns as 99.
    for (const auto& [hertz, cents] : {std::pair {440.0, 0}, {880, 1200}, {466.1, 99}, {415.3, -100}})
        EXPECT_EQ(Tuning::reverseTransformedValue(hertz).toInt(), cents);
    EXPECT_FALSE(Tuning::transformedValue({}).isValid() || Tuning::reverseTransformedValue(0).isValid());
    EXPECT_THROW(Tuning::transformedValue(QPoint()), std::invalid_argument);

    // This one rounds down, not towards zero.
    EXPECT_EQ(Floor::transformedValue(-0.5), QVariant(-1));
    EXPECT_EQ(Floor::transformedValue(2.99), QVariant(2));
    EXPECT_EQ(Floor::reverseTransformedValue(2.99), QVariant(2.0));
}

// The number that a field takes for a typed text.
double taken(const NumberRange& range, const QString& text)
{
    NumberField field(range);
    field.showNumber(50);
    // Stays if the field reports nothing, and then fails the comparison, as NaN equals no number.
    double number = qQNaN();
    QObject::connect(&field, &NumberField::taken, [&](double value) { number = value; });
    field.selectAll();
    // Needed for the empty text, which types no key and would leave the 50 in place.
    QTest::keyClick(&field, Qt::Key_Backspace);
    QTest::keyClicks(&field, text);
    QTest::keyClick(&field, Qt::Key_Return);
    return number;
}

TEST(Formatters, letFieldsTakeOnlySensibleValues)
{
    // Text that is no number counts as 0, which is then raised to the lowest value, 1.
    for (const auto& [text, number] : {std::pair {"0", 1}, {"250", 99}, {"abc", 1}, {"7.9", 7}})
        EXPECT_EQ(taken(WsTimeSigFormatter::range(), text), number) << text;
    // Here -1 means no number, shown as dashes, and 0 is allowed, so "abc" stays 0.
    for (const auto& [text, number] :
        {std::pair {"---", -1}, {"", -1}, {"5", 5}, {"abc", 0}, {"99999999999", 127}, {"-7", -1}})
        EXPECT_EQ(taken(WsExtProgramChangeFormatter::range(), text), number) << text;
}

TEST(Formatters, leaveANumberAloneThatWasNotTyped)
{
    // Loses the last digit: 57 is shown as 5, which would be read back as 50. Return alone must
    // therefore not parse the text.
    struct Rounding : Formatter {
        QString stringForObjectValue(const QVariant& value) const override
        {
            return QString::number(value.toInt() / 10);
        }
        QVariant getObjectValueForString(const QString& string) const override { return string.toInt() * 10; }
    } formatter;
    NumberField field({.formatter = &formatter});
    field.showNumber(57);
    QTest::keyClick(&field, Qt::Key_Return);
    EXPECT_EQ(field.value(), 57);
    field.selectAll();
    QTest::keyClicks(&field, "3");
    QTest::keyClick(&field, Qt::Key_Return);
    EXPECT_EQ(field.value(), 30);
}

TEST(Formatters, letAProgramChangeBeDragged)
{
    Scrubber field(WsExtProgramChangeFormatter::range());
    field.showNumber(-1);
    showOnScreen(field);
    EXPECT_EQ(field.text(), "---");
    Mouse mouse {field};
    mouse.press({10, 10});
    // 24 pixels up are six steps of four pixels, from -1 to 5.
    mouse.move({10, -14});
    EXPECT_EQ(field.text(), "5");
    // Far below the start, the value stops at the lowest one.
    mouse.move({10, 100});
    EXPECT_EQ(field.findChild<QLineEdit*>()->selectedText(), "---");
    mouse.release({10, 100});
}

}  // namespace
