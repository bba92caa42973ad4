// Writes the concerts, strip settings and grouped controls that come with the program into its folder of resources. The build runs it, so
// that they are always of the form that the program itself writes.
#include <QApplication>
#include <cstdio>

#include "corvina/Source/Controllers/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tools/templates/GroupedControls.h"
#include "corvina/tools/templates/StageKeys.h"
#include "corvina/tools/templates/StripSettings.h"
#include "corvina/tools/templates/TemplateConcert.h"
#include "pelionpro/core/PnApplication.h"
#include "platform/audio/AudioDevices.h"
#include "platform/model/EngineServices.h"

namespace {

void writeKeyboard(const QString& folder)
{
    TemplateConcert concert;
    concert.addKeyboard();
    for (const auto* sound : {"Electric Piano", "Warm Pad"})
        concert.addInstrument(*concert.addPatch(sound, *concert.document.concert()), sound);
    concert.write(folder, {"Starting Points", "Keyboard", "Two sounds and a keyboard, to begin with."});
}

}  // namespace

int main(int argc, char** argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    if (argc != 3) {
        std::fprintf(stderr, "usage: templates FOLDER PICTURES\n");
        return EXIT_FAILURE;
    }
    registerClasses();
    installEngineServices();
    WsPreferences::initialize();
    AudioDevices devices(nullptr);  // plug-ins exist only while the engine plays, if for nobody
    PnApplicationInit({.programName = "templates"});
    const auto folder = QString::fromLocal8Bit(argv[1]);
    TemplateConcert::pictures = QString::fromLocal8Bit(argv[2]);
    writeKeyboard(folder + "/Corvina Concerts");
    writeStageKeys(folder + "/Corvina Concerts");
    writeStripSettings(folder + "/Channel Strip Settings");
    writePlaybackSetting(folder + "/Playback.cst");
    writeGroupedControls(folder + "/Corvina Grouped Controls");
    PnApplicationExit();
    return EXIT_SUCCESS;
}
