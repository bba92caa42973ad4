// A drop target for loops, folders of loops, and regions of the song. Main thread only.
#pragma once

#include <QWidget>
#include <functional>

class QMimeData;

class DfDropView : public QWidget {
    Q_OBJECT
public:
    explicit DfDropView(QWidget* parent = nullptr);

    // Handlers for drops: the first for single files, the second also for folders. Return false to reject regions.
    std::function<void(const QStringList& paths)> addSingleLoops;
    std::function<void(const QStringList& paths)> addDirectories;
    std::function<bool(const QMimeData& regions)> takeRegions;

    void setDroppingEnabled(bool enabled) { m_droppingEnabled = enabled; }

    // Whether the data can be dropped. Missing paths and whole volumes make the whole drop invalid.
    static bool takes(const QMimeData& data);

    // ---- Offered: Corvina does not call these ----

    bool droppingEnabled() const { return m_droppingEnabled; }

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    bool m_droppingEnabled = false;
};
