/*
 * Shows a delegate's rows in columns and lets one browser widget move between several places.
 * createRows asks the delegate how many rows there are, willDisplayCell has it fill the blank
 * cells, and a click goes back to it as an action. The event filter adds Escape, which starts
 * again at the first column, and the dragging of sound and patch files. A WsBrowserPlace takes the
 * browser as its child when it is created or shown, and paints the reason while the columns are
 * hidden.
 */
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"

#include <QApplication>
#include <QDrag>
#include <QFileInfo>
#include <QKeyEvent>
#include <QLabel>
#include <QMimeData>
#include <QMimeDatabase>
#include <QPainter>
#include <QScrollBar>
#include <QUrl>
#include <algorithm>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserMainController.h"
#include "corvina/Source/UI/Drawing/WsThemeColor.h"
#include "platform/base/HangingDisks.h"
#include "resources/KxResources/KxResources.h"

namespace {

constexpr QSize iconSize {16, 16};
constexpr int roomBesideIcon = 5;
constexpr int rowHeight = 18;
constexpr int usualColumnWidth = 234;

// The picture is 16 + 2 * 5 - 1 = 25 pixels wide and the icon starts at x = 6, which leaves 6
// pixels on its left and 3 on its right.
Picture withRoomBeside(const Picture& image)
{
    return Picture::drawn({iconSize.width() + 2 * roomBesideIcon - 1, iconSize.height()},
        [image](QPainter& painter) { image.draw(painter, QRectF(QPointF(roomBesideIcon + 1, 0), iconSize)); });
}

// The program's own kinds of files look alike everywhere; others look as in the user's file manager.
Picture iconOfFileType(const QString& extension)
{
    static const QHash<QString, QString> own {
        {"cst", "Icon_CST"}, {"patch", "Icon_Patch"}, {"pst", "Icon_PST"}, {"scpt", "Icon_KorvanScript_Folder"}};
    if (const auto name = own.value(extension); !name.isEmpty())
        return PelionImageFromName(name);
    // Matching by extension looks at the name alone, so the made-up name needs no file on the
    // disk.
    const auto type = QMimeDatabase().mimeTypeForFile("file." + extension, QMimeDatabase::MatchExtension);
    // A theme may lack the icon of the exact type and have only the generic one. If both are
    // missing, the icon of pst files is used.
    const auto icon = QIcon::fromTheme(type.iconName(), QIcon::fromTheme(type.genericIconName()));
    if (icon.isNull())
        return PelionImageFromName("Icon_PST");
    return Picture::drawn(iconSize, [icon](QPainter& painter) { icon.paint(&painter, QRect(QPoint(), iconSize)); });
}

class CornerSquare : public QWidget {
public:
    CornerSquare() { setFixedWidth(16); }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        painter.fillRect(rect(), WsThemeColor::browserCornerFillColor());
        painter.setPen(WsThemeColor::browserCornerBorderColor());
        // With a thin pen, drawRect reaches one pixel beyond the rectangle's width and height, so
        // both are reduced to keep the border inside.
        painter.drawRect(rect().adjusted(0, 0, -1, -1));
    }
};

}  // namespace

// ---- Cells ---------------------------------------------------------------------------------------------------------

void WsBrowserCell::setSmallImage(const Picture& image)
{
    static QList<std::pair<Picture, Picture>> made;  // never cleared, as browsers only have a few icons
    auto known = std::ranges::find(made, image, &std::pair<Picture, Picture>::first);
    if (known == made.end()) {
        made.append({image, withRoomBeside(image)});
        // Taken anew because append can move the elements and invalidate the iterator.
        known = made.end() - 1;
    }
    iconImage = known->second;
}

void WsBrowserCell::setSmallIconForFolder() { setSmallImage(PelionImageFromName("Icon_Folder")); }

void WsBrowserCell::setSmallIconForFile(const QString& path)
{
    // Kept by lower-case extension, so A.CST and b.cst share an icon. An existing folder is
    // recognised first, even if its name ends like a file's; a path that does not exist gets the
    // icon of its extension.
    static QHash<QString, Picture> icons;
    if (isThere(path.toStdString()) && isDirectory(path))
        return setSmallIconForFolder();
    const auto extension = QFileInfo(path).suffix().toLower();
    if (!icons.contains(extension))
        icons.insert(extension, iconOfFileType(extension));
    setSmallImage(icons[extension]);
}

