/*
 * Supplies a screen control's inspector with the values that its forms show, and runs the change
 * from one set of panes to the next. A derived class builds its forms with newForm();
 * layoutInspectorView() and editInspectorViews() connect them to this object, end the previous
 * panes and start to follow node changes. The getters hold no copies but ask the control, the
 * current node or the hardware setup at each call, so a change reaches the forms through
 * willReloadValues() and didReloadValues().
 */
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"

#include <QMetaProperty>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/base/Log.h"
#include "platform/ui/Form.h"

WsPluginController::~WsPluginController()
{
    // From a destructor the virtual destroy hooks no longer reach a derived class, so
    // destroyViews() has to come earlier. A flag that is still set is merely logged.
    if (isAwake())
        logText("UI UIInspector was not destroyed before dealloc.");
}

QVariant WsPluginController::valueForKey(const QString& key) const
{
    return m_plugin ? Observable::valueForKey(key) : QVariant();
}

bool WsPluginController::setValueForKey(const QVariant& value, const QString& key)
{
    // Stopping the write here lets a setter such as setOverrideParent() use m_plugin without a
    // check of its own.
    return m_plugin && Observable::setValueForKey(value, key);
}

WsDocument* WsPluginController::document() const
{
    return m_plugin ? m_plugin->workspaceManager().document() : nullptr;
}

WsLearnController* WsPluginController::learnController() const
{
    const auto* window = document() ? document()->mainWindowController() : nullptr;
    return window ? &window->learnController() : nullptr;
}

std::shared_ptr<WsHardwareSetup> WsPluginController::hardwareSetup() const
{
    return m_plugin ? m_plugin->workspaceManager().hardwareSetup() : nullptr;
}

// ---- The panes ----

std::unique_ptr<QWidget> WsPluginController::newLayoutView() { return nullptr; }

WsPluginController::Views WsPluginController::newEditViews() { return {}; }

std::unique_ptr<Form> WsPluginController::newForm()
{
    auto form = std::make_unique<Form>();
    // The list borrows the form, which the caller owns. fillNewForms() empties the list before the
    // view is handed out, so the form is connected once and no pointer to it stays behind.
    m_newForms.push_back(form.get());
    return form;
}

// Connects the new forms to this inspector. Call this after their rows were added.
void WsPluginController::fillNewForms()
{
    for (auto* form : std::exchange(m_newForms, {}))
        form->setObject(std::shared_ptr<Observable>(self(this)));
}

void WsPluginController::addOverrideRow(Form& form)
{
    form.checkBox(tr("Override Parent Setting"), "overrideParent")
        .titleFrom("overrideSettingText")
        .toolTipFrom("overrideParentTooltip")
        .enabled("isOverrideParentEnabled")
        .shown("isOverrideParentShown");
}

std::unique_ptr<QWidget> WsPluginController::layoutInspectorView()
{
    auto view = m_plugin ? newLayoutView() : nullptr;
    // Without a new view the old panes stay awake and the mode is unchanged. With one, the old
    // panes must end first: destroyViews() clears the observations, and would also drop those that
    // awakeLayoutInspector() adds.
    if (view) {
        destroyViews();
        m_mode = Mode::Layout;  // some values depend on it
    }
    fillNewForms();
    if (view)
        awakeLayoutInspector();
    return view;
}

WsPluginController::Views WsPluginController::editInspectorViews()
{
    auto views = m_plugin ? newEditViews() : Views();
    // The forms are connected while mode() still has its earlier value. The reloadValues() in
    // awakeEditInspector() makes up for that by announcing the keys again once the mode is Edit.
    fillNewForms();
    if (!views.isEmpty()) {
        destroyViews();
        m_mode = Mode::Edit;
        awakeEditInspector();
    }
    return views;
}

void WsPluginController::awakeLayoutInspector()
{
    m_awokeUIInspector = true;
    observeNodeChanges();
}

void WsPluginController::awakeEditInspector()
{
    m_awokeParameterInspector = true;
    reloadValues();
    observeNodeChanges();
}

void WsPluginController::observeNodeChanges()
{
    auto& center = NotificationCenter::defaultCenter();
    observeWhileAwake(
        center.addObserver(WsCorvinaEngine::currentNodeChangingNotification, [this] { startingNodeChange(); }));
    observeWhileAwake(
        center.addObserver(WsCorvinaEngine::finishedNodeChangeNotification, [this] { finishedNodeChange(); }));
}

