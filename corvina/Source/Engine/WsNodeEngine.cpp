/*
 * Holds what one node of a concert's tree sets for itself: tempo, time signature, tuning,
 * channels, keyboard layers, settings of controls and parameter mappings. Getters for effective
 * values combine these with what the parent folders and the engine's configuration say. Setters
 * store the value first and then, where the sound depends on it, have the engine reconfigure its
 * nodes. m_lock guards names, pointers and containers, and is released before the engine or
 * another node is called, since the helpers for that lock it again. A decoded or new node needs
 * init() before its mappings have an owner.
 */
#include "corvina/Source/Engine/WsNodeEngine.h"

#include <algorithm>
#include <mutex>

#include "corvina/Source/Engine/NodeOrder.h"
#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsCorvinaConfiguration.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsTuningEngine.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Mappings/WsParameterMappingLink.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"
#include "corvina/Source/Models/Dictionaries/WsPluginHierarchicalDictionary.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "pelionpro/core/Time/PnSong.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"

namespace {

constexpr float defaultTempo = 120;
// Being negative, it cannot clash with a keyboard's number, and keyboardLayersForIndexNumber()
// returns its list unprocessed.
constexpr int multitimbral = -2;  // used instead of a keyboard's number

// Handed to a mapping map so that it can ask a node for its map. A node has just one, so the key
// is ignored.
std::shared_ptr<WsMaskedDictionary> lookUpParameterMappingMap(const WsNodeEngine& node, const Key&)
{
    return node.parameterMappingMap();
}

// Screen controls get settings on each node that has displayed them. Most of these are empty and need not be saved.
Dictionary withoutEmptySettings(const Dictionary& all)
{
    Dictionary settings;
    for (const auto& [identity, value] : all.asKeyValueRange()) {
        // Values that are not a WsMaskedDictionary are dropped together with the empty ones.
        const auto ofControl = objectIn<WsMaskedDictionary>(value);
        if (ofControl && !ofControl->saysNothing())
            settings.insert(identity, value);
    }
    return settings;
}

std::shared_ptr<WsNodeEngine> changeable(const WsNodeEngine* node)
{
    // Lets const methods hand out this node, or start a walk through the tree from it, as a
    // changeable shared pointer.
    return std::const_pointer_cast<WsNodeEngine>(Object::self(node));
}

}  // namespace

std::shared_ptr<WsNodeEngine> WsNodeEngine::nodeEngineWithClassAndEngine(
    std::type_index engineClass, const std::shared_ptr<WsCorvinaEngine>& engine)
{
    // Any class other than WsFolderEngine gives a plain node, without a message.
    const auto node = engineClass == typeid(WsFolderEngine) ? make<WsFolderEngine>() : make<WsNodeEngine>();
    node->setCorvinaEngine(engine);
    return node;
}

WsNodeEngine::WsNodeEngine()
    : m_tuning(std::make_shared<WsTuningEngine>()),
      m_parameterMappingMap(std::make_shared<WsReversingHierarchicalDictionary>())
{
}

void WsNodeEngine::init()
{
    // The map needs a shared pointer to its owner. None exists yet while the constructor runs, so
    // this is a separate step.
    m_parameterMappingMap->setOwnerAndLookupSelector(self(this), lookUpParameterMappingMap);
}

std::shared_ptr<WsCorvinaEngine> WsNodeEngine::corvinaEngine() const
{
    const std::shared_lock lock(m_lock);
    // The node does not keep the engine alive. The result is null once the engine has gone or if
    // none was set, so callers here test it.
    return m_corvinaEngine.lock();
}

void WsNodeEngine::setCorvinaEngine(const std::shared_ptr<WsCorvinaEngine>& engine)
{
    const std::unique_lock lock(m_lock);
    m_corvinaEngine = engine;
}

std::shared_ptr<WsFolderEngine> WsNodeEngine::parent() const
{
    const std::shared_lock lock(m_lock);
    return m_parent.lock();
}

void WsNodeEngine::setParent(const std::shared_ptr<WsFolderEngine>& parent)
{
    const std::unique_lock lock(m_lock);
    m_parent = parent;
}

std::shared_ptr<WsNodeEngine> WsNodeEngine::defaultsNode() const
{
    const auto engine = corvinaEngine();
    return engine ? engine->defaultsNode() : nullptr;
}

