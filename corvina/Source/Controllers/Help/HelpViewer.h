// The window for the program's help. It shows the pages of docs/ that are written for users. Main thread only.
//
//     HelpViewer::sharedInstance().showPage(QUrl::fromLocalFile(page));    // "playing.md#sound" shows that heading
#pragma once

#include <QTextBrowser>

#include "frameworks/KxCore/ui/JxSingleton.h"

class QLineEdit;

class HelpViewer : public QTextBrowser, public JxSingleton<HelpViewer> {
    Q_OBJECT
public:
    // The window stays above the main window, so that the user can follow the instructions.
    void showPage(const QUrl& page, const QWidget* mainWindow = nullptr);

protected:
    bool event(QEvent* event) override;
    void doSetSource(const QUrl& name, QTextDocument::ResourceType type) override;
    QVariant loadResource(int type, const QUrl& name) override;

private:
    friend class JxSingleton<HelpViewer>;
    HelpViewer();
    void spaceParagraphs();
    void scrollToHeading(const QString& anchor);
    void findNext();
    bool findOnNextPage(const QString& text);

    QLineEdit* m_searchField;
};
