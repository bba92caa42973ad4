/*
 * Holds the layout of a document, which consists of a stage, a hardware setup, a proxy engine node
 * and a view state, and exchanges these parts together. loadData() reads them from an archive, and
 * install() puts them in place of the former ones, connects them to the document and the engine,
 * and gives the new controls the identities of the former controls that they match, so that the
 * patches still find them. saveData() and wrapperForLayout() go the opposite way. There is no
 * stage before the first successful load. The other methods pass requests on to the current node,
 * the layout's own node or the hardware setup.
 */
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/Mapping/ControllerInput.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/Lists/WsConcertListMapping.h"
#include "corvina/Source/Mappings/WithNewKeys.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Models/Archives/CompressedData.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelModel.h"
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"
#include "corvina/Source/Workspace/Standard/Layout/ControlPairing.h"
#include "corvina/Source/Workspace/Standard/Layout/LayoutArchive.h"
#include "corvina/Source/Workspace/Standard/Layout/LayoutPreview.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/base/Log.h"
#include "platform/midi/Midi.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/FileWrapper.h"

QString WsTypeAndPosition::kind() const { return type[WsPluginObjectNameKey].toString(); }

Key WsTypeAndPosition::identity() const { return Key::fromVariant(type[WsPluginObjectIdentityKey]); }

namespace {

QString tr(const char* text)
{
    return QCoreApplication::translate("WsWorkspaceManager", text);
}

// The layers of all patches refer to keyboards by number. A layout with as many keyboards as the former one takes over
// their numbers, and its own mappings that send to a keyboard follow it.
void numberKeyboardsLike(
    const QList<Key>& formerKeyboards, WsHardwareSetup& setup, WsReversingHierarchicalDictionary& mappings)
{
    // Both lists are needed to follow a keyboard: if a mapping sends to number 1, and the keyboard
    // with that number gets number 0, the mapping is replaced by a copy for 0.
    const auto keyboards = setup.keyboardIdentities();
    setup.numberKeyboardsLike(formerKeyboards);
    const auto renumbered = setup.keyboardIdentities();
    for (const auto& identity : mappings.allKeys()) {
        auto targets = mappings.objectsForKey(identity);
        for (auto& target : targets) {
            const auto toKeyboard = objectIn<WsTranslatingMIDIParameterMapping>(target);
            // Targets of other kinds, and numbers without a keyboard, yield Key(). The test has to
            // turn it away, since toKeyboard may be null then.
            if (const auto keyboard = toKeyboard ? keyboards.value(toKeyboard->index()) : Key(); !keyboard.isText())
                target = variantOf(toKeyboard->copyForKeyboard(int32_t(renumbered.indexOf(keyboard))));
        }
        mappings.setObjectsForKey(targets, identity);
    }
}

}  // namespace

WsWorkspaceManager::WsWorkspaceManager(WsDocument* document)
    : m_document(document), m_corvinaEngine(document->corvinaEngine()),
      m_themeEngine(std::make_shared<WsPluginThemeEngine>()), m_hardwareSetup(make<WsHardwareSetup>(document)),
      m_proxyEngineNode(make<WsLayoutProxyEngine>()), m_viewState(make<WsViewState>())
{
    proxyEngineNode()->setCorvinaEngine(m_corvinaEngine);
}

WsWorkspaceManager::~WsWorkspaceManager()
{
    teardown();
}

// The destructor calls this too, possibly for the second time; the stage is null by then and is
// skipped.
void WsWorkspaceManager::teardown()
{
    if (m_standardWorkspace)
        m_standardWorkspace->teardown();
    m_standardWorkspace.reset();
    hardwareSetup()->setDocument(nullptr);
}

void WsWorkspaceManager::preloadGLData()
{
    WsPluginThemeEngine::preloadThemes();
}

