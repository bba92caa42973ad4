#include <QApplication>
#include <QStandardPaths>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/registerClasses.h"
#include "frameworks/Tessel/theme.h"
#include "platform/model/EngineServices.h"
#include "platform/model/QuitOnSignals.h"
#include "platform/model/UserSettings.h"

int main(int argc, char** argv)
{
    QApplication application(argc, argv);
    application.setApplicationName("Corvina");
    theme::apply();
    quitOnSignals();
    registerClasses();
    installEngineServices();
    UserSettings::standard().open(
        QStandardPaths::writableLocation(QStandardPaths::AppConfigLocation) + "/Settings.plist");

    WsDocument document;
    document.showWindows();
    const int result = application.exec();
    document.close();
    UserSettings::standard().synchronize();
    return result;
}
