#include <dlfcn.h>
#include <unistd.h>

#include <QDir>
#include <QStandardPaths>
#include <QTimer>
#include <QUrl>
#include <atomic>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <span>
#include <string_view>

#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/EndOfSession.h"
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/registerClasses.h"
#include "frameworks/KxCore/core/KxBacktracingException.h"
#include "frameworks/Tessel/theme.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/application/Picture.h"
#include "platform/model/application/QuitOnSignals.h"
#include "platform/model/application/SingleProgram.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/DiskWork.h"
#include "platform/ui/Alert.h"

namespace {

// The files on the command line, where desktops also put addresses.
QStringList handedFiles()
{
    QStringList files;
    for (const auto& argument : QCoreApplication::arguments().mid(1)) {
        const auto address = QUrl::fromUserInput(argument, QDir::currentPath(), QUrl::AssumeLocalFile);
        files.append(address.isLocalFile() ? address.toLocalFile() : argument);
    }
    return files;
}

constexpr const char* usage = R"(Usage: corvina [CONCERT...]
Play software instruments and effects live on stage. Without a concert, begins a new one.

  -h, --help     show this text and exit
  -v, --version  show the version and exit
)";

// Answers --help and --version, which need no screen. False when neither is asked.
bool answerQuestion(std::span<char*> arguments)
{
    for (const std::string_view argument : arguments) {
        if (argument == "--help" || argument == "-h")
            std::fputs(usage, stdout);
        else if (argument == "--version" || argument == "-v")
            std::puts("Corvina " CORVINA_VERSION);
        else
            continue;
        return true;
    }
    return false;
}

// Whether to go on though an earlier start of the program hangs. The question ends when that one responds or ends.
bool confirmRunningBesideAnother(const SingleProgram& single)
{
    const auto tr = [](const char* text) { return QCoreApplication::translate("main", text); };
    Alert question(Alert::Warning, tr("Corvina is already running, but does not respond."),
        tr("It may still have concerts open. Two programs can overwrite each other's changes, so end the other one first "
           "if you can."));
    question.setButtons(tr("Quit"), {}, tr("Open Anyway"));
    QTimer watch;
    watch.callOnTimeout([&] {
        if (single.hasAnotherMoved())
            question.close();
    });
    watch.start(std::chrono::milliseconds(100));
    return question.runModal() == Alert::Other || single.hasAnotherMoved();
}

std::atomic<bool> g_isRunning = false;  // any thread may lose the display

}  // namespace

// Takes the place of the C library's function, which Qt, Xlib and OpenGL call when the display is lost, as at the end
// of a desktop's session. That would destroy what other threads still use to play and draw. A handler of std::atexit()
// could not prevent it: what was created after it has gone by then, such as OpenGL's compiler.
extern "C" void exit(int code) noexcept
{
    if (g_isRunning)
        _exit(code);
    reinterpret_cast<void (*)(int)>(dlsym(RTLD_NEXT, "exit"))(code);
    std::abort();  // never reached
}

int main(int argc, char** argv)
{
    if (answerQuestion({argv, size_t(argc)}))
        return 0;

    // Windows that plug-ins bring can be embedded in those of an X server only.
    if (std::getenv("DISPLAY"))
        setenv("QT_QPA_PLATFORM", "xcb", 0);
    // Otherwise the first of them turns all panes of the main window into windows, which cover the stage.
    QCoreApplication::setAttribute(Qt::AA_DontCreateNativeWidgetSiblings);

    KxBacktracingException::install();
    WsApplication application(argc, argv);
    const DiskWork::Ending endsWithoutDisksThatHang;
    // Qt has set the user's locale. With its decimal comma, plug-ins, scripts and our own fields would misread "0.5".
    std::setlocale(LC_NUMERIC, "C");
    // In Turkish, "i" is not the small form of "I": "KICK.AIF" would not count as an ".aif" file.
    std::setlocale(LC_CTYPE, "C.UTF-8");
    application.setApplicationName("Corvina");
    application.setApplicationVersion(CORVINA_VERSION);
    application.setDesktopFileName("corvina");
    application.setWindowIcon(Picture::named("Corvina").icon());

    const auto files = handedFiles();
    const auto settingsFile = QStandardPaths::writableLocation(QStandardPaths::AppConfigLocation) + "/Settings.plist";
    SingleProgram single(settingsFile);
    if (single.handOver(files))
        return 0;
    theme::apply();
    // By the time of the answer, the other one may have ended or taken the files.
    if (single.doesAnotherHang()
        && (!confirmRunningBesideAnother(single) || single.handOver(files, std::chrono::milliseconds(100))))
        return 0;
    QDir::setCurrent(QDir::homePath());  // where file panels begin before a folder was chosen

    quitOnSignals(endSession);
    registerClasses();
    installEngineServices();
    UserSettings::standard().open(settingsFile);
    WsPreferences::initialize();

    WsDocumentController documents;
    WsAppDelegate delegate(documents);
    single.listen(std::bind_front(&WsAppDelegate::applicationWasStartedAgain, &delegate));
    QObject::connect(&application, &WsApplication::willQuit, [&] { single.stopListening(); });
    QObject::connect(&application, &QCoreApplication::aboutToQuit, &delegate, &WsAppDelegate::applicationWillTerminate);
    QMetaObject::invokeMethod(&delegate, [&] { delegate.launch(files); }, Qt::QueuedConnection);
    g_isRunning = true;
    const int result = application.exec();
    g_isRunning = false;
    UserSettings::standard().synchronize();
    return result;
}
