/*
 * Checks how levels, volumes and pan positions are written as text and read back from what a user
 * types. The fixture switches both Qt and the C library to a decimal comma, since either could
 * leak into the formatters, whose texts have to keep the point. The first tests compare texts with
 * tables, the later ones send a text through parsing and formatting again, which shows that both
 * directions agree.
 */
#include <gtest/gtest.h>

#include <QLocale>
#include <clocale>

#include "corvina/Source/Mixer/Models/WsLevelFormatter.h"
#include "corvina/Source/Mixer/Models/WsPanFormatter.h"
#include "corvina/Source/Mixer/Models/WsVolumeFormatter.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// A desktop that writes numbers with a comma.
class ValueTexts : public testing::Test {
protected:
    // Changes state of the whole process, which the destructor has to put back for other tests.
    ValueTexts()
    {
        QLocale::setDefault(QLocale(QLocale::German));
        // Few machines have such a locale installed, so the test compiles one.
        static const TemporaryFolder locales;
        // The folder is static, so the locale is compiled by the first test and found by the later
        // ones in the same process.
        const auto locale = locales.path() / "comma";
        if (!std::filesystem::exists(locale))
            outputOf("localedef -i de_DE -f ISO-8859-1 '" + locale.string() + "'");
        // The C library looks here for locales while setlocale runs; the variable is removed right
        // after, so that programs started later do not inherit it.
        qputenv("LOCPATH", locales.path().c_str());
        EXPECT_TRUE(std::setlocale(LC_NUMERIC, "comma"));
        qunsetenv("LOCPATH");
        // Without a comma in force the tests would pass without proving anything.
        EXPECT_STREQ(std::localeconv()->decimal_point, ",");
    }
    ~ValueTexts() override
    {
        QLocale::setDefault(QLocale::c());
        std::setlocale(LC_NUMERIC, "C");
    }
};

TEST_F(ValueTexts, ofLevels)
{
    struct Case {
        double amplitude;
        QString level;
        QString clip;
    };
    // An amplitude a is 20 * log10(a) dB: 0.5 gives -6.02 and 0.2 gives -13.98, which is shown
    // without decimals. The clip text drops the minus as long as there is a decimal, so 0.5 reads
    // 6.0 but 0.2 still reads -14. Silence has no finite level and stays empty.
    const Case cases[] = {
        { 1, "0.0", "0.0" },
        { 0.5, "-6.0", "6.0" },
        { 0.7, "-3.1", "3.1" },
        { 0.2, "-14", "-14" },
        { 0.01, "-40", "-40" },
        { 1.2, "1.6", "1.6" },
        { 0, "", "" },
    };
    for (const auto& [amplitude, level, clip] : cases) {
        EXPECT_EQ(WsLevelFormatter::sharedFormatter().stringForObjectValue(amplitude), level) << amplitude;
        EXPECT_EQ(WsLevelClipFormatter::sharedFormatter().stringForObjectValue(amplitude), clip) << amplitude;
    }
}

TEST_F(ValueTexts, ofVolumes)
{
    struct Case {
        float dB;
        QString plain;
        QString parameter;
        QString strip;
    };
    // The strip drops the minus from -10 to -30 dB. The exact value decides, not the rounded one:
    // -30.02 is printed as -30.0 and keeps its minus. The parameter and the strip show -∞ from
    // -140 dB down, the plain text only at -144.
    const Case cases[] = {
        { 0, "0.0", "0.0 dB", "0.0" },
        { 3, "+3.0", "+3.0 dB", "+3.0" },
        { -0.04F, "-0.0", "-0.0 dB", "-0.0" },
        { -9.9F, "-9.9", "-9.9 dB", "-9.9" },
        { -10, "-10.0", "-10.0 dB", "10.0" },
        { -15.3F, "-15.3", "-15.3 dB", "15.3" },
        { -30, "-30.0", "-30.0 dB", "30.0" },
        { -30.02F, "-30.0", "-30.0 dB", "-30.0" },
        { -45.2F, "-45.2", "-45.2 dB", "-45.2" },
        { -139.8F, "-139.8", "-139.8 dB", "-139.8" },
        { -140, "-140.0", "-∞", "-∞" },
        { -143.9F, "-143.9", "-∞", "-∞" },
        { -144, "-∞", "-∞", "-∞" },
    };
    for (const auto& [dB, plain, parameter, strip] : cases) {
        EXPECT_EQ(WsVolumeFormatter::sharedFormatter().stringForDBValue(dB), plain);
        EXPECT_EQ(WsVolumeParameterFormatter::sharedFormatter().stringForDBValue(dB), parameter);
        EXPECT_EQ(WsChannelStripVolumeFormatter::sharedFormatter().stringForDBValue(dB), strip);
    }
}

