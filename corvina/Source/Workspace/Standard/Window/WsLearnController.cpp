/*
 * Runs learn mode, in which the selected screen control is assigned to what the user moves.
 * setLearnModeEnabled() checks the selection, starts listening and watches for events that must
 * end the mode. A touched parameter passes from parameterTouched(), which may swap it for one of
 * an alias, to learnMapping() and on to learn(). There the ties of the control before and after
 * the change are compared, and a step is recorded with the state of the undo manager.
 * abortLearnMode() uses these records to undo what was learned and nothing else.
 */
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"

#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"
#include "corvina/Source/Mappings/WsChannelBasedParameterMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Patchlist/Browser/Targets/TargetRows.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/UI/Views/EscapeKey.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsLearnableObject.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "platform/midi/Midi.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/Alert.h"

namespace {

// Some keyboards send the velocity of a key in two messages, and drum modules the place of a hit with its note. A pedal
// or fader with the same number soon sends several in a row. Foot switches have higher numbers.
bool isOfKey(const WsController& controller)
{
    // Controller 4 on the drum channel counts as part of a hit, while 64, a sustain pedal, is
    // above the limit of 32. Once the evidence for the type is better than a guess, the controller
    // counts as a pedal or fader.
    const bool isOfHit = controller.controllerID() < midi::BankSelectLSB
        && controller.channelID() == UserSettings::standard().intForKey("DefaultMIDIDrumChannel");
    return controller.type() == WsController::Note
        || ((isOfHit || controller.controllerID() == midi::VelocityExtension)
            && controller.learnedType().evidence <= LearnedType::Guessed);
}

// A parameter of another level of the concert can be driven through an alias of its channel. Null when that is not on
// the node either.
std::shared_ptr<WsMapping> mappingAtNode(const std::shared_ptr<WsMapping>& mapping, const WsAbstractNode& node)
{
    // A mapping that is not tied to a channel is usable at any node and passes unchanged.
    const auto* ofChannel = dynamic_cast<const WsChannelBasedParameterMapping*>(mapping.get());
    if (!ofChannel)
        return mapping;
    const auto channel = ofChannel->channel();
    if (channel && channel->parent().get() == &node)
        return mapping;
    // If the channel is gone, no alias matches and the result is null.
    const auto alias = std::ranges::find_if(node.channels(),
        [&](const auto& own) { return own->isAlias() && channel && own->originalChannel() == channel; });
    if (alias == node.channels().end())
        return nullptr;
    // The touched mapping itself stays as it is, and the control gets a copy for the alias.
    return ofChannel->copyForChannel(*alias);
}

}  // namespace

WsLearnController::WsLearnController(WsMainWindowController& windowController) : m_windowController(windowController) {}

WsLearnController::~WsLearnController() = default;

WsDocument& WsLearnController::document() const { return *WsDocument::of(m_windowController.document()); }

// Needs an existing workspace controller. setLearnModeEnabled() checks for one before the mode can
// begin.
WsStandardWorkspaceController& WsLearnController::workspaceController() const
{
    return *m_windowController.standardWorkspaceController();
}

