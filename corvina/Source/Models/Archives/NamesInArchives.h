// Names and paths from archives. Those of a stranger can have millions of letters, which take minutes to draw.
#pragma once

#include <QString>

class Coder;

// See nameInOneLine().
QString decodeName(Coder& coder, const QString& key);
// Empty if it is longer than paths can be.
QString decodePath(Coder& coder, const QString& key);
