/*
 * Turns a text key and its arguments into an alert and decides where it goes: to the installed
 * handler at once, into one of two queues, or to the log. The show functions build the alert with
 * localised() and, unless it is a question or must appear at once, pass it to tell(), which
 * chooses by the runtime's live and idling flags. showPostponedAlerts() works through the queues
 * later. PnStripsThatUse() finds what an alert's subject affects.
 */
#include "pelionpro/core/PnAlert.h"

#include <algorithm>
#include <deque>
#include <filesystem>
#include <utility>

#include "frameworks/KxDSP/SettingsFiles.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/InOneLine.h"
#include "platform/base/Log.h"

namespace {

std::function<bool(const PnAlert&)> s_show;
std::deque<PnAlert> s_postponed;
std::deque<PnAlert> s_ofPerformance;

// Continues after each inserted text, so an argument that itself contains "%@" is not filled in
// again. Places without an argument stay as they are, and surplus arguments are ignored.
std::string filledIn(std::string text, const std::vector<std::string>& arguments)
{
    constexpr std::string_view place = "%@";
    constexpr size_t longestPath = 200;
    size_t at = 0;
    for (const auto& argument : arguments) {
        at = text.find(place, at);
        if (at == std::string::npos)
            break;
        // A quotation mark right before the place marks a name. An argument that begins with a
        // slash then gets the limit for paths set above.
        const bool isName = at > 0 && text[at - 1] == '"';
        const auto shown = !isName      ? inOneLine(argument)
            : argument.starts_with('/') ? nameInText(argument, longestPath)
                                        : nameInText(argument);
        text.replace(at, place.size(), shown);
        at += shown.size();
    }
    return text;
}

PnAlert localised(const std::string& text, const std::vector<std::string>& arguments, const std::string& defaultButton,
    const std::string& otherButton = {})
{
    const auto& alertText = PnRuntime::shared().alertText;
    // An empty key is not looked up, so a missing second button stays empty, which marks the alert
    // as having one button.
    const auto textOf = [&](const std::string& key) { return alertText && !key.empty() ? alertText(key) : key; };
    return {filledIn(textOf(text), arguments), textOf(defaultButton), textOf(otherButton)};
}

void tell(const PnAlert& alert)
{
    const auto& runtime = PnRuntime::shared();
    if (!s_show)
        return;
    if (!runtime.isLive && !runtime.isIdling) {
        s_show(alert);
        return;
    }
    // Live mode wins if both flags are set. Of two alerts with the same filled-in text the earlier
    // one stays, with its own `isTrue`.
    auto& waiting = runtime.isLive ? s_ofPerformance : s_postponed;
    if (std::ranges::find(waiting, alert.text, &PnAlert::text) == waiting.end())
        waiting.push_back(alert);  // may be repeated all evening
}

}  // namespace

void PnApplicationSetAlertHandler(std::function<bool(const PnAlert& alert)> show) { s_show = std::move(show); }

bool showAlert(const std::string& text, const std::vector<std::string>& arguments, const std::string& defaultButton,
    const std::string& otherButton)
{
    const auto& runtime = PnRuntime::shared();
    const bool isQuestion = !otherButton.empty();
    if (runtime.isLive || !s_show)
        logText(filledIn(text, arguments));
    if (!s_show || (runtime.isLive && isQuestion))
        return false;
    const auto alert = localised(text, arguments, defaultButton, otherButton);
    // The caller needs the answer now, so a question skips tell() and is shown even during an idle
    // call.
    if (isQuestion)
        return s_show(alert);
    tell(alert);
    return false;
}

void showAlertAbout(const std::string& subject, const std::string& text, const std::vector<std::string>& arguments,
    std::function<bool()> isTrue)
{
    if (PnRuntime::shared().isLive || !s_show)
        logText(filledIn(text, arguments));
    auto alert = localised(text, arguments, "OK");
    alert.subject = subject;
    alert.isTrue = std::move(isTrue);
    tell(alert);
}

std::vector<int32_t> PnStripsThatUse(PNDOCUMENT document, const std::string& subject)
{
    // The slot's settings may be older than the song that was chosen last.
    const auto playsSong = [&](const pelion::PlugInSlot& slot) {
        std::vector<CFileRef> songs;
        if (slot.takesAudioFiles())
            slot.plugIn()->GetUsedFiles(songs);
        return std::ranges::any_of(songs, [&](const auto& song) { return std::string(song) == subject; });
    };
    const auto uses = [&](const pelion::PlugInSlot& slot) {
        const auto& plugIn = slot.identity();
        const auto instrument = slot.instrumentPath();
        return plugIn.name == subject || std::filesystem::path(instrument).stem() == subject || instrument == subject
            || std::ranges::count(filesInSettings(plugIn.settings), subject) > 0 || playsSong(slot);
    };
    std::vector<int32_t> strips;
    // An empty subject would otherwise match slots whose instrument path is empty.
    if (!document || subject.empty())
        return strips;
    for (const auto& [instance, strip] : document->strips())
        if (std::ranges::any_of(strip->plugInSlots, [&](const auto& slot) { return slot && uses(*slot); }))
            strips.push_back(instance);
    return strips;
}

bool isInUse(const std::string& subject)
{
    return std::ranges::any_of(
        PnRuntime::shared().projects, [&](const auto& project) { return !PnStripsThatUse(project, subject).empty(); });
}

void showAlertAtOnce(const std::string& text, const std::vector<std::string>& arguments)
{
    if (s_show)
        s_show(localised(text, arguments, "OK"));
    else
        logText(filledIn(text, arguments));
}

std::string shortListOf(const std::vector<std::string>& files, size_t most)
{
    std::string names;
    // With six files and a limit of five, this gives five names, and ", ..." is added below.
    for (size_t i = 0; i < std::min(files.size(), most); ++i)
        names += (i > 0 ? ", " : "") + nameInText(std::filesystem::path(files[i]).filename().string());
    return names + (files.size() > most ? ", ..." : "");
}

void showPostponedAlerts(bool alsoOfPerformance)
{
    static bool isShowing = false;
    // Timers go on while the handler shows an alert and can lead back here through
    // PnApplicationIdle(). The nested call must leave the alert at the front alone.
    if (std::exchange(isShowing, true))
        return;
    const auto& runtime = PnRuntime::shared();
    // An alert leaves the queue only after it was shown, so tell() does not queue the same text
    // again meanwhile. The conditions are read anew for each alert, as live mode may begin while
    // one is open.
    for (; s_show && !runtime.isLive && !s_postponed.empty(); s_postponed.pop_front())
        s_show(s_postponed.front());
    for (; s_show && !runtime.isLive && alsoOfPerformance && !s_ofPerformance.empty(); s_ofPerformance.pop_front()) {
        const auto& alert = s_ofPerformance.front();
        if (!alert.isTrue || alert.isTrue())
            s_show(alert);
    }
    isShowing = false;
}
