/*
 * Builds the bar from a table of commands, in which one command name selects the picture of a
 * button, is sent on a click and is asked for whether the button is enabled. The buttons paint
 * themselves, while the bar paints its background, its border and the separators, which it places
 * by the last button of each group. Signals of the workspace controller drive the rest: a new
 * selection updates the buttons, and a new view state shows or hides the bar.
 */
#include "corvina/Source/Workspace/Standard/Window/WsLayoutToolbarView.h"

#include <QAbstractButton>
#include <QPainter>
#include <QPainterPath>
#include <QVBoxLayout>

#include "corvina/Source/UI/Drawing/WsBoxStyles.h"
#include "corvina/Source/Workspace/Standard/Window/LayoutCommands.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "platform/model/application/Picture.h"
#include "platform/model/application/UserSettings.h"

namespace {

// Distance from the last button of a group to its separator, and also the margin above the first
// button. The gap after a group is made twice as large, so the separator has room on both sides.
constexpr int separatorDistance = 9;

QColor greyLevel(float level, float alpha = 1) { return QColor::fromRgbF(level, level, level, alpha); }

class WsLayoutToolbarButton : public QAbstractButton {
public:
    explicit WsLayoutToolbarButton(const Picture& picture) : m_picture(picture)
    {
        setFixedSize(26, 24);
        // A click leaves the keyboard focus where it was.
        setFocusPolicy(Qt::NoFocus);
    }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        drawBezel(painter);
        drawInterior(painter);
    }

private:
    QRectF inset(double by) const { return QRectF(rect()).adjusted(by, by, -by, -by); }

    // Fills the whole shape with the gradient and then covers all but its rim, one unit wide.
    // drawInterior() in turn covers all but a thin ring of the second fill, so it has to run
    // afterwards.
    void drawBezel(QPainter& painter) const
    {
        QLinearGradient frame(0, 0, 0, height());
        frame.setStops({{0, greyLevel(0.09F)}, {0.2, greyLevel(0.129F)}, {0.5, greyLevel(0.129F)},
            {0.9, greyLevel(0.18F, 0.1F)}, {1, greyLevel(0.294F, 0.8F)}});
        painter.fillPath(roundedRectPath(rect(), 4.125), frame);
        painter.fillPath(roundedRectPath(inset(1), 2.75), greyLevel(isDown() ? 0.118F : 0.031F));
    }

    void drawInterior(QPainter& painter) const
    {
        const auto levels =
            isDown() ? std::array {0.65F, 0.54F, 0.48F, 0.525F} : std::array {0.405F, 0.3475F, 0.26F, 0.325F};
        // The face of a disabled button is translucent and lets the dark bezel through.
        const auto face = [&](size_t stop) { return greyLevel(levels[stop], isEnabled() ? 1 : 0.45F); };
        drawGlassGradientWithStartColor(painter, roundedRectPath(inset(2), 2.75), face(0), face(1), face(2), face(3));

        // Half units put a line of width 1 onto whole pixels. The lines are cut by 2 at both ends
        // to stay clear of the rounded corners: on a button 26 wide, the edge runs from 2.5 to
        // 23.5 and the top line from 4.5 to 21.5.
        const auto edge = inset(2.5);
        const auto light = [&](float alpha, const QPointF& from, const QPointF& to, const QPointF& corner) {
            painter.setPen(greyLevel(1, alpha));
            painter.drawLine(from + corner, to - corner);
        };
        light(0.24525F, edge.topLeft(), edge.topRight(), {2, 0});
        light(0.05F, edge.topLeft(), edge.bottomLeft(), {0, 2});
        light(0.05F, edge.topRight(), edge.bottomRight(), {0, 2});
        light(0.19F, edge.bottomLeft(), edge.bottomRight(), {2, 0});

        // The picture is centred at its own size and not scaled to the button.
        QRectF frame({0, 0}, m_picture.size());
        frame.moveCenter(edge.center());
        painter.setOpacity(isEnabled() ? 1 : 0.4);
        m_picture.draw(painter, frame);
    }

    const Picture m_picture;
};

struct ToolbarItem {
    // Points to a string literal, so the lambdas of the constructor can keep it after the table is
    // gone.
    const char* command;  // also part of the name of its picture
    QString name;
    QString toolTip;
};