void WsPluginController::destroyViews()
{
    // The flags decide which hooks run, and the base versions of the hooks clear them, so a second
    // call finds nothing to end.
    if (m_awokeUIInspector)
        destroyLayoutInspector();
    if (m_awokeParameterInspector)
        destroyEditInspector();
    m_observations.clear();
}

void WsPluginController::willReloadValues()
{
    // propertyCount() includes inherited properties, so if a derived class returns its own meta
    // object from keys(), the keys of this class are announced as well.
    for (int index = 0; index < keys().propertyCount(); ++index)
        willChange(keys().property(index).name());
}

void WsPluginController::didReloadValues()
{
    // Runs backwards so that the announcements nest: for keys A, B, C the order is will A, B, C,
    // then did C, B, A.
    for (int index = keys().propertyCount(); index-- > 0;)
        didChange(keys().property(index).name());
}

void WsPluginController::reloadValues()
{
    willReloadValues();
    didReloadValues();
}

// ---- The values ----

bool WsPluginController::isInEditState() const { return m_plugin && m_plugin->isInEditState(); }

std::optional<WsController> WsPluginController::controller() const
{
    return m_plugin ? hardwareSetup()->uncheckedControllerForPluginIdentity(m_plugin->identity()) : std::nullopt;
}

WsMIDIPortReference WsPluginController::midiPort() const
{
    const auto assigned = controller();
    return assigned ? assigned->port() : WsMIDIPortReference::all();
}

int WsPluginController::midiChannel() const
{
    const auto assigned = controller();
    return assigned ? assigned->channelID() : -1;
}

std::shared_ptr<WsAbstractNode> WsPluginController::currentNode() const
{
    return m_plugin ? document()->currentNode() : nullptr;
}

std::shared_ptr<WsAbstractNode> WsPluginController::nodeInEffect() const
{
    const auto node = currentNode();
    return node ? node->nodeOverridingForObjectType(m_plugin->extendedObjectType()) : nullptr;
}

bool WsPluginController::isCurrentNodeConcert() const
{
    const auto node = currentNode();
    return node && node->isConcert();
}

bool WsPluginController::overrideParent() const
{
    const auto node = currentNode();
    return node && node->overrideParentMappingForIdentity(m_plugin->identity());
}

void WsPluginController::setOverrideParent(bool overrides)
{
    // All keys are announced, as the checkbox also changes parametersActive() and so whether the
    // control's settings can be edited.
    willReloadValues();
    m_plugin->pluginModel()->setOverrideParent(overrides);
    didReloadValues();
}

bool WsPluginController::isOverrideParentEnabled() const
{
    return !isCurrentNodeConcert() && (nodeInEffect() || overrideParent());
}

// A patch or set with nothing to override would have a checkbox without effect, even if it was ticked earlier.
bool WsPluginController::isOverrideParentShown() const { return isCurrentNodeConcert() || nodeInEffect(); }

// For a patch with inherited settings the checkbox is enabled, so the result is false while it is
// unticked and true once it is ticked. At the concert the checkbox is disabled, and the result is
// true whatever overrideParent() returns.
bool WsPluginController::parametersActive() const { return !isOverrideParentEnabled() || overrideParent(); }

QString WsPluginController::titleOfOverride(const WsAbstractNode* overridden)
{
    if (overridden && overridden->isConcert())
        return tr("Override Concert Setting");
    return overridden && overridden->isSet() ? tr("Override Set Setting") : tr("Override Parent Setting");
}

QString WsPluginController::overrideSettingText() const { return titleOfOverride(nodeInEffect().get()); }

QString WsPluginController::overrideSettingTooltip() const
{
    const auto node = nodeInEffect();
    if (node && node->isConcert())
        return tr("This control is configured at the Concert level");
    return node && node->isSet() ? tr("This control is configured at the Set level") : QString();
}

QString WsPluginController::overrideParentTooltip() const
{
    const auto node = currentNode();
    if (node && node->isConcert())
        return tr("The checkbox is unavailable because this is the parent level.");
    if (node && node->isSet())
        return tr("Click to have the settings for this set replace those at the concert level.");
    return tr("Click to have the settings for this patch replace those at the concert or set level.");
}
