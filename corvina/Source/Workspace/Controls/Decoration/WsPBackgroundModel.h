// The part of a plate that is stored with the layout: whether it is grouped with the controls on it.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"

class WsPBackgroundModel : public WsPluginModel {
    Q_DECLARE_TR_FUNCTIONS(WsPBackgroundModel)
public:
    // If true, the controls on the plate move and scale with it. The last function sets this without undo.
    bool constrainedResize() const { return m_constrainedResize; }
    void setConstrainedResize(bool isConstrained);
    void setInitialConstrainedResize(bool isConstrained);

    // What the plate shows is stored by the nodes. These functions register undo before it changes.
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