bool WsWorkspaceManager::loadData(const std::optional<QByteArray>& data, QString* error)
{
    if (!data) {
        // The hardware setup stays, and must not count keyboards that are gone.
        if (m_standardWorkspace)
            m_standardWorkspace->removeViewItems(m_standardWorkspace->viewObjects());
        // The setup, the node and the view state are kept and only the stage is new. Without
        // former controls, install() leaves the identities alone.
        install({hardwareSetup(), proxyEngineNode(), viewState(), make<WsStandardWorkspace>(*this)}, {});
        return true;
    }
    const auto layout = readLayoutArchive(*data, *this, error);
    if (!layout) {
        // Nothing has been installed at this point, so a layout that was loaded before stays in
        // use. If there is none, the unreadable data is kept, so that saveData() can return it
        // instead of an empty layout.
        if (!didLoadWorkspace())
            m_unreadLayout = data;
        return false;
    }
    m_unreadLayout.reset();
    if (UserSettings::standard().boolForKey("attemptConversionToStandardResolution"))
        convertToStandardResolution(*layout);
    // Has to be read before install() tears down the former stage.
    auto formerControls = objectsTypesAndPositions();
    // An empty stage has two meanings. If it had controls when it was installed, they have been
    // removed since, and what earlier layouts left behind is forgotten. If it was empty from the
    // start, the replaced controls are kept, so that a layout loaded after an empty one can still
    // take over the identities from before it.
    if (formerControls.isEmpty() && m_hadControls)
        m_replacedControls.clear();  // who empties the stage begins anew
    sortInReadingOrder(formerControls);
    install(*layout, formerControls + m_replacedControls);
    return true;
}

void WsWorkspaceManager::install(const WsLayout& layout, const QList<WsTypeAndPosition>& formerControls)
{
    // Read first, because m_hardwareSetup is replaced below.
    const auto formerKeyboards = hardwareSetup()->keyboardIdentities();
    if (m_standardWorkspace) {
        // The steps on the undo stack refer to the former stage and cannot work on the new one.
        m_document->undoManager()->removeAllActionsWithTarget(m_standardWorkspace.get());
        m_standardWorkspace->teardown();
    }
    if (layout.hardwareSetup != hardwareSetup())
        hardwareSetup()->setDocument(nullptr);
    // The mode belongs to the window, not to the layout, so it is carried over before the former
    // view state is given up.
    layout.viewState->setWindowMode(viewState()->windowMode());
    m_hardwareSetup = layout.hardwareSetup;
    m_proxyEngineNode = layout.proxyEngineNode;
    m_viewState = layout.viewState;
    m_standardWorkspace = layout.workspace;
    // The picture shows the former layout. openLayoutWithFileWrapper() sets the one from the file
    // after this method has returned.
    m_previewImage = {};

    // Controls look at the engine as soon as they come alive.
    layout.hardwareSetup->setDocument(m_document);
    layout.proxyEngineNode->setCorvinaEngine(m_corvinaEngine);
    // No node is current while the layout's node is exchanged. openLayoutWithFileWrapper() makes
    // the new one current at its end.
    m_corvinaEngine->setCurrentNode(nullptr);
    m_document->layoutProxyNode()->setEngineNode(layout.proxyEngineNode);
    m_corvinaEngine->setDefaultsNode(layout.proxyEngineNode);
    m_document->setHardwareSetup(layout.hardwareSetup);
    m_standardWorkspace->didBecomeCurrent();

    // A selector without a mapping lists the concert.
    const auto mappings = parameterMappingMap();
    // Comes before the identities change, so that a mapping that is added here moves to the new
    // identity along with the others.
    for (const auto& control : m_standardWorkspace->viewObjects()) {
        const bool isSelector = control->objectType().value(WsPluginObjectNameKey) == QStringLiteral("Selector");
        if (isSelector && mappings->effectiveObjectsForKey(control->identity()).isEmpty())
            mappings->addObjectForKey(WsConcertListMapping::mappingWithEngine(m_corvinaEngine), control->identity());
    }
    if (!formerControls.isEmpty()) {
        // The dictionary leads from the identities in the new layout to those of the matching
        // former controls. The new controls take these over, since the patches store their
        // settings and mappings under them.
        transformIdentitiesWithDictionary(
            transformDictionaryForTypesAndPositionsWithNewTypesAndPositions(formerControls, objectsTypesAndPositions()));
        // Comes after the change of identities, because the keyboards of the two layouts are
        // compared by identity.
        numberKeyboardsLike(formerKeyboards, *hardwareSetup(), *parameterMappingMap());
    }
    // Former controls that have no successor on this stage are remembered, so that a later layout
    // can still match them.
    m_replacedControls = formerControls;
    m_replacedControls.removeIf(
        [this](const auto& control) { return m_standardWorkspace->pluginForIdentity(control.identity()); });
    m_hadControls = !m_standardWorkspace->viewObjects().empty();
    // Looks up controllers by identity, and so has to wait until the identities are final.
    refreshAssignments();
    updateHasOnlyLamps();
    m_standardWorkspace->startDrawing();
    if (auto* controller = standardWorkspaceController())
        controller->load();
}