// Asking for the mode does not ensure it: exactly one object must be selected, and its inspector
// must support learning. Otherwise the mode stays off, and the notification that it is disabled is
// posted all the same.
void WsLearnController::setLearnModeEnabled(bool isEnabled)
{
    if (isEnabled == m_learnModeEnabled || !m_windowController.standardWorkspaceController())
        return;
    auto& workspace = workspaceController();
    if (isEnabled)
        workspace.openMappingToLearn();
    // Turning off works with an empty selection. Support then comes out as None, and the same
    // lines that set up the mode clear it.
    const auto selected = isEnabled ? workspace.selectedObjects() : QList<QVariantMap>();
    const auto inspector =
        selected.size() == 1 ? objectIn<WsPluginController>(selected.first()[WsPluginObjectControllerKey]) : nullptr;
    const auto* learnable = dynamic_cast<const WsLearnableObject*>(inspector.get());
    const auto support = learnable ? learnable->canEnableLearnMode() : WsLearnSupport::None;
    m_learnModeEnabled = support != WsLearnSupport::None;
    m_learnedSteps.clear();
    m_learnWarningShown = false;
    // Must exist before observeUndo(), which uses it as the context of its connection. Resetting
    // it therefore ends that connection as well.
    m_escapeKey = m_learnModeEnabled ? std::make_unique<EscapeKey>([this] { abortLearnMode(); }) : nullptr;
    stopListening();
    m_endings.clear();
    if (m_learnModeEnabled) {
        observeEndings();
        observeUndo();
    }
    // With other kinds of support the mode is on, but nothing is listened to from here.
    if (support == WsLearnSupport::ControllerLearns)
        startListening();
    NotificationCenter::defaultCenter().post(
        m_learnModeEnabled ? WsDocument::learnEnabledNotification : WsDocument::learnDisabledNotification,
        &document());
    const auto identity = m_learnModeEnabled ? Key::fromVariant(selected.first()[WsPluginObjectIdentityKey]) : Key();
    workspace.setLearnModeEnabledInPluginIdentity(m_learnModeEnabled, identity);
}

// Another patch would lose its mapping to what the user touches there, and Escape in another concert would undo what
// was learned here.
void WsLearnController::observeEndings()
{
    // parameterTouched() compares the current node with this one, to ignore touches that arrive
    // between a change of patch and its notification.
    m_node = document().currentNode();
    const auto end = [this] { setLearnModeEnabled(false); };
    auto& center = NotificationCenter::defaultCenter();
    m_endings.push_back(center.addObserver(WsDocument::didResignMainNotification, &document(), end));
    if (m_windowController.windowMode() != WsWindowMode::Layout)  // all patches share what is learned there
        m_endings.push_back(
            center.addObserver(WsCorvinaEngine::currentNodeChangingNotification, document().corvinaEngine(), end));
    rememberSharedValues();
}

// Notes the values that the aliases of the node have before the user moves anything, by channel
// and parameter index. Channels that are no aliases leave the inner loop at once, and parameters
// without a value get no entry.
void WsLearnController::rememberSharedValues()
{
    m_sharedValues.clear();
    const auto node = document().currentNode();
    for (const auto& channel : node ? node->channels() : WsChannels())
        for (int32_t index = 0; channel->isAlias() && index < BaseplateParameter::SendMute + sendSlotCount; ++index)
            if (const auto value = PnStripOwnValue(document().pelionDocument(), channel->instID(), index))
                m_sharedValues[{channel->instID(), index}] = *value;
}

// What the user moves to teach a control changes for this patch only. Redo moves the value first, too.
void WsLearnController::keepForOthers(const std::shared_ptr<WsMapping>& mapping, int32_t value)
{
    // Undoing calls this method again, and what it registers then becomes the redo step. The
    // engine gets the value on the first call and on redo, but not while undoing.
    const auto* undo = document().undoManager();
    document().undoManager()->registerUndo(
        this, [mapping, value](WsLearnController& self) { self.keepForOthers(mapping, value); });
    if (!undo->isUndoing())
        document().corvinaEngine()->mappingEngine().keepForOthers(*mapping->parameterMapping(), value);
}

// The way to stop is stored along with the start, so stopListening() need not know which source
// was chosen, even if the window mode has changed since.
void WsLearnController::startListening()
{
    if (m_windowController.windowMode() == WsWindowMode::Layout) {
        const auto manager = document().controllerEventManager();
        manager->setLearnMode(true);
        m_stopListening = [manager] { manager->setLearnMode(false); };
        return;
    }
    m_touchObservation = NotificationCenter::defaultCenter().addObserver(WsCorvinaEngine::parameterTouchedNotification,
        document().corvinaEngine(), [this](const auto& touch) { parameterTouched(touch.mapping); });
    m_stopListening = [this] { m_touchObservation = {}; };
}

void WsLearnController::stopListening()
{
    // The member is emptied before the call, so stopping twice does no harm.
    if (const auto stop = std::exchange(m_stopListening, nullptr))
        stop();
}

