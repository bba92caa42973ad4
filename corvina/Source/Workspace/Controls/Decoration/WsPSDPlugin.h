// Base class of the screen controls that show something in a frame: pictures and texts.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"

struct WsRTSimpleItem;

class WsPSDPlugin : public WsPluginOpenGL {
public:
    bool hideBackground() const;
    void setHideBackground(bool hides);

    QSizeF minSize() const override { return {2, 2}; }
    void teardown() override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    virtual WsRTSimpleItem& simpleItem() = 0;
    void loadPerformanceDataDict(WsMaskedDictionary&) override { setNeedsCalculate(); }
    // The space inside the frame, in mesh units around the origin.
    QRectF roomInFrame() const;
    // Fills in the item's frame, and returns roomInFrame().
    QRectF calculateFrame(const WsMatrix& drawMatrix);
};
