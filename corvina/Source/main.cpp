#include <QDir>
#include <QStandardPaths>
#include <QUrl>

#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsDocumentController.h"
#include "corvina/Source/Controllers/WsPreferences.h"
#include "corvina/Source/registerClasses.h"
#include "frameworks/KxCore/core/KxBacktracingException.h"
#include "frameworks/Tessel/theme.h"
#include "platform/model/EngineServices.h"
#include "platform/model/QuitOnSignals.h"
#include "platform/model/SingleProgram.h"
#include "platform/model/UserSettings.h"

namespace {

// The files on the command line, where desktops also put addresses.
QStringList handedFiles()
{
    QStringList files;
    for (const auto& argument : QCoreApplication::arguments().mid(1))
        files.append(QUrl::fromUserInput(argument, QDir::currentPath(), QUrl::AssumeLocalFile).toLocalFile());
    return files;
}

}  // namespace

int main(int argc, char** argv)
{
    KxBacktracingException::install();
    WsApplication application(argc, argv);
    application.setApplicationName("Corvina");

    const auto files = handedFiles();
    const auto settingsFile = QStandardPaths::writableLocation(QStandardPaths::AppConfigLocation) + "/Settings.plist";
    SingleProgram single(settingsFile);
    if (single.handOver(files))
        return 0;

    theme::apply();
    quitOnSignals();
    registerClasses();
    installEngineServices();
    UserSettings::standard().open(settingsFile);
    WsPreferences::initialize();

    WsDocumentController documents;
    WsAppDelegate delegate(documents);
    single.listen([&](const QStringList& more) { delegate.applicationWasStartedAgain(more); });
    QObject::connect(&application, &QCoreApplication::aboutToQuit, &delegate, &WsAppDelegate::applicationWillTerminate);
    QMetaObject::invokeMethod(&delegate, [&] { delegate.launch(files); }, Qt::QueuedConnection);
    const int result = application.exec();
    UserSettings::standard().synchronize();
    return result;
}
