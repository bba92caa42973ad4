// The node of the layout's own settings and mappings. What no node of the concert says, it says.
#pragma once

#include "corvina/Source/Engine/WsNodeEngine.h"

class WsLayoutProxyEngine : public WsNodeEngine {
public:
    std::shared_ptr<WsNodeEngine> defaultsNode() const override;

protected:
    std::shared_ptr<WsMaskedDictionary> newDictForIdentity(const Key& identity) override;
};
