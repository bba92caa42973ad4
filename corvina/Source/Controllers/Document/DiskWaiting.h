// Disks that do not answer, such as a network folder whose server hangs. A save there would freeze the window, so it
// begins only when the disk has answered. Main thread only.
#pragma once

#include <QString>
#include <QStringList>
#include <functional>

#include "platform/base/HangingDisks.h"
#include "platform/model/files/DiskWork.h"

class QWidget;

enum class DiskUse { Reads, Writes };

// Ends when the disk with the item at `path` has answered, even if with an error.
DiskWork waitingForDiskOf(const QString& path, DiskUse use = DiskUse::Writes);

// For the user: why the program has to wait for the disk with the item at `path`.
QString stateOfDisk(const QString& path);

// Returns when the disk answers. If it does not, the user is told, and can cancel: then returns false. `window` may be
// null.
bool waitForDiskOf(const QString& path, QWidget* window, DiskUse use = DiskUse::Writes);
// The same for other work that only reads there.
bool waitForAnswer(const DiskWork& work, const QString& path, QWidget* window);
// The same for work that moves files there to the trash.
bool waitForRemoval(const DiskWork& work, const QString& path, QWidget* window);
// The same for work there that has stopped half-way, or that a slow disk is still writing. If the user cancels, it
// still ends by itself once the disk answers.
bool waitForEndOf(const DiskWork& work, const QString& path, QWidget* window);
// The files that `find` finds in the folder at `path`. Somebody may have put any number of others there: if the user
// does not want to wait, there are none.
QStringList findFiles(std::function<QStringList()> find, const QString& path, QWidget* window);
