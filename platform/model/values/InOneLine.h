// Names for texts and titles.
#pragma once

#include <QString>

// Line feeds, which file names can contain, and other control characters become spaces.
QString inOneLine(QString name);