std::shared_ptr<WsNodeEngine> WsNodeEngine::nextNodeOfClass(std::type_index engineClass) const
{
    // typeid compares the exact class: a search for WsNodeEngine does not stop at a
    // WsFolderEngine, although that is a node, too.
    return nodeAfter(changeable(this), [=](const WsNodeEngine& node) { return typeid(node) == engineClass; });
}

std::shared_ptr<WsNodeEngine> WsNodeEngine::nextEnabledNodeOfClass(std::type_index engineClass) const
{
    return nodeAfter(
        changeable(this), [=](const WsNodeEngine& node) { return typeid(node) == engineClass && !node.disabled(); });
}

std::shared_ptr<WsNodeEngine> WsNodeEngine::prevEnabledNodeOfClass(std::type_index engineClass) const
{
    return nodeBefore(
        changeable(this), [=](const WsNodeEngine& node) { return typeid(node) == engineClass && !node.disabled(); });
}

QString WsNodeEngine::name() const
{
    const std::shared_lock lock(m_lock);
    return m_name;
}

void WsNodeEngine::setName(const QString& name)
{
    const std::unique_lock lock(m_lock);
    m_name = name;
}

QString WsNodeEngine::channelName() const
{
    const std::shared_lock lock(m_lock);
    return m_channelName;
}

void WsNodeEngine::setChannelName(const QString& name)
{
    const std::unique_lock lock(m_lock);
    m_channelName = name;
}

std::shared_ptr<WsNodeEngine> WsNodeEngine::nodeWithTempo() const
{
    if (hasTempo())
        return changeable(this);
    // Only the direct parent is asked, not the folders above it; after that, tempo() turns to the
    // configuration.
    const auto folder = parent();
    return folder && folder->hasTempo() ? folder : nullptr;
}

float WsNodeEngine::tempo() const
{
    // The node's own tempo comes first, then the parent's, then the configuration's. In a folder
    // set to 90, a node without its own tempo gives 90. Without an engine, the stored value is the
    // last resort.
    if (hasTempo())
        return m_tempo;
    if (const auto folder = nodeWithTempo())
        return folder->tempo();
    if (const auto engine = corvinaEngine())
        return engine->corvinaConfiguration().tempo();
    logText("corvinaEngine == nil");
    return m_tempo;
}

void WsNodeEngine::setTempo(float tempo)
{
    // The range is checked only while the node's tempo is in use. A node without its own tempo
    // keeps the number as it is given.
    if (hasTempo() && !PnIsTempo(tempo)) {
        logMessage("Tempo %f outside of the range (%g..%g)", double(tempo), kPnLowestTempo, kPnHighestTempo);
        tempo = defaultTempo;
    }
    // exchange() stores the value and returns the old one in a single step, so setting the same
    // tempo again costs nothing. A new tempo on a node that is not current is only stored; the
    // engine need not hear of it.
    const bool hasChanged = m_tempo.exchange(tempo) != tempo;
    if (hasChanged && hasTempo() && isCurrentNode()) {
        announceNewTempo();
        updateConfiguration();
        reconfigureNodes();
    }
}

void WsNodeEngine::setHasTempo(bool hasTempo)
{
    if (m_hasTempo.exchange(hasTempo) == hasTempo)
        return;
    announceNewTempo();
    // While the tempo follows MIDI, the configuration is left alone, but the nodes are
    // reconfigured all the same. Unlike setTempo(), this does not ask whether the node is current.
    if (const auto engine = corvinaEngine(); engine && !engine->corvinaConfiguration().followsMIDITempo())
        updateConfiguration();
    reconfigureNodes();
}

WsTimeSignature WsNodeEngine::timeSignature() const
{
    if (hasTimeSignature())
        return m_timeSignature;
    // As with the tempo, one level up is consulted and then the configuration. With no engine, the
    // node's stored signature is returned even though it is not switched on.
    if (const auto folder = parent(); folder && folder->hasTimeSignature())
        return folder->timeSignature();
    const auto engine = corvinaEngine();
    return engine ? engine->corvinaConfiguration().timeSignature() : m_timeSignature.load();
}

void WsNodeEngine::setTimeSignature(WsTimeSignature signature)
{
    // An unchanged signature stops here. A new one updates the engine even if the node is not
    // current or its signature is switched off.
    if (m_timeSignature.exchange(signature) == signature)
        return;
    updateConfiguration();
    reconfigureNodes();
}

void WsNodeEngine::setHasTimeSignature(bool hasTimeSignature)
{
    if (m_hasTimeSignature.exchange(hasTimeSignature) == hasTimeSignature)
        return;
    updateConfiguration();
    reconfigureNodes();
}

