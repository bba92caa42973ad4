#include "corvina/Source/Controllers/Help/HelpViewer.h"

#include <QDir>
#include <QKeyEvent>
#include <QLineEdit>
#include <QScrollBar>
#include <QShortcut>
#include <QTextBlock>
#include <QVBoxLayout>
#include <algorithm>

#include "platform/ui/closeByKey.h"
#include "platform/ui/ignoreUndoKeys.h"
#include "platform/ui/stayAbove.h"

namespace {

// Makes anchors as web sites do: "9. While you play" becomes "9-while-you-play".
QString anchorOf(const QString& heading) { return heading.toLower().remove('.').replace(' ', '-'); }

}  // namespace

HelpViewer::HelpViewer() : m_searchField(new QLineEdit)
{
    setWindowTitle(tr("Corvina Help"));
    setAttribute(Qt::WA_QuitOnClose, false);
    setOpenExternalLinks(true);
    setWordWrapMode(QTextOption::WordWrap);  // otherwise tables would break the names of functions
    document()->setDocumentMargin(24);
    resize(720, 640);
    closeByKey(*this);
    ignoreUndoKeys(*this);
    connect(new QShortcut(QKeySequence::Cancel, this), &QShortcut::activated, this, &QWidget::close);
    connect(new QShortcut(QKeySequence::Back, this), &QShortcut::activated, this, &QTextBrowser::backward);
    connect(this, &QTextBrowser::sourceChanged, this, &HelpViewer::spaceParagraphs);

    m_searchField->setAccessibleName(tr("Search"));
    m_searchField->setPlaceholderText(tr("Search"));
    connect(m_searchField, &QLineEdit::returnPressed, this, &HelpViewer::findNext);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, verticalScrollBar()->sizeHint().width(), 0);
    layout->addWidget(m_searchField, 0, Qt::AlignTop);
    setViewportMargins(0, m_searchField->sizeHint().height(), 0, 0);
}

// Ctrl+F leads to the search field. Without this, it would find patches in the main window.
bool HelpViewer::event(QEvent* event)
{
    const bool isKey = event->type() == QEvent::ShortcutOverride || event->type() == QEvent::KeyPress;
    if (!isKey || !static_cast<QKeyEvent*>(event)->matches(QKeySequence::Find))
        return QTextBrowser::event(event);
    m_searchField->setFocus();
    m_searchField->selectAll();
    event->accept();
    return true;
}

void HelpViewer::showPage(const QUrl& page, const QWidget* mainWindow)
{
    openAbove(*this, mainWindow);  // show the window first, as a hidden page does not scroll to its heading
    setSource(page);
}

void HelpViewer::doSetSource(const QUrl& name, QTextDocument::ResourceType type)
{
    // In the source tree, the pages are in another folder, and their relative links start there.
    auto page = name;
    page.setPath(name.path().remove("corvina/resources/"));
    QTextBrowser::doSetSource(page, type);
    scrollToHeading(page.fragment());
}

QVariant HelpViewer::loadResource(int type, const QUrl& name)
{
    const auto data = QTextBrowser::loadResource(type, name);
    if (!name.path().endsWith(".lua"))
        return data;
    // Qt takes everything but Markdown for HTML, where line breaks and spaces are lost.
    return "<pre>" + QString::fromUtf8(data.toByteArray()).toHtmlEscaped() + "</pre>";
}

void HelpViewer::spaceParagraphs()
{
    for (auto block = document()->begin(); block.isValid(); block = block.next()) {
        const bool isWithinCode =
            block.blockFormat().nonBreakableLines() && block.next().blockFormat().nonBreakableLines();
        QTextBlockFormat space;
        space.setTopMargin(block.blockFormat().headingLevel() > 1 ? 12 : 0);
        space.setBottomMargin(isWithinCode || QTextCursor(block).currentTable() ? 0 : 8);
        QTextCursor(block).mergeBlockFormat(space);
    }
}

void HelpViewer::scrollToHeading(const QString& anchor)
{
    for (auto block = document()->begin(); block.isValid() && !anchor.isEmpty(); block = block.next()) {
        if (block.blockFormat().headingLevel() == 0 || anchorOf(block.text()) != anchor)
            continue;
        setTextCursor(QTextCursor(block));
        verticalScrollBar()->setValue(verticalScrollBar()->value() + cursorRect().top());
        return;
    }
}

void HelpViewer::findNext()
{
    const auto text = m_searchField->text();
    if (find(text) || findOnNextPage(text))  // and show the paragraphs around it
        verticalScrollBar()->setValue(verticalScrollBar()->value() + cursorRect().top() - height() / 3);
}

// The current page comes last, from its top.
bool HelpViewer::findOnNextPage(const QString& text)
{
    const QFileInfo current(source().toLocalFile());
    auto pages = current.dir().entryList({"*.md", current.fileName()});
    std::ranges::rotate(pages, std::next(std::ranges::find(pages, current.fileName())));
    for (const auto& page : std::as_const(pages)) {
        const auto url = source().resolved(QUrl(page));
        QTextDocument content;
        content.setMarkdown(QString::fromUtf8(loadResource(QTextDocument::MarkdownResource, url).toByteArray()));
        if (content.find(text).isNull())
            continue;
        if (page != current.fileName())
            setSource(url);
        moveCursor(QTextCursor::Start);
        return find(text);
    }
    return false;
}
