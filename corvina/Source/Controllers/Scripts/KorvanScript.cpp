/*
 * Decides whether a script may run, runs it within a time budget that it shares with others, and
 * reports what went wrong. A path goes to earlierDecision(), which reads the file once and looks
 * for its fingerprint among those the user has allowed; allowedScript() adds a question when there
 * is none. The text that was judged is handed on and executed, so a file that changes in between
 * has no effect. runEventScript() does not ask, so askForEventScripts() has to come first.
 * Refusals are kept in g_refusedScripts, consent in the user settings.
 */
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"

#include <QCryptographicHash>
#include <QFileInfo>
#include <QSet>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Scripts/ScriptsMenu.h"
#include "corvina/Source/Controllers/Window/StageMessage.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/Scripts/ControllerScripts.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "platform/base/Clock.h"
#include "platform/base/Folders.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/files/LinkedFolders.h"
#include "platform/model/scripting/ScriptInterpreter.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

namespace {

// The same folder name is used inside a concert and inside the support folders.
constexpr const char* callbackFolder = "Corvina Callbacks";
constexpr const char* allowedScriptsKey = "allowedScripts";
// Limits both the stored list and the scripts in one question, so that a single "Run" cannot push
// out part of its own consent.
constexpr qsizetype mostAllowedScripts = 500;
constexpr qsizetype mostNamedScripts = 10;

// Holds fingerprints, not paths: an edited script is a new one and leads to a new question.
QStringList g_refusedScripts;  // until the program ends

QString tr(const char* text) { return QCoreApplication::translate("KorvanScript", text); }

QString errorOf(const ScriptInterpreter& interpreter)
{
    // Callers take an empty error for success, so a failure without a message needs a text of its
    // own.
    return interpreter.error().isEmpty() ? tr("The script has failed.") : interpreter.error();
}

// All scripts are read and run while the window waits. Each call has a limit, but a concert can have thousands of
// controls with a script, and would still keep the window busy for hours. So all together get a share of each half
// minute.
class BusyTime {
public:
    BusyTime() : m_start(microsecondsNow()) {}
    // The time is added on destruction, so early returns and failures count too. Two overlapping
    // objects would count the same time twice, and so would a copy.
    ~BusyTime() { s_spent += microsecondsNow() - m_start; }
    BusyTime(const BusyTime&) = delete;
    BusyTime& operator=(const BusyTime&) = delete;

