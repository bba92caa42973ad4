// Functions for paths and names. Comparisons return a negative number, 0 or a positive number; 0 only for equal texts.
// From any thread.
#pragma once

#include <QString>

// True if there is a folder at the path that users see as a folder. Concerts, patches and other packages look like
// files.
bool isDirectory(const QString& path);

// Ignores case and compares numbers by their value: a9 comes before a10. The result does not depend on the user's
// language.
int numericCompare(const QString& text, const QString& other);
// The same in the order of the user's language, as file managers list names.
int finderCompare(const QString& name, const QString& other);

// The text without line feeds and shortened to a sensible length, for use as a name. Line feeds often come with a
// song's title that was pasted from a list.
QString nameInOneLine(const QString& text);
// The text with a sensible number of accents on each letter: texts of strangers can have thousands.
QString withFewAccents(const QString& text);

// Shortens a path for storage: "+" stands for the concert at `concertPath`, so that the path stays valid when the
// concert is moved, and "~" for the home folder. The concert's path is empty while it is untitled.
QString abbreviatePath(const QString& path, const QString& concertPath);
QString expandPath(const QString& path, const QString& concertPath);

// ---- Offered: Corvina does not call these ----

// True if file managers do not show the file: its name begins with ".", or the file does not exist.
bool isInvisible(const QString& path);
// finderCompare() for the names of two files.
int lastPathcomponentLocalizedCompare(const QString& path, const QString& otherPath);