std::shared_ptr<WsTuningEngine> WsNodeEngine::tuning() const
{
    const std::shared_lock lock(m_lock);
    return m_tuning;
}

std::shared_ptr<WsTuningEngine> WsNodeEngine::effectiveTuning() const
{
    // Climbs through all ancestors, unlike the tempo, and stops at the first tuning that does not
    // defer to its parent. The result is null if even the topmost node defers, so callers must
    // test it.
    for (auto node = changeable(this); node; node = node->parent())
        if (const auto tuning = node->tuning(); tuning->tuningMode() != WsTuningEngine::UseParent)
            return tuning;
    return nullptr;
}

void WsNodeEngine::reconfigureNodes() const
{
    if (const auto engine = corvinaEngine())
        engine->reconfigureNodes();
}

void WsNodeEngine::updateConfiguration() const
{
    if (const auto engine = corvinaEngine())
        engine->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
}

void WsNodeEngine::announceNewTempo() const
{
    if (const auto engine = corvinaEngine())
        engine->corvinaConfiguration().didSetNewTempo();
}

bool WsNodeEngine::isCurrentNode() const
{
    const auto engine = corvinaEngine();
    return engine && engine->currentNode().get() == this;
}

std::shared_ptr<WsChannelEngine> WsNodeEngine::channelEngineForChannelID(
    const std::shared_ptr<WsChannelID>& channelID) const
{
    const std::shared_lock lock(m_lock);
    // Null for a channel that this node does not have; parents are not searched.
    return m_channelEngines.value(channelID);
}

QList<std::shared_ptr<WsChannelEngine>> WsNodeEngine::effectiveChannelEngines() const
{
    const auto folder = parent();
    // The parent is asked before m_lock is taken, so the locks of two nodes are never held
    // together here. Channels of the outermost folder come first, the node's own last.
    auto channels = folder ? folder->effectiveChannelEngines() : QList<std::shared_ptr<WsChannelEngine>>();
    const std::shared_lock lock(m_lock);
    return channels + m_channelEngines.values();
}

void WsNodeEngine::setChannelEngine(const std::shared_ptr<WsChannelEngine>& channel)
{
    {
        const std::unique_lock lock(m_lock);
        // A channel already stored under this id is replaced. The inner block ends the lock before
        // reconfigureNodes(), which locks m_lock again through corvinaEngine() and would otherwise
        // block itself.
        m_channelEngines.insert(channel->channelID(), channel);
    }
    reconfigureNodes();
}

void WsNodeEngine::removeChannelForChannelID(const std::shared_ptr<WsChannelID>& channelID)
{
    {
        const std::unique_lock lock(m_lock);
        m_channelEngines.remove(channelID);
    }
    reconfigureNodes();
}

WsKeyboardLayers WsNodeEngine::keyboardLayersForIndexNumber(int keyboard) const
{
    // Works on one copy of the map, so both lookups below see the same state.
    const auto map = keyboardLayersMap();
    auto layers = map.value(keyboard);
    if (keyboard < 0)
        return layers;
    for (const auto& layer : map.value(multitimbral)) {
        const auto settings = layer->multitimbralSettings();
        // A multitimbral layer joins each keyboard that one of its parts uses, and only once,
        // however many parts do. If keyboard 1 has layer A, and M has parts on 0 and 1, keyboard 1
        // gives A, M and keyboard 2 does not get M.
        if (std::ranges::any_of(settings, [=](const auto& part) { return part.keyboardIndex == keyboard; }))
            layers.append(layer);
    }
    layers.removeIf([](const auto& layer) {
        const auto channel = layer->channelEngine();
        // Layers without a channel stay in the list.
        return channel && channel->ignoresMIDIInput;
    });
    return layers;
}

QHash<int, WsKeyboardLayers> WsNodeEngine::keyboardLayersMap() const
{
    const std::shared_lock lock(m_lock);
    // Returns a copy, so callers can go through it without holding the lock.
    return m_keyboardLayers;
}

void WsNodeEngine::insertLayerAtIndexOnKeyboardNumber(
    const std::shared_ptr<WsKeyboardLayer>& layer, qsizetype index, int keyboard)
{
    {
        const std::unique_lock lock(m_lock);
        auto& layers = m_keyboardLayers[keyboard];
        // Removing the layer first keeps it from appearing twice and makes this a move as well.
        // The index counts in the shortened list: A moved to 2 in A, B, C gives B, C, A. Indexes
        // outside the list are clamped to its ends.
        layers.removeOne(layer);
        layers.insert(std::clamp<qsizetype>(index, 0, layers.size()), layer);
    }
    updateEffectiveKeyboardSetupForIndexNumber(keyboard);
}

