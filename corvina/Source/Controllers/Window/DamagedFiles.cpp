/*
 * Picks the paths that were not told of before in this run and shows them in one deferred alert,
 * whose message names the file itself if there is just one.
 */
#include "corvina/Source/Controllers/Window/DamagedFiles.h"

#include <QApplication>
#include <QPointer>
#include <QSet>
#include <QTimer>
#include <QWidget>

#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

namespace {

struct Texts {
    Q_DECLARE_TR_FUNCTIONS(DamagedFiles)
};

}  // namespace

void tellOfDamagedFiles(QWidget* window, const QStringList& paths)
{
    static QSet<QString> told;
    QStringList news;
    for (const auto& path : paths) {
        if (!told.contains(path))
            news.append(path);
        // Noted at once, so a path that occurs twice in the list is named once.
        told.insert(path);
    }
    if (news.isEmpty())
        return;
    const auto message = news.size() == 1
        ? Texts::tr("\"%1\" is damaged and cannot be used.").arg(fileNameInText(news.first()))
        : Texts::tr("These files are damaged and cannot be used.");
    // Deferred, as the window may be about to open.
    QTimer::singleShot(0, qApp, [window = QPointer(window), message, list = shortList(news, 20).join('\n')] {
        // If the window has been deleted meanwhile, the pointer is null.
        Alert(Alert::Warning, message, list).openFor(window, [](auto) {});
    });
}
