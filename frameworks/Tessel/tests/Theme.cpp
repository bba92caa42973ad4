/*
 * Applies the theme and checks what it does to real widgets, in pixels, font sizes and text
 * formats, and to the palette by contrast. luminance() and contrast() compute the ratio that
 * accessibility guidelines use, where 4.5 is the least for normal text. Tool tips are found among
 * the top-level windows by class name, since Qt keeps that class private.
 */
#include <gtest/gtest.h>

#include <QApplication>
#include <QLabel>
#include <QPalette>
#include <QPushButton>
#include <QToolTip>
#include <cmath>

#include "frameworks/Tessel/theme.h"
#include "platform/base/Log.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/ExpectedRefusal.h"
#include "platform/testing/Screen.h"

namespace {

// From 0 for black to 1 for white. Each channel is first turned from its sRGB coding into linear
// light, as only that may be weighted and added.
double luminance(const QColor& color)
{
    const auto light = [](double part) { return part < 0.04 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4); };
    return 0.2126 * light(color.redF()) + 0.7152 * light(color.greenF()) + 0.0722 * light(color.blueF());
}

// Between 1 for equal colours and 21 for black on white, (1 + 0.05) / (0 + 0.05); the order of the
// arguments does not matter.
double contrast(const QColor& a, const QColor& b)
{
    const auto [dark, light] = std::minmax({luminance(a), luminance(b)});
    return (light + 0.05) / (dark + 0.05);
}

TEST(Theme, showsWhichPushButtonIsOn)
{
    theme::apply();
    QPushButton button;
    button.setCheckable(true);
    button.resize(80, 24);
    const auto colorNow = [&] { return button.grab().toImage().pixelColor(10, 12); };
    const auto off = colorNow();
    button.setChecked(true);
    const auto on = colorNow();
    // The excess of blue over red tells a blue panel from a grey one, whatever their brightness.
    EXPECT_GT(on.blue() - on.red(), off.blue() - off.red() + 50);
    EXPECT_GT(contrast(on, button.palette().color(QPalette::ButtonText)), 4.5);
}

TEST(Theme, isDarkAndCanBeRead)
{
    theme::apply();
    const auto palette = QApplication::palette();
    for (const auto ground : {QPalette::Window, QPalette::Base, QPalette::Button})
        EXPECT_LT(luminance(palette.color(ground)), 0.1);
    const std::pair<QPalette::ColorRole, QPalette::ColorRole> pairs[] = {
        {QPalette::WindowText, QPalette::Window},
        {QPalette::Text, QPalette::Base},
        {QPalette::Text, QPalette::AlternateBase},
        {QPalette::PlaceholderText, QPalette::Base},
        {QPalette::ButtonText, QPalette::Button},
        {QPalette::HighlightedText, QPalette::Highlight},
        {QPalette::Link, QPalette::Base},
        {QPalette::ToolTipText, QPalette::ToolTipBase},
    };
    for (const auto group : {QPalette::Active, QPalette::Disabled}) {
        for (const auto& [text, ground] : pairs)
            EXPECT_GE(contrast(palette.color(group, text), palette.color(group, ground)), 4.5)
                << text << " on " << ground << " in group " << group;
    }
    for (const auto* ground : {"paneHeaderColor", "paneHeaderFocusColor"})
        EXPECT_GE(contrast(theme::color("paneHeaderTextColor"), theme::color(ground)), 4.5);
    const QColor rows[] {palette.color(QPalette::Base), theme::color("solidSelectionColor"),
        theme::color("secondarySelectedControlColor")};
    for (const auto& row : rows)
        EXPECT_GE(contrast(theme::color("patchlistLabelColor"), row), 4.5) << row.name().toStdString();
}

TEST(Theme, showsNamesAsTheyAre)
{
    theme::apply();
    const QString name = "<img src=\"file:///photos/tour.png\">";
    const QLabel label(name);
    // As HTML, the text would be an image and no letters; as plain text it needs its full width.
    EXPECT_GE(label.sizeHint().width(), label.fontMetrics().horizontalAdvance(name));

    QToolTip::showText({}, name);
    const auto windows = QApplication::topLevelWidgets();
    const auto tip = std::ranges::find_if(windows, [](const QWidget* window) { return window->inherits("QTipLabel"); });
    ASSERT_NE(tip, windows.end());
    EXPECT_EQ(qobject_cast<QLabel*>(*tip)->textFormat(), Qt::PlainText);
    QToolTip::hideText();

    QLabel html("<b>Cutoff</b>");
    html.setTextFormat(Qt::RichText);
    // The style changes formats while polishing, which otherwise waits until the label is shown.
    html.ensurePolished();
    EXPECT_EQ(html.textFormat(), Qt::RichText);
}

TEST(Theme, hasLargeTipsInFullScreen)
{
    theme::apply();
    // The style picks the font while it polishes a tip's label, so tips of earlier tests must be
    // gone.
    ASSERT_TRUE(eventually([] { return !QToolTip::isVisible(); }));
    QWidget stage;
    stage.showFullScreen();
    // The style asks for the active window, so full screen alone is not enough.
    ASSERT_TRUE(becomesActive(stage));
    QToolTip::showText({}, "No sound");
    const auto windows = QApplication::topLevelWidgets();
    const auto tip = std::ranges::find_if(windows, [](const QWidget* window) { return window->inherits("QTipLabel"); });
    ASSERT_NE(tip, windows.end());
    EXPECT_GT((*tip)->fontMetrics().height(), QFontMetrics(QToolTip::font()).height());
    QToolTip::hideText();
}

TEST(Theme, saysWhichColorIsMissing)
{
    const ExpectedRefusal refusal("the theme has the colour");
    LogCapture log;
    theme::color("noSuchColor");
    EXPECT_EQ(log.take(), "Invalid parameter not satisfying: the theme has the colour\n");
}

}  // namespace