    bool isLong() const { return microsecondsNow() - m_start > 1'000'000; }
    // Looks at the sum between scripts and does not interrupt one. With 4.9 s spent, another
    // script still starts; if it takes 0.3 s, the sum is 5.2 s, and calls are turned away until 30
    // s have passed since s_begin.
    static bool isOver()
    {
        constexpr uint64_t period = 30'000'000, most = 5'000'000;
        // There is no timer: the first call after the end of a period starts the next one.
        if (microsecondsNow() - s_begin > period)
            beginAnew();
        return s_spent > most;
    }
    static void beginAnew()
    {
        s_begin = microsecondsNow();
        s_spent = 0;
    }
    // Scripts that have exceeded their own limit since a concert was opened.
    static inline QSet<QByteArray> tooSlow;
    static QString text()
    {
        return tr("Scripts have kept the program busy for too long. They can run again in half a minute.");
    }

private:
    static inline uint64_t s_begin = 0, s_spent = 0;
    const uint64_t m_start;
};

// Whether the script belongs to the user, the administrator or the program, and not to a concert or a pack of them,
// which may lie beside the folders for scripts. `place` is its path without links.
bool isUsersOwn(const QString& place)
{
    // These are compared with a path without links, so their own links are resolved below as well.
    QStringList folders {
        QString::fromStdString(resourceFolder().string()), ScriptsMenu::userFolder(), ScriptsMenu::localFolder()};
    for (const auto& support :
        {WsPreferences::userApplicationSupportFolder(), WsPreferences::localApplicationSupportFolder()})
        for (const auto* folder : {callbackFolder, korvanScript::actionFolder, ControllerScripts::folderName})
            folders << support + '/' + folder;
    // The slash after the folder keeps "/a/Scripts2/x" from matching "/a/Scripts". A folder that
    // does not exist has an empty canonical path, and without the check for that, the prefix would
    // be "/" and match any absolute path. A concert stored inside one of the folders still does
    // not count as the user's own.
    return !place.isEmpty() && std::ranges::any_of(folders, [&](const QString& folder) {
        const auto whole = QFileInfo(folder).canonicalFilePath();
        return !whole.isEmpty() && place.startsWith(whole + '/');
    }) && !place.contains(".concert/", Qt::CaseInsensitive);
}

// The concert's own script for an event, or else the general one. Empty for none.
QString pathOfEventScript(const QString& fileName, const WsDocument& document)
{
    const auto own = QString(callbackFolder) + '/' + fileName;
    return !document.filePath().isEmpty() && isFileIn(document.filePath(), own)
        ? document.filePath() + '/' + own
        : WsPreferences::getSupportFileInFolderWithDocument(fileName, callbackFolder, false);
}

// Gives 64 hexadecimal digits for data of any length, so the prefix for a concert has a fixed
// length of 65 with its space.
QString hashOf(const QByteArray& data)
{
    return QString::fromLatin1(QCryptographicHash::hash(data, QCryptographicHash::Sha256).toHex());
}

// The prefix of the fingerprints of all scripts in the concert at that path.
QString fingerprintOfConcert(const QString& path) { return hashOf(path.toUtf8()) + ' '; }

// Identifies the concert and the script's content.
QString fingerprint(const korvanScript::Script& script, const WsDocument* document)
{
    // A null document is treated like a concert without a path.
    return fingerprintOfConcert(document ? document->filePath() : QString()) + hashOf(script.text);
}

QStringList allowedScripts() { return UserSettings::standard().value(allowedScriptsKey).toStringList(); }

void setAllowedScripts(const QStringList& prints)
{
    // New consent is appended, so the oldest is dropped first: of 498 stored and 5 new prints, the
    // first 3 go. The minimum is needed because last() must not be asked for more than the list
    // has.
    UserSettings::standard().setValue(prints.last(std::min(prints.size(), mostAllowedScripts)), allowedScriptsKey);
}

struct Decision {
    korvanScript::Script script;
    bool isAllowed = false;
};

// What was decided earlier. A script that cannot be read is allowed, as running it reports the error.
Decision earlierDecision(const QString& path, const WsDocument* document)
{
    const auto name = QFileInfo(path).fileName();
    // This and the next check come before any access to the file. Both return an error as an
    // allowed script, so that the user sees the reason instead of a question about a text that was
    // not read.
    if (BusyTime::isOver())
        return {{name, {}, BusyTime::text()}, true};
    // Reading from a disk that hangs would block the window.
    if (!doesDiskAnswer(path.toStdString()))
        return {{name, {}, tr("The disk of the script \"%1\" does not answer.").arg(name)}, true};
    const BusyTime time;
    // Reads what the path leads to now, as a link can be exchanged.
    const auto place = placeToRead(path);
    // The path that is read is also the one that isUsersOwn() judges. If it is empty, the original
    // path is read, but then the script does not count as the user's own and needs consent.
    Decision decision {korvanScript::readScript(place.isEmpty() ? path : place)};
    decision.isAllowed = isUsersOwn(place) || !decision.script.error.isEmpty()
        || allowedScripts().contains(fingerprint(decision.script, document));
    return decision;
}

QStringList scriptsOfActionsIn(const WsDocument* document)
{
    QStringList paths;
    const auto concert = document ? document->concert() : nullptr;
    for (const auto& node : concert ? concert->allNodes() : WsNodes())
        paths += korvanScript::scriptsOfActions(*node);
    // Many controls can share one script, which then has to be read just once.
    paths.removeDuplicates();
    return paths;
}

}  // namespace

korvanScript::Script korvanScript::readScript(const QString& path)
{
    const auto name = QFileInfo(path).fileName();
    std::error_code error;
    const auto text = contentsOfFile(path, ScriptInterpreter::longestSource, &error);
    // Either the text or the error is filled in. The error begins with the file name, as it may be
    // shown without further context.
    return text ? Script {name, *text, {}} : Script {name, {}, name + ": " + QString::fromStdString(error.message())};
}