void WsLearnController::parameterTouched(const std::shared_ptr<WsMapping>& mapping)
{
    const auto node = document().currentNode();
    const auto* inspector = workspaceController().pluginController();
    const auto identity = workspaceController().activePluginIdentity();
    if (node != m_node.lock())  // has just changed, and the notification follows
        return;
    // Without a node or a selected control there is nothing to assign to. The two kinds named here
    // are not learned.
    if (!mapping || !node || !inspector || identity == Key() || mapping->kind() == WsMapping::Kind::PassThrough
        || mapping->kind() == WsMapping::Kind::DirectToChannelMIDI)
        return;
    const auto learned = mappingAtNode(mapping, *node);
    if (!learned)
        return warnOfDifferentLevel();
    learnMapping(learned);
}

// Requires a current node, which parameterTouched() has checked. The mapping goes to the slot
// chosen in the inspector, or to slot 0 without one.
void WsLearnController::learnMapping(const std::shared_ptr<WsMapping>& mapping)
{
    const auto* inspector = workspaceController().pluginController();
    const auto slot = inspector ? inspector->currentMappingIndex() : 0;
    const auto node = document().currentNode();
    const auto identity = workspaceController().activePluginIdentity();
    learn([&] {
        // Only parameters of these two kinds are looked up among the values noted by
        // rememberSharedValues().
        const bool isOfStrip =
            mapping->kind() == WsMapping::Kind::Baseplate || mapping->kind() == WsMapping::Kind::Bypass;
        const auto parameter = isOfStrip ? mapping->parameterMapping() : nullptr;
        const auto former =
            parameter ? m_sharedValues.find({parameter->destination(), parameter->index()}) : m_sharedValues.end();
        const auto present = node->virtualMappingForPluginIdentityAtIndex(identity, slot);
        // Moving the same parameter again changes no target, so the former value is not handed
        // over a second time.
        if (former != m_sharedValues.end() && !(present && present->isEqual(*mapping)))
            keepForOthers(mapping, former->second);
        setTarget(*node, mapping, slot, identity);
    });
    // Another target of the control may be the same. Then this one stays.
    if (auto* stage = workspaceController().standardWorkspace())
        stage->activePluginPostPluginParameterLearnedNotification(
            {node->virtualMappingForPluginIdentityAtIndex(identity, slot)});
}

void WsLearnController::warnOfDifferentLevel()
{
    // Warns once for each time the mode is turned on. The flag is set before the alert opens, so a
    // touch arriving meanwhile cannot open another.
    if (std::exchange(m_learnWarningShown, true))
        return;
    Alert alert(Alert::Critical, WsMainWindowController::tr("Mappings must be made at the selected level"),
        WsMainWindowController::tr(
            "You are trying to map a screen control to a parameter at a different level. To map to a set-level "
            "parameter, first select the set in the Patch List. To map to a concert-level parameter, first select the "
            "concert icon in the Patch List."));
    alert.setButtons(WsMainWindowController::tr("OK"));
    alert.setDontWarnDefaultsKey("dontWarnAgain_MappingNotPossible", Alert::Default);
    alert.runModal();
}

// ---- What was learned ----

bool WsLearnController::Ties::operator==(const Ties& other) const
{
    // The type is compared separately, so that a controller whose type has just been recognised
    // counts as a change.
    const auto type = [](const Ties& ties) { return ties.controller ? ties.controller->type() : 0; };
    return control == other.control && controller == other.controller && type(*this) == type(other)
        && mappings == other.mappings;
}

WsLearnController::Ties WsLearnController::ties() const
{
    const auto identity = workspaceController().activePluginIdentity();
    const auto node = document().currentNode();
    return {identity, document().hardwareSetup()->uncheckedControllerForPluginIdentity(identity),
        node ? node->parameterMappingsForPluginIdentity(identity) : WsMappings()};
}