void WsNodeEngine::removeLayerOnKeyboardNumber(const std::shared_ptr<WsKeyboardLayer>& layer, int keyboard)
{
    {
        const std::unique_lock lock(m_lock);
        const auto layers = m_keyboardLayers.find(keyboard);
        // If the layer is not there, nothing has changed, so no notification is sent.
        if (layers == m_keyboardLayers.end() || !layers->removeOne(layer))
            return;
        // An empty list would leave the keyboard among the keys that effectiveKeyboardLayersMap()
        // collects.
        if (layers->isEmpty())
            m_keyboardLayers.erase(layers);
    }
    updateEffectiveKeyboardSetupForIndexNumber(keyboard);
}

QList<WsKeyboardLayers> WsNodeEngine::layersFromConcert(int keyboard) const
{
    const auto folder = parent();
    // Gives one list for each level, from the outermost folder down to this node, including empty
    // ones. effectiveLayers() receives the levels apart, while allKeyboardLayersForIndex() joins
    // them in this order.
    auto levels = folder ? folder->layersFromConcert(keyboard) : QList<WsKeyboardLayers>();
    levels.append(keyboardLayersForIndexNumber(keyboard));
    return levels;
}

WsKeyboardLayers WsNodeEngine::effectiveKeyboardLayersForIndex(int keyboard) const
{
    return effectiveLayers(layersFromConcert(keyboard));
}

bool WsNodeEngine::containsKeyboardLayersForIndex(int keyboard) const
{
    return !effectiveKeyboardLayersForIndex(keyboard).isEmpty();
}

WsKeyboardLayers WsNodeEngine::allKeyboardLayersForIndex(int keyboard) const
{
    WsKeyboardLayers all;
    for (const auto& layers : layersFromConcert(keyboard))
        all += layers;
    return all;
}

QHash<int, WsKeyboardLayers> WsNodeEngine::effectiveKeyboardLayersMap() const
{
    QHash<int, WsKeyboardLayers> map;
    // The ancestors only contribute keyboard numbers; the layers are worked out from this node
    // each time. A keyboard found on several levels is therefore computed again with the same
    // result. The multitimbral number can be a key as well.
    for (auto node = changeable(this); node; node = node->parent())
        for (const int keyboard : node->keyboardLayersMap().keys())
            map.insert(keyboard, effectiveKeyboardLayersForIndex(keyboard));
    return map;
}

void WsNodeEngine::updateEffectiveKeyboardSetupForIndexNumber(int keyboard)
{
    // Must be called without m_lock, which corvinaEngine() takes. The local pointer keeps the
    // engine alive through both calls.
    const auto engine = corvinaEngine();
    if (!engine)
        return;
    engine->postNotificationOnWorkspaceThreadWithUserInfoDict(
        WsCorvinaEngine::workspaceKeyboardSetupChangedNotification, {keyboard});
    engine->reconfigureNodes();
}

std::shared_ptr<WsReversingHierarchicalDictionary> WsNodeEngine::parameterMappingMap() const
{
    const std::shared_lock lock(m_lock);
    return m_parameterMappingMap;
}

WsParameterMappingLink WsNodeEngine::parameterMappingLinkForPluginIdentityParameterMappingGroupSubIndex(
    const Key& identity, const std::shared_ptr<WsMapping>& mapping, uint32_t group, uint32_t subIndex)
{
    // Only builds the link; neither the map nor the mapping is changed.
    return {self(this), mapping, identity, group, subIndex};
}

void WsNodeEngine::setParameterMappingMap(const std::shared_ptr<WsReversingHierarchicalDictionary>& map)
{
    // Null is replaced by an empty map, so that parameterMappingMap() has one to return. The owner
    // is set before the map is stored, so other threads cannot fetch it without one.
    const auto next = map ? map : std::make_shared<WsReversingHierarchicalDictionary>();
    next->setOwnerAndLookupSelector(self(this), lookUpParameterMappingMap);
    const std::unique_lock lock(m_lock);
    m_parameterMappingMap = next;
}