korvanScript::Result korvanScript::executeHandlerWithName(
    const QString& name, const Script& script, const QVariant& argument)
{
    if (!script.error.isEmpty())
        return {{}, script.error};
    if (BusyTime::isOver())
        return {{}, BusyTime::text()};
    // The text is the key, so an edited script can run at once, while a copy under another name is
    // held back too.
    if (BusyTime::tooSlow.contains(script.text))
        return {{}, tr("%1 has taken too long, and does not run again until a concert is opened.").arg(script.name)};
    // Declared before the interpreter and therefore destroyed after it, so that cleaning up counts
    // as well.
    const BusyTime time;
    ScriptInterpreter interpreter;
    const auto fail = [&]() -> Result {
        const auto error = errorOf(interpreter);
        if (time.isLong() && error.endsWith("timeout"))  // a script can also say so itself
            BusyTime::tooSlow.insert(script.text);
        return {{}, error};
    };
    // The functions exist only after the script itself has been executed.
    if (!interpreter.run(script.text, script.name))
        return fail();
    // The exact spelling wins if the script has both.
    const auto function = interpreter.hasFunction(name.toUtf8()) ? name : name.toLower();
    const auto value =
        interpreter.call(function.toUtf8(), argument.isValid() ? QVariantList {argument} : QVariantList());
    return value ? Result {*value, {}} : fail();
}

// Takes no part in BusyTime: such a script is neither held back by the shared limit nor adds to
// it.
korvanScript::Result korvanScript::run(const Script& script)
{
    if (!script.error.isEmpty())
        return {{}, script.error};
    ScriptInterpreter interpreter;
    return {{}, interpreter.run(script.text, script.name) ? QString() : errorOf(interpreter)};
}

QStringList korvanScript::scriptsOfActions(const WsAbstractNode& node)
{
    QStringList paths;
    const auto mappings = node.engineNode()->parameterMappingMap()->objectEnumerator();
    // The string is taken for a path only if the action is a script.
    for (const auto& action : objectsIn<WsActionParameterMapping>(mappings))
        if (const auto path = action->action() == WsAction::Script ? action->stringReference() : QString();
            !path.isEmpty())
            paths.append(path);
    return paths;
}

std::optional<korvanScript::Script> korvanScript::allowedScript(const QString& path, const WsDocument* document)
{
    // May already hold an error instead of a text; it is then returned as allowed, and executing
    // it gives that error.
    auto decision = earlierDecision(path, document);
    if (decision.isAllowed)
        return std::move(decision.script);
    const auto print = fingerprint(decision.script, document);
    if (g_refusedScripts.contains(print))
        return {};
    // One question for all actions of the concert, which can have thousands.
    QStringList prints {print}, names {fileNameInText(path)};
    for (const auto& other : scriptsOfActionsIn(document)) {
        // Scripts beyond the limit are asked about when they are to run.
        if (prints.size() == mostAllowedScripts)
            break;
        const auto [script, isAllowed] = earlierDecision(other, document);
        const auto itsPrint = isAllowed ? QString() : fingerprint(script, document);
        // Two paths with the same content get one entry. This also skips the script that started
        // the question when the loop comes to it.
        if (isAllowed || g_refusedScripts.contains(itsPrint) || prints.contains(itsPrint))
            continue;
        prints.append(itsPrint);
        names.append(fileNameInText(other));
    }
    // Must come before the question, as the answer allows just those prints that it can remove
    // from this list.
    g_refusedScripts += prints;  // also applies while the question is visible
    const auto concert = document ? nameInText(document->displayName()) : QString();
    Alert question(Alert::Warning,
        names.size() == 1 ? tr("The concert \"%1\" wants to run the script \"%2\".").arg(concert, names.first())
                          : tr("The concert \"%1\" wants to run these scripts: %2.")
                                .arg(concert, shortList(names, mostNamedScripts).join(", ")),
        names.size() == 1 ? tr("It is not one of your own scripts. Run it only if you trust whoever made it.")
                          : tr("They are none of your own scripts. Run them only if you trust whoever made them."));
    question.setButtons(tr("Don't Run"), {}, tr("Run"));  // Escape selects "Don't Run"
    // The prints are copied into the handler because it can run after this function has returned.
    // Any answer but "Run" leaves them refused.
    showStageMessage(question, [prints](Alert::Answer answer) {
        QStringList allowed;
        if (answer == Alert::Other)
            std::ranges::copy_if(prints, std::back_inserter(allowed),
                [](const QString& each) { return g_refusedScripts.removeOne(each); });
        if (!allowed.isEmpty())
            setAllowedScripts(allowedScripts() + allowed);
    });
    // If the answer is already there, the settings contain it now. Otherwise the script does not
    // run this time, and a later call finds the consent.
    return allowedScripts().contains(print) ? std::optional(std::move(decision.script)) : std::nullopt;
}

