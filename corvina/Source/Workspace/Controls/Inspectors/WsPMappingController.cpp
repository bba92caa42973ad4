#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"

#include <QVBoxLayout>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Controls/Inspectors/LearnRow.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "platform/ui/Form.h"

std::shared_ptr<WsAbstractNode> WsPMappingController::node() const
{
    return document() ? document()->currentNode() : nullptr;
}

// ---- Mappings ----

WsMappings WsPMappingController::parameterMappings() const
{
    const auto current = node();
    return current ? current->virtualMappingsForPluginIdentity(plugin()->identity()) : WsMappings();
}

bool WsPMappingController::isInDefaultMappingState() const
{
    const auto mappings = parameterMappings();
    return mappings.size() == 1 && mappings.first()->kind() == WsMapping::Kind::None;
}

int WsPMappingController::currentMappingIndex() const
{
    return std::clamp<int>(m_currentMappingIndex, 0, std::max<int>(int(parameterMappings().size()) - 1, 0));
}

void WsPMappingController::setCurrentMappingIndex(int index)
{
    willReloadValues();
    m_currentMappingIndex = index;
    didReloadValues();
}

void WsPMappingController::removeMappingAtIndex(int index)
{
    const auto current = node();
    const auto mapping = parameterMappings().value(index);
    if (!current || !mapping)
        return;
    if (m_currentMappingIndex > index)
        --m_currentMappingIndex;
    const auto identity = plugin()->identity();
    // It leaves an empty slot when the control has had one before.
    const auto count = parameterMappings().size();
    if (mapping->kind() != WsMapping::Kind::None)
        current->removeVirtualMappingAtIndexForPluginIdentity(index, identity);
    if (count > 1 && parameterMappings().size() == count)
        current->deleteVirtualMappingAtIndexForPluginIdentity(index, identity);
}

void WsPMappingController::moveMappingAtIndexToIndex(int from, int to)
{
    const auto current = node();
    if (!current)
        return;
    if (m_currentMappingIndex == from)
        m_currentMappingIndex = to;
    else if (from < m_currentMappingIndex && m_currentMappingIndex <= to)
        --m_currentMappingIndex;
    else if (to <= m_currentMappingIndex && m_currentMappingIndex < from)
        ++m_currentMappingIndex;
    current->moveVirtualMappingAtIndexToIndexForPluginIdentity(from, to, plugin()->identity());
}

QString WsPMappingController::assignmentText() const
{
    const auto assigned = controller();
    if (!assigned || !assigned->isValid())
        return tr("Not assigned");
    return QStringList {assigned->controllerName(), assigned->channelName(), WsMIDIPortDisplayName(assigned->port())}
        .join(", ");
}

QString WsPMappingController::mappingText() const
{
    const auto mapping = parameterMappings().value(currentMappingIndex());
    const auto driving = mapping ? mapping->parameterMapping() : nullptr;
    if (!driving || driving->kind() == WsMapping::Kind::None)
        return tr("Not mapped");
    const auto target = driving->targetName();
    return target.isEmpty() || target == driving->name() ? driving->name() : target + ": " + driving->name();
}

// ---- Learning ----

WsLearnController* WsPMappingController::learnController() const
{
    auto* window = document() ? document()->mainWindowController() : nullptr;
    return window ? &window->learnController() : nullptr;
}

// What a set or patch inherits cannot be learned there.
WsLearnSupport WsPMappingController::canEnableLearnMode() const
{
    return plugin() && parametersActive() ? WsLearnSupport::ControllerLearns : WsLearnSupport::None;
}

bool WsPMappingController::isLearning() const
{
    const auto* learn = learnController();
    return learn && learn->learnModeEnabled();
}

void WsPMappingController::setIsLearning(bool isLearning)
{
    if (auto* learn = learnController())
        learn->setLearnModeEnabled(isLearning);
}

void WsPMappingController::handleLearnedEventNotification(const WsController& learned)
{
    if (plugin())
        plugin()->learnedController(learned);
}

void WsPMappingController::observeLearnMode()
{
    auto& center = NotificationCenter::defaultCenter();
    observeWhileAwake(
        center.addObserver(WsDocument::learnEnabledNotification, document(), [this] { reloadValues(); }));
    observeWhileAwake(
        center.addObserver(WsDocument::learnDisabledNotification, document(), [this] { reloadValues(); }));
}

// ---- The panes ----

std::unique_ptr<QWidget> WsPMappingController::newLayoutView()
{
    auto form = newForm();
    form->title(tr("Hardware Assignment"));
    form->note("assignmentText");
    addLearnRow(*form, "isLearning", tr("Learn the hardware control"));
    return form;
}

WsBrowserController* WsPMappingController::browserController() const
{
    auto* window = document() ? document()->mainWindowController() : nullptr;
    return window ? &window->browserController() : nullptr;
}

std::unique_ptr<QWidget> WsPMappingController::withTargets(std::unique_ptr<QWidget> form, int frame) const
{
    auto* browser = browserController() ? browserController()->browser() : nullptr;
    if (!browser)
        return form;
    auto view = std::make_unique<QWidget>();
    auto* column = new QVBoxLayout(view.get());
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(form.release());
    auto* place = new WsBrowserPlace(*browser, WsBrowser::BackgroundType(frame));
    place->setMinimumHeight(120);
    column->addWidget(place, 1);
    return view;
}

WsPluginController::Views WsPMappingController::newEditViews()
{
    auto attributes = newForm();
    addOverrideRow(*attributes);
    auto mapping = newForm();
    mapping->title(tr("Parameter Mapping"));
    mapping->note("mappingText");
    addLearnRow(*mapping, "isLearning", tr("Learn the parameter"));
    return {.attributes = std::move(attributes), .mapping = withTargets(std::move(mapping), WsBrowser::MappingInspector)};
}

void WsPMappingController::awakeLayoutInspector()
{
    WsPluginController::awakeLayoutInspector();
    observeLearnMode();
    observeWhileAwake(NotificationCenter::defaultCenter().addObserver(
        WsHardwareSetup::assignmentChangedNotification, hardwareSetup(), [this] { reloadValues(); }));
}

void WsPMappingController::awakeEditInspector()
{
    WsPluginController::awakeEditInspector();
    observeLearnMode();
    observeWhileAwake(NotificationCenter::defaultCenter().addObserver(
        WsAbstractNode::effectiveMappingChangedNotification, [this](const auto& change) {
            if (plugin() && change.identity == plugin()->identity())
                reloadValues();
        }));
    m_editInspectorJustOpened = true;
}
