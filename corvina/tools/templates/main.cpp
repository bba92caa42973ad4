// Writes the concerts, channel strip settings and grouped controls that are installed with the program into its
// resource folder. The build runs it, so that they are always in the program's current file format. For benchmarks, it
// can write one large concert instead.
#include <QApplication>
#include <QTemporaryDir>
#include <cstdio>

#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tools/templates/Backing.h"
#include "corvina/tools/templates/GroupedControls.h"
#include "corvina/tools/templates/LargeConcert.h"
#include "corvina/tools/templates/StageKeys.h"
#include "corvina/tools/templates/StripSettings.h"
#include "corvina/tools/templates/TemplateConcert.h"
#include "frameworks/KxAudioUnitSupport/PlugInScanner.h"
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnRuntime.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/Clock.h"
#include "platform/base/ReplaceFile.h"
#include "platform/model/application/EngineServices.h"

namespace {

void writeKeyboard(const QString& folder)
{
    TemplateConcert concert;
    concert.addKeyboard();
    concert.document.setCurrentNode(concert.document.concert());
    concert.addButton("Previous", {100.2, 30, 12, 9.5}, WsAction::PreviousPatch, lights::blue);
    concert.addButton("Next", {113.2, 30, 12, 9.5}, WsAction::NextPatch, lights::blue);
    for (const auto* sound : {"Electric Piano", "Warm Pad"})
        concert.addInstrument(*concert.addPatch(sound, *concert.document.concert()), sound);
    concert.write(folder, {"Starting Points", "Keyboard", "An electric piano and a pad, to begin with.", "Two Sounds"});
}

// Finds only the effects that the templates use, as testing all installed plug-ins would take long. Their descriptions
// are installed with the program, so that its first start need not scan them. Does not change the user's own cache.
class Effects {
public:
    Effects()
    {
        for (const std::filesystem::path bundle : {"mda.lv2", "MVerb.lv2"}) {
            for (const auto& folder : lv2::PlugInScanner::folders()) {
                if (exists(folder / bundle)) {
                    m_installed[bundle] = folder / bundle;
                    create_directory_symlink(folder / bundle, m_folder / bundle);
                    break;
                }
            }
        }
        setenv("LV2_PATH", m_folder.c_str(), 1);
        setenv("XDG_CACHE_HOME", m_folder.c_str(), 1);
    }

    void find() const
    {
        PnLv2PlugInsScan();
        while (PnLv2PlugInsAreScanning()) {
            sleepMicroseconds(10'000);
            PnApplicationIdle(nullptr);
        }
        PnApplicationIdle(nullptr);
    }

    void writeListInto(const QString& folder) const
    {
        std::vector<std::shared_ptr<const lv2::Bundle>> found;
        for (const auto& bundle : PnRuntime::shared().lv2PlugIns.scanner.bundles())
            found.push_back(std::make_shared<lv2::Bundle>(asInstalled(*bundle)));
        const auto name = lv2::PlugInScanner::firstCacheFile().filename();
        if (replaceFile(std::filesystem::path(folder.toStdString()) / name, lv2::writeCache(found)))
            qFatal("The list of plug-ins cannot be written.");
    }

private:
    lv2::Bundle asInstalled(lv2::Bundle bundle) const
    {
        const auto place = m_installed.at(bundle.path.filename());
        bundle.path = place;
        for (auto& plugIn : bundle.plugIns)
            plugIn.about.bundle = place;
        for (auto& preset : bundle.presets)
            preset.bundle = place;
        return bundle;
    }

    const QTemporaryDir m_home;
    const std::filesystem::path m_folder = m_home.path().toStdString();
    std::map<std::filesystem::path, std::filesystem::path> m_installed;
};

}  // namespace

int main(int argc, char** argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    const bool isLarge = argc == 4 && argv[1] == std::string("--large");
    if (argc != 3 && !isLarge) {
        std::fprintf(stderr, "usage: templates FOLDER PICTURES, or templates --large CONCERT PATCHES\n");
        return EXIT_FAILURE;
    }
    const Effects effects;
    registerClasses();
    installEngineServices();
    WsPreferences::initialize();
    AudioDevices devices(nullptr);  // plug-ins exist only while the engine runs; a null device is enough
    PnApplicationInit({.programName = "templates"});
    effects.find();
    if (isLarge) {
        writeLargeConcert(QString::fromLocal8Bit(argv[2]), std::atoi(argv[3]));
    } else {
        const auto folder = QString::fromLocal8Bit(argv[1]);
        effects.writeListInto(folder);
        TemplateConcert::pictures = QString::fromLocal8Bit(argv[2]);
        writeKeyboard(folder + "/Corvina Concerts");
        writeStageKeys(folder + "/Corvina Concerts");
        writeBacking(folder + "/Corvina Concerts");
        writeStripSettings(folder + "/Channel Strip Settings");
        writePlaybackSetting(folder + "/Playback.cst");
        writeGroupedControls(folder + "/Corvina Grouped Controls");
    }
    PnApplicationExit();
    return EXIT_SUCCESS;
}
