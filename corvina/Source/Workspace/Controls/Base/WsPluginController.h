// The inspector of a screen control: the control's values by name, and the forms that show them. Each control has one,
// so it is small, and makes its forms only when they are to be shown. This class itself has none.
//
//     std::unique_ptr<QWidget> WsPKnobController::newLayoutView()
//     {
//         auto form = newForm();
//         form->text(tr("Name:"), "name");
//         return form;
//     }
//
// A derived class declares its keys as Q_PROPERTYs; a reload announces all of them. Forms keep the inspector alive:
// after its control has gone, every key reads as none, and takes no value. Main thread.
#pragma once

#include <QCoreApplication>
#include <optional>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/model/observing/Observable.h"
#include "platform/model/values/Object.h"

class Form;
class QWidget;
class WsAbstractNode;
class WsDocument;
class WsHardwareSetup;
class WsLearnController;
class WsPluginFactory;

class WsPluginController : public Object, public Observable {
    Q_GADGET
    Q_PROPERTY(bool isInEditState READ isInEditState)
    Q_PROPERTY(bool hasController READ hasController)
    Q_PROPERTY(int midiChannel READ midiChannel)
    Q_PROPERTY(bool isCurrentNodeConcert READ isCurrentNodeConcert)
    Q_PROPERTY(bool overrideParent READ overrideParent WRITE setOverrideParent)
    Q_PROPERTY(bool isOverrideParentEnabled READ isOverrideParentEnabled)
    Q_PROPERTY(bool parametersActive READ parametersActive)
    Q_PROPERTY(QString overrideSettingText READ overrideSettingText)
    Q_PROPERTY(QString overrideSettingTooltip READ overrideSettingTooltip)
    Q_PROPERTY(QString overrideParentTooltip READ overrideParentTooltip)
    Q_DECLARE_TR_FUNCTIONS(WsPluginController)
public:
    // What edit mode shows, each view in a tab. All mappings of a control share one, which shows the current mapping.
    struct Views {
        std::unique_ptr<QWidget> attributes = {};
        std::unique_ptr<QWidget> mappingTable = {};
        std::unique_ptr<QWidget> mapping = {};
        bool isEmpty() const { return !attributes && !mappingTable && !mapping; }
    };
    // Which inspector was loaded last.
    enum class Mode { None = 0, Layout = 1, Edit = 2 };

    explicit WsPluginController(WsPluginFactory& plugin) : m_plugin(&plugin) {}
    WsPluginController(const WsPluginController&) = delete;
    ~WsPluginController() override;
    const QMetaObject& keys() const override { return staticMetaObject; }
    QVariant valueForKey(const QString& key) const override;
    bool setValueForKey(const QVariant& value, const QString& key) override;

    // The control, which takes itself away when it leaves the stage.
    WsPluginFactory* plugin() const { return m_plugin; }
    void setPlugin(WsPluginFactory* plugin) { m_plugin = plugin; }
    // Null without a control.
    WsDocument* document() const;
    std::shared_ptr<WsHardwareSetup> hardwareSetup() const;

    // ---- The panes -------------------------------------------------------------------------------------------------

    // The inspectors for layout mode and for edit mode; none when this kind of control has none. They follow the
    // control until destroyViews().
    std::unique_ptr<QWidget> layoutInspectorView();
    Views editInspectorViews();
    // For whoever shows them, before it deletes them. A second call does nothing; mode() stays.
    void destroyViews();
    Mode mode() const { return m_mode; }
    void setMode(Mode mode) { m_mode = mode; }

    // Announce that all values change. change() does so around a call of the control's setter.
    virtual void willReloadValues();
    virtual void didReloadValues();
    void reloadValues();

    // ---- The values ------------------------------------------------------------------------------------------------

    bool isInEditState() const;

    // What the control is assigned to. Without it, all ports and channel -1.
    std::optional<WsController> controller() const;
    bool hasController() const { return controller().has_value(); }
    WsMIDIPortReference midiPort() const;
    int midiChannel() const;

    // A set or patch can use its own settings for the control in place of those of a node above it. Where there are
    // such settings and it does not, its own cannot be edited.
    bool isCurrentNodeConcert() const;
    bool overrideParent() const;
    void setOverrideParent(bool overrides);
    bool isOverrideParentEnabled() const;
    virtual bool parametersActive() const;
    QString overrideSettingText() const;
    QString overrideSettingTooltip() const;
    QString overrideParentTooltip() const;

    // ---- For inspectors of mappings, and those that learn ----------------------------------------------------------

    // -1 for none.
    virtual int currentMappingIndex() const { return 0; }
    virtual void setCurrentMappingIndex(int /*index*/) {}
    virtual bool mappingIsSelected() const { return false; }
    virtual bool isLearning() const { return false; }
    // In layout mode the learn mode has found the control that the user moves.
    virtual void handleLearnedEventNotification(const WsController& /*learned*/) {}

protected:
    virtual std::unique_ptr<QWidget> newLayoutView();
    virtual Views newEditViews();
    // For these two: an empty form that will show this inspector's keys, and the row with which a node overrides those above it.
    std::unique_ptr<Form> newForm();
    static void addOverrideRow(Form& form);

    // Called after the views were made, and before they go. A derived class calls its base.
    virtual void awakeLayoutInspector();
    virtual void awakeEditInspector();
    virtual void destroyLayoutInspector() { m_awokeUIInspector = false; }
    virtual void destroyEditInspector() { m_awokeParameterInspector = false; }
    bool isAwake() const { return m_awokeUIInspector || m_awokeParameterInspector; }
    template <typename Control, typename Parameter>
    void change(void (Control::*setter)(Parameter), const std::decay_t<Parameter>& value)
    {
        willReloadValues();
        (static_cast<Control&>(*m_plugin).*setter)(value);
        didReloadValues();
    }
    // That of the main window; null while the control's concert has none.
    WsLearnController* learnController() const;
    // Keeps an observation until destroyViews().
    void observeWhileAwake(Observation observation) { m_observations.push_back(std::move(observation)); }

    // Another node is about to be played; the controls have taken its settings.
    virtual void startingNodeChange() {}
    virtual void finishedNodeChange() { reloadValues(); }

private:
    void fillNewForms();
    void observeNodeChanges();
    std::shared_ptr<WsAbstractNode> currentNode() const;
    std::shared_ptr<WsAbstractNode> nodeInEffect() const;

    WsPluginFactory* m_plugin;
    Mode m_mode = Mode::None;
    bool m_awokeUIInspector = false;
    bool m_awokeParameterInspector = false;
    std::vector<Observation> m_observations;
    std::vector<Form*> m_newForms;
};
