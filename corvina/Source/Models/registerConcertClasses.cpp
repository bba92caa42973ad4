/*
 * Tells the class registry which classes archives of a concert can contain, under which names, and
 * how they derive from each other. Engines, identities and dictionaries come first, then channels,
 * nodes and mappings. Former names and value classes follow at the end. Nothing is returned: the
 * effect is in the registry, which has to be filled before archives with these classes are read.
 */
#include "corvina/Source/Models/registerConcertClasses.h"

#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Engine/WsTuningEngine.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBypassParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsLevelParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNameMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNumberMapping.h"
#include "corvina/Source/Mappings/Lists/WsConcertListMapping.h"
#include "corvina/Source/Mappings/Lists/WsLoopRegionListMapping.h"
#include "corvina/Source/Mappings/Lists/WsLooperDataMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsKeyboardParameterMapping.h"
#include "corvina/Source/Mappings/WsNoParameterMapping.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Mappings/WsSameAsInputMIDIParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"
#include "corvina/Source/Mixer/Models/WsGraphPoint.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Archives/WsExternalObjectReference.h"
#include "corvina/Source/Models/Dictionaries/WsPluginHierarchicalDictionary.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "platform/model/archives/ClassRegistry.h"

// Each class must be registered after its base class.
void registerConcertClasses()
{
    // The first template argument is the class, the second its direct base; without a second one,
    // no base is recorded. The text is the name by which the registry knows the class. If a class
    // gets a new name, add the old one with addFormerName() below, so that existing archives can
    // still be read.
    registerClass<WsExternalObjectReference>("WsExternalObjectReference");
    registerClass<WsHardwareSetup>("WsHardwareSetup");
    registerClass<WsIdentity>("WsIdentity");
    registerClass<WsMaskedDictionary>("WsMaskedDictionary");
    // The middle of a chain: it needs WsMaskedDictionary from the line above, and is itself the
    // base of the plug-in and reversing dictionaries further down. Moving it below them would
    // break the order.
    registerClass<WsHierarchicalDictionary, WsMaskedDictionary>("WsHierarchicalDictionary");
    registerClass<WsNodeEngine>("WsNodeEngine");
    registerClass<WsFolderEngine, WsNodeEngine>("WsFolderEngine");
    registerClass<WsLayoutProxyEngine, WsNodeEngine>("WsLayoutProxyEngine");
    registerClass<WsPluginHierarchicalDictionary, WsHierarchicalDictionary>("WsPluginHierarchicalDictionary");
    registerClass<WsPluginIdentity, WsIdentity>("WsPluginIdentity");
    registerClass<WsReversingHierarchicalDictionary, WsHierarchicalDictionary>("WsReversingHierarchicalDictionary");
    registerClass<WsTuningEngine>("WsTuningEngine");

    registerClass<WsChannelID>("WsChannelID");
    registerClass<WsKeyboardLayer>("WsKeyboardLayer");
    // The common base of the two kinds of channel. An alias is a sibling of the concrete channel
    // and not derived from it, so code that expects a WsConcreteChannel doesn't get an alias.
    registerClass<WsAbstractChannel>("WsAbstractChannel");
    registerClass<WsConcreteChannel, WsAbstractChannel>("WsConcreteChannel");
    registerClass<WsChannelAlias, WsAbstractChannel>("WsChannelAlias");
    registerClass<WsMixerModel>("WsMixerModel");

    registerClass<WsAbstractNode>("WsAbstractNode");
    registerClass<WsPatch, WsAbstractNode>("WsPatch");
    registerClass<WsLayoutProxy, WsAbstractNode>("WsLayoutProxy");
    // Patches and layout proxies derive from the node directly, but sets and the concert through
    // this class, which therefore has to stand between the node and them.
    registerClass<WsAbstractFolder, WsAbstractNode>("WsAbstractFolder");
    registerClass<WsSet, WsAbstractFolder>("WsSet");
    registerClass<WsConcert, WsAbstractFolder>("WsConcert", 1);

    registerClass<WsMapping>("WsMapping");
    // Derives from WsMapping directly, in spite of its name, and isn't one of the
    // WsMIDIParameterMapping classes below.
    registerClass<WsSameAsInputMIDIParameterMapping, WsMapping>("WsSameAsInputMIDIParameterMapping");
    registerClass<WsParameterMapping, WsMapping>("WsParameterMapping");
    registerClass<WsActionParameterMapping, WsParameterMapping>("WsActionParameterMapping");
    // The base of the keyboard, empty, pass-through and translating mappings that follow.
    registerClass<WsMIDIParameterMapping, WsParameterMapping>("WsMIDIParameterMapping");
    registerClass<WsKeyboardParameterMapping, WsMIDIParameterMapping>("WsKeyboardParameterMapping");
    registerClass<WsNoParameterMapping, WsMIDIParameterMapping>("WsNoParameterMapping");
    registerClass<WsPassThroughParameterMapping, WsMIDIParameterMapping>("WsPassThroughParameterMapping");
    // The longest chain in this group, four steps below WsMapping: by way of WsParameterMapping,
    // WsMIDIParameterMapping and WsPassThroughParameterMapping. All of these must be registered by
    // now.
    registerClass<WsAutoAssociateParameterMapping, WsPassThroughParameterMapping>("WsAutoAssociateParameterMapping");
    registerClass<WsTranslatingMIDIParameterMapping, WsMIDIParameterMapping>("WsTranslatingMIDIParameterMapping");

    // Mappings to channels branch off at WsParameterMapping. That includes
    // WsDirectToChannelMIDIParameterMapping, which isn't a WsMIDIParameterMapping either.
    registerClass<WsAbstractChannelParameterMapping, WsParameterMapping>("WsAbstractChannelParameterMapping", 1);
    registerClass<WsBaseplateParameterMapping, WsAbstractChannelParameterMapping>("WsBaseplateParameterMapping", 1);
    registerClass<WsLevelParameterMapping, WsAbstractChannelParameterMapping>("WsLevelParameterMapping");
    registerClass<WsDirectToChannelMIDIParameterMapping, WsAbstractChannelParameterMapping>(
        "WsDirectToChannelMIDIParameterMapping");
    // The base of the mappings for bypass and for the names and numbers of presets, so it comes
    // before these three.
    registerClass<WsPlugInParameterMapping, WsAbstractChannelParameterMapping>("WsPlugInParameterMapping");
    registerClass<WsBypassParameterMapping, WsPlugInParameterMapping>("WsBypassParameterMapping");
    registerClass<WsPlugInPresetNameMapping, WsPlugInParameterMapping>("WsPlugInPresetNameMapping");
    registerClass<WsPlugInPresetNumberMapping, WsPlugInParameterMapping>("WsPlugInPresetNumberMapping");
    // The mappings of lists start again at WsMapping and have no parameter mapping above them.
    registerClass<WsConcertListMapping, WsMapping>("WsConcertListMapping");
    registerClass<WsLoopRegionListMapping, WsMapping>("WsLoopRegionListMapping");
    registerClass<WsLooperDataMapping, WsMapping>("WsLooperDataMapping");
    // Each mutable class derives from the class of the same name without "Mutable", so these come
    // after all of those.
    registerClass<WsMutableBaseplateParameterMapping, WsBaseplateParameterMapping>(
        "WsMutableBaseplateParameterMapping");
    registerClass<WsMutableLevelParameterMapping, WsLevelParameterMapping>("WsMutableLevelParameterMapping");
    registerClass<WsMutableDirectToChannelMIDIParameterMapping, WsDirectToChannelMIDIParameterMapping>(
        "WsMutableDirectToChannelMIDIParameterMapping");
    registerClass<WsMutablePlugInParameterMapping, WsPlugInParameterMapping>("WsMutablePlugInParameterMapping");
    // Its base is the bypass mapping, not WsMutablePlugInParameterMapping. The mutable classes
    // don't form a hierarchy of their own.
    registerClass<WsMutableBypassParameterMapping, WsBypassParameterMapping>("WsMutableBypassParameterMapping");
    registerClass<WsMutableLoopRegionListMapping, WsLoopRegionListMapping>("WsMutableLoopRegionListMapping");
    registerClass<WsMutableLooperDataMapping, WsLooperDataMapping>("WsMutableLooperDataMapping");

    // Class names in older archives. Register them after the classes that replace them.
    ClassRegistry::addFormerName("WsChannel", "WsConcreteChannel");
    // The first name is the one found in the archive, the second the class that is created for it.
    // That class must already be registered under exactly this text.
    ClassRegistry::addFormerName("WsChannelParameterMapping", "WsBaseplateParameterMapping");

    // Value classes have a registration function of their own and name no base, not even
    // WsMutableController, so their order doesn't depend on one.
    registerValueClass<WsController>("WsController");
    registerValueClass<WsGraphPoint>("WsGraphPoint");
    registerValueClass<WsMutableController>("WsMutableController");
}