bool WsWorkspaceManager::openLayoutWithFileWrapper(const FileWrapper& layout, QString* error)
{
    // The first name is that of compressed data, the second that of plain data; wrapperForLayout()
    // writes one or the other.
    const auto data = dataOfMember(layout, "setupZ.layout", "setup.layout");
    if (!data) {
        if (!didLoadWorkspace()) {
            // Keeps the contents as they are if they cannot be unpacked, so that a save does not
            // replace them with an empty layout.
            const auto damaged = layout.member("setupZ.layout");
            m_unreadLayout = damaged ? damaged->contents() : QByteArray();
        }
        if (error)
            *error = tr("The layout is incomplete.");
        return false;
    }
    if (!loadData(*data, error))
        return false;
    // Must follow loadData(), since install() clears the preview.
    if (const auto preview = layout.member("layoutPreview.jp2")) {
        std::promise<QByteArray> picture;
        // The promise is fulfilled at once, so that a picture from a file can be held in the same
        // kind of future as one that is still being drawn.
        picture.set_value(preview->contents());
        m_previewImage = picture.get_future();
    }
    m_corvinaEngine->setCurrentNode(proxyEngineNode());
    return true;
}

QByteArray WsWorkspaceManager::saveData() const
{
    // The data that could not be read is returned only as long as the stage is missing or empty.
    // Once something has been placed on it, the stage itself is written.
    if (m_unreadLayout && (!m_standardWorkspace || m_standardWorkspace->selectableViewItems().empty()))
        return *m_unreadLayout;
    return writeLayoutArchive({hardwareSetup(), proxyEngineNode(), viewState(), m_standardWorkspace});
}

std::shared_ptr<FileWrapper> WsWorkspaceManager::wrapperForLayout(bool isAutosaving, bool writesPreviewImage) const
{
    const auto layout = std::make_shared<FileWrapper>();
    // Autosaving leaves out the picture and, below, the compression.
    if (!isAutosaving && writesPreviewImage) {
        if (m_previewImage.valid())
            layout->add("layoutPreview.jp2", std::make_shared<FileWrapper>(m_previewImage));
        else if (m_standardWorkspace && m_standardWorkspace->openGLContext())
            logText("No layout preview image (did you call [document.workspaceManager cacheWorkspaceSnapshot] before "
                    "bringing up your dialog?)");
    }
    // The name of the member tells the reader whether the data is compressed.
    if (!isAutosaving && UserSettings::standard().boolForKey("compressConcert"))
        layout->add("setupZ.layout", std::make_shared<FileWrapper>(compressed(saveData())));
    else
        layout->add("setup.layout", std::make_shared<FileWrapper>(saveData()));
    return layout;
}