// ---- The browser ---------------------------------------------------------------------------------------------------

WsBrowser::WsBrowser(QWidget* parent) : DfBrowserControl(parent), m_textWithoutRows(new QLabel(this))
{
    m_textWithoutRows->setAlignment(Qt::AlignCenter);
    m_textWithoutRows->setWordWrap(true);
    m_textWithoutRows->setForegroundRole(QPalette::PlaceholderText);
    // The label lies over the columns and would otherwise take the clicks meant for the rows.
    m_textWithoutRows->setAttribute(Qt::WA_TransparentForMouseEvents);
    setAccessibleName(tr("Library"));
    setRowHeight(rowHeight);
    setColumnWidth(-1, usualColumnWidth);
    setMinimumColumnCount(3);
    // Makes a blank cell for each row; the contents come later through willDisplayCell. Only the
    // first column decides about the text for an empty browser, and without a delegate that text
    // is cleared.
    createRows = [this](int column) {
        Rows rows(size_t(m_delegate ? m_delegate->numberOfRowsInColumn(column) : 0));
        std::ranges::generate(rows, [] { return std::make_shared<WsBrowserCell>(); });
        if (column == 0)
            m_textWithoutRows->setText(m_delegate && rows.empty() ? m_delegate->textWithoutRows() : QString());
        return rows;
    };
    willDisplayCell = [this](JxBrowserCell& cell, int row, int column) {
        if (m_delegate)
            m_delegate->willDisplayCell(static_cast<WsBrowserCell&>(cell), row, column);
    };
    connect(this, &DfBrowserControl::clicked, this, [this] {
        if (m_delegate)
            m_delegate->action();
    });
    // Needs the functions above to be set. There is no delegate yet, so the column is empty.
    loadColumnZero();
}

WsBrowser::~WsBrowser() = default;

QListView* WsBrowser::createColumnView()
{
    auto* view = DfBrowserControl::createColumnView();
    // The same size as withRoomBeside draws, 25 by 16, so that icons keep their scale and the room
    // beside them.
    view->setIconSize({iconSize.width() + 2 * roomBesideIcon - 1, iconSize.height()});
    view->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    view->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    view->setTextElideMode(Qt::ElideMiddle);
    // Columns made later take over the current setting here; setAllowsColumnResizing reaches those
    // that exist.
    addColumnGrip(view)->setVisible(m_allowsColumnResizing);
    return view;
}

void WsBrowser::setAllowsColumnResizing(bool allows)
{
    m_allowsColumnResizing = allows;
    for (int column = 0; column < columnCount(); ++column)
        for (auto* grip : matrixInColumn(column)->scrollBarWidgets(Qt::AlignBottom))
            grip->setVisible(allows);
}

void WsBrowser::setBackgroundType(BackgroundType type)
{
    if (type == m_backgroundType)
        return;
    m_backgroundType = type;
    setFrameShape(type == Plain ? QFrame::NoFrame : QFrame::StyledPanel);
    // In an inspector, the scroll bar is always visible, between two squares.
    const bool isInspector = type >= Inspector;
    setHorizontalScrollBarPolicy(isInspector ? Qt::ScrollBarAlwaysOn : Qt::ScrollBarAsNeeded);
    // The squares are made when first needed and then merely shown or hidden, so changing the type
    // repeatedly adds no further ones.
    for (const auto side : {Qt::AlignLeft, Qt::AlignRight}) {
        if (isInspector && scrollBarWidgets(side).isEmpty())
            addScrollBarWidget(new CornerSquare, side);
        for (auto* square : scrollBarWidgets(side))
            square->setVisible(isInspector);
    }
}

void WsBrowser::setHiddenReason(const QString& reason)
{
    if (reason == m_hiddenReason)
        return;
    m_hiddenReason = reason;
    // Without a parent, setVisible(true) would open the browser as a window of its own. The reason
    // is kept, and takeBrowser applies it later.
    if (auto* place = parentWidget()) {
        setVisible(reason.isEmpty());
        place->update();
    }
}

bool WsBrowser::eventFilter(QObject* receiver, QEvent* event)
{
    if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape) {
        loadColumnZero();
        return true;
    }
    if (event->type() == QEvent::MouseButtonPress) {
        m_pressedPoint = static_cast<QMouseEvent*>(event)->position().toPoint();
        // For the viewport of a column, the parent is its list view. For other receivers the cast
        // may give null, and then no drag can start.
        m_pressedColumn = qobject_cast<QListView*>(receiver->parent());
    }
    if (event->type() == QEvent::MouseMove && static_cast<QMouseEvent*>(event)->buttons() == Qt::LeftButton
        && dragPressedSetting(static_cast<QMouseEvent*>(event)->position().toPoint()))
        return true;
    return DfBrowserControl::eventFilter(receiver, event);
}

