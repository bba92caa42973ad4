/*
 * Holds the program's colours in one table and turns them, with a palette and a style based on
 * Fusion, into the look of Qt's widgets. theme::apply() installs the style, the palettes and the
 * fonts; from then on Qt calls the Style when it polishes, measures or draws standard widgets.
 * Drawing code asks theme::color() by name, and the palette and the style take some of their
 * colours from there too.
 */
#include "frameworks/Tessel/theme.h"

#include <QApplication>
#include <QHash>
#include <QLabel>
#include <QPainter>
#include <QPalette>
#include <QProxyStyle>
#include <QPushButton>
#include <QStyleOption>
#include <QToolTip>
#include <algorithm>

#include "platform/base/Log.h"
#include "platform/model/application/Picture.h"

namespace {

// Built at the first call and never changed after that, so references to its colours stay valid
// and threads may read it at the same time.
const QHash<QString, QColor>& colors()
{
    // A plain number is 0xRRGGBB and gives an opaque colour; where something must shine through,
    // the four-part constructor adds alpha, as in 26 of 255.
    static const QHash<QString, QColor> table {
        // Panes, their headers and the frame around the one with the focus
        {"paneBackgroundColor", 0x2b2d30},
        {"paneHeaderColor", 0x3a3d41},
        {"paneHeaderFocusColor", 0x54626f},
        {"paneHeaderPressedColor", 0x1d4669},
        {"paneHeaderLineColor", 0x17181a},
        {"paneHeaderTextColor", 0xe4e6e8},
        {"paneFocusColor", 0x4b9fe0},
        {"paneFocusOuterHighlightColor", QColor(75, 159, 224, 90)},
        {"solidSelectionColor", 0x2a6496},
        {"alternateSelectedControlColor", 0x2a6496},  // a selection in the view that has the keyboard
        {"secondarySelectedControlColor", 0x4a5d6e},  // and in any other

        // Rows of tabs
        {"tabStripColor", 0x232528},
        {"tabSelectedColor", 0x3f4348},
        {"tabLineColor", 0x17181a},
        {"tabHighlightColor", 0x5a6066},
        {"tabTextColor", 0xb9bec3},
        {"tabSelectedTextColor", 0xf0f2f3},
        {"tabDropColor", 0x1493e3},
        {"tabDropLineColor", 0x0d51b8},

        // Patch list and browsers
        {"patchlistLabelColor", 0xdcdfe2},
        {"patchlistSeparatorLineColor", 0x44474b},
        {"browserCornerBorderColor", 0x17181a},
        {"browserCornerFillColor", 0x2b2d30},
        {"mappingTableLearnHighlightColor", 0xb56a1c},

        // Layout and palette
        {"workspaceGridColor", QColor(255, 255, 255, 26)},
        {"paletteGridColor", QColor(255, 255, 255, 20)},

        // Transform graphs
        {"graphBackgroundColor", 0x1b1d1f},
        {"graphBorderColor", 0x4c5055},
        {"graphGridColor", QColor(255, 255, 255, 30)},
        {"graphLineColor", 0x6fc3f5},
        {"graphLineHighlightColor", 0xb8e4ff},
        {"graphLineSelectedColor", 0xffb347},
        {"graphFillColor", QColor(111, 195, 245, 60)},
        {"graphBackgroundGraphLineColor", 0x6a6f75},
        {"graphBackgroundGraphFillColor", QColor(255, 255, 255, 18)},
        {"graphKnobColor", 0x2f7fb8},
        {"graphKnobBorderColor", 0xdcefff},
        {"graphKnobSelectedColor", 0xffb347},
        {"graphPointLabelColor", 0xd6d9dc},
        {"graphSelectionAreaBorderColor", QColor(255, 255, 255, 150)},
        {"graphSelectionAreaFillColor", QColor(255, 255, 255, 30)},
        {"graphThumbnailBorderColor", 0x55595e},
        {"graphThumbnailFillColor", 0x6fc3f5},
        {"tooltipColor", 0x4a4e53},
    };
    return table;
}

QPalette palette()
{
    // Qt derives the roles that are not set below from these two, the colours of buttons and
    // windows.
    QPalette palette(QColor(0x46494e), QColor(0x303236));
    // The first setColor() covers all groups, so the one for Disabled must follow it. Without a
    // third argument, the role looks the same when disabled.
    const auto set = [&](QPalette::ColorRole role, QColor color, QColor disabled = {}) {
        palette.setColor(role, color);
        if (disabled.isValid())
            palette.setColor(QPalette::Disabled, role, disabled);
    };
    const QColor faint(0xa2a7ac);  // disabled controls must still be legible, as they show values
    set(QPalette::WindowText, 0xdfe1e4, faint);
    set(QPalette::Base, 0x1f2123, 0x292b2e);
    set(QPalette::AlternateBase, 0x25272a);
    set(QPalette::Text, 0xe6e8ea, faint);
    set(QPalette::PlaceholderText, faint);
    set(QPalette::Button, 0x46494e, 0x25272a);
    set(QPalette::ButtonText, 0xe9ebec, faint);
    set(QPalette::BrightText, 0xffb347);
    set(QPalette::Highlight, theme::color("solidSelectionColor"), 0x36393d);
    set(QPalette::HighlightedText, 0xffffff, faint);
    palette.setColor(QPalette::Disabled, QPalette::Light, Qt::transparent);  // no relief for disabled texts
    set(QPalette::Link, 0x6fc3f5);
    set(QPalette::LinkVisited, 0xa9b9f0);
    set(QPalette::ToolTipBase, theme::color("tooltipColor"));
    set(QPalette::ToolTipText, 0xf2f3f4);
    return palette;
}

class Style : public QProxyStyle {
public:
    Style() : QProxyStyle("Fusion") {}

