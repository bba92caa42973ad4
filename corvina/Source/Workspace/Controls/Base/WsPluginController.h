// The inspector of a screen control: the control's values by name, and the forms that show them. Every control has an
// inspector, so it must be small: it creates its forms only when they are to be shown. This base class has no forms.
//
//     std::unique_ptr<QWidget> WsPKnobController::newLayoutView()
//     {
//         auto form = newForm();
//         form->text(tr("Name:"), "name");
//         return form;
//     }
//
// A derived class declares its keys as Q_PROPERTYs; a reload announces all of them. Forms keep the inspector alive.
// After its control is gone, every key reads as an invalid value, and writes are ignored. Main thread.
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
    Q_PROPERTY(bool isOverrideParentShown READ isOverrideParentShown)
    Q_PROPERTY(bool parametersActive READ parametersActive)
    Q_PROPERTY(QString overrideSettingText READ overrideSettingText)
    Q_PROPERTY(QString overrideSettingTooltip READ overrideSettingTooltip)
    Q_PROPERTY(QString overrideParentTooltip READ overrideParentTooltip)
    Q_DECLARE_TR_FUNCTIONS(WsPluginController)
public:
    // The views of edit mode, each shown in a tab. All mappings of a control share one view, which shows the current
    // mapping.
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

    // Null after the control has left the stage.
    WsPluginFactory* plugin() const { return m_plugin; }
    void setPlugin(WsPluginFactory* plugin) { m_plugin = plugin; }
    // Null without a control.
    WsDocument* document() const;
    std::shared_ptr<WsHardwareSetup> hardwareSetup() const;

    // ---- The panes -------------------------------------------------------------------------------------------------

    // Create the inspector for layout mode and for edit mode; null or empty if this kind of control has none. The views
    // follow the control until destroyViews().
    std::unique_ptr<QWidget> layoutInspectorView();
    Views editInspectorViews();
    // Call this before deleting the views. A second call does nothing. Does not change mode().
    void destroyViews();
    Mode mode() const { return m_mode; }
    void setMode(Mode mode) { m_mode = mode; }

    // Call these before and after all values change. change() does so around a call of the control's setter.
    virtual void willReloadValues();
    virtual void didReloadValues();
    void reloadValues();

    // ---- The values ------------------------------------------------------------------------------------------------

    bool isInEditState() const;

    // The controller that the control is assigned to. Without one, the port is "all" and the channel -1.
    std::optional<WsController> controller() const;
    bool hasController() const { return controller().has_value(); }
    WsMIDIPortReference midiPort() const;
    int midiChannel() const;

    // A set or patch can override the settings that it inherits for the control. If there are inherited settings and it
    // does not override them, its own settings cannot be edited.
    bool isCurrentNodeConcert() const;
    bool overrideParent() const;
    void setOverrideParent(bool overrides);
    bool isOverrideParentEnabled() const;
    bool isOverrideParentShown() const;
    virtual bool parametersActive() const;
    QString overrideSettingText() const;
    QString overrideSettingTooltip() const;
    QString overrideParentTooltip() const;

    // ---- For inspectors of mappings, and those that learn ----------------------------------------------------------

    // -1 if there is none.
    virtual int currentMappingIndex() const { return 0; }
    virtual void setCurrentMappingIndex(int /*index*/) {}
    virtual bool mappingIsSelected() const { return false; }
    virtual bool isLearning() const { return false; }
    // Called in layout mode, when learn mode has identified the hardware control that the user moves.
    virtual void handleLearnedEventNotification(const WsController& /*learned*/) {}

protected:
    virtual std::unique_ptr<QWidget> newLayoutView();
    virtual Views newEditViews();
    // Helpers for the functions above: an empty form that will show this inspector's keys, and the row with which a
    // node overrides inherited settings.
    std::unique_ptr<Form> newForm();
    static void addOverrideRow(Form& form);

    // Called after the views were created, and before they are destroyed. Overrides must call the base class.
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
    // The main window's learn controller; null while the concert has no window.
    WsLearnController* learnController() const;
    // Keeps the observation alive until destroyViews().
    void observeWhileAwake(Observation observation) { m_observations.push_back(std::move(observation)); }

    // The node that is edited, and the one above it whose settings it would inherit. Both can be null.
    std::shared_ptr<WsAbstractNode> currentNode() const;
    std::shared_ptr<WsAbstractNode> nodeInEffect() const;
    // The title of the checkbox with which a patch or set overrides the settings of that node.
    static QString titleOfOverride(const WsAbstractNode* overridden);

    // Called before another node is played, when the controls have already taken its settings.
    virtual void startingNodeChange() {}
    virtual void finishedNodeChange() { reloadValues(); }

private:
    void fillNewForms();
    void observeNodeChanges();

    WsPluginFactory* m_plugin;
    Mode m_mode = Mode::None;
    bool m_awokeUIInspector = false;
    bool m_awokeParameterInspector = false;
    std::vector<Observation> m_observations;
    std::vector<Form*> m_newForms;
};
