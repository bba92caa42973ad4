// The user's scripts: files in Lua whose functions the program calls when something happens. They block the main thread
// while they run, which has an end, but never the sound. Main thread only.
//
//     runCallbackScript("launch.scpt");
//     runEventScript("changePatch.scpt", document);
//     const auto result = korvanScript::executeHandlerWithName("action", path, {{"value", 64}});
//     if (!result.error.isEmpty())
//         korvanScript::showError(result.error);
#pragma once

#include <QString>
#include <QVariant>
#include <functional>

class WsDocument;

namespace korvanScript {

struct Result {
    QVariant value;  // invalid when the handler has returned nothing
    QString error;   // empty when it has run to its end
};

// Calls a function of the script with one argument, or without when that is invalid. It may be written in small letters.
Result executeHandlerWithName(const QString& name, const QString& path, const QVariant& argument = {});

// Runs the script's text and nothing more.
Result run(const QString& path);

// Whether the script may run. One that has come with somebody's concert needs the user's consent, which is asked for
// once for each concert and content. A yes is kept for good, a no until the program ends.
bool isAllowed(const QString& path, const WsDocument* document);

// Asks for the consent to all scripts that the concert has for its events. Call it when the concert has opened: no
// question comes when the events do, on stage or at the end of the session.
void askForEventScripts(const WsDocument& document);

// What every script of a concert is told: the names of patch, set and concert.
QVariantMap whatIsPlayed(const WsDocument& document);

// Also logs it, and does no more while another one is on the screen: a knob that is turned runs its script many times.
// Returns at once while a concert is performed.
void showError(const QString& error);

}  // namespace korvanScript

// Call the function "action" of the script of that name in the support folder "Corvina Callbacks", if there is one, and
// show the user what fails. `willRun` is told just before. For an event of a concert, that can have a script of its own,
// which is told what is played; in full screen its failures are only logged.
void runCallbackScript(const QString& fileName, const std::function<void()>& willRun = {});
void runEventScript(const QString& fileName, const WsDocument& document);