TEST_F(ValueTexts, areReadBack)
{
    struct Case {
        const Formatter& formatter;
        QString typed;
        QString shown;
    };
    const auto& volume = WsVolumeFormatter::sharedFormatter();
    const auto& parameter = WsVolumeParameterFormatter::sharedFormatter();
    const auto& pan = WsPanFormatter::sharedFormatter();
    const auto& fader = WsChannelStripVolumeFormatter::sharedFormatter();
    // The fader shows -12 dB as 12.0, so an unsigned 12 is read as negative, while 6 is below the
    // range without a minus and stays positive. Volumes end at +6 dB, which also catches 1e999,
    // and pan runs from -64 to 63 with decimals cut off. Comma, full-width digits and trailing
    // words are accepted.
    const Case cases[] = {
        {fader, "12", "12.0"},  // as it reads -12 dB
        {fader, "-12", "12.0"},
        {fader, "+12", "+6.0"},
        {fader, "6", "+6.0"},
        {volume, "-12.5", "-12.5"},
        {volume, " +3 loud", "+3.0"},
        {volume, "-∞", "-∞"},
        {volume, ".5", "+0.5"},
        {volume, "-3,5", "-3.5"},
        {volume, "ー３．５", "-3.5"},
        {volume, " -INF", "-∞"},
        {volume, "1e999", "+6.0"},
        {parameter, " -3 dB", "-3.0 dB"},
        {parameter, "- 6dB", "-6.0 dB"},
        {parameter, " -∞ dB", "-∞"},
        {parameter, "-inf dB", "-∞"},
        {pan, "100", "+63"},
        {pan, "-70", "-64"},
        {pan, "12.9", "+12"},
        {pan, "99999999999999999999", "+63"},
    };
    for (const auto& [formatter, typed, shown] : cases) {
        const auto value = formatter.getObjectValueForString(typed);
        EXPECT_EQ(formatter.stringForObjectValue(value), shown) << typed.toStdString();
    }
    // The text for editing has no plus, unlike the shown +12.
    EXPECT_EQ(pan.editingStringForObjectValue(12), "12");
    // Text without a number gives an invalid value instead of 0, which would be a real setting.
    // Infinity counts only with a minus and as a whole word.
    for (const Formatter* formatter : std::initializer_list<const Formatter*> { &volume, &parameter, &pan })
        for (const char* nothing : { "", "loud", "inf", "-", "-infinite" })
            EXPECT_FALSE(formatter->getObjectValueForString(nothing).isValid()) << nothing;
}

TEST_F(ValueTexts, anEditedFaderStaysWhereItIs)
{
    const auto& formatter = WsChannelStripVolumeFormatter::sharedFormatter();
    for (int position = 0; position < 128; ++position) {
        // The position fills the top byte; 127 << 24 still fits in a signed 32-bit number.
        const qint32 volume = position << 24;
        const auto text = formatter.editingStringForObjectValue(volume);
        const auto read = formatter.getObjectValueForString(text).toInt();
        // One decimal can be off by 0.05 dB; the rest allows for the arithmetic.
        EXPECT_NEAR(formatter.valueTransform(read), formatter.valueTransform(volume), 0.051) << text.toStdString();
    }
}

}  // namespace