bool WsBrowser::dragPressedSetting(QPoint point)
{
    if (!m_delegate || !m_pressedColumn
        || (point - m_pressedPoint).manhattanLength() < QApplication::startDragDistance())
        return false;
    // The row is taken where the button went down, as the mouse may be over another one by now. It
    // has to be selected, because the path comes from the selection and not from the point.
    const auto row = m_pressedColumn->indexAt(m_pressedPoint);
    const auto path = m_delegate->selectedRow().reference.toString();
    const auto type = QFileInfo(path).suffix().toLower();
    if (!m_pressedColumn->selectionModel()->isSelected(row) || !(type == "cst" || type == "patch"))
        return false;
    // Keeps further mouse moves from starting a second drag.
    m_pressedColumn = nullptr;
    auto* drag = new QDrag(this);
    auto* file = new QMimeData;
    file->setUrls({QUrl::fromLocalFile(path)});
    drag->setMimeData(file);
    // exec runs an event loop until the drop, during which the browser can be deleted or lose its
    // delegate, so both are tested before its members are used again.
    const QPointer<WsBrowser> browser(this);
    drag->exec(Qt::CopyAction);
    if (!browser || !m_delegate)
        return true;
    // The row was pressed, but not chosen. Its folder stays open.
    if (const int column = selectedColumn(); column >= 0 && selectedRows(column).front()->isLeaf)
        reloadColumn(column);
    m_delegate->keepFolderOpenDuring([this] { m_delegate->returnSelection(); });
    return true;
}

void WsBrowser::resizeEvent(QResizeEvent* event)
{
    DfBrowserControl::resizeEvent(event);
    constexpr int margin = 10;
    // The text covers the usual first column without its scroll bar: with a bar 14 pixels wide,
    // 234 - 14 = 220, less 2 * 10 of margin, gives 200.
    const int width = usualColumnWidth - verticalScrollBar()->sizeHint().width();
    m_textWithoutRows->setGeometry(margin, margin, width - 2 * margin, viewport()->height() - 2 * margin);
}

// ---- Its place -----------------------------------------------------------------------------------------------------

WsBrowserPlace::WsBrowserPlace(WsBrowser& browser, WsBrowser::BackgroundType type, QWidget* parent)
    : QWidget(parent), m_browser(&browser), m_type(type)
{
    setFocusProxy(&browser);
    takeBrowser();
}

// A widget deletes its children, so the browser is released first. If another place has taken it
// in the meantime, it stays there.
WsBrowserPlace::~WsBrowserPlace()
{
    if (m_browser && m_browser->parentWidget() == this)
        m_browser->setParent(nullptr);
}

void WsBrowserPlace::takeBrowser()
{
    if (!m_browser || m_browser->parentWidget() == this)
        return;
    // setParent hides a widget, so the visibility has to be set again at the end, according to the
    // hidden reason.
    m_browser->setParent(this);
    m_browser->setBackgroundType(m_type);
    m_browser->setGeometry(rect());
    m_browser->setVisible(m_browser->hiddenReason().isEmpty());
}

void WsBrowserPlace::showEvent(QShowEvent* event)
{
    takeBrowser();
    QWidget::showEvent(event);
}

void WsBrowserPlace::paintEvent(QPaintEvent*)
{
    // The reason is painted only while the browser is here but hidden; a place whose browser has
    // moved elsewhere stays blank.
    if (!m_browser || m_browser->parentWidget() != this || m_browser->isVisible())
        return;
    QPainter painter(this);
    painter.setPen(palette().color(QPalette::PlaceholderText));
    painter.drawText(rect().adjusted(20, 10, -20, -10), Qt::AlignCenter | Qt::TextWordWrap, m_browser->hiddenReason());
}

void WsBrowserPlace::resizeEvent(QResizeEvent* event)
{
    // No layout manages the browser, so its size has to follow that of the place here.
    if (m_browser && m_browser->parentWidget() == this)
        m_browser->setGeometry(rect());
    QWidget::resizeEvent(event);
}
