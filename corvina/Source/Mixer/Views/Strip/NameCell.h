// The name and number of a channel, on the channel's colour. Grouped strips share one coloured band. A double click
// edits the name. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Views/Strip/MixerCell.h"

enum class WsGroupingPart;

class NameCell : public MixerCell {
public:
    struct Content {
        QString name;
        QString number;
        QColor color;
        WsGroupingPart part {};
        friend bool operator==(const Content&, const Content&) = default;
    };
    void show(const Content& content);
    // Positions relative to the top of the cell. A line without height is not shown.
    void setLines(const QRectF& nameLine, const QRectF& numberLine);
    const QRectF& nameLine() const { return m_nameLine; }

    bool isClickable() const override { return bool(action); }

protected:
    void draw(QPainter& painter) override;
    // A single click selects the strip.
    bool startTracking(QPointF point, Click click) override;

private:
    Content m_content;
    QRectF m_nameLine;
    QRectF m_numberLine;
};
