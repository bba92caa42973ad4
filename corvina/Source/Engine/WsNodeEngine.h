// The engine's side of a node: of a patch this class, of a set or the concert WsFolderEngine. The main thread edits it;
// the performance engine, the MIDI layer and the workspace read it on their own threads.
#pragma once

#include <atomic>
#include <memory>
#include <shared_mutex>
#include <typeindex>

#include "corvina/Source/Engine/EffectiveLayers.h"
#include "corvina/Source/Engine/WsTimeSignature.h"
#include "platform/model/values/Key.h"

class WsChannelEngine;
class WsChannelID;
class WsCorvinaEngine;
class WsFolderEngine;
class WsMaskedDictionary;
class WsMapping;
class WsParameterMappingLink;
class WsReversingHierarchicalDictionary;
class WsTuningEngine;

class WsNodeEngine : public Object {
public:
    // Made with make<WsNodeEngine>(), or by the class: typeid(WsNodeEngine) or typeid(WsFolderEngine).
    static std::shared_ptr<WsNodeEngine> nodeEngineWithClassAndEngine(
        std::type_index engineClass, const std::shared_ptr<WsCorvinaEngine>& engine);
    WsNodeEngine();
    void init() override;

    std::shared_ptr<WsCorvinaEngine> corvinaEngine() const;
    void setCorvinaEngine(const std::shared_ptr<WsCorvinaEngine>& engine);
    // Null for the concert and for a node outside the tree.
    std::shared_ptr<WsFolderEngine> parent() const;
    // The node that holds the layout's own settings, which end every inheritance.
    virtual std::shared_ptr<WsNodeEngine> defaultsNode() const;

    // The next node of exactly that class in the order of the concert, in which a folder comes before its children.
    // After the last node the search goes on with the first; a node that is the only one of its class answers itself.
    // The others skip nodes that are disabled themselves. Null when there is none.
    std::shared_ptr<WsNodeEngine> nextNodeOfClass(std::type_index engineClass) const;
    std::shared_ptr<WsNodeEngine> nextEnabledNodeOfClass(std::type_index engineClass) const;
    std::shared_ptr<WsNodeEngine> prevEnabledNodeOfClass(std::type_index engineClass) const;

    QString name() const;
    void setName(const QString& name);
    // The name of the node's first channel.
    QString channelName() const;
    void setChannelName(const QString& name);
    // The node's own flag, whatever its folders say.
    bool disabled() const { return m_disabled; }
    void setDisabled(bool disabled) { m_disabled = disabled; }

    // In beats per minute. The node's own; without one that of the folder around it; else the current tempo.
    virtual float tempo() const;
    void setTempo(float tempo);
    // For a tempo that is being played already: nothing has to be brought up to date.
    void adoptTempo(float tempo) { m_tempo = tempo; }
    float ownTempo() const { return m_tempo; }
    virtual bool hasTempo() const { return m_hasTempo; }
    void setHasTempo(bool hasTempo);
    // Found in the same way.
    WsTimeSignature timeSignature() const;
    void setTimeSignature(WsTimeSignature signature);
    WsTimeSignature ownTimeSignature() const { return m_timeSignature; }
    bool hasTimeSignature() const { return m_hasTimeSignature; }
    void setHasTimeSignature(bool hasTimeSignature);

    // Never null.
    std::shared_ptr<WsTuningEngine> tuning() const;
    // The tuning that sounds: the node's, or that of the nearest folder that has one. Null means equal temperament.
    std::shared_ptr<WsTuningEngine> effectiveTuning() const;

    // Of patches.
    int programChangeNumber() const { return m_programChangeNumber; }
    void setProgramChangeNumber(int number) { store(m_programChangeNumber, number); }
    bool hasProgramChangeNumber() const { return m_hasProgramChangeNumber; }
    void setHasProgramChangeNumber(bool hasNumber) { store(m_hasProgramChangeNumber, hasNumber); }
    int patchNumber() const { return m_patchNumber; }  // as it is shown; 0 for none
    void setPatchNumber(int number) { store(m_patchNumber, number); }
    // Leaving the patch waits until notes and pedals are released.
    bool defersPatchChange() const { return m_defersPatchChange; }
    void setDefersPatchChange(bool defers)
    {
        store(m_defersPatchChange, defers);
        updateConfiguration();
    }
    // Choosing the patch silences the one before at once.
    bool instantlyKillsPatches() const { return m_instantlyKillsPatches; }
    void setInstantlyKillsPatches(bool kills) { store(m_instantlyKillsPatches, kills); }
    int patchType() const { return m_patchType; }  // 1 for a patch
    void setPatchType(int type) { store(m_patchType, type); }

    // The node's channels. Null for one that it does not have.
    std::shared_ptr<WsChannelEngine> channelEngineForChannelID(const std::shared_ptr<WsChannelID>& channelID) const;
    // With those of the folders around it.
    QList<std::shared_ptr<WsChannelEngine>> effectiveChannelEngines() const;
    void setChannelEngine(const std::shared_ptr<WsChannelEngine>& channel);
    void removeChannelForChannelID(const std::shared_ptr<WsChannelID>& channelID);

