// The engine's side of a node: this class for a patch, WsFolderEngine for a set or the concert. The main thread edits
// it; the performance engine, the MIDI layer and the workspace read it on their own threads.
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
    // Create it with make<WsNodeEngine>(), or by type: typeid(WsNodeEngine) or typeid(WsFolderEngine).
    static std::shared_ptr<WsNodeEngine> nodeEngineWithClassAndEngine(
        std::type_index engineClass, const std::shared_ptr<WsCorvinaEngine>& engine);
    WsNodeEngine();
    void init() override;

    std::shared_ptr<WsCorvinaEngine> corvinaEngine() const;
    void setCorvinaEngine(const std::shared_ptr<WsCorvinaEngine>& engine);
    // Null for the concert and for a node outside the tree.
    std::shared_ptr<WsFolderEngine> parent() const;
    // The node that holds the layout's own settings: the last fallback of all inherited values.
    virtual std::shared_ptr<WsNodeEngine> defaultsNode() const;

    // The next node of exactly that class in the order of the concert, in which a folder comes before its children and
    // the first node follows the last. A node that is the only one of its class returns itself. The variants for
    // enabled nodes skip those that are disabled themselves. Null if there is none.
    std::shared_ptr<WsNodeEngine> nextNodeOfClass(std::type_index engineClass) const;
    std::shared_ptr<WsNodeEngine> nextEnabledNodeOfClass(std::type_index engineClass) const;
    std::shared_ptr<WsNodeEngine> prevEnabledNodeOfClass(std::type_index engineClass) const;

    QString name() const;
    void setName(const QString& name);
    // The name of the node's first channel.
    QString channelName() const;
    void setChannelName(const QString& name);
    // The node's own flag, regardless of its folders.
    bool disabled() const { return m_disabled; }
    void setDisabled(bool disabled) { m_disabled = disabled; }

    // In beats per minute: the node's own tempo, or else that of the nearest folder, or else the current tempo.
    virtual float tempo() const;
    // The node that tempo() comes from: this one or its folder. Null if neither has a tempo.
    std::shared_ptr<WsNodeEngine> nodeWithTempo() const;
    void setTempo(float tempo);
    // Stores a tempo that is already being played, without updating the engine.
    void adoptTempo(float tempo) { m_tempo = tempo; }
    float ownTempo() const { return m_tempo; }
    virtual bool hasTempo() const { return m_hasTempo; }
    void setHasTempo(bool hasTempo);
    // Inherited in the same way.
    WsTimeSignature timeSignature() const;
    void setTimeSignature(WsTimeSignature signature);
    WsTimeSignature ownTimeSignature() const { return m_timeSignature; }
    bool hasTimeSignature() const { return m_hasTimeSignature; }
    void setHasTimeSignature(bool hasTimeSignature);

    // Never null.
    std::shared_ptr<WsTuningEngine> tuning() const;
    // The tuning that sounds: that of the node, or of the nearest folder that has one. Null means equal temperament.
    std::shared_ptr<WsTuningEngine> effectiveTuning() const;

    // For patches only.
    int programChangeNumber() const { return m_programChangeNumber; }
    void setProgramChangeNumber(int number) { store(m_programChangeNumber, number); }
    bool hasProgramChangeNumber() const { return m_hasProgramChangeNumber; }
    void setHasProgramChangeNumber(bool hasNumber) { store(m_hasProgramChangeNumber, hasNumber); }
    bool answersProgramChange(int program) const
    {
        return m_hasProgramChangeNumber && m_programChangeNumber == program;
    }
    int patchNumber() const { return m_patchNumber; }  // as displayed; 0 for none
    void setPatchNumber(int number) { store(m_patchNumber, number); }
    // A change to another patch waits until notes and pedals are released.
    bool defersPatchChange() const { return m_defersPatchChange; }
    void setDefersPatchChange(bool defers)
    {
        store(m_defersPatchChange, defers);
        updateConfiguration();
    }
    // Choosing this patch silences the previous one at once.
    bool instantlyKillsPatches() const { return m_instantlyKillsPatches; }
    void setInstantlyKillsPatches(bool kills) { store(m_instantlyKillsPatches, kills); }
    int patchType() const { return m_patchType; }  // 1 for a patch
    void setPatchType(int type) { store(m_patchType, type); }

    // Null if the node does not have this channel. It does not know the identities of aliases.
    std::shared_ptr<WsChannelEngine> channelEngineForChannelID(const std::shared_ptr<WsChannelID>& channelID) const;
    // The channels of the node and of the folders around it.
    QList<std::shared_ptr<WsChannelEngine>> effectiveChannelEngines() const;
    void setChannelEngine(const std::shared_ptr<WsChannelEngine>& channel);
    void removeChannelForChannelID(const std::shared_ptr<WsChannelID>& channelID);

    // The layers that a keyboard plays on this node, in the order of its channels. A multitimbral layer is stored under
    // keyboard -2, and is also found for each keyboard of its settings. Layers whose instrument ignores keys are not
    // found. Inserting a layer that is already there moves it.
    WsKeyboardLayers keyboardLayersForIndexNumber(int keyboard) const;
    void insertLayerAtIndexOnKeyboardNumber(
        const std::shared_ptr<WsKeyboardLayer>& layer, qsizetype index, int keyboard);
    void removeLayerOnKeyboardNumber(const std::shared_ptr<WsKeyboardLayer>& layer, int keyboard);
    // Copies of the layers that sound while the node plays: first those of its folders, then its own. See
    // EffectiveLayers.h.
    WsKeyboardLayers effectiveKeyboardLayersForIndex(int keyboard) const;
    bool containsKeyboardLayersForIndex(int keyboard) const;
    // All layers of the node and of its folders, unchanged, whether they sound or not.
    WsKeyboardLayers allKeyboardLayersForIndex(int keyboard) const;
    // Call when one of the layers has changed.
    void updateEffectiveKeyboardSetupForIndexNumber(int keyboard);
    // For the log, by keyboard: the node's layers, those that sound, and the keys that none of them covers.
    QHash<int, WsKeyboardLayers> keyboardLayersMap() const;
    QHash<int, WsKeyboardLayers> effectiveKeyboardLayersMap() const;
    static QString unusedKeyboardRangesFromLayers(const WsKeyboardLayers& layers) { return unusedKeyRanges(layers); }

    // The mappings of the node's screen controls; never null.
    std::shared_ptr<WsReversingHierarchicalDictionary> parameterMappingMap() const;
    void setParameterMappingMap(const std::shared_ptr<WsReversingHierarchicalDictionary>& map);
    WsParameterMappingLink parameterMappingLinkForPluginIdentityParameterMappingGroupSubIndex(
        const Key& identity, const std::shared_ptr<WsMapping>& mapping, uint32_t group, uint32_t subIndex);

    // The settings of a screen control on this node. Created on first use; never null.
    std::shared_ptr<WsMaskedDictionary> dictForIdentity(const Key& identity);
    // Null removes them.
    void setDictForIdentity(const std::shared_ptr<WsMaskedDictionary>& settings, const Key& identity);
    // The settings of all screen controls: WsMaskedDictionary objects with the controls' identities as keys.
    Dictionary uiPluginDataDictionary() const;
    void setUIPluginDataDictionary(const Dictionary& settings);
    KeySet _uiPluginDataDictIdentities() const;
    void removePluginAttributesForIdentities(const KeySet& identities);

    // A plain archive holds everything but the children. A split one keeps the settings and the mappings in separate
    // archives, "uidata" and "mappings", which the second pair of functions writes and reads in the open package.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;
    void encodeWithSplitCoder(Coder& coder) const;
    static void decodeNodeWithSplitCoder(WsNodeEngine& node, Coder& coder);

protected:
    virtual std::shared_ptr<WsMaskedDictionary> newDictForIdentity(const Key& identity);

    // Sets a value that other threads read, and makes the engine apply it.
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

    // Held only to read or write a field, never while calling other code.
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