// Groups and their items appear down the bar in this order. A group must not be empty, because the
// constructor records its last button and paintEvent() dereferences it. View::tr() files the texts
// under the class, as this function has no tr() of its own.
std::vector<std::vector<ToolbarItem>> toolbarGroups()
{
    using View = WsLayoutToolbarView;
    return {
        {
            {"alignVerticalTop", View::tr("Align Top"), View::tr("Align the selected items along their top edges.")},
            {"alignVerticalCenter", View::tr("Align Vertical Center"),
                View::tr("Align the selected items along their vertical centers.")},
            {"alignVerticalBottom", View::tr("Align Bottom"),
                View::tr("Align the selected items along their bottom edges.")},
        },
        {
            {"alignHorizontalLeft", View::tr("Align Left"),
                View::tr("Align the selected items along their left edges.")},
            {"alignHorizontalCenter", View::tr("Align Horizontal Center"),
                View::tr("Align the selected items along their horizontal centers.")},
            {"alignHorizontalRight", View::tr("Align Right"),
                View::tr("Align the selected items along their right edges.")},
        },
        {
            {"distributeSpacingVertically", View::tr("Distribute Vertically"),
                View::tr("Evenly distribute items vertically.")},
            {"distributeSpacingHorizontally", View::tr("Distribute Horizontally"),
                View::tr("Evenly distribute items horizontally.")},
        },
        {
            {"setGrouped", View::tr("Group"), View::tr("Group the selected items.")},
            {"setUngrouped", View::tr("Ungroup"), View::tr("Ungroup the selected grouped items.")},
        },
    };
}

}  // namespace

// The setting is read once, so a change of it shows in a bar created later.
WsLayoutToolbarView::WsLayoutToolbarView(WsStandardWorkspaceController& controller, QWidget* parent)
    : QWidget(parent), m_swapped(UserSettings::standard().boolForKey("SwapLayoutToolbar"))
{
    setAccessibleName(tr("Layout Toolbar"));
    auto* commands = &controller.layoutCommands();
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(5, separatorDistance, 5, 0);
    column->setSpacing(2);
    column->setSizeConstraint(QLayout::SetNoConstraint);  // a low window cuts the bar off
    for (const auto& group : toolbarGroups()) {
        QAbstractButton* button = nullptr;
        for (const auto& item : group) {
            button = new WsLayoutToolbarButton(Picture::named(QString("Layout_%1Glyph").arg(item.command)));
            button->setAccessibleName(item.name);
            button->setToolTip(item.toolTip);
            column->addWidget(button);
            connect(button, &QAbstractButton::clicked, this, [command = item.command] { Commands::send(command); });
            // With the button as context, the connection ends when the button is deleted. Buttons
            // start out enabled, and their state is first looked up when the selection changes.
            connect(&controller, &WsStandardWorkspaceController::didChangeSelection, button,
                [=, command = item.command] { button->setEnabled(commands->isEnabled(command)); });
        }
        // After the inner loop this is the last button of the group, below which the separator
        // goes.
        m_lastButtonsOfGroups.append(button);
        column->addSpacing(2 * separatorDistance);
    }
    column->addStretch();
    // The buttons set the width: 26 and a margin of 5 on either side make 36.
    setFixedWidth(column->sizeHint().width());
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Ignored);

    // Hidden until a view state with layout mode is reported.
    hide();
    connect(&controller, &WsStandardWorkspaceController::didUpdateViewState, this,
        [this](WsWindowMode mode) { setVisible(mode == WsWindowMode::Layout); });
}

void WsLayoutToolbarView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.fillRect(rect(), greyLevel(0.129F));
    // The border lies on the side of the stage: near the left edge if the bar is to the right of
    // the stage, otherwise in the last column.
    painter.fillRect(m_swapped ? 1 : width() - 1, 0, 1, height(), greyLevel(0.224F));
    for (const auto* button : m_lastButtonsOfGroups)
        drawSeparatorAfterButton(painter, *button);
}

void WsLayoutToolbarView::drawSeparatorAfterButton(QPainter& painter, const QWidget& button) const
{
    // QRect::bottom() is the last row inside the button. The third button of the first group
    // starts at 61 and ends at 84, so the dark line lies at 93 and the light one at 94.
    const int y = button.geometry().bottom() + separatorDistance;
    painter.fillRect(0, y, width() - 1, 1, greyLevel(0, 0.23F));
    painter.fillRect(0, y + 1, width() - 1, 1, greyLevel(1, 0.13F));
}
