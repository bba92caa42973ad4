// Where the program finds the files that support it. From any thread.
#pragma once

#include <QString>

class WsPreferences {
public:
    // The picture with that file name: the user's own, that of all users, or the program's. Empty when there is none.
    static QString getImagePath(const QString& fileName);
    // The same for the number of an icon; below 1 for none.
    static QString getImagePathForIconID(int iconID);
};
