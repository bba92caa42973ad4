#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Mappings/WithNewKeys.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "corvina/Source/Patchlist/Models/CompressedData.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsMaskedDictionary.h"
#include "corvina/Source/Patchlist/Models/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/UI/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/base/Log.h"
#include "platform/model/FileWrapper.h"
#include "platform/model/KeyedArchiver.h"
#include "platform/model/KeyedUnarchiver.h"
#include "platform/model/UserSettings.h"
#include "platform/ui/Alert.h"

namespace {

QString tr(const char* text)
{
    return QCoreApplication::translate("WsWorkspaceManager", text);
}

// Whether a layout of that version is to be read, as the user decides for one that may not play as intended.
bool mayOpenVersion(int version)
{
    if (version >= WsWorkspaceManager::version() + 5000) {
        Alert(Alert::Warning, tr("Can't open Layout"),
            tr("The layout you are trying to import was created with an newer version of Corvina and cannot be "
               "imported. Please recreate your layout."))
            .runModal();
        return false;
    }
    if (version < WsWorkspaceManager::version() + 1000)
        return true;
    Alert question(Alert::Warning, tr("Layout created with newer version of Corvina."),
        tr("This layout was created using a newer version of Corvina. It may not play or behave as intended using your "
           "current version of Corvina. We recommend that you update Corvina to the latest version to use and edit "
           "this layout."));
    question.setButtons(tr("Open"), tr("Cancel"));
    return question.runModal() == Alert::Default;
}

// The screen controls of a layout never choose patches by themselves.
void removeActionMappings(WsReversingHierarchicalDictionary& map)
{
    for (const auto& identity : map.allKeys()) {
        for (const auto& mapping : objectsIn<WsMapping>(map.objectsForKey(identity))) {
            if (mapping->kind() != WsMapping::Kind::Action)
                continue;
            logMessage("Removing action mapping for identity %s from layout proxy mappings",
                qPrintable(identity.description()));
            map.removeObjectAtIndexForKey(size_t(map.objectsForKey(identity).indexOf(variantOf(mapping))), identity);
        }
    }
}

}  // namespace

struct WsWorkspaceManager::Layout {
    std::shared_ptr<WsHardwareSetup> hardwareSetup;
    std::shared_ptr<WsLayoutProxyEngine> proxyEngineNode;
    std::shared_ptr<WsViewState> viewState;
    std::shared_ptr<WsStandardWorkspace> workspace;
};

WsWorkspaceManager::WsWorkspaceManager(WsDocument* document)
    : m_document(document), m_corvinaEngine(document->corvinaEngine()),
      m_themeEngine(std::make_shared<WsPluginThemeEngine>()), m_hardwareSetup(make<WsHardwareSetup>(document)),
      m_proxyEngineNode(make<WsLayoutProxyEngine>()), m_viewState(make<WsViewState>())
{
    m_proxyEngineNode->setCorvinaEngine(m_corvinaEngine);
}

WsWorkspaceManager::~WsWorkspaceManager()
{
    teardown();
}

void WsWorkspaceManager::teardown()
{
    if (m_standardWorkspace)
        m_standardWorkspace->teardown();
    m_standardWorkspace.reset();
    hardwareSetup()->setDocument(nullptr);
}

bool WsWorkspaceManager::loadData(const std::optional<QByteArray>& data, QString* error)
{
    Layout layout {hardwareSetup(), proxyEngineNode(), viewState(), nullptr};
    if (!data) {
        // The hardware setup stays, and must not count keyboards that are gone.
        if (m_standardWorkspace)
            m_standardWorkspace->removeViewItems(m_standardWorkspace->viewObjects());
        layout.workspace = make<WsStandardWorkspace>(*this);
    } else if (!readLayout(*data, layout, error)) {
        if (!didLoadWorkspace())
            m_unreadLayout = data;
        return false;
    } else {
        m_unreadLayout.reset();
    }
    install(layout);
    return true;
}

bool WsWorkspaceManager::readLayout(const QByteArray& data, Layout& layout, QString* error)
{
    try {
        WsOpenGLStateDelegate delegate(*this);
        KeyedUnarchiver unarchiver(data);
        unarchiver.setDelegate(&delegate);
        if (!mayOpenVersion(unarchiver.decodeIntForKey("HardwareVersion")))
            return false;
        layout.hardwareSetup = unarchiver.decodeObjectForKey<WsHardwareSetup>("HardwareSetup");
        layout.proxyEngineNode = unarchiver.decodeObjectForKey<WsLayoutProxyEngine>("proxyEngineNode");
        layout.viewState = unarchiver.decodeObjectForKey<WsViewState>("viewState");
        layout.workspace = unarchiver.decodeObjectForKey<WsStandardWorkspace>("OnScreenObjects");
        if (layout.hardwareSetup && layout.proxyEngineNode && layout.viewState && layout.workspace)
            return true;
        throw ArchiveError(tr("The layout is incomplete."));
    } catch (const ArchiveError& problem) {
        if (error)
            *error = problem.text();
        return false;
    }
}

