/*
 * Quits in rounds: each round closes one popup menu or question and returns to the event loop, so
 * that the code waiting for an answer can finish. Once nothing is busy or the tries are used up,
 * the concerts are closed, but only if their changes have been copied, and the program quits.
 */
#include "corvina/Source/Controllers/EndOfSession.h"

#include <QApplication>
#include <QTimer>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"

namespace {

// Open questions refer to the concerts, and may run their own event loops. So they are cancelled first.
void endSessionWithoutQuestions(int triesLeft)
{
    auto* documents = WsDocumentController::sharedDocumentController();
    if (documents)
        documents->hideTemplates();
    if (documents && documents->isBusy() && triesLeft > 0) {
        if (auto* menu = QApplication::activePopupWidget())
            menu->close();
        else if (auto* question = QApplication::activeModalWidget())
            question->close();
        constexpr std::chrono::milliseconds pause(50);
        // With 100 tries of 50 ms, open questions can delay the end by about 5 seconds.
        return QTimer::singleShot(pause, qApp, [triesLeft] { endSessionWithoutQuestions(triesLeft - 1); });
    }
    if (documents && leaveCopiesOfChanges(documents->documents())) {
        for (auto* document : documents->documents())
            document->close();
    }
    QCoreApplication::quit();
}

}  // namespace

void endSession()
{
    constexpr int tries = 100;
    endSessionWithoutQuestions(tries);
}
