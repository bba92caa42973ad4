// The window for the program's help: the pages of docs/ that are for its users. Main thread only.
//
//     HelpViewer::sharedInstance().showPage(QUrl::fromLocalFile(page));    // "playing.md#sound" shows that heading
#pragma once

#include <QTextBrowser>

#include "frameworks/KxCore/ui/JxSingleton.h"

class HelpViewer : public QTextBrowser, public JxSingleton<HelpViewer> {
    Q_OBJECT
public:
    // It stays above the main window, so that the user can do what it says.
    void showPage(const QUrl& page, const QWidget* mainWindow = nullptr);

protected:
    void doSetSource(const QUrl& name, QTextDocument::ResourceType type) override;

private:
    friend class JxSingleton<HelpViewer>;
    HelpViewer();
    void spaceParagraphs();
    void scrollToHeading(const QString& anchor);
};
