// Draws one tab of a WsPaneTabView, and handles the mouse: select, drag, close. Each WsTabbedViewObject has one.
#pragma once

#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"

class WsPaneTabDeleteButton : public Cell {
protected:
    void draw(QPainter& painter) override;
    bool startTracking(QPointF point, Click click) override;
};

class WsPaneTabViewTabView : public Cell {
public:
    explicit WsPaneTabViewTabView(WsTabbedViewObject& tabObject);

    const std::shared_ptr<WsPaneTabDeleteButton>& deleteButton() const { return m_deleteButton; }
    WsPaneTabView* pane() const { return static_cast<WsPaneTabView*>(view()); }

    // Call when the tab has changed. Also measures the title again.
    void tabDidChange();
    double minimumWidth() const { return m_minimumWidth; }
    // Affects how the border is drawn.
    void setIsBeforeSelected(bool isBeforeSelected);
    void drawTab(QPainter& painter) const;

    bool isClickable() const override { return true; }
    bool isSelected() const override { return m_tabObject.isSelected(); }
    void click(Click click = Click::Single) override;

protected:
    void draw(QPainter& painter) override;
    bool startTracking(QPointF point, Click click) override;
    void continueTracking(QPointF point) override;
    void stopTracking(bool mouseIsUp) override;

private:
    void drawSelected(QPainter& painter) const;
    void drawUnselected(QPainter& painter) const;
    void drawTitle(QPainter& painter) const;

    WsTabbedViewObject& m_tabObject;
    const std::shared_ptr<WsPaneTabDeleteButton> m_deleteButton;
    double m_minimumWidth = 0;
    double m_titleWidth = 0;
    QPointF m_pressPoint;
    QPointF m_lastPoint;
    double m_pressOffset = 0;
    bool m_isBeforeSelected = false;
};
