// The program's visual theme: dark grey, for dark stages. All drawing code takes its colours, fonts and pictures from
// here. The theme also styles Qt's standard widgets.
//
//     painter.setFont(theme::font(9, true));
//     painter.setPen(theme::color("patchlistLabelColor"));
#pragma once

#include <QAnyStringView>
#include <QColor>
#include <QFont>

#include "platform/model/application/Picture.h"

// The framework's version, for programs that require a certain one.
constexpr double TesselVersionNumber = 883;

// A picture of the theme's own views, by number; empty if it is not used.
Picture GetThemeAtomImage(int atom);

namespace theme {

// Applies the theme to all widgets. Call it once, after creating the application object.
void apply();

// Returns a named colour from the table in theme.cpp. Standard widgets use their palette instead. Thread-safe.
const QColor& color(QAnyStringView name);

// `size` is in logical pixels.
QFont font(int size, bool isBold = false);

}  // namespace theme