void WsWorkspaceManager::install(const Layout& layout)
{
    if (m_standardWorkspace)
        m_standardWorkspace->teardown();
    if (layout.hardwareSetup != hardwareSetup())
        hardwareSetup()->setDocument(nullptr);
    layout.viewState->setWindowMode(viewState()->windowMode());
    {
        const std::lock_guard lock(m_lock);
        m_hardwareSetup = layout.hardwareSetup;
        m_proxyEngineNode = layout.proxyEngineNode;
        m_viewState = layout.viewState;
    }
    m_standardWorkspace = layout.workspace;

    const auto mappings = std::static_pointer_cast<WsReversingHierarchicalDictionary>(
        layout.proxyEngineNode->parameterMappingMap()->copy());
    removeActionMappings(*mappings);

    // Controls look at the engine as soon as they come alive.
    layout.hardwareSetup->setDocument(m_document);
    layout.proxyEngineNode->setCorvinaEngine(m_corvinaEngine);
    m_corvinaEngine->setCurrentNode(nullptr);
    m_document->layoutProxyNode()->setEngineNode(layout.proxyEngineNode);
    m_corvinaEngine->setDefaultsNode(layout.proxyEngineNode);
    m_document->setHardwareSetup(layout.hardwareSetup);
    m_standardWorkspace->didBecomeCurrent();
    layout.proxyEngineNode->setParameterMappingMap(mappings);
    m_standardWorkspace->startDrawing();
}

bool WsWorkspaceManager::openLayoutWithFileWrapper(const FileWrapper& layout, QString* error)
{
    const auto data = dataOfMember(layout, "setupZ.layout", "setup.layout");
    if (!data) {
        if (!didLoadWorkspace()) {
            const auto damaged = layout.member("setupZ.layout");
            m_unreadLayout = damaged ? damaged->contents() : QByteArray();
        }
        if (error)
            *error = tr("The layout is incomplete.");
        return false;
    }
    if (!loadData(*data, error))
        return false;
    m_corvinaEngine->setCurrentNode(proxyEngineNode());
    return true;
}

QByteArray WsWorkspaceManager::saveData() const
{
    if (m_unreadLayout && (!m_standardWorkspace || m_standardWorkspace->viewObjects().empty()))
        return *m_unreadLayout;
    KeyedArchiver archiver;
    archiver.encodeIntForKey(version(), "HardwareVersion");
    archiver.encodeObjectForKey(hardwareSetup(), "HardwareSetup");
    archiver.encodeObjectForKey(proxyEngineNode(), "proxyEngineNode");
    archiver.encodeObjectForKey(viewState(), "viewState");
    archiver.encodeObjectForKey(m_standardWorkspace, "OnScreenObjects");
    return archiver.finishEncoding();
}

std::shared_ptr<FileWrapper> WsWorkspaceManager::wrapperForLayout(bool isAutosaving) const
{
    const auto layout = std::make_shared<FileWrapper>();
    if (!isAutosaving && UserSettings::standard().boolForKey("compressConcert"))
        layout->add("setupZ.layout", std::make_shared<FileWrapper>(compressed(saveData())));
    else
        layout->add("setup.layout", std::make_shared<FileWrapper>(saveData()));
    return layout;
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
    const auto node = engineNode();
    return node ? node->dictForIdentity(identity) : nullptr;
}

void WsWorkspaceManager::setDictForIdentity(const std::shared_ptr<WsMaskedDictionary>& settings, const Key& identity)
{
    proxyEngineNode()->setDictForIdentity(settings, identity);
}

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

void WsWorkspaceManager::addScreenObject(const WsPluginFactory& control)
{
    if (!dynamic_cast<const WsPMIDIChannel*>(&control))
        return;
    hardwareSetup()->addKeyboardIdentity(control.identity());
    m_document->keyboardIdentitiesUpdated();
}

void WsWorkspaceManager::removeScreenObject(const WsPluginFactory& control)
{
    if (!dynamic_cast<const WsPMIDIChannel*>(&control))
        return;
    hardwareSetup()->removeKeyboardIdentity(control.identity());
    hardwareSetup()->removeGlobalSettingForKeyAndIdentity("keySensitivity", control.identity());
    m_document->keyboardIdentitiesUpdated();
}

void WsWorkspaceManager::transformIdentitiesWithDictionary(const QHash<Key, Key>& newIdentities)
{
    const auto setup = hardwareSetup();
    const auto keyboards = setup->keyboardIdentities();
    setup->transformIdentitiesWithDictionary(newIdentities);
    const auto controls = m_standardWorkspace->viewObjects();
    for (const auto& control : controls) {
        if (const auto identity = newIdentities.value(control->identity()).identity<WsPluginIdentity>())
            control->setIdentity(identity);
        setup->addPluginIdentity(control->identity());
    }
    for (const auto& keyboard : keyboards)
        setup->addKeyboardIdentity(newIdentities.value(keyboard, keyboard));

    const auto layout = proxyEngineNode();
    const auto mappings = std::make_shared<WsReversingHierarchicalDictionary>();
    const auto lists = withNewKeys(layout->parameterMappingMap()->_dictionaryEntries(), newIdentities);
    for (const auto& [identity, list] : lists.asKeyValueRange())
        mappings->setObjectsForKey(list.toList(), identity);
    layout->setParameterMappingMap(mappings);
    layout->setUIPluginDataDictionary(withNewKeys(layout->uiPluginDataDictionary(), newIdentities));
    for (const auto& control : controls)
        control->reloadAttributeDictionary();
    m_document->setDirty(true);
}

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
