#pragma once

#include <Qt>

class QDrag;

// Use it in place of drag.exec() for what file managers take. Those built on libfm, as PCManFM, ask for the files with a
// time that X never had. Qt then refuses them and takes that time for the present, so that the program could copy and
// drag nothing more until its end. Here they get the files. Main thread only.
Qt::DropAction dragFiles(QDrag& drag, Qt::DropActions supported, Qt::DropAction proposed = Qt::CopyAction);
