/*
 * Lets the layout be edited with the code of WsAbstractNode, by using the engine's defaults node
 * as the twin. The mapping methods leave the work to the base class and only name the undo step.
 * setPassThroughObjectForPluginIdentity() turns a choice into a mapping and stores it by the same
 * path.
 */
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsNoParameterMapping.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "platform/model/application/UserSettings.h"

void WsLayoutProxy::didEnterDocument()
{
    // Set before the base class runs, so that it finds the defaults node as the twin. The document
    // must have its engine by now, as there is no check for null.
    setEngineNode(document()->corvinaEngine()->defaultsNode());
    WsAbstractNode::didEnterDocument();
}

void WsLayoutProxy::setMappingAtIndexForPluginIdentity(
    const std::shared_ptr<WsMapping>& mapping, qsizetype slot, const Key& identity)
{
    WsAbstractNode::setMappingAtIndexForPluginIdentity(mapping, slot, identity);
    // Set after the base class has done its work, so that this name is the one that stays.
    setActionName(tr("Assign Controller"));
}

void WsLayoutProxy::insertParameterMappingAtVirtualIndexForPluginIdentity(
    const std::shared_ptr<WsMapping>& mapping, qsizetype slot, const Key& identity)
{
    WsAbstractNode::insertParameterMappingAtVirtualIndexForPluginIdentity(mapping, slot, identity);
    setActionName(tr("Assign Controller"));
}

void WsLayoutProxy::removeVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity)
{
    WsAbstractNode::removeVirtualMappingAtIndexForPluginIdentity(slot, identity);
    setActionName(tr("Assign Controller"));
}

void WsLayoutProxy::convertToVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity)
{
    WsAbstractNode::convertToVirtualMappingAtIndexForPluginIdentity(slot, identity);
    setActionName(tr("Assign Controller"));
}

void WsLayoutProxy::willRestoreMappings()
{
    // Sent before the mappings change. Outside a document there is nobody to tell.
    if (document())
        emit document()->layoutWillChange();
}

// Registration is only disabled while screen controls are created with their first mappings, which belong to the step
// that adds the controls, and while devices are assigned, which is repeated whenever the concert is opened.
UndoScope WsLayoutProxy::undoScope() const { return {document(), UndoRule::Register}; }

WsController WsLayoutProxy::defaultController()
{
    // Read at each call: a changed setting holds for controllers made from then on, not for those
    // that exist.
    const int number = UserSettings::standard().intForKey("DefaultMIDIController");
    return WsController(WsMIDIPortReference::all(), 0, number, WsController::Absolute, 0, 7);
}

void WsLayoutProxy::setPassThroughObjectForPluginIdentity(int passThrough, const Key& identity)
{
    const auto setup = document() ? document()->hardwareSetup() : nullptr;
    // Without a document, a hardware setup or an assigned controller, the default controller takes
    // its place.
    const auto assigned = setup ? setup->uncheckedControllerForPluginIdentity(identity) : std::nullopt;
    const auto controller = assigned.value_or(defaultController());
    std::shared_ptr<WsMapping> mapping;
    // DoNotPass stores a mapping too, one without a parameter, rather than leaving the slot empty.
    // Values other than the first two count as keyboards from index 0: 3 gives 0 and 5 gives 2.
    // They must not be below FirstKeyboard, as the unsigned index would wrap around.
    if (passThrough == DoNotPass)
        mapping = WsNoParameterMapping::emptyMapping();
    else if (passThrough == Automatic)
        mapping = make<WsAutoAssociateParameterMapping>(controller);
    else
        mapping = WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
            uint32_t(passThrough - FirstKeyboard), controller);
    // Goes through the override above, which names the undo step.
    setMappingAtIndexForPluginIdentity(mapping, 0, identity);
}
