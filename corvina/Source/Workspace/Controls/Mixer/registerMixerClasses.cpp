/*
 * Makes the classes of the mixer controls known under their names, in a single function that runs
 * straight through. Each line pairs a type with a string of the same spelling, and most also give
 * a second type. Where that second type belongs to the mixer, its own line comes earlier, so the
 * list runs from general classes to special ones.
 */
#include "corvina/Source/Workspace/Controls/Mixer/registerMixerClasses.h"

#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPGCHKnob.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMLightWheel.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSButton.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSDrawbar.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSDrumPads.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSLevelMeter.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSProgressIndicator.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSPushButton.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSTextParam.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSVUMeter.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSVeskFader.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"

void registerMixerControlClasses()
{
    // The strings are plain literals that the compiler does not compare with the types, so a
    // renamed class leaves its string as it was.
    registerClass<WsPMixerModel, WsPluginModel>("WsPMixerModel");
    registerClass<WsPMixerPlugin, WsPluginOpenGL>("WsPMixerPlugin");
    // Stands before the items below, nearly all of which name it directly or through another
    // class.
    registerClass<WsPMixerItem>("WsPMixerItem");
    registerClass<WsPMSButton, WsPMixerItem>("WsPMSButton");
    registerClass<WsPGCHKnob, WsPMixerItem>("WsPGCHKnob");
    registerClass<WsPMSVeskKnob, WsPGCHKnob>("WsPMSVeskKnob");
    registerClass<WsPMSVeskFader, WsPMixerItem>("WsPMSVeskFader");
    registerClass<WsPMSVeskHFader, WsPMSVeskFader>("WsPMSVeskHFader");
    registerClass<WsPMSLevelMeter, WsPMixerItem>("WsPMSLevelMeter");
    registerClass<WsPMSHLevelMeter, WsPMSLevelMeter>("WsPMSHLevelMeter");
    registerClass<WsPMSVUMeter, WsPMixerItem>("WsPMSVUMeter");
    registerClass<WsPMSProgressIndicator, WsPMixerItem>("WsPMSProgressIndicator");
    registerClass<WsPMSTextParam, WsPMixerItem>("WsPMSTextParam");
    registerClass<WsPMSDrawbar, WsPMixerItem>("WsPMSDrawbar");
    registerClass<WsPMSDrumPads, WsPMixerItem>("WsPMSDrumPads");
    // The wheels, pedals and push buttons below build on this one instead of naming WsPMixerItem
    // themselves.
    registerClass<WsPMShelfItem, WsPMixerItem>("WsPMShelfItem");
    registerClass<WsPMLightWheel, WsPMShelfItem>("WsPMLightWheel");
    registerClass<WsPMSExpressionPedal, WsPMLightWheel>("WsPMSExpressionPedal");
    // Has to stay above the pitch wheel, which names it as its second type.
    registerClass<WsPMSModWheel, WsPMLightWheel>("WsPMSModWheel");
    registerClass<WsPMSPitchWheel, WsPMSModWheel>("WsPMSPitchWheel");
    registerClass<WsPMSPushButton, WsPMShelfItem>("WsPMSPushButton");
    registerClass<WsPMSStompBox, WsPMSPushButton>("WsPMSStompBox");
    registerClass<WsPMSSustainPedal, WsPMSPushButton>("WsPMSSustainPedal");
}
