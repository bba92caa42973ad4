// The engine's side of a node: of a patch this class, of a set or the concert WsFolderEngine. The main thread edits it; the
// performance engine, the MIDI layer and the workspace read it on their own threads.
//
// Made with make<WsNodeEngine>().
#pragma once

#include <memory>
#include <shared_mutex>

#include "platform/model/Key.h"

class WsCorvinaEngine;
class WsFolderEngine;
class WsMaskedDictionary;
class WsReversingHierarchicalDictionary;

class WsNodeEngine : public Object {
public:
    WsNodeEngine();
    void init() override;

    std::shared_ptr<WsCorvinaEngine> corvinaEngine() const;
    void setCorvinaEngine(const std::shared_ptr<WsCorvinaEngine>& engine);
    // Null for the concert and for a node outside the tree.
    std::shared_ptr<WsFolderEngine> parent() const;
    // The node that holds the layout's own settings, which end every inheritance.
    virtual std::shared_ptr<WsNodeEngine> defaultsNode() const;

    // The mappings of the node's screen controls; never null.
    std::shared_ptr<WsReversingHierarchicalDictionary> parameterMappingMap() const;
    void setParameterMappingMap(const std::shared_ptr<WsReversingHierarchicalDictionary>& map);

    // The settings of a screen control on this node, which are made when they are first asked for; never null.
    std::shared_ptr<WsMaskedDictionary> dictForIdentity(const Key& identity);
    // Null removes them.
    void setDictForIdentity(const std::shared_ptr<WsMaskedDictionary>& settings, const Key& identity);
    // The settings of all screen controls, as WsMaskedDictionary objects under the identities.
    Dictionary uiPluginDataDictionary() const;
    void setUIPluginDataDictionary(const Dictionary& settings);
    KeySet _uiPluginDataDictIdentities() const;
    void removePluginAttributesForIdentities(const KeySet& identities);

protected:
    virtual std::shared_ptr<WsMaskedDictionary> newDictForIdentity(const Key& identity);

private:
    friend class WsFolderEngine;
    void setParent(const std::shared_ptr<WsFolderEngine>& parent);

    // Held only to read or write a field, never while something else is called.
    mutable std::shared_mutex m_lock;
    std::weak_ptr<WsCorvinaEngine> m_corvinaEngine;
    std::weak_ptr<WsFolderEngine> m_parent;
    std::shared_ptr<WsReversingHierarchicalDictionary> m_parameterMappingMap;
    Dictionary m_uiPluginDataDict;
};