// Has to be called before the save that is to contain the picture. Without a stage or in full
// screen, the former preview remains.
void WsWorkspaceManager::cacheWorkspaceSnapshot()
{
    if (!m_standardWorkspace || viewState()->isInLiveState())
        return;
    // Thousands of controls take minutes without a graphics card, and a save waits for the picture.
    constexpr std::chrono::seconds timeout(10);
    // The snapshot is started on the calling thread, when the captures are initialized. The other
    // thread only waits for the picture and encodes it.
    m_previewImage = std::async(std::launch::async,
        [picture = m_standardWorkspace->startSnapshot(WsStandardWorkspace::TunerInSnapshot::LeftOut, timeout),
            former = m_previewImage]() mutable {
            const auto last = std::exchange(former, {});  // which the future would keep
            const auto image = picture.get();
            // If no picture came about, the former preview is used again, provided there is one.
            return image.isNull() && last.valid() ? last.get() : encodeLayoutPreview(image);
        });
}

// Returns a name for each number that a layer can refer to, and at least `count` names. With two
// keyboards and a count of 3, the third name is "Keyboard 3 (missing)".
QStringList WsWorkspaceManager::keyboardObjectNamesMin(int count) const
{
    const auto identities = hardwareSetup()->keyboardIdentities();
    QStringList names;
    for (qsizetype index = 0; index < std::max(identities.size(), qsizetype(count)); ++index) {
        // value() gives Key() beyond the end of the list, which leads to the last branch below.
        const auto identity = identities.value(index);
        const auto control = m_standardWorkspace ? m_standardWorkspace->pluginForIdentity(identity) : nullptr;
        if (const auto* keyboard = dynamic_cast<const WsPMIDIChannel*>(control.get()))
            names.append(keyboard->name());
        else if (identity != Key())
            names.append(tr("Keyboard %1").arg(index + 1));
        else
            names.append(index == 0 && hardwareSetup()->playsFromAllInputs()
                    ? tr("Keyboard")
                    : tr("Keyboard %1 (missing)").arg(index + 1));
    }
    return names;
}

QList<WsTypeAndPosition> WsWorkspaceManager::objectsTypesAndPositions() const
{
    return m_standardWorkspace ? m_standardWorkspace->objectsTypesAndPositions() : QList<WsTypeAndPosition>();
}

std::shared_ptr<WsReversingHierarchicalDictionary> WsWorkspaceManager::parameterMappingMap() const
{
    return proxyEngineNode()->parameterMappingMap();
}

std::shared_ptr<WsNodeEngine> WsWorkspaceManager::engineNode() const
{
    return m_corvinaEngine->currentNode();
}

std::shared_ptr<WsAbstractNode> WsWorkspaceManager::currentNode() const
{
    return m_document->currentNode();
}

std::shared_ptr<WsMaskedDictionary> WsWorkspaceManager::dictForIdentity(const Key& identity) const
{
    // No node is current while install() runs, so this and the following queries must cope with
    // null.
    const auto node = engineNode();
    return node ? node->dictForIdentity(identity) : nullptr;
}

void WsWorkspaceManager::setDictForIdentity(const std::shared_ptr<WsMaskedDictionary>& settings, const Key& identity)
{
    // Reading goes through the current node, but writing goes to the layout's own node, whichever
    // patch is current.
    proxyEngineNode()->setDictForIdentity(settings, identity);
}

// Empty if no node is current, just as if the control had no mappings.
QVariantList WsWorkspaceManager::effectiveParameterMappingsForPluginIdentity(const Key& identity) const
{
    const auto node = engineNode();
    return node ? node->parameterMappingMap()->effectiveObjectsForKey(identity) : QVariantList();
}

bool WsWorkspaceManager::effectiveParameterMappingExistsForPluginIdentity(const Key& identity) const
{
    const auto node = engineNode();
    return node && node->parameterMappingMap()->effectiveObjectExistsForKey(identity);
}

std::optional<WsController> WsWorkspaceManager::controllerForPluginIdentity(const Key& identity) const
{
    return hardwareSetup()->controllerForPluginIdentity(identity);
}

