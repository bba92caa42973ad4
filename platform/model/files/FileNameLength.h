// The length of file names, which disks limit in bytes.
#pragma once

#include <QString>

constexpr qsizetype longestFileName = 255;  // in UTF-8

// Cuts the name between two characters so that it has at most `length` bytes in UTF-8.
QString shortened(QString name, qsizetype length);
