// Runs one window: makes it, carries out its commands, and keeps its title and change mark in step with the document
// that it shows. Main thread only.
#pragma once

#include <QObject>
#include <QPointer>
#include <QWidget>
#include <memory>

class Document;

class WindowController : public QObject {
    Q_OBJECT
public:
    explicit WindowController(std::unique_ptr<QWidget> window);
    ~WindowController() override;

    QWidget* window() const { return m_window.get(); }
    Document* document() const;
    virtual void setDocument(Document* document);

    // Whether the document closes with this window.
    virtual bool shouldCloseDocument() const { return false; }

    void showWindow();
    // Closes the window without asking, and deletes it and the controller at the next turn of the event loop.
    void closeAndDelete();

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void synchronizeWindowTitleWithDocumentName();

    std::unique_ptr<QWidget> m_window;
    QPointer<Document> m_document;
};
