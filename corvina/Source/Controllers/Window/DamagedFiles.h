// Reports damaged files that are read in groups, such as grouped controls and graph presets. Damaged ones are skipped,
// and the user is told their names. Main thread only.
#pragma once

#include <QStringList>

class QWidget;

// Shows one message with the names of all files that were not reported before in this run. Returns at once; the message
// appears in front of the window without blocking anything.
void tellOfDamagedFiles(QWidget* window, const QStringList& paths);
