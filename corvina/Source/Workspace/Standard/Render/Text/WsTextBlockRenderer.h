// The text of a Text control: styled paragraphs, wrapped to the area from its top, which grow with the view.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsCoreTextRenderer.h"

class WsTextBlockRenderer : public WsCoreTextRenderer {
public:
    using WsCoreTextRenderer::WsCoreTextRenderer;

    // The distance between tab stops. The text editor uses the same one, so that chords stay lined up on the stage.
    static constexpr double tabStopPoints = 60;

    void setAttributedString(const AttributedString& string);
    // Whether an area of this size shows all lines. Otherwise an arrow in its corner says that some are missing.
    static bool hasRoomFor(const AttributedString& string, const QSizeF& stageUnits);
    // viewScaling is the view state's: stage units for each unit of the rectangle.
    void setTargetRectTextureSizeScalingFactor(const QRectF& rect, QSizeF textureSize, double viewScaling);

protected:
    VerticalAlignment verticalAlignment() const override { return VerticalAlignment::Top; }
    void drawTextAtPointWithY(QPainter& painter, double top) const override;

private:
    AttributedString m_attributedString;
    double m_zoomPercent = 1;  // pixels for each stage unit
};