std::shared_ptr<WsMaskedDictionary> WsNodeEngine::dictForIdentity(const Key& identity)
{
    {
        const std::shared_lock lock(m_lock);
        // The usual case needs only the shared lock, so several threads can read at once.
        if (const auto settings = objectIn<WsMaskedDictionary>(m_uiPluginDataDict.value(identity)))
            return settings;
    }
    // Made without the lock. If two threads get here together, the first to lock stores its
    // object; the other drops its own and returns the stored one, so both share the same settings.
    // Asking for settings thus creates them, which is where the empty ones come from.
    const auto fresh = newDictForIdentity(identity);
    const std::unique_lock lock(m_lock);
    auto& settings = m_uiPluginDataDict[identity];  // another thread may have created them meanwhile
    if (!settings.isValid())
        settings = variantOf(fresh);
    return objectIn<WsMaskedDictionary>(settings);
}

std::shared_ptr<WsMaskedDictionary> WsNodeEngine::newDictForIdentity(const Key& identity)
{
    // The dictionary gets dictForIdentity() itself as its lookup, with the same identity as the
    // key.
    return std::make_shared<WsPluginHierarchicalDictionary>(self(this), &WsNodeEngine::dictForIdentity, identity);
}

void WsNodeEngine::setDictForIdentity(const std::shared_ptr<WsMaskedDictionary>& settings, const Key& identity)
{
    // Done before storing, so that other threads find the settings with their owner in place. Null
    // is harmless here, as the cast in adopt() then yields null. It removes the entry, and the
    // next dictForIdentity() starts with fresh settings.
    adopt(settings, identity);
    const std::unique_lock lock(m_lock);
    if (settings)
        m_uiPluginDataDict.insert(identity, variantOf(settings));
    else
        m_uiPluginDataDict.remove(identity);
}

void WsNodeEngine::adopt(const std::shared_ptr<WsMaskedDictionary>& settings, const Key& identity)
{
    // Only this class has an owner and a lookup. Other settings are stored as they are.
    if (const auto inheriting = std::dynamic_pointer_cast<WsPluginHierarchicalDictionary>(settings))
        inheriting->setOwnerLookupSelectorAndIdentity(self(this), &WsNodeEngine::dictForIdentity, identity);
}

Dictionary WsNodeEngine::uiPluginDataDictionary() const
{
    const std::shared_lock lock(m_lock);
    // The copy is of the table; the settings objects in it are the node's own, so changing one
    // changes the node.
    return m_uiPluginDataDict;
}

void WsNodeEngine::setUIPluginDataDictionary(const Dictionary& settings)
{
    // Replaces the whole table: identities that are missing from the new one, or empty in it, are
    // gone afterwards. Adopting runs outside the lock, on a table that no other thread sees yet.
    const auto adopted = withoutEmptySettings(settings);
    for (const auto& [identity, value] : adopted.asKeyValueRange())
        adopt(objectIn<WsMaskedDictionary>(value), identity);
    const std::unique_lock lock(m_lock);
    m_uiPluginDataDict = adopted;
}

KeySet WsNodeEngine::_uiPluginDataDictIdentities() const
{
    const std::shared_lock lock(m_lock);
    return KeySet(m_uiPluginDataDict.keyBegin(), m_uiPluginDataDict.keyEnd());
}

void WsNodeEngine::removePluginAttributesForIdentities(const KeySet& identities)
{
    // One lock spans the loop, so readers see either all of the identities or none of them
    // removed. Unknown ones are skipped.
    const std::unique_lock lock(m_lock);
    for (const auto& identity : identities)
        m_uiPluginDataDict.remove(identity);
}

void WsNodeEngine::encodeWithCoder(Coder& coder) const
{
    // Loaded once, so that numerator and denominator belong together even if another thread sets a
    // new signature meanwhile.
    const auto signature = m_timeSignature.load();
    coder.encodeObjectForKey(name(), "name");
    coder.encodeBoolForKey(m_disabled, "disabled");
    coder.encodeFloatForKey(m_tempo, "tempo");
    coder.encodeBoolForKey(m_hasTempo, "hasTempo");
    coder.encodeIntForKey(signature.numerator, "timeSignatureNumerator");
    coder.encodeIntForKey(signature.denominator, "timeSignatureDenominator");
    coder.encodeBoolForKey(m_hasTimeSignature, "hasTimeSignature");
    coder.encodeIntForKey(m_programChangeNumber, "programChangeNumber");
    coder.encodeBoolForKey(m_hasProgramChangeNumber, "hasProgramChangeNumber");
    coder.encodeIntForKey(m_patchNumber, "patchNumber");
    coder.encodeBoolForKey(m_defersPatchChange, "defersPatchChange");
    coder.encodeBoolForKey(m_instantlyKillsPatches, "instantlyKillsPatches");
    coder.encodeObjectForKey(tuning(), "tuning");
    // With split coding, settings and mappings go into archives of their own, which
    // encodeWithSplitCoder() writes. The keys above must match those in initWithCoder().
    if (coder.allowsSplitCoding())
        return;
    encodeSettings(coder);
    encodeMappings(coder);
}