// A touched parameter may have begun an undo step of its own just before, in the same event.
void WsLearnController::observeUndo()
{
    const auto* undo = document().undoManager();
    // The lambda carries the last state it saw, so on a change it can store the one before. The
    // queued call clears that again once the event is over. If a step was recorded at state A and
    // a touch of the same fader moves the undo manager to B, learn() finds A here and knows that
    // the fader was moved again.
    connect(undo, &UndoManager::stateChanged, m_escapeKey.get(), [this, undo, state = undo->state()]() mutable {
        m_stateBeforeEvent = std::exchange(state, undo->state());
        QMetaObject::invokeMethod(
            this, [this] { m_stateBeforeEvent.reset(); }, Qt::QueuedConnection);
    });
}

// The undo step may belong to the fader that the user has moved and is still holding. If the user moves the same fader
// again, that step belongs to what was learned, too. A controller whose kind becomes known after it was assigned needs
// no further step.
void WsLearnController::learn(const std::function<void()>& change, const std::optional<WsController>& controller)
{
    auto* undo = document().undoManager();
    // Has to be read before the change, as this is what the result is measured against.
    const auto before = ties();
    // The user may play on while Learn is still on: a key does not replace the pedal or knob that was moved, unless
    // that was undone.
    const bool hasLearnedPedal = !m_learnedSteps.empty() && m_learnedSteps.back().ties.control == before.control
        && before.controller && m_learnedSteps.back().controller == before.controller
        && before.controller->controllerID() >= 0 && !isOfKey(*before.controller);
    // After a sustain pedal was learned, a played note ends here, while another pedal still
    // replaces it. Changes that come without a controller, such as a touched parameter, are not
    // held back.
    if (hasLearnedPedal && controller && isOfKey(*controller))
        return;
    // The same controller is reported again and nothing has changed since its step, neither the
    // ties nor the undo state. What the change still adds then belongs to that step.
    const bool isAssigned = controller && !m_learnedSteps.empty() && m_learnedSteps.back().controller == controller
        && m_learnedSteps.back().ties == before && m_learnedSteps.back().state == undo->state();
    {
        // The braces limit this to the change itself. With a null pointer, registration is left
        // on.
        const UndoRegistrationDisabled disabled(isAssigned ? undo : nullptr);
        change();
    }
    const auto after = ties();
    if (isAssigned && !(after == before))
        document().markAsChanged();  // may have been saved since
    // Outside the event that changed the undo state, m_stateBeforeEvent is empty and equals no
    // recorded state.
    const bool isMovedAgain = !m_learnedSteps.empty() && m_learnedSteps.back().ties == after
        && m_learnedSteps.back().state == m_stateBeforeEvent;
    // The state is read after the change, so it is the one that abortLearnMode() must find in
    // order to undo this step.
    if (!(after == before) || isMovedAgain)
        m_learnedSteps.push_back({undo->state(), controller, after});
}

// Runs a command that would otherwise end learn mode through one of the observed notifications.
// Afterwards the node and its shared values are noted afresh, unless the command itself has turned
// the mode off.
void WsLearnController::goOnAfter(const std::function<void()>& command)
{
    m_endings.clear();
    command();
    if (m_learnModeEnabled)
        observeEndings();
}

void WsLearnController::abortLearnMode()
{
    // Copied, because turning the mode off clears the member.
    const auto learned = m_learnedSteps;
    setLearnModeEnabled(false);
    auto* undo = document().undoManager();
    // Goes back for as long as the undo manager stands exactly where a step left it. With steps at
    // A and then B, undoing B leads to A, and the first step can follow. If the user has done
    // something else since B, the states differ and nothing is undone.
    for (size_t left = learned.size(); left > 0 && undo->state() == learned[left - 1].state; --left) {
        const auto& step = learned[left - 1];
        // The last step is undone in any case. An earlier one follows if it left the same ties or
        // came from the same controller, so an assignment learned before with another controller
        // survives.
        const bool belongsToLast =
            step.ties == learned.back().ties || (step.controller && step.controller == learned.back().controller);
        if (left < learned.size() && !belongsToLast)
            break;
        undo->undo();
    }
}
