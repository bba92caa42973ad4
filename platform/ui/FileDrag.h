// Files that are dragged from and to other programs. Main thread only.
#pragma once

#include <QStringList>

class QDrag;
class QMimeData;

// Use this instead of drag.exec() to drag files to file managers. Those built on libfm, such as PCManFM, request the
// files with an invalid X timestamp. Qt then refuses, and keeps the wrong time as the current one, so that copying and
// dragging fail until the program exits. This function works around it.
Qt::DropAction dragFiles(QDrag& drag, Qt::DropActions supported);

// Leaves out what lies on a disk that does not answer. A URL that is not a local file gives an empty path.
QStringList droppedPaths(const QMimeData& data);
