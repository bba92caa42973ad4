// Waits for files that are copied while a concert is saved. A progress bar appears if that takes long. Main thread
// only.
#pragma once

#include <QString>
#include <functional>

class DiskWork;

struct CopyingProgress {
    QString file;
    double percent = 0;
    friend bool operator==(const CopyingProgress&, const CopyingProgress&) = default;
};

// Calls `progress` 25 times a second. If nothing has moved for diskTimeout, asks `isHanging`. Returns true when the
// work has ended, and false if it hangs.
bool waitWithProgress(const DiskWork& work, const QString& label, const std::function<CopyingProgress()>& progress,
    const std::function<bool()>& isHanging);
