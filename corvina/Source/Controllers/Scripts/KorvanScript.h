// Runs the user's scripts: Lua files with functions that the program calls at certain events. A script blocks the main
// thread while it runs, for a limited time, but never the audio. Main thread only.
//
//     runCallbackScript("launch.scpt");
//     runEventScript("changePatch.scpt", document);
//     if (const auto script = korvanScript::allowedScript(path, document)) {
//         const auto result = korvanScript::executeHandlerWithName("action", *script, {{"value", 64}});
//         if (!result.error.isEmpty())
//             korvanScript::showError(result.error);
//     }
#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>
#include <QVariant>
#include <functional>
#include <optional>

class WsAbstractNode;
class WsDocument;

namespace korvanScript {

// The support folder with the scripts that screen controls can run.
inline constexpr const char* actionFolder = "Corvina Scripts";

// A script as it was read. The user consents to this text, whatever happens to the file meanwhile.
struct Script {
    QString name;
    QByteArray text;
    QString error;  // why the file cannot be read; running the script then returns this error
};
Script readScript(const QString& path);

struct Result {
    QVariant value;  // invalid if the function has returned nothing
    QString error;   // empty on success
};

// Calls a function of the script with one argument, or with none if `argument` is invalid. The script may spell the
// name in lower case.
Result executeHandlerWithName(const QString& name, const Script& script, const QVariant& argument = {});

// Executes the script without calling a function.
Result run(const Script& script);

// Reads the script, and returns nullopt if it may not run. Scripts inside a concert need the user's consent, which is
// asked for once per concert and content, and for the scripts of all its actions together. "Yes" is stored permanently,
// "No" until the program ends. During a performance, returns nullopt until the user answers.
std::optional<Script> allowedScript(const QString& path, const WsDocument* document);
// The paths of the scripts that the node's screen controls run.
QStringList scriptsOfActions(const WsAbstractNode& node);
// Call when the concert was saved elsewhere or renamed: the same scripts need no new consent there.
void concertDidMove(const QString& from, const QString& to);

// Asks for consent to all event scripts of the concert. Call this when the concert has opened, so that no question
// appears during a performance or at the end of the session.
void askForEventScripts(const WsDocument& document);

// Information that is passed to every script of a concert: the names of patch, set and concert.
QVariantMap whatIsPlayed(const WsDocument& document);

// Logs the error and shows it, unless another one is visible: turning a knob runs its script many times. Returns at
// once while a concert is performed.
void showError(const QString& error);

}  // namespace korvanScript

// Call the function "action" of the script with that name in the support folder "Corvina Callbacks", if it exists, and
// show errors to the user. `willRun` is called just before. runEventScript() is for events of a concert: the concert
// can have its own script, which gets whatIsPlayed(); in full screen mode, errors are only logged.
void runCallbackScript(const QString& fileName, const std::function<void()>& willRun = {});
void runEventScript(const QString& fileName, const WsDocument& document);
