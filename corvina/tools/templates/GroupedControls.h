#pragma once

#include <QString>

// The groups of screen controls that the palette offers from the start. Their icons are pictures of the same name.
void writeGroupedControls(const QString& folder);
