/*
 * Enters the classes of the workspace and its controls in the registry of the archives, each under
 * a text equal to its C++ name and, where a second template argument stands, with its base class.
 * Classes of the concert come first, through a function of their own. The containers of the
 * workspace follow, then the models and plugins of the controls, and last a value type. Nothing is
 * returned or kept here, so what a change can break is the order of the lines and the names, by
 * which archives refer to the classes.
 */
#include "corvina/Source/registerClasses.h"

#include "corvina/Source/Models/registerConcertClasses.h"
#include "corvina/Source/Workspace/Controls/Debug/WsPDebugPlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundModel.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPImageModel.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPImagePlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPMeterPlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextModel.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBModel.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityModel.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"
#include "corvina/Source/Workspace/Controls/Mixer/registerMixerClasses.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSModel.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperModel.h"
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/model/archives/ClassRegistry.h"

// A class stands after its base class.
void registerClasses()
{
    // A separate function, because a program that links just the concert's library registers these
    // classes without the workspace, as ConcertAlone does in the tests.
    registerConcertClasses();

    registerClass<WsViewState>("WsViewState");
    registerClass<WsStandardWorkspace>("WsStandardWorkspace");
    registerClass<WsShelfManager>("WsShelfManager");
    registerClass<WsShelf>("WsShelf");
    // The second template argument is the base class. WsShelf is therefore registered in the line
    // above, not below.
    registerClass<WsBackgroundShelf, WsShelf>("WsBackgroundShelf");
    registerClass<WsPluginGroups>("WsPluginGroups");

    // Models and plugins are two separate trees. The models here descend from WsPluginModel, the
    // plugins from WsPluginFactory.
    registerClass<WsPluginModel>("WsPluginModel");
    registerClass<WsPMIDIChannelModel, WsPluginModel>("WsPMIDIChannelModel");
    registerClass<WsPActivityModel, WsPMIDIChannelModel>("WsPActivityModel");
    registerClass<WsPKBModel, WsPMIDIChannelModel>("WsPKBModel");
    // The longest chain on the plugins' side starts here: WsPluginFactory, WsPluginOpenGL,
    // WsPMIDIChannel, then WsPActivityPlugin and WsPKBPlugin. Moving one of the first three down
    // would put a derived class before its base.
    registerClass<WsPluginFactory>("WsPluginFactory");
    registerClass<WsPluginOpenGL, WsPluginFactory>("WsPluginOpenGL");
    registerClass<WsPMIDIChannel, WsPluginOpenGL>("WsPMIDIChannel");
    registerClass<WsPActivityPlugin, WsPMIDIChannel>("WsPActivityPlugin");
    registerClass<WsPDebugPlugin, WsPluginOpenGL>("WsPDebugPlugin");
    registerClass<WsPKBPlugin, WsPMIDIChannel>("WsPKBPlugin");
    // By now the general bases of both trees are registered, so the classes in this call can name
    // them.
    registerMixerControlClasses();
    registerClass<WsPBackgroundModel, WsPluginModel>("WsPBackgroundModel");
    registerClass<WsPBackgroundPlugin, WsPluginOpenGL>("WsPBackgroundPlugin");
    registerClass<WsPSSModel, WsPluginModel>("WsPSSModel");
    registerClass<WsPSSPlugin, WsPluginOpenGL>("WsPSSPlugin");
    registerClass<WsPLooperModel, WsPluginModel>("WsPLooperModel");
    registerClass<WsPLooperPlugin, WsPluginOpenGL>("WsPLooperPlugin");
    // These two are the bases of the image and text controls, so they stay above the four lines
    // that follow.
    registerClass<WsPSDPluginModel, WsPluginModel>("WsPSDPluginModel");
    registerClass<WsPSDPlugin, WsPluginOpenGL>("WsPSDPlugin");
    registerClass<WsPImageModel, WsPSDPluginModel>("WsPImageModel");
    registerClass<WsPImagePlugin, WsPSDPlugin>("WsPImagePlugin");
    registerClass<WsPTextModel, WsPSDPluginModel>("WsPTextModel");
    registerClass<WsPTextPlugin, WsPSDPlugin>("WsPTextPlugin");
    registerClass<WsPMeterPlugin, WsPluginOpenGL>("WsPMeterPlugin");

    registerValueClass<AttributedString>("AttributedString");
}