    // Labels and tool tips show names as they are. Qt would take "<img src=...>" for HTML and load the file. To show
    // HTML, a label sets the format Qt::RichText.
    using QProxyStyle::polish;
    void polish(QWidget* widget) override
    {
        QProxyStyle::polish(widget);
        // Only the default format is replaced, so a label that asked for HTML beforehand keeps it.
        if (auto* label = qobject_cast<QLabel*>(widget); label && label->textFormat() == Qt::AutoText)
            label->setTextFormat(Qt::PlainText);
        // In full screen, the computer may stand some metres away.
        const auto* window = QApplication::activeWindow();
        // QTipLabel is private to Qt, so it can only be recognized by name.
        if (window && window->isFullScreen() && widget->inherits("QTipLabel")) {
            QFont large = widget->font();
            // A window 1080 pixels high gives 36 pixels.
            large.setPixelSize(window->height() / 30);
            widget->setFont(large);
        }
    }

    // No icons in buttons, including those that Qt adds to dialogs.
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget, QStyleHintReturn* data) const override
    {
        return hint == SH_DialogButtonBox_ButtonsHaveIcons ? 0 : QProxyStyle::styleHint(hint, option, widget, data);
    }

    // Add a margin for long titles.
    QSize sizeFromContents(
        ContentsType type, const QStyleOption* option, const QSize& contents, const QWidget* widget) const override
    {
        constexpr int leastMargin = 12;
        const auto size = QProxyStyle::sizeFromContents(type, option, contents, widget);
        // Only widens: a title 100 pixels wide gets a button of at least 124, and the height of 0
        // leaves the style's own.
        return type == CT_PushButton ? size.expandedTo({contents.width() + 2 * leastMargin, 0}) : size;
    }

    // Fusion draws the selected radio button as a grey dot on dark grey, which is hard to see, and a push button that
    // is on almost like the others.
    void drawPrimitive(
        PrimitiveElement element, const QStyleOption* option, QPainter* painter, const QWidget* widget) const override
    {
        const auto* button = qstyleoption_cast<const QStyleOptionButton*>(option);
        if (element == PE_PanelButtonCommand && button && qobject_cast<const QPushButton*>(widget)
            && option->state & State_On && !(button->features & QStyleOptionButton::Flat)) {
            // The caller's option is const, so a copy gets the new button colour, and Fusion then
            // draws the panel as usual.
            auto lit = *button;
            lit.palette.setColor(QPalette::Button, option->palette.color(QPalette::Highlight).darker(115));
            return QProxyStyle::drawPrimitive(element, &lit, painter, widget);
        }
        if (element != PE_IndicatorRadioButton)
            return QProxyStyle::drawPrimitive(element, option, painter, widget);
        const bool isOn = option->state & State_On;
        const auto& colors = option->palette;
        const auto center = QRectF(option->rect).center();
        // Half a pixel less, so that the outline, one pixel wide, stays inside: 16 by 16 gives a
        // radius of 7.5.
        const double radius = std::min(option->rect.width(), option->rect.height()) / 2.0 - 0.5;
        // The caller goes on with the same painter, so pen, brush, opacity and hints must be
        // restored.
        painter->save();
        painter->setRenderHint(QPainter::Antialiasing);
        painter->setOpacity(option->state & State_Enabled ? 1 : 0.4);
        painter->setPen(option->state & State_HasFocus ? colors.text().color() : colors.placeholderText().color());
        painter->setBrush(isOn ? theme::color("paneFocusColor") : colors.base().color());
        painter->drawEllipse(center, radius, radius);
        if (isOn) {
            painter->setPen(Qt::NoPen);
            painter->setBrush(Qt::white);
            painter->drawEllipse(center, radius * 0.45, radius * 0.45);
        }
        painter->restore();
    }
};

}  // namespace

// The number is written in upper-case hexadecimal, so 26 asks for "ThemeAtom1A".
Picture GetThemeAtomImage(int atom)
{
    return Picture::named("ThemeAtom" + QString::number(atom, 16).toUpper());
}

void theme::apply()
{
    // The application takes ownership of the style.
    QApplication::setStyle(new Style);
    QApplication::setPalette(palette());
    // Lists, tables and trees get a palette of their own, with another highlight in the inactive
    // group. It must be set after the general one, since setting a palette for all widgets
    // discards those for single classes.
    auto lists = palette();
    lists.setColor(QPalette::Inactive, QPalette::Highlight, color("secondarySelectedControlColor"));
    QApplication::setPalette(lists, "QAbstractItemView");
    QApplication::setFont(font(12));
    // Tool tips have a palette and a font of their own, apart from the application's.
    QToolTip::setPalette(palette());
    QToolTip::setFont(font(11));
}

const QColor& theme::color(QAnyStringView name)
{
    const auto found = colors().constFind(name.toString());
    // An unknown name is logged and gives magenta, which is easy to see. That colour is static, as
    // a reference to it is returned.
    if (satisfied(found != colors().constEnd(), "the theme has the colour"))
        return *found;
    static const QColor missing = Qt::magenta;
    return missing;
}

QFont theme::font(int size, bool isBold)
{
    // A narrow font that is legible at nine pixels.
    QFont font("Roboto");
    font.setPixelSize(size);
    font.setBold(isBold);
    return font;
}
