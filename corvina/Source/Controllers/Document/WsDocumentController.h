// The program's open concerts, and which of them is played. It makes, opens and reopens them. Main thread only.
//
//     documents.newDocument();
//     documents.openDocumentWithContentsOfURLDisplay("/home/ana/Live.concert", true);
//
// The slots are commands. They tell the user when something fails.
#pragma once

#include <QObject>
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

    // A concert leaves the list when it has closed.
    std::vector<WsDocument*> documents() const;

    // The concert that is played and that commands are for, or null. At most one is. The main window says when it comes
    // to the front; a concert that is read becomes the current one by itself. When the change brings another window to
    // the front, that one's concert becomes the current one in the end.
    WsDocument* currentDocument() const { return m_currentDocument; }
    void setCurrentDocument(WsDocument* document);

    // Opens a concert, and shows its window with `display`. One that is open already comes to the front. A concert
    // without a layout becomes a new, untitled one. Null with the error when it cannot be opened; the concert that was
    // played before then goes on.
    WsDocument* openDocumentWithContentsOfURLDisplay(
        const QString& path, bool display, DocumentError* error = nullptr);
    // Makes an untitled concert from the template.
    WsDocument* openUntitledDocumentAndDisplay(bool display, DocumentError* error = nullptr);
    // The concert that new ones are copies of. Until another one is set, the first that the template chooser offers.
    QString templatePath() const;
    void setTemplatePath(const QString& path) { m_templatePath = path; }

    // Closes the concert and opens it again as it is on the disk, as soon as the event loop turns. It stays open, and
    // the user is told, when it is no longer there.
    void revertDocument(WsDocument* document);

    // Asks for each concert that has changed whether to save it, and then closes them all. False when the user goes on
    // with one; then all stay open.
    bool closeAllDocuments();

    // How long after a change the open concerts keep a copy of it, in seconds. 0, as at first: never.
    double autosavingDelay() const { return m_autosavingDelay; }
    void setAutosavingDelay(double seconds);

    // The concert that is being read, or null. Until it is whole, the current one plays on.
    WsDocument* documentBeingRead() const { return m_documentBeingRead; }
    void setDocumentBeingRead(WsDocument* document) { m_documentBeingRead = document; }
    bool isLoading() const { return m_documentBeingRead; }
    // Also true while a dialog, a menu or a drag is open: the code that waits for its end goes on with the open concerts,
    // so none may close. The template chooser does not count.
    bool isBusy() const;

    // What is open when nothing was handed to the program at its start, by the preference "StartupAction".
    void applicationDidFinishLaunching();

    // Before another concert opens, asks whether to close those that are open, and closes them. False when the user
    // wants no other one. While templates are offered that was asked already.
    bool checkToCloseCurrentDocument();
    // Takes the template chooser off the screen.
    void hideTemplates();

public slots:
    // Lets the user choose a template, or a concert that was opened lately.
    void newDocument(QObject* sender = nullptr);
    // Asks which concert.
    void openDocument(QObject* sender = nullptr);
    // The sender's data() is the path.
    void openRecentDocument(QObject* sender);
    void clearRecentDocuments(QObject* sender = nullptr);

private:
    enum class Purpose { Open, Copy };
    // Null when `read` does not fill the new document.
    std::unique_ptr<WsDocument> makeDocument(const std::function<bool(WsDocument&)>& read);
    WsDocument* read(const QString& path, Purpose purpose, bool display, DocumentError* error);
    WsDocument* add(std::unique_ptr<WsDocument> document, bool display);
    void removeDocument(WsDocument* document);
    void lastDocumentDidClose();
    void reopenLastConcert();
    void offerAutosavedConcerts();
    void reopenAutosavedConcert(const FoundConcert& found);
    void concertDidOpen();
    // The template chooser, which it makes when it is first wanted.
    void showTemplates();
    void templatePickerDidSelectTemplateAtPathNewDocument(const QString& path, bool newDocument);

    std::vector<std::unique_ptr<WsDocument>> m_documents;
    WsDocument* m_currentDocument = nullptr;
    WsDocument* m_documentBeingRead = nullptr;
    QString m_templatePath;
    std::unique_ptr<WsFanshowWindowController> m_templatePicker;
    double m_autosavingDelay = 0;
    bool m_isAskingToClose = false;
    bool m_insideSetCurrentDocument = false;
    bool m_recursionOccurred = false;
    DelayedCalls m_delayed;
};
