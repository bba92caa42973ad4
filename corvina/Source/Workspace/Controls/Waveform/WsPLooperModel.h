// The model of the waveform. Its colour belongs to the nodes.
#pragma once

#include <atomic>

#include "corvina/Source/Workspace/Controls/Base/WsPAttributesModel.h"

class WsPLooperModel : public WsPAttributesModel {
    Q_DECLARE_TR_FUNCTIONS(WsPLooperModel)
public:
    bool hideRuler() const { return m_hideRuler; }
    void setHideRuler(bool hides);

    void copyAttributesTo(WsPluginModel& other) const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    std::atomic<bool> m_hideRuler = false;
};
