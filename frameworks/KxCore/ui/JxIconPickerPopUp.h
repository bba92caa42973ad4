// The grid of icons that a JxIconPicker opens. An icon is chosen with a click, or with the arrow keys and Return. Main
// thread only.
#pragma once

#include <QAbstractScrollArea>
#include <functional>

#include "platform/model/application/Picture.h"

class JxIconPickerPopUp : public QAbstractScrollArea {
    Q_OBJECT
public:
    explicit JxIconPickerPopUp(QWidget* picker);

    struct DataSource {
        std::function<int()> numberOfIcons;
        std::function<Picture(int index)> iconAtIndex;  // empty picture: blank cell
        std::function<int()> selectedIndex = {};
        // Can adjust the pop-up's position. `originalFrame` is the frame given by the offset, `frame` is moved to be
        // within the screen.
        std::function<QRect(QRect frame, QRect originalFrame, QRect screenFrame)> willPopUpWithFrame = {};
    };
    DataSource dataSource;

    // These are read whenever the pop-up opens. Unused rows and columns are not shown.
    QSize cellSize {32, 32};
    QSize cellSpacing {0, 0};
    QSize iconInset {2, 2};
    int numberOfVisibleRows = 5;
    int numberOfVisibleColumns = 5;
    QPoint popUpOffset;  // from the picker's top left corner, to the right and up
    QColor backgroundColor = Qt::gray;
    QColor cellBackgroundColor = Qt::lightGray;
    QColor selectedColor = Qt::white;
    QColor highlightedColor = Qt::white;

    // Reloads the icons from the data source.
    void reloadData();
    // -1 and an empty picture if none is selected.
    Picture selectedIconImage() const;
    void selectIconAtIndex(int index);

    void popUp();
    // In viewport coordinates.
    QRect frameOfIcon(int index) const;

    // ---- Offered: Corvina does not call these ----

    int indexOfSelectedIcon() const { return m_selectedIndex; }

signals:
    // Emitted when the user has picked an icon and the pop-up has closed.
    void picked(int index);
    void closed();

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    QSize pitch() const { return cellSize + cellSpacing; }
    int columns() const;
    int iconAt(QPoint point) const;
    void highlight(int index);
    void scrollToIcon(int index);
    void pick(int index);

    int m_count = 0;
    int m_selectedIndex = -1;
    int m_highlightedIndex = -1;
};

// Draws the picture centred in the area, scaled to fit with its aspect ratio.
void drawScaledInRect(QPainter& painter, const Picture& image, const QRectF& area);