std::shared_ptr<Object> WsNodeEngine::initWithCoder(Coder& coder)
{
    // Gives the map from the constructor its owner, as it stays in use until mappings are decoded.
    // Members below are set without m_lock, so other threads must not know the node yet.
    init();
    m_name = nameInOneLine(coder.decodeObjectForKey("name").toString());
    m_disabled = coder.decodeBoolForKey("disabled");
    const float tempo = coder.decodeFloatForKey("tempo");
    // A tempo outside the range is replaced by 120 without a message, so tempo() does not pass on
    // a bad number from an archive.
    m_tempo = PnIsTempo(tempo) ? tempo : defaultTempo;
    m_hasTempo = coder.decodeBoolForKey("hasTempo");
    if (coder.containsValueForKey("timeSignatureNumerator")) {
        const auto numerator = coder.decodeIntForKey("timeSignatureNumerator");
        const WsTimeSignature signature {numerator, coder.decodeIntForKey("timeSignatureDenominator")};
        // An invalid or missing signature leaves the one the node started with.
        if (signature.isValid())
            m_timeSignature = signature;
    }
    m_hasTimeSignature = coder.decodeBoolForKey("hasTimeSignature");
    m_programChangeNumber = coder.decodeIntForKey("programChangeNumber");
    m_hasProgramChangeNumber = coder.decodeBoolForKey("hasProgramChangeNumber");
    m_patchNumber = coder.decodeIntForKey("patchNumber");
    m_defersPatchChange = coder.decodeBoolForKey("defersPatchChange");
    m_instantlyKillsPatches = coder.decodeBoolForKey("instantlyKillsPatches");
    // Without a tuning in the archive, the one from the constructor stays; effectiveTuning() uses
    // the pointer without testing it.
    if (const auto tuning = coder.decodeObjectForKey<WsTuningEngine>("tuning"))
        m_tuning = tuning;
    // Otherwise decodeNodeWithSplitCoder() has to follow, or the node is left without its saved
    // settings and mappings.
    if (!coder.allowsSplitCoding()) {
        decodeSettings(coder);
        decodeMappings(coder);
    }
    return self(this);
}

void WsNodeEngine::encodeWithSplitCoder(Coder& coder) const
{
    // One archive is open at a time. The names and the keys inside must be the same as in
    // decodeNodeWithSplitCoder().
    coder.openArchiveNamed("uidata");
    encodeSettings(coder);
    coder.closeArchive();
    coder.openArchiveNamed("mappings");
    encodeMappings(coder);
    coder.closeArchive();
}

void WsNodeEngine::decodeNodeWithSplitCoder(WsNodeEngine& node, Coder& coder)
{
    coder.openArchiveNamed("uidata");
    node.decodeSettings(coder);
    coder.closeArchive();
    coder.openArchiveNamed("mappings");
    node.decodeMappings(coder);
    coder.closeArchive();
}

void WsNodeEngine::encodeSettings(Coder& coder) const
{
    // Filtered again on saving, since dictForIdentity() may have added empty settings after
    // loading.
    coder.encodeObjectForKey(QVariant::fromValue(withoutEmptySettings(uiPluginDataDictionary())), "uiPluginDataDict");
}

void WsNodeEngine::decodeSettings(Coder& coder)
{
    // Goes through the setter because decoded settings still need this node as their owner.
    setUIPluginDataDictionary(decodeOwnObjectsForKey(coder, "uiPluginDataDict"));
}

void WsNodeEngine::encodeMappings(Coder& coder) const
{
    coder.encodeObjectForKey(parameterMappingMap(), "parameterMappingMap");
}

void WsNodeEngine::decodeMappings(Coder& coder)
{
    // If nothing can be decoded, the setter turns null into an empty map that belongs to this
    // node.
    setParameterMappingMap(decodeOwnObjectForKey<WsReversingHierarchicalDictionary>(coder, "parameterMappingMap"));
}
