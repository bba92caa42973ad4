// Owns the layout of a concert: the stage with its screen controls, which controllers drive them, and their default
// mappings and settings, which the nodes of the concert can override. The document creates one for itself.
//
//     std::shared_ptr<FileWrapper> layout = package.member("workspace.layout");
//     if (!layout || !workspaceManager->openLayoutWithFileWrapper(*layout, &error))
//         ...
//     if (!workspaceManager->didLoadWorkspace())
//         workspaceManager->loadData();
//     engine->setCurrentNode(...);
//
// Main thread, unless noted otherwise.
#pragma once

#include <QByteArray>
#include <QHash>
#include <QPointF>
#include <QVariantMap>
#include <atomic>
#include <future>
#include <memory>
#include <optional>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/model/values/Guarded.h"
#include "platform/model/values/Key.h"

class FileWrapper;
class WsAbstractNode;
class WsCorvinaEngine;
class WsDocument;
class WsHardwareSetup;
class WsLayoutProxyEngine;
class WsMaskedDictionary;
class WsNodeEngine;
class WsPluginFactory;
class WsPluginThemeEngine;
class WsReversingHierarchicalDictionary;
class WsStandardWorkspace;
class WsStandardWorkspaceController;
class WsViewState;
struct WsLayout;

// The description of a screen control (WsPluginFactory::extendedObjectType()), and its upper left corner in blocks.
struct WsTypeAndPosition {
    QString kind() const;  // such as "Fader"; empty if the control has no name for it
    Key identity() const;

    QPointF position;
    QVariantMap type;
};

class WsWorkspaceManager {
public:
    // The document must already have its engine, and must outlive the manager.
    explicit WsWorkspaceManager(WsDocument* document);
    ~WsWorkspaceManager();
    WsWorkspaceManager(const WsWorkspaceManager&) = delete;
    WsWorkspaceManager& operator=(const WsWorkspaceManager&) = delete;
    // Tears down the stage. Call this before the document releases its engine. The manager cannot be used afterwards.
    void teardown();

    // ---- Reading and writing ---------------------------------------------------------------------------------------

    // The version of the layouts that it writes.
    static int version() { return 500; }
    // At launch: reads the meshes of the screen controls.
    static void preloadGLData();

    // Replaces the layout. If the new one cannot be read or the user declines it, returns false and keeps the present
    // one; `error` is set unless the user was asked. Without data the stage becomes an empty one. The new controls take
    // over the identities of the previous ones. Afterwards there is no current node. If the layout of a concert could
    // not be read, an empty stage replaces it, and saving writes the unread data back unchanged.
    bool loadData(const std::optional<QByteArray>& data = {}, QString* error = nullptr);
    // The same for the "workspace.layout" of a concert. Afterwards the layout's own node is the current one.
    bool openLayoutWithFileWrapper(const FileWrapper& layout, QString* error = nullptr);

    QByteArray saveData() const;
    // The folder "workspace.layout" of a concert. The archive is compressed if the user's setting "compressConcert" is
    // on, and the folder contains the picture that was taken last. Autosaving does neither.
    std::shared_ptr<FileWrapper> wrapperForLayout(bool isAutosaving, bool writesPreviewImage = true) const;
    // Takes the picture of the stage that is stored with the layout, if the stage is drawn. In full screen, and
    // if drawing takes several seconds, the previous picture is kept.
    void cacheWorkspaceSnapshot();

    // ---- The parts of the layout -----------------------------------------------------------------------------------

    WsDocument* document() const { return m_document; }
    // False until a layout was read, or an empty one made.
    bool didLoadWorkspace() const { return m_standardWorkspace != nullptr; }
    // True if the concert's layout is damaged, too new or was declined. The original is saved unchanged as long as the
    // stage that replaces it is empty.
    bool hasUnreadLayout() const { return m_unreadLayout.has_value(); }
    const std::shared_ptr<WsStandardWorkspace>& standardWorkspace() const { return m_standardWorkspace; }
    const std::shared_ptr<WsPluginThemeEngine>& themeEngine() const { return m_themeEngine; }
    // The screen controls in reading order.
    QList<WsTypeAndPosition> objectsTypesAndPositions() const;
    // The names of the keyboards by their numbers, for menus; `count` of them at least.
    QStringList keyboardObjectNamesMin(int count) const;

