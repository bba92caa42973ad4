/*
 * Gathers the output of system tools, the preferences, the plug-in cache and version data in a
 * temporary folder, packs that folder with tar and hands the archive to replaceChosenFile(). The
 * tools come first and share one deadline; tar gets a fresh one. A tool that fails only leaves its
 * part empty or short, whereas a failed write of the preferences or versions, a failed tar or a
 * failed replacement ends in an error code, which createSupportProfile() shows to the user. While
 * tools run, finish() keeps an event loop going, so the progress bar is still drawn.
 */
#include "corvina/Source/Controllers/Support/SupportProfile.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDeadlineTimer>
#include <QDir>
#include <QEventLoop>
#include <QFile>
#include <QProcess>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <QTimer>
#include <list>

#include "corvina/Source/Controllers/Document/presentError.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Models/DocumentError.h"
#include "frameworks/KxAudioUnitSupport/PlugInScanner.h"
#include "frameworks/KxCore/ui/ProgressBarManager.h"
#include "frameworks/Tessel/theme.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/ui/FilePanels.h"

namespace {

constexpr std::chrono::seconds kLongestWait(30);

QString timeStamp() { return QDateTime::currentDateTime().toString("yyyyMMdd_HHmmss"); }

// Starts the tool without a shell.
void start(QProcess& tool, const QStringList& command)
{
    // With an empty input, a tool that reads from it gets an end of file at once instead of
    // waiting until the deadline.
    tool.setStandardInputFile(QProcess::nullDevice());
    tool.setStandardErrorFile(QProcess::nullDevice());
    // The first entry is the program and the others are its arguments, passed on as they are, so
    // folders with spaces need no quoting. The list must not be empty.
    tool.start(command.first(), command.mid(1));
}

// Waits for the tool, while windows continue to be drawn. Kills it at the deadline. Returns whether it has succeeded.
bool finish(QProcess& tool, const QDeadlineTimer& deadline)
{
    // A tool that has ended already sends no further change of state, so the loop would wait for
    // the timer in vain.
    if (tool.state() != QProcess::NotRunning) {
        QEventLoop loop;
        QObject::connect(&tool, &QProcess::stateChanged, &loop, [&loop](auto state) {
            if (state == QProcess::NotRunning)
                loop.quit();
        });
        // A deadline that has passed gives 0, so the loop ends almost at once and a tool that
        // still runs is killed below. If the tool ends first, the pending timer call is dropped
        // together with the loop, its receiver.
        QTimer::singleShot(std::chrono::milliseconds(deadline.remainingTime()), &loop, &QEventLoop::quit);
        // Clicks and keys are held back, not lost. Otherwise they could start another command in
        // the middle of this one.
        loop.exec(QEventLoop::ExcludeUserInputEvents);
    }
    if (tool.state() != QProcess::NotRunning) {
        tool.kill();
        tool.waitForFinished(1000);
    }
    // A program that is not installed leaves the exit status and exit code at their initial
    // values, which look like success. Only error() tells the difference.
    return tool.error() == QProcess::UnknownError && tool.exitStatus() == QProcess::NormalExit && tool.exitCode() == 0;
}

bool write(const QString& path, const QByteArray& data)
{
    QFile file(path);
    // Flushing makes a full disk show up here as a failure; closing the file would not report it.
    return file.open(QIODevice::WriteOnly | QIODevice::Append) && file.write(data) == data.size() && file.flush();
}

// Appends the command and its output.
void WsAppendCommandOutputToProfile(
    const QStringList& command, const QString& folder, const QString& fileName, const QDeadlineTimer& deadline)
{
    const auto path = folder + '/' + fileName;
    // This is written and closed before the tool opens the same file, and the tool has ended
    // before the empty line follows. So the parts stay in order when several commands share one
    // file.
    write(path, "#\n# " + command.join(' ').toUtf8() + "\n#\n");
    QProcess tool;
    tool.setStandardOutputFile(path, QIODevice::Append);
    start(tool, command);
    finish(tool, deadline);
    write(path, "\n");
}

// Runs all tools at once, so that one that hangs does not delay the others.
void writeSnapshots(const QString& folder, const QDeadlineTimer& deadline)
{
    const struct {
        QString file;
        QStringList command;
    } snapshots[] {
        {"system_profile.spx", {"lshw", "-quiet", "-sanitize", "-xml"}},
        {"crashes.txt", {"coredumpctl", "info", "--no-pager", "corvina"}},
        // Only entries of this program and of the sound system: other programs' logs are private.
        {"logs.txt",
            {"journalctl", "--no-pager", "--quiet", "--boot", "--lines=10000", "_TRANSPORT=kernel", "+",
                "_COMM=corvina", "+", "_COMM=jackd", "+", "_COMM=jackdbus", "+", "_COMM=pipewire"}},
        {"df.txt", {"df", "--local"}},  // --local: a network server that is gone would never respond
        {"top.txt", {"top", "-b", "-n1"}},
        // Only names of programs, as arguments can contain passwords.
        {"ps.txt", {"ps", "-eo", "uid,pid,ppid,pri,ni,vsz,rss,wchan:20,stat,tty,time,comm"}},
        {"lsof.txt", {"lsof", "-n", "-P"}},
    };
    // A QProcess can be neither copied nor moved, and a list leaves its elements where they are.
    std::list<QProcess> tools;
    for (const auto& [file, command] : snapshots) {
        tools.emplace_back().setStandardOutputFile(folder + '/' + file);
        start(tools.back(), command);
    }
    // This relies on lshw being the first entry of the table. If it fails, lscpu takes over the
    // same process object and overwrites the same output file, within what is left of the
    // deadline.
    if (!finish(tools.front(), deadline)) {
        start(tools.front(), {"lscpu"});
        finish(tools.front(), deadline);
    }
    for (auto& tool : tools)
        finish(tool, deadline);
}

// Returns false if the disk is full.
bool writeFiles(const QString& folder)
{
    QVariantMap preferences;
    for (const auto& key : UserSettings::standard().keysWithPrefix({}))
        preferences[key] = UserSettings::standard().value(key);
    preferences.remove("autosavingWriter");  // a secret: see AutosavedConcerts.cpp
    if (!write(folder + "/com.korvan.corvina.plist", writePropertyList(preferences, PropertyListFormat::Xml)))
        return false;

    const auto cache = lv2::PlugInScanner::cacheFile();
    // The result is not checked: without a cache, the archive simply lacks this file.
    QFile::copy(
        QString::fromStdString(cache.string()), folder + '/' + QString::fromStdString(cache.filename().string()));

    const QVariantMap info {
        {"VersionCredits", WsApplication::versionCreditsString()},
        {"Tessel", QString::number(TesselVersionNumber, 'f', 1)},
        {"Version", QCoreApplication::applicationVersion()},
    };
    return write(folder + "/info.txt", writePropertyList(info, PropertyListFormat::Xml));
}

}  // namespace

