// A row of connected buttons: for alignments, window modes, pane headers. Main thread only.
//
//     alignment->setSegmentCount(3);
//     alignment->segment(0).setImage(Picture::named("AlignLeft"));
//     alignment->segment(0).toolTip = tr("Align left");
//     connect(alignment, &SegmentedControl::clicked, this, &TextInspector::setAlignment);
#pragma once

#include <QPointer>

#include "platform/model/application/Picture.h"
#include "platform/ui/CellView.h"

class QMenu;
class SegmentedControl;

// One button of the row. It can have its own action, or a menu that opens below it.
class Segment : public Cell {
public:
    const QString& label() const { return m_label; }
    void setLabel(const QString& label);
    const Picture& image() const { return m_image; }
    void setImage(const Picture& image);
    QMenu* menu() const;
    void setMenu(QMenu* menu);
    bool isSelected() const override { return m_isSelected; }
    void setSelected(bool isSelected);
    // The width that was set; by default it fits the label or image.
    double width() const;
    void setWidth(double width);

    bool isClickable() const override { return true; }
    void click(Click click = Click::Single) override;

protected:
    void draw(QPainter& painter) override;
    bool startTracking(QPointF point, Click click) override;
    void continueTracking(QPointF point) override;
    void stopTracking(bool mouseIsUp) override;

private:
    SegmentedControl& control() const;

    QString m_label;
    Picture m_image;
    QPointer<QMenu> m_menu;
    double m_width = 0;
    bool m_isSelected = false;
};

class SegmentedControl : public CellView {
    Q_OBJECT
public:
    explicit SegmentedControl(QWidget* parent = nullptr);

    int segmentCount() const { return int(m_segments.size()); }
    void setSegmentCount(int count);
    // `index` must be below the count.
    Segment& segment(int index) const { return *m_segments.at(size_t(index)); }

    // How a click changes the selection: not at all, by selecting only this segment, or by toggling it.
    enum class Tracking { Momentary, SelectOne, SelectAny };
    void setTracking(Tracking tracking) { m_tracking = tracking; }
    void setSelectedSegment(int index);

    QSize sizeHint() const override;

    // ---- Offered: Corvina does not call these ----

    QRectF rectForSegment(int index);
    void setUniformWidth(double width);
    // The first selected segment, or -1.
    int selectedSegment() const;
    double maxSegmentWidth() const;

signals:
    // Emitted on a click by mouse or keyboard, after the selection has changed. Not emitted for segments with a menu.
    void clicked(int index);
    // Emitted before the menu of a segment opens, by mouse, keyboard or screen reader.
    void menuWillOpen();

protected:
    friend class Segment;

    virtual void drawSegment(QPainter& painter, const Segment& segment);
    // Draws the segment's part of the rounded bar. Called first by drawSegment().
    void drawSegmentBackground(QPainter& painter, const Segment& segment) const;
    void layoutCells() override;
    void mousePressEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    void clickSegment(const Segment& segment);
    void readOutKeySegment();

    std::vector<std::shared_ptr<Segment>> m_segments;
    Tracking m_tracking = Tracking::Momentary;
    int m_keySegment = 0;  // segment with the keyboard focus
};