// `value` is a fraction of the full range: 0.5 moves the control to half of mapping::top. If the
// mapping engine does not know the control, nothing happens.
void WsWorkspaceManager::setParameterMappingFromPluginIdentityToValue(const Key& identity, float value)
{
    auto& engine = m_corvinaEngine->mappingEngine();
    if (const auto control = engine.controlOnScreen(identity))
        engine.moveOnScreen(*control, mapping::moveTo(*control->state, mapping::top * value));
}

void WsWorkspaceManager::setOutputMappingFromPluginIdentityToController(const Key& identity, const WsController& controller)
{
    // Others send a message of their own.
    const auto passesOn = [](const WsMapping& mapping) {
        return mapping.isAutoAssociate() || mapping.kind() == WsMapping::Kind::PassThrough;
    };
    for (const auto& mapping : objectsIn<WsMapping>(effectiveParameterMappingsForPluginIdentity(identity)))
        if (const auto parameter = passesOn(*mapping) ? mapping->parameterMapping() : nullptr)
            parameter->setController(controller);
}

void WsWorkspaceManager::sendNoteMessage(const WsController& note)
{
    // Channels count from 1 in a controller and from 0 in a MIDI status: channel 10 becomes 9.
    // Values outside 1 to 16 go to the first channel.
    const int channelIndex = note.channelID() >= 1 && note.channelID() <= 16 ? note.channelID() - 1 : 0;
    // The value serves as the velocity, and 0 makes the message a note off.
    WsMIDIInjectEventOfControl(note.port(), midi::statusOf(note.value() ? midi::NoteOn : midi::NoteOff, channelIndex),
        note.noteNumber(), uint8_t(note.value()));
}

void WsWorkspaceManager::createAssignmentForPluginIdentityAndControllerOutputController(
    const Key& identity, const WsController& controller, const std::optional<WsController>& outputController)
{
    hardwareSetup()->setPluginIdentityForController(identity, controller);
    // Without an output controller, an earlier assignment of the output is left as it is.
    if (outputController)
        hardwareSetup()->setPluginIdentityForOutputController(identity, outputController);
    // Takes the place at index 0, so that the control's first mapping in the layout follows the
    // new controller.
    m_document->layoutProxyNode()->setMappingAtIndexForPluginIdentity(
        make<WsAutoAssociateParameterMapping>(controller), 0, identity);
}

// Brings the mappings that send directly to a channel into line with the controllers assigned in
// the hardware setup. Their listeners are notified even if no controller is assigned; the mapping
// then keeps the one it had.
void WsWorkspaceManager::refreshAssignments()
{
    const auto mappings = parameterMappingMap();
    for (const auto& identity : mappings->allKeys()) {
        for (const auto& mapping : objectsIn<WsParameterMapping>(mappings->objectsForKey(identity))) {
            if (mapping->kind() != WsMapping::Kind::DirectToChannelMIDI)
                continue;
            if (const auto assigned = controllerForPluginIdentity(identity))
                mapping->setController(assigned);
            NotificationCenter::defaultCenter().post(
                WsAbstractNode::effectiveMappingChangedNotification, m_document->layoutProxyNode(), {identity, mapping});
        }
    }
}

// Only keyboards, which include the lamps, are entered in the setup. The control must already be
// in the stage's list, since updateHasOnlyLamps() counts what it finds there.
void WsWorkspaceManager::addScreenObject(const WsPluginFactory& control)
{
    const auto* keyboard = dynamic_cast<const WsPMIDIChannel*>(&control);
    if (!keyboard)
        return;
    hardwareSetup()->addKeyboardIdentity(control.identity(), dynamic_cast<const WsPActivityPlugin*>(&control));
    // After a control was deleted or copied, only its model has the sensitivity.
    if (keyboard->keyboardSensitivity() != WsPMIDIChannelModel::defaultSensitivity)
        hardwareSetup()->setGlobalSettingKeyWithValueAndIdentity(
            WsPMIDIChannel::sensitivitySetting, keyboard->keyboardSensitivity(), control.identity());
    // The flag is updated before the document is told, so that whoever reacts finds it up to date.
    updateHasOnlyLamps();
    m_document->keyboardIdentitiesUpdated();
}

