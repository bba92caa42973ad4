// A view that takes loops, folders of loops, and regions of the song. Main thread only.
#pragma once

#include <QWidget>
#include <functional>

class QMimeData;

class DfDropView : public QWidget {
    Q_OBJECT
public:
    explicit DfDropView(QWidget* parent = nullptr);

    // What becomes of a drop: the first takes single files, the second also folders. Regions are refused by returning
    // false.
    std::function<void(const QStringList& paths)> addSingleLoops;
    std::function<void(const QStringList& paths)> addDirectories;
    std::function<bool(const QMimeData& regions)> takeRegions;

    bool droppingEnabled() const { return m_droppingEnabled; }
    void setDroppingEnabled(bool enabled) { m_droppingEnabled = enabled; }

    // Whether there is something in it that the view takes. A path that is gone, or a whole volume, spoils the drop.
    static bool takes(const QMimeData& data);

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    bool m_droppingEnabled = false;
};