std::error_code writeSupportProfile(const QString& path)
{
    // Deletes itself with all its contents on every way out of this function.
    const QTemporaryDir temporary;
    const auto name = "ProfileData_" + timeStamp();
    const auto folder = temporary.filePath(name);
    if (!temporary.isValid() || !QDir().mkdir(folder))
        return std::make_error_code(std::errc::no_space_on_device);
    const QDeadlineTimer deadline(kLongestWait);
    writeSnapshots(folder, deadline);
    WsAppendCommandOutputToProfile({"ls", "-al", "/dev/snd/"}, folder, "folders.txt", deadline);
    for (const auto& plugIns : lv2::PlugInScanner::folders())
        WsAppendCommandOutputToProfile(
            {"ls", "-al", QString::fromStdString(plugIns.string())}, folder, "folders.txt", deadline);
    if (!writeFiles(folder))
        return std::make_error_code(std::errc::no_space_on_device);

    // Its output has no file, so QProcess collects the archive in memory while the loop in
    // finish() runs.
    QProcess archiver;
    start(archiver, {"tar", "-cz", "-C", temporary.path(), name});
    if (!finish(archiver, QDeadlineTimer(kLongestWait)))
        return std::make_error_code(std::errc::io_error);
    const auto archive = archiver.readAllStandardOutput();
    return replaceChosenFile(
        path.toStdString(), std::string_view(archive.constData(), size_t(archive.size())), NewFile::OnlyForThisUser);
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
    const auto problem = writeSupportProfile(path);
    progress.hideWindow();
    progress.removeProgressBar(bar);
    if (problem)
        presentError({tr("The support profile could not be created."), QString::fromStdString(problem.message())});
}
