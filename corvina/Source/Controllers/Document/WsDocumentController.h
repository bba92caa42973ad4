// The open concerts, and which of them is played. Creates, opens and reopens concerts. Main thread only.
//
//     documents.newDocument();
//     documents.openDocumentWithContentsOfURLDisplay("/home/ana/Live.concert", true);
//
// The slots are commands, which show their errors to the user.
#pragma once

#include <QObject>
#include <QPointer>
#include <functional>
#include <memory>
#include <vector>

#include "corvina/Source/Models/DocumentError.h"
#include "platform/model/application/DelayedCalls.h"

class WsDocument;
class WsFanshowWindowController;
struct FoundConcert;

class WsDocumentController : public QObject {
    Q_OBJECT
public:
    WsDocumentController();
    ~WsDocumentController() override;

    // Global instance; null in tests.
    static WsDocumentController* sharedDocumentController();

    // Closed concerts are removed from the list.
    std::vector<WsDocument*> documents() const;

    // The concert that is played and receives commands, or null. The main window sets it when it comes to the front; a
    // concert that is being read sets itself. If a change brings another window to the front, that window's concert
    // becomes current.
    WsDocument* currentDocument() const;
    void setCurrentDocument(WsDocument* document);

    // The open concert that lies there, or null.
    WsDocument* documentAt(const QString& path) const;

    // Opens a concert; with `display` also its window. If it is already open, brings it to the front, and offers to
    // open it again if it has changed on the disk. A concert without a layout is opened as a new, untitled one. On
    // failure returns null with an error, and the previous concert continues to play.
    WsDocument* openDocumentWithContentsOfURLDisplay(
        const QString& path, bool display, DocumentError* error = nullptr);
    // Opens a concert that the user has chosen, and tells him if it lies where it would be lost. False on failure.
    bool openChosen(const QString& path, DocumentError* error);
    // Creates an untitled concert from the template.
    WsDocument* openUntitledDocumentAndDisplay(bool display, DocumentError* error = nullptr);
    // The template for new concerts. The default is the first one in the template chooser.
    QString templatePath() const;
    void setTemplatePath(const QString& path) { m_templatePath = path; }

    // Opens the concert again from disk, and closes this one. If what was saved is damaged or gone, this one stays open
    // and the user gets a message.
    void revertDocument(WsDocument* document);

    // Asks for each changed concert whether to save it, then closes all. If the user cancels once, returns false and
    // all stay open.
    bool closeAllDocuments();

    // The concert that is being read, or null. The current one continues to play until this is complete.
    WsDocument* documentBeingRead() const { return m_documentBeingRead; }
    void setDocumentBeingRead(WsDocument* document) { m_documentBeingRead = document; }
    bool isLoading() const { return m_documentBeingRead; }
    // True while a concert is read, and while a dialog, menu or drag is open: code that waits for the end of these
    // still uses the open concerts, so none may be closed. The template chooser does not count.
    bool isBusy() const;

    // Opens the concert that the preference "StartupAction" asks for, if the program was started without files.
    void applicationDidFinishLaunching();

    // Call before opening another concert: asks whether to close the open ones, and closes them. False if the user
    // cancels. Does not ask again while templates are offered, nor if all the concerts at these paths are open already,
    // or none of them can be opened.
    bool checkToCloseCurrentDocument(const QStringList& paths = {});
    // Hides the template chooser.
    void hideTemplates();

public slots:
    // Lets the user choose a template or a recent concert.
    void newDocument(QObject* sender = nullptr);
    // Asks the user which concert to open.
    void openDocument(QObject* sender = nullptr);
    // The path is in the sender's data().
    void openRecentDocument(QObject* sender);
    void clearRecentDocuments(QObject* sender = nullptr);

private:
    enum class Purpose { Open, Copy };
    // Null if `read` fails.
    std::unique_ptr<WsDocument> makeDocument(const std::function<bool(WsDocument&)>& read);
    WsDocument* read(const QString& path, Purpose purpose, bool display, DocumentError* error);
    WsDocument* add(std::unique_ptr<WsDocument> document, bool display);
    void removeDocument(WsDocument* document);
    void lastDocumentDidClose();
    void reopenLastConcert();
    void endTrial();
    void offerAutosavedConcerts();
    void reopenAutosavedConcert(const FoundConcert& found, bool isOutdated);
    void concertDidOpen();
    // Shows the template chooser, creating it on first use.
    void showTemplates();
    void templatePickerDidSelectTemplateAtPathNewDocument(const QString& path, bool newDocument);

    std::vector<std::unique_ptr<WsDocument>> m_documents;
    QPointer<WsDocument> m_currentDocument;
    WsDocument* m_documentBeingRead = nullptr;
    QString m_templatePath;
    std::unique_ptr<WsFanshowWindowController> m_templatePicker;
    bool m_isAskingToClose = false;
    bool m_insideSetCurrentDocument = false;
    bool m_recursionOccurred = false;
    DelayedCalls m_delayed;
};
