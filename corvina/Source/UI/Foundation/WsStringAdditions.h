// Paths and names. Comparisons answer below 0, 0 or above 0, and 0 only for equal texts. From any thread.
#pragma once

#include <QString>

// Whether a file manager leaves the file out: its name begins with ".", or there is no such file.
bool isInvisible(const QString& path);
// Whether there is a folder at the path that users see as one. Concerts, patches and other packages look like files.
bool isDirectory(const QString& path);

// By the names that a file manager shows, in the order of the user's language.
int lastPathcomponentLocalizedCompare(const QString& path, const QString& otherPath);
// Upper and lower case alike, and numbers by their value: a9 comes before a10. The same for every user.
int numericCompare(const QString& text, const QString& other);
// The same in the order of the user's language, as file managers list names.
int finderCompare(const QString& name, const QString& other);

// The text as a name, which has no line feeds. One often comes along when a song's title is pasted from a list.
QString nameInOneLine(const QString& text);

// A path as it is stored: "+" and the rest for what lies in the concert at `concertPath`, which therefore survives
// moving the concert; "~" and the rest for what lies in the home folder. The concert's path is empty while it is
// untitled.
QString abbreviatePath(const QString& path, const QString& concertPath);
QString expandPath(const QString& path, const QString& concertPath);
