// A progress bar for files that are copied while a concert is saved. It appears only if that takes long. Main thread
// only.
#pragma once

#include <QString>

class CopyingProgress {
public:
    explicit CopyingProgress(const QString& label) : m_label(label) {}
    ~CopyingProgress();
    CopyingProgress(const CopyingProgress&) = delete;
    CopyingProgress& operator=(const CopyingProgress&) = delete;

    void show(const QString& file, double percent);

private:
    const QString m_label;
    uint32_t m_bar = 0;
};
