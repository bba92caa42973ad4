// Decides what the main window's browser offers: for the selected patch, patches and channel strips to load; for the
// selected strip in the mixer, its settings or those of its selected plug-in; for a screen control, what it can drive. It
// follows the pane with the keyboard focus while the concert is edited. Main thread only.
//
//     auto& browser = windowController->browserController();
//     column->addWidget(new WsBrowserPlace(*browser.browser(), WsBrowser::Inspector));
#pragma once

#include <QPointer>
#include <memory>
#include <vector>

#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserMainController.h"
#include "platform/model/observing/Observable.h"
#include "platform/model/observing/Observation.h"
#include "platform/ui/Commands.h"

class DfPlugIn;
class QMenu;
class WsAbstractChannel;
class WsAbstractNode;
class WsBrowserController;
class WsDocument;
class WsMainWindowController;

class WsBrowserControllerDelegate {
public:
    // Called when the browser shows something else, or nothing any more.
    virtual void browserControllerDidUpdate(WsBrowserController& controller) = 0;

protected:
    ~WsBrowserControllerDelegate() = default;
};

class WsBrowserController : public QObject, public Observable, public CommandValidator {
    Q_OBJECT
    Q_PROPERTY(bool browserIsVisible READ browserIsVisible)
public:
    WsBrowserController();
    ~WsBrowserController() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // Observes the panes of that window, which must already have its document; null for none.
    void resetBrowserStatus(WsMainWindowController* mainWindowController);

    // Null once its window has been destroyed.
    WsBrowser* browser() const { return m_browser; }
    bool browserIsVisible() const;

    // Shows what belongs to the pane with the focus. Does nothing while `ignoresUpdate` is on.
    void update();
    void setIgnoresUpdate(bool ignores) { m_ignoresUpdate = ignores; }
    // The menu for the inspector's header, or null. Owned by this object.
    QMenu* currentMenu() const { return m_currentMenu; }
    void updateMenu();

    // The delegate must outlive this object, or reset itself to null. Null if there is none.
    WsBrowserControllerDelegate* delegate() const { return m_delegate; }
    void setDelegate(WsBrowserControllerDelegate* delegate) { m_delegate = delegate; }

    // The channels with a looper in the node that is played, and the slots of these loopers.
    struct LooperChannel {
        struct Slot {
            QString title;
            int slotNumber = 0;
            bool operator==(const Slot&) const = default;
        };
        QString title;
        qsizetype index = 0;  // among the node's channels
        QList<Slot> slots_;
        bool operator==(const LooperChannel&) const = default;
    };
    const QList<LooperChannel>& looperChannelsList() const { return m_looperChannelsList; }

    // True if the setting that is selected here can become the default for new channels of the selected strip's type.
    bool canSetDefaultCST() const;

    bool validate(const QString& command, QAction& item) override;

    // ---- Offered: Corvina does not call these ----

    bool ignoresUpdate() const { return m_ignoresUpdate; }

public slots:
    // find() asks for a text and selects the first row that contains it; findNext() selects the next one.
    void find(QObject* sender);
    void findNext(QObject* sender);
    // New channels of the selected one's type begin with the selected setting from now on.
    void setDefaultCST(QObject* sender);
    // Switches the preference that the sender's data() names.
    void menuAction(QObject* sender);

private:
    // What the browser shows at present.
    enum class Mode { None, Mapping, ChannelStrip, PlugInSettings, Patch };
    Mode mode() const;
    WsBrowserMainController* controllerFor(Mode mode) const;
    WsDocument* document() const;
    std::shared_ptr<WsAbstractChannel> selectedChannel() const;
    std::shared_ptr<DfPlugIn> selectedPlugIn() const;

    void observe();
    void follow(QObject* editor);
    void selectionChanged(QObject* sender);
    void focusChanged();
    void channelStripDirty();
    void setCurrentPlugIn(const std::shared_ptr<DfPlugIn>& plugIn);
    void plugInSettingChanged(qint32 instID, int slot);
    void effectiveMappingChanged(bool isNewMapping);
    void updateNode();
    void updateLooperChannelsListWithNode(const std::shared_ptr<WsAbstractNode>& node);
    void clearDelayedActions();
    QString showRows();
    void tellDelegate();

    QPointer<WsBrowser> m_browser;
    std::unique_ptr<WsBrowserMainController> m_mappingBrowserController;
    std::unique_ptr<WsBrowserMainController> m_channelStripBrowserController;
    std::unique_ptr<WsBrowserMainController> m_pluginSettingsBrowserController;
    std::unique_ptr<WsBrowserMainController> m_patchListBrowserController;

    QPointer<WsMainWindowController> m_mainWindowController;
    std::weak_ptr<WsAbstractNode> m_currentNode;
    QPointer<QObject> m_currentObject;  // the controller of the pane with the focus
    std::weak_ptr<DfPlugIn> m_currentPlugin;
    QString m_shownSetting;  // path of its setting when it was last shown
    bool m_needsFullReload = false;
    bool m_ignoresUpdate = false;
    WsBrowserControllerDelegate* m_delegate = nullptr;
    QList<LooperChannel> m_looperChannelsList;
    QStringList m_plugInNames;  // of the same node, in the order of strips and slots

    std::unique_ptr<QMenu> m_browserParameterMappingMenu;
    std::unique_ptr<QMenu> m_browserChannelStripMenu;
    std::unique_ptr<QMenu> m_browserPatchMenu;
    QMenu* m_currentMenu = nullptr;
    QString m_findText;

    std::vector<Observation> m_observations;
    std::vector<Observation> m_nodeObservations;
};