    // The layers of the node's channels by the number of the keyboard that plays them, in the order of the channels. A
    // multitimbral one stands under -2, and is found for each keyboard of its settings, too. One whose instrument
    // ignores keys is not found. Inserting one that is there moves it.
    WsKeyboardLayers keyboardLayersForIndexNumber(int keyboard) const;
    void insertLayerAtIndexOnKeyboardNumber(
        const std::shared_ptr<WsKeyboardLayer>& layer, qsizetype index, int keyboard);
    void removeLayerOnKeyboardNumber(const std::shared_ptr<WsKeyboardLayer>& layer, int keyboard);
    // Copies of those that sound while the node plays: of the folders around it, then its own. See EffectiveLayers.h.
    WsKeyboardLayers effectiveKeyboardLayersForIndex(int keyboard) const;
    bool containsKeyboardLayersForIndex(int keyboard) const;
    // All of the node and the folders around it, as they are, whether they sound or not.
    WsKeyboardLayers allKeyboardLayersForIndex(int keyboard) const;
    // Called when one of the layers has changed.
    void updateEffectiveKeyboardSetupForIndexNumber(int keyboard);
    // For the log: the node's layers and those that sound by keyboard, and the keys that none of them covers.
    QHash<int, WsKeyboardLayers> keyboardLayersMap() const;
    QHash<int, WsKeyboardLayers> effectiveKeyboardLayersMap() const;
    static QString unusedKeyboardRangesFromLayers(const WsKeyboardLayers& layers) { return unusedKeyRanges(layers); }

    // The mappings of the node's screen controls; never null.
    std::shared_ptr<WsReversingHierarchicalDictionary> parameterMappingMap() const;
    void setParameterMappingMap(const std::shared_ptr<WsReversingHierarchicalDictionary>& map);
    WsParameterMappingLink parameterMappingLinkForPluginIdentityParameterMappingGroupSubIndex(
        const Key& identity, const std::shared_ptr<WsMapping>& mapping, uint32_t group, uint32_t subIndex);

    // The settings of a screen control on this node, which are made when they are first asked for; never null.
    std::shared_ptr<WsMaskedDictionary> dictForIdentity(const Key& identity);
    // Null removes them.
    void setDictForIdentity(const std::shared_ptr<WsMaskedDictionary>& settings, const Key& identity);
    // The settings of all screen controls, as WsMaskedDictionary objects under the identities.
    Dictionary uiPluginDataDictionary() const;
    void setUIPluginDataDictionary(const Dictionary& settings);
    KeySet _uiPluginDataDictIdentities() const;
    void removePluginAttributesForIdentities(const KeySet& identities);

    // A plain archive holds everything but children. In a split one the settings and the mappings stand in archives of
    // their own, "uidata" and "mappings", which the second pair writes and reads in the open package.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;
    void encodeWithSplitCoder(Coder& coder) const;
    static void decodeNodeWithSplitCoder(WsNodeEngine& node, Coder& coder);

protected:
    virtual std::shared_ptr<WsMaskedDictionary> newDictForIdentity(const Key& identity);

    // Sets a value that other threads read, and has the engine take it over.
    template <typename T>
    void store(std::atomic<T>& field, T value)
    {
        field = value;
        reconfigureNodes();
    }
    void reconfigureNodes() const;
    void updateConfiguration() const;

private:
    friend class WsFolderEngine;
    void setParent(const std::shared_ptr<WsFolderEngine>& parent);
    bool isCurrentNode() const;
    void announceNewTempo() const;
    void adopt(const std::shared_ptr<WsMaskedDictionary>& settings, const Key& identity);
    QList<WsKeyboardLayers> layersFromConcert(int keyboard) const;
    void encodeSettings(Coder& coder) const;
    void decodeSettings(Coder& coder);
    void encodeMappings(Coder& coder) const;
    void decodeMappings(Coder& coder);

    // Held only to read or write a field, never while something else is called.
    mutable std::shared_mutex m_lock;
    std::weak_ptr<WsCorvinaEngine> m_corvinaEngine;
    std::weak_ptr<WsFolderEngine> m_parent;
    QString m_name;
    QString m_channelName;
    std::shared_ptr<WsTuningEngine> m_tuning;
    QHash<Key, std::shared_ptr<WsChannelEngine>> m_channelEngines;
    QHash<int, WsKeyboardLayers> m_keyboardLayers;
    std::shared_ptr<WsReversingHierarchicalDictionary> m_parameterMappingMap;
    Dictionary m_uiPluginDataDict;

    std::atomic<bool> m_disabled = false;
    std::atomic<float> m_tempo = 120;
    std::atomic<bool> m_hasTempo = false;
    std::atomic<WsTimeSignature> m_timeSignature;
    std::atomic<bool> m_hasTimeSignature = false;
    std::atomic<int> m_programChangeNumber = 0;
    std::atomic<bool> m_hasProgramChangeNumber = false;
    std::atomic<int> m_patchNumber = 0;
    std::atomic<bool> m_defersPatchChange = false;
    std::atomic<bool> m_instantlyKillsPatches = false;
    std::atomic<int> m_patchType = 0;
};
