// The node that holds the layout's own settings and mappings. All nodes of the concert fall back on it.
#pragma once

#include "corvina/Source/Engine/WsNodeEngine.h"

class WsLayoutProxyEngine : public WsNodeEngine {
public:
    std::shared_ptr<WsNodeEngine> defaultsNode() const override;

protected:
    std::shared_ptr<WsMaskedDictionary> newDictForIdentity(const Key& identity) override;
};
