// The commands of the main window for whoever plays.
#include <QAction>

#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNumberMapping.h"
#include "platform/model/NotificationCenter.h"

namespace {

int tagOf(const QObject* sender)
{
    const auto* action = qobject_cast<const QAction*>(sender);
    return action ? action->data().toInt() : -1;
}

}  // namespace

void WsMainWindowController::switchPatch(QObject* sender)
{
    switch (tagOf(sender)) {
    case 0: return concertDocument()->previousPatch(this);
    case 1: return concertDocument()->nextPatch(this);
    }
}

void WsMainWindowController::switchSet(QObject* sender)
{
    switch (tagOf(sender)) {
    case 0: return concertDocument()->previousSet(this);
    case 1: return concertDocument()->nextSet(this);
    }
}

void WsMainWindowController::resetMIDI(QObject*)
{
    const bool isThorough = WsModifierKeysAreDown(Qt::AltModifier);
    concertDocument()->panicWithExternalInstrumentsAllNotesOff(isThorough, isThorough);
    NotificationCenter::defaultCenter().post(userTriggeredPanicNotification, this);
}

void WsMainWindowController::loadPresetThruMapping(const MappingCommand& command)
{
    if (auto* mapping = dynamic_cast<WsPlugInPresetNumberMapping*>(command.mapping.get()))
        mapping->loadPreset();
}
