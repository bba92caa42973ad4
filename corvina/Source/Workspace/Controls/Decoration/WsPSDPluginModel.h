// The part of a picture or text that is stored with the layout: whether its frame is visible.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"

class WsPSDPluginModel : public WsPluginModel {
    Q_DECLARE_TR_FUNCTIONS(WsPSDPluginModel)
public:
    bool hideBackground() const { return m_hideBackground; }
    void setHideBackground(bool hides);

    void copyAttributesTo(WsPluginModel& other) const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    std::atomic<bool> m_hideBackground = false;
};
