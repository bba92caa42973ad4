#include "pelionloopbrowser/Browser/DfDropView.h"

#include <QDropEvent>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QMimeData>
#include <QTimer>
#include <algorithm>

#include "pelionloopbrowser/Library/LoopFiles.h"
#include "platform/ui/FileDrag.h"

namespace {

// The format of regions that are dragged from the song.
constexpr char regionEventsType[] = "com.korvan.pelion.eventstype";
constexpr char regionsType[] = "PNRegionsPboardType";

bool isPresentAndNoVolume(const QString& path)
{
    return QFileInfo::exists(path) && DfVolumeRootPathForPath(path) != path;
}

}  // namespace

DfDropView::DfDropView(QWidget* parent) : QWidget(parent) { setAcceptDrops(true); }

bool DfDropView::takes(const QMimeData& data)
{
    if (!data.hasUrls())
        return data.hasFormat(regionEventsType) && data.hasFormat(regionsType);
    constexpr int patience = 100;  // milliseconds; what is no loop is named when it has been dropped
    const auto paths = droppedPaths(data);
    QElapsedTimer time;
    time.start();
    return std::ranges::all_of(paths, isPresentAndNoVolume) && std::ranges::any_of(paths, [&](const QString& path) {
        return QFileInfo(path).isDir() || DfIsLoopAudioFile(path) || time.hasExpired(patience);
    });
}

void DfDropView::dragEnterEvent(QDragEnterEvent* event)
{
    if (!m_droppingEnabled || !(event->possibleActions() & Qt::CopyAction) || !takes(*event->mimeData()))
        return;
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

void DfDropView::dropEvent(QDropEvent* event)
{
    const auto& data = *event->mimeData();
    if (!data.hasUrls()) {
        if (takeRegions && takeRegions(data))
            event->acceptProposedAction();
        return;
    }
    event->setDropAction(Qt::CopyAction);
    event->accept();
    const auto paths = droppedPaths(data);
    const bool areFiles = std::ranges::all_of(paths, [](const QString& path) { return QFileInfo(path).isFile(); });
    // Deferred, as this may ask questions, while the other program waits for the end of the drop.
    QTimer::singleShot(0, this, [this, paths, areFiles] {
        const auto& add = areFiles ? addSingleLoops : addDirectories;
        if (add)
            add(paths);
    });
}