    // Thread-safe, but not real-time safe. The first is null while the document has no window.
    WsStandardWorkspaceController* standardWorkspaceController() const { return m_standardWorkspaceController; }
    void setStandardWorkspaceController(WsStandardWorkspaceController* controller) { m_standardWorkspaceController = controller; }
    std::shared_ptr<WsHardwareSetup> hardwareSetup() const { return m_hardwareSetup; }
    std::shared_ptr<WsViewState> viewState() const { return m_viewState; }
    // The node that contains the layout's own mappings and settings, and the mappings of that node.
    std::shared_ptr<WsLayoutProxyEngine> proxyEngineNode() const { return m_proxyEngineNode; }
    std::shared_ptr<WsReversingHierarchicalDictionary> parameterMappingMap() const;
    const std::shared_ptr<WsCorvinaEngine>& corvinaEngine() const { return m_corvinaEngine; }

    // ---- For screen controls, by their identities ------------------------------------------------------------------
    //
    // Thread-safe, but not real-time safe.

    // The node that is played, or null.
    std::shared_ptr<WsNodeEngine> engineNode() const;
    // The same as the document's. Main thread.
    std::shared_ptr<WsAbstractNode> currentNode() const;

    // The control's settings on the current node; null without one.
    std::shared_ptr<WsMaskedDictionary> dictForIdentity(const Key& identity) const;
    // Sets the control's settings on the layout's own node.
    void setDictForIdentity(const std::shared_ptr<WsMaskedDictionary>& settings, const Key& identity);
    // The effective mappings of the control on the current node.
    QVariantList effectiveParameterMappingsForPluginIdentity(const Key& identity) const;
    bool effectiveParameterMappingExistsForPluginIdentity(const Key& identity) const;
    std::optional<WsController> controllerForPluginIdentity(const Key& identity) const;

    // Plays the control: each of its mappings gets the value, from 0 to 1.
    void setParameterMappingFromPluginIdentityToValue(const Key& identity, float value);
    // Tells the mappings that pass the control's own messages on what has been sent.
    void setOutputMappingFromPluginIdentityToController(const Key& identity, const WsController& controller);
    // Plays a note as if its port had sent it. The value is the velocity; 0 ends the note.
    static void sendNoteMessage(const WsController& note);

    // ---- Assignments and identities --------------------------------------------------------------------------------

    // Assigns the controller, whose messages then pass through to the instruments.
    void createAssignmentForPluginIdentityAndControllerOutputController(
        const Key& identity, const WsController& controller, const std::optional<WsController>& outputController = {});
    // Updates those mappings of the layout that send MIDI directly to channels, after assignments have changed.
    void refreshAssignments();

    // Keyboards get a number when they are added to the stage, and lose it when they are removed. Other controls are
    // ignored.
    void addScreenObject(const WsPluginFactory& control);
    void removeScreenObject(const WsPluginFactory& control);

    // Changes the identities of screen controls, together with their assignments, mappings and settings, to those of
    // the controls that they replace.
    void transformIdentitiesWithDictionary(const QHash<Key, Key>& newIdentities);

    // While locked, the engine's configuration cannot change and the stage does not run. Each lock needs its unlock.
    void reconfigurationAccessLock();
    void reconfigurationAccessUnlock();

private:
    void install(const WsLayout& layout, const QList<WsTypeAndPosition>& formerControls);
    // Call when keyboards or activity lamps have come or gone.
    void updateHasOnlyLamps();

    WsDocument* m_document;
    std::shared_ptr<WsCorvinaEngine> m_corvinaEngine;
    std::shared_ptr<WsPluginThemeEngine> m_themeEngine;
    std::shared_ptr<WsStandardWorkspace> m_standardWorkspace;
    std::optional<QByteArray> m_unreadLayout;  // of the concert
    // Controls that an imported layout had no place for: the next one may have. The patches still have their mappings.
    QList<WsTypeAndPosition> m_replacedControls;
    bool m_hadControls = false;  // the layout, when it was opened

    std::shared_future<QByteArray> m_previewImage;  // is encoded while the rest of the concert is archived

    std::atomic<WsStandardWorkspaceController*> m_standardWorkspaceController = nullptr;
    Guarded<std::shared_ptr<WsHardwareSetup>> m_hardwareSetup;
    Guarded<std::shared_ptr<WsLayoutProxyEngine>> m_proxyEngineNode;
    Guarded<std::shared_ptr<WsViewState>> m_viewState;
};
