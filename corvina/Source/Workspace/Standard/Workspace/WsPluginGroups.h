// The groups of a stage: each is a background plate with the screen controls that stand on it. Main thread.
#pragma once

#include <memory>
#include <vector>

#include "platform/model/Object.h"

class WsPluginFactory;

class WsPluginGroups : public Object {
public:
    const std::vector<std::shared_ptr<WsPluginFactory>>& backgroundObjectsSet() const { return m_backgroundObjectsSet; }

    // Archives hold the plates only: what stands on one shows in the places of the controls.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    std::vector<std::shared_ptr<WsPluginFactory>> m_backgroundObjectsSet;
};
