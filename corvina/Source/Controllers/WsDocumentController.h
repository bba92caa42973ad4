// The program's open concerts, and which of them is played. Main thread only.
#pragma once

#include <QObject>
#include <memory>
#include <vector>

class WsDocument;

class WsDocumentController : public QObject {
    Q_OBJECT
public:
    WsDocumentController();
    ~WsDocumentController() override;

    // The program's one, for code that nobody hands it to; null where there is none, as in tests.
    static WsDocumentController* sharedDocumentController();

    // A concert leaves the list when it has closed.
    std::vector<WsDocument*> documents() const;
    void addDocument(std::unique_ptr<WsDocument> document);

    // The concert that is played and that commands are for, or null. At most one is.
    WsDocument* currentDocument() const { return m_currentDocument; }
    void setCurrentDocument(WsDocument* document);

    // Brings up a new concert without channels.
    void newDocument();
    // What is open when nothing was handed to the program at its start.
    void applicationDidFinishLaunching();

private:
    void removeDocument(WsDocument* document);

    std::vector<std::unique_ptr<WsDocument>> m_documents;
    WsDocument* m_currentDocument = nullptr;
};