// Undoes addScreenObject(). The control must have left the stage's list already, or it would still
// be counted.
void WsWorkspaceManager::removeScreenObject(const WsPluginFactory& control)
{
    if (!dynamic_cast<const WsPMIDIChannel*>(&control))
        return;
    hardwareSetup()->removeKeyboardIdentity(control.identity());
    hardwareSetup()->removeGlobalSettingForKeyAndIdentity(WsPMIDIChannel::sensitivitySetting, control.identity());
    updateHasOnlyLamps();
    m_document->keyboardIdentitiesUpdated();
}

// A lamp passes the cast to a keyboard too, and so has to be excluded from the keyboards
// explicitly. An empty stage gives false, because at least one lamp is required. Needs a stage.
void WsWorkspaceManager::updateHasOnlyLamps()
{
    bool hasLamp = false;
    bool hasKeyboard = false;
    for (const auto& control : m_standardWorkspace->viewObjects()) {
        const bool isLamp = dynamic_cast<const WsPActivityPlugin*>(control.get());
        hasLamp |= isLamp;
        hasKeyboard |= !isLamp && dynamic_cast<const WsPMIDIChannel*>(control.get());
    }
    hardwareSetup()->setHasOnlyLamps(hasLamp && !hasKeyboard);
}

void WsWorkspaceManager::transformIdentitiesWithDictionary(const QHash<Key, Key>& newIdentities)
{
    const auto setup = hardwareSetup();
    // Copied before the setup changes its identities, because the list is needed below to enter
    // the keyboards again in their former order.
    const auto keyboards = setup->keyboardIdentities();
    setup->transformIdentitiesWithDictionary(newIdentities);
    const auto controls = m_standardWorkspace->viewObjects();
    for (const auto& control : controls) {
        // A control that is not in the dictionary yields no identity here and keeps its own.
        if (const auto identity = newIdentities.value(control->identity()).identity<WsPluginIdentity>())
            control->setIdentity(identity);
        setup->addPluginIdentity(control->identity());
    }
    // The second argument of value() is the fallback: keyboards that are not renamed are entered
    // under their old identity.
    for (const auto& keyboard : keyboards)
        setup->addKeyboardIdentity(newIdentities.value(keyboard, keyboard));

    const auto layout = proxyEngineNode();
    // Filled from scratch instead of renaming in place. If two controls exchange their identities,
    // neither list of mappings overwrites the other.
    const auto mappings = std::make_shared<WsReversingHierarchicalDictionary>();
    const auto lists = withNewKeys(layout->parameterMappingMap()->_dictionaryEntries(), newIdentities);
    for (const auto& [identity, list] : lists.asKeyValueRange())
        mappings->setObjectsForKey(list.toList(), identity);
    layout->setParameterMappingMap(mappings);
    auto settings = layout->uiPluginDataDictionary();
    settings.removeIf([](const auto& entry) { return objectIn<WsMaskedDictionary>(entry.value())->count() == 0; });
    layout->setUIPluginDataDictionary(withNewKeys(settings, newIdentities));
    // Only now are mappings and settings stored under the new identities, so that the controls
    // find their attributes there.
    for (const auto& control : controls)
        control->reloadAttributeDictionary();
    m_document->setDirty(true);
}

// Takes the lock of the configuration first and then that of the ticks;
// reconfigurationAccessUnlock() releases them in reverse. The stage must not be exchanged in
// between, since each of the two methods looks at m_standardWorkspace for itself.
void WsWorkspaceManager::reconfigurationAccessLock()
{
    m_corvinaEngine->corvinaConfiguration().lockConfiguration();
    if (m_standardWorkspace)
        m_standardWorkspace->calcLock();
}

void WsWorkspaceManager::reconfigurationAccessUnlock()
{
    if (m_standardWorkspace)
        m_standardWorkspace->calcUnlock();
    m_corvinaEngine->corvinaConfiguration().unlockConfiguration();
}
