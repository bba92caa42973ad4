// How the program looks: dark grey, made for a stage without light. Everything that draws takes its colours, fonts and
// pictures from here. Views, menus, panels and sliders are Qt's own, which the theme gives this look.
//
//     painter.setFont(theme::font(9, true));
//     painter.setPen(theme::color("patchlistLabelColor"));
//     theme::drawImage(painter, "Large_Icon_Set", iconFrame);
#pragma once

#include <QAnyStringView>
#include <QColor>
#include <QFont>

#include "platform/ui/Picture.h"

class QPainter;
class QRectF;

// The framework's version, for programs that need a certain one.
constexpr double TesselVersionNumber = 883;

// A picture that the theme's own views are made of, by its number; none when nothing draws it.
Picture GetThemeAtomImage(int atom);

namespace theme {

// Gives all widgets of the application this look. Called once, after the application object was made.
void apply();

// The colour of that name in the table of theme.cpp; the colours of ordinary widgets are in their palette. Thread-safe.
const QColor& color(QAnyStringView name);

// Sizes are in pixels, as all lengths on the screen.
QFont font(int size, bool isBold = false);

// Stretches the picture of that name (see platform/ui/Picture.h) into the rectangle; draws nothing when there is none.
void drawImage(QPainter& painter, const QString& name, const QRectF& rect, qreal opacity = 1);

}  // namespace theme
