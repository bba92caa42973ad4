// For files that are read many at once, such as grouped controls and graph presets. One that is damaged is left out,
// and the user is told which. Main thread only.
#pragma once

#include <QStringList>

class QWidget;

// Names in one message those of the files that have not been named since the program started. Returns at once: the
// message comes in front of the window, and nothing waits for it.
void tellOfDamagedFiles(QWidget* window, const QStringList& paths);
