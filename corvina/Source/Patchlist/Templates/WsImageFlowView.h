// One concert in front, its neighbours behind it at the sides. Arrows, the wheel and clicks leaf through them; the up
// and down arrows are left to the window. Main thread only.
#pragma once

#include <QVariantAnimation>
#include <QWidget>

#include "corvina/Source/Patchlist/Templates/ConcertThumbnails.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowTemplateCatalog.h"
#include "corvina/Source/Patchlist/Templates/WsTemplateDisplay.h"

class WsImageFlowView : public QWidget, public WsTemplateDisplay {
    Q_OBJECT
public:
    explicit WsImageFlowView(QWidget* parent = nullptr);

    void setDataSource(const WsFanshowTemplateCatalog* catalog) override;
    void reloadData() override;
    int selectedIndex() const override { return m_selectedIndex; }
    void setSelectedIndex(int index) override;
    // True if a change of the concert in front is animated.
    void setAnimates(bool animates) { m_animates = animates; }

    WsFanshowTemplateCatalog::Items items() const;
    // -1 if there is none.
    int indexOfPath(const QString& path) const;
    // The place of the picture relative to the one in front; the further away, the smaller.
    QRectF frameForIndex(int index) const;

protected:
    void focusInEvent(QFocusEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

private:
    int itemCount() const;
    void select(int index);
    int indexAt(QPointF point) const;
    void drawItem(QPainter& painter, int index);

    const WsFanshowTemplateCatalog* m_catalog = nullptr;
    ConcertThumbnails m_thumbnails;
    int m_selectedIndex;
    double m_position = 0;  // the index in front; between two indexes during an animation
    QVariantAnimation m_glide;
    bool m_animates = false;
    int m_wheelAngle = 0;
};
