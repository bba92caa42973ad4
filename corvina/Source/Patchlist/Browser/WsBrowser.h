// The columns in which the user chooses sounds and what screen controls drive. A main window has one of these; it moves
// into whichever inspector offers it, and shows the rows of the WsBrowserMainController that was reloaded last. Main
// thread only.
//
//     column->addWidget(new WsBrowserPlace(*browserController->browser(), WsBrowser::Inspector));
#pragma once

#include <QListView>
#include <QPointer>

#include "frameworks/KxCore/ui/DfBrowserControl.h"

class QLabel;
class WsBrowserMainController;

struct WsBrowserCell : JxBrowserCell {
    WsBrowserCell() : JxBrowserCell(QString()) {}

    // The row's icon, with some room beside it.
    void setSmallImage(const Picture& image);
    void setSmallIconForFolder();
    // The icon of a folder, or of the kind of file.
    void setSmallIconForFile(const QString& path);
};

class WsBrowser : public DfBrowserControl {
    Q_OBJECT
public:
    // Its frame: that of the mixer and the patch list is Inspector, that of screen controls MappingInspector.
    enum BackgroundType { Plain = 0, Framed = 1, Inspector = 2, MappingInspector = 3 };

    explicit WsBrowser(QWidget* parent = nullptr);
    ~WsBrowser() override;

    // Provides the rows, and receives the user's choices. If it is null, the browser is empty from the next reload on.
    WsBrowserMainController* delegate() const { return m_delegate; }
    void setDelegate(WsBrowserMainController* delegate) { m_delegate = delegate; }

    void setBackgroundType(BackgroundType type);
    // Whether the user can drag the edges of columns; on by default.
    void setAllowsColumnResizing(bool allows);
    void scrollLastColumnMaxXEdgeToVisible() { showLastColumn(); }

    // Hides the columns and shows the reason in their place. An empty text shows the columns again.
    void setHiddenReason(const QString& reason);
    const QString& hiddenReason() const { return m_hiddenReason; }

    // ---- Offered: Corvina does not call these ----

    BackgroundType backgroundType() const { return m_backgroundType; }

protected:
    QListView* createColumnView() override;
    bool eventFilter(QObject* receiver, QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    // Takes the pressed sound or patch along, so that it is added or loaded where it is dropped in the mixer or the
    // patch list. Returns false if the mouse has not moved far enough, or the row is neither.
    bool dragPressedSetting(QPoint point);

    WsBrowserMainController* m_delegate = nullptr;
    QPoint m_pressedPoint;
    QPointer<QListView> m_pressedColumn;
    BackgroundType m_backgroundType = Plain;
    bool m_allowsColumnResizing = true;
    QString m_hiddenReason;
    QLabel* m_textWithoutRows;  // lies over the columns
};

// The browser's place in an inspector. It takes the browser when it is created and whenever it is shown. The browser
// outlives it.
class WsBrowserPlace : public QWidget {
    Q_OBJECT
public:
    explicit WsBrowserPlace(WsBrowser& browser, WsBrowser::BackgroundType type, QWidget* parent = nullptr);
    ~WsBrowserPlace() override;

protected:
    void showEvent(QShowEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void takeBrowser();

    QPointer<WsBrowser> m_browser;
    const WsBrowser::BackgroundType m_type;
};
