#include "corvina/Source/Controllers/Support/SupportProfile.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QProcess>
#include <QStandardPaths>
#include <QTemporaryDir>

#include "corvina/Source/Controllers/DocumentError.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "frameworks/KxAudioUnitSupport/PlugInScanner.h"
#include "frameworks/KxCore/ui/ProgressBarManager.h"
#include "frameworks/Tessel/theme.h"
#include "platform/base/ReplaceFile.h"
#include "platform/model/PropertyList.h"
#include "platform/model/UserSettings.h"
#include "platform/ui/SavePanel.h"

namespace {

constexpr int kLongestRun = 30'000;  // milliseconds

QString timeStamp() { return QDateTime::currentDateTime().toString("yyyyMMdd_HHmmss"); }

// Runs a tool, without a shell. One that hangs is ended. Returns whether it has done its work.
bool run(QProcess& tool, const QStringList& command)
{
    tool.setStandardInputFile(QProcess::nullDevice());
    tool.setStandardErrorFile(QProcess::nullDevice());
    tool.start(command.first(), command.mid(1));
    if (!tool.waitForFinished(kLongestRun))
        tool.kill();
    return tool.state() == QProcess::NotRunning && tool.exitStatus() == QProcess::NormalExit && tool.exitCode() == 0;
}

bool writeOutput(const QStringList& command, const QString& path)
{
    QProcess tool;
    tool.setStandardOutputFile(path);
    return run(tool, command);
}

void write(const QString& path, const QByteArray& data)
{
    QFile file(path);
    if (file.open(QIODevice::WriteOnly | QIODevice::Append))
        file.write(data);
}

// Appends the command and what it tells.
void WsAppendCommandOutputToProfile(const QStringList& command, const QString& folder, const QString& fileName)
{
    const auto path = folder + '/' + fileName;
    write(path, "#\n# " + command.join(' ').toUtf8() + "\n#\n");
    QProcess tool;
    tool.setStandardOutputFile(path, QIODevice::Append);
    run(tool, command);
    write(path, "\n");
}

void writeSnapshots(const QString& folder)
{
    writeOutput({"coredumpctl", "info", "--no-pager", "corvina"}, folder + "/crashes.txt");
    if (!writeOutput({"lshw", "-quiet", "-sanitize", "-xml"}, folder + "/system_profile.spx"))
        writeOutput({"lscpu"}, folder + "/system_profile.spx");
    // Other programs' entries are none of our business.
    writeOutput({"journalctl", "--no-pager", "--quiet", "--boot", "--lines=10000", "_TRANSPORT=kernel", "+",
                    "_COMM=corvina", "+", "_COMM=jackd", "+", "_COMM=jackdbus", "+", "_COMM=pipewire"},
        folder + "/logs.txt");
    writeOutput({"df", "--local"}, folder + "/df.txt");  // a server that is gone would never answer
    writeOutput({"top", "-b", "-n1"}, folder + "/top.txt");
    // The names of programs only: arguments can contain passwords.
    writeOutput({"ps", "-eo", "uid,pid,ppid,pri,ni,vsz,rss,wchan:20,stat,tty,time,comm"}, folder + "/ps.txt");
    writeOutput({"lsof", "-n", "-P"}, folder + "/lsof.txt");
}

void writeFiles(const QString& folder)
{
    QVariantMap preferences;
    for (const auto& key : UserSettings::standard().keysWithPrefix({}))
        preferences[key] = UserSettings::standard().value(key);
    write(folder + "/com.korvan.corvina.plist", writePropertyList(preferences, PropertyListFormat::Xml));

    const auto cache = audiounit::PlugInScanner::cacheFile();
    QFile::copy(
        QString::fromStdString(cache.string()), folder + '/' + QString::fromStdString(cache.filename().string()));

    const QVariantMap info {
        {"VersionCredits", WsApplication::versionCreditsString()},
        {"Tessel", QString::number(TesselVersionNumber, 'f', 1)},
        {"Version", QCoreApplication::applicationVersion()},
    };
    write(folder + "/info.txt", writePropertyList(info, PropertyListFormat::Xml));
}

}  // namespace

std::error_code writeSupportProfile(const QString& path)
{
    const QTemporaryDir temporary;
    const auto name = "ProfileData_" + timeStamp();
    const auto folder = temporary.filePath(name);
    if (!temporary.isValid() || !QDir().mkdir(folder))
        return std::make_error_code(std::errc::no_space_on_device);
    writeSnapshots(folder);
    WsAppendCommandOutputToProfile({"ls", "-al", "/dev/snd/"}, folder, "folders.txt");
    for (const auto& plugIns : audiounit::PlugInScanner::folders())
        WsAppendCommandOutputToProfile({"ls", "-al", QString::fromStdString(plugIns.string())}, folder, "folders.txt");
    writeFiles(folder);

    QProcess archiver;
    if (!run(archiver, {"tar", "-cz", "-C", temporary.path(), name}))
        return std::make_error_code(std::errc::io_error);
    const auto archive = archiver.readAllStandardOutput();
    return replaceFile(path.toStdString(), std::string_view(archive.constData(), size_t(archive.size())));
}

void WsApplication::createSupportProfile(QObject*)
{
    const auto desktop = QStandardPaths::writableLocation(QStandardPaths::DesktopLocation);
    const auto path = askWhereToSaveFile(activeWindow(), tr("Create Support Profile"),
        desktop + '/' + tr("Corvina_SupportProfile_") + timeStamp() + ".tgz", tr("Archives"), "tgz");
    if (path.isEmpty())
        return;
    auto& progress = ProgressBarManager::sharedManager();
    const auto bar = progress.createProgressBar();
    progress.setIndeterminateForProgressBar(true, bar);
    progress.setLabelForProgressBarUpdateWindow(tr("Creating Support Profile..."), bar, true);
    // Lets the windows draw what the panel has covered: they will not for a while.
    QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents, 50);
    const auto problem = writeSupportProfile(path);
    progress.hideWindow();
    progress.removeProgressBar(bar);
    if (problem)
        DocumentError {tr("The support profile could not be created."), QString::fromStdString(problem.message())}
            .present();
}
