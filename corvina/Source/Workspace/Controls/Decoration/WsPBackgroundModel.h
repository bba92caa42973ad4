// What is stored of a plate with the layout: whether it is grouped with the controls on it.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"

class WsPBackgroundModel : public WsPluginModel {
    Q_DECLARE_TR_FUNCTIONS(WsPBackgroundModel)
public:
    // The plate carries its controls along, and scales them. The last sets it without undo.
    bool constrainedResize() const { return m_constrainedResize; }
    void setConstrainedResize(bool isConstrained);
    void setInitialConstrainedResize(bool isConstrained);

    // The nodes store what the plate shows; these register the way back before it changes.
    void setImage(const QVariant& image);
    void setShowImageInsteadOfPanel(bool shows);
    void setStretchToFit(bool stretches);
    void setShowCustomImage(bool shows);

    void copyAttributesTo(WsPluginModel& other) const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    std::atomic<bool> m_constrainedResize = false;
};
