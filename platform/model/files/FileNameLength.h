// The length of file names, which disks limit in bytes, and how names are shown.
#pragma once

#include <QString>

constexpr qsizetype longestFileName = 255;  // in UTF-8

// Cuts the name between two characters so that it has at most `length` bytes in UTF-8.
QString shortened(QString name, qsizetype length);

// The name for a text or title: line feeds, which file names can contain, and other control characters become spaces.
QString inOneLine(QString name);