void korvanScript::concertDidMove(const QString& from, const QString& to)
{
    const auto former = fingerprintOfConcert(from), present = fingerprintOfConcert(to);
    const auto withPresent = [&](QStringList prints) {
        // Adds prints and keeps the former ones, so a copy that stays at the old path needs no new
        // consent either. The part after the 65 characters of the prefix identifies the content
        // and is taken over as it is.
        for (const auto& print : QStringList(prints).filter(former))
            prints.append(present + print.sliced(former.size()));
        prints.removeDuplicates();
        return prints;
    };
    g_refusedScripts = withPresent(g_refusedScripts);
    // The settings are written only if something was added.
    if (const auto allowed = allowedScripts(), all = withPresent(allowed); all != allowed)
        setAllowedScripts(all);
}

void korvanScript::askForEventScripts(const WsDocument& document)
{
    // The new concert starts with the full time; otherwise its scripts might not even be read
    // here.
    BusyTime::beginAnew();
    BusyTime::tooSlow.clear();
    // The result is not needed: the call leaves consent or refusal behind, which runEventScript()
    // finds later.
    for (const auto* fileName : {"open.scpt", "changePatch.scpt", "close.scpt"}) {
        if (const auto path = pathOfEventScript(fileName, document); !path.isEmpty())
            allowedScript(path, &document);
    }
}

QVariantMap korvanScript::whatIsPlayed(const WsDocument& document)
{
    const auto node = document.currentNode();
    // The keys are present even without a patch or concert; their values are then empty.
    return {{"patchname", node ? WsPatchListController::titleOf(*node) : QString()},
        {"setname", document.currentSetName()},
        {"concertname", document.concert() ? document.concert()->name() : QString()}};
}

void korvanScript::showError(const QString& error)
{
    static bool isShowing = false;
    logMessage("KorvanScript error: %s", qUtf8Printable(error));
    if (isShowing)
        return;
    // Set before the message appears, as its handler, which clears it, could run before
    // showStageMessage() returns.
    isShowing = true;
    Alert alert(Alert::Critical, tr("KorvanScript error"), error);
    alert.setButtons(tr("Stop"));
    showStageMessage(alert, [](auto) { isShowing = false; });
}

void runCallbackScript(const QString& fileName, const std::function<void()>& willRun)
{
    const auto path = WsPreferences::getSupportFileInFolderWithDocument(fileName, callbackFolder, false);
    if (path.isEmpty())
        return;
    if (willRun)
        willRun();
    const auto result = korvanScript::executeHandlerWithName("action", korvanScript::readScript(path));
    if (!result.error.isEmpty())
        korvanScript::showError(result.error);
}

void runEventScript(const QString& fileName, const WsDocument& document)
{
    const auto path = pathOfEventScript(fileName, document);
    if (path.isEmpty())
        return;
    // Does not ask, so a script that was neither allowed nor refused is skipped silently.
    const auto decision = earlierDecision(path, &document);
    if (!decision.isAllowed)
        return;
    const auto patch = std::dynamic_pointer_cast<WsPatch>(document.currentNode());
    auto event = korvanScript::whatIsPlayed(document);
    // The number is -1 if the patch has no program change, or if the current node is no patch.
    event["programchangenumber"] = patch && patch->hasProgramChange() ? patch->patchChangeNumber() : -1;
    const auto result = korvanScript::executeHandlerWithName("action", decision.script, event);
    if (result.error.isEmpty())
        return;
    const auto* window = document.mainWindowController();
    if (window && window->windowMode() == WsWindowMode::FullScreen)
        logMessage("%s: %s", qUtf8Printable(path), qUtf8Printable(result.error));
    else
        korvanScript::showError(result.error);
}
