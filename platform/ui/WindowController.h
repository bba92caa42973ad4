// Controls one window: creates it, executes its commands, and keeps its title and modified mark in sync with its
// document. Main thread only.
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

    // Whether closing this window also closes the document.
    virtual bool shouldCloseDocument() const { return false; }

    void showWindow();
    // Closes the window without asking. The window and this controller are deleted at the next iteration of the event
    // loop.
    void closeAndDelete();

protected:
    // For a window with a document.
    virtual QString title() const;
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void synchronizeWindowTitleWithDocumentName();

    std::unique_ptr<QWidget> m_window;
    QPointer<Document> m_document;
};
