#pragma once

#include <Qt>

class QDrag;

// Use this instead of drag.exec() to drag files to file managers. Those built on libfm, such as PCManFM, request the
// files with an invalid X timestamp. Qt then refuses, and keeps the wrong time as the current one, so that copying and
// dragging fail until the program exits. This function works around it. Main thread only.
Qt::DropAction dragFiles(QDrag& drag, Qt::DropActions supported, Qt::DropAction proposed = Qt::CopyAction);
