#include "pelionpro/core/PnAlert.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "pelionpro/core/PnRuntime.h"
#include "platform/base/Log.h"

namespace {

std::function<bool(const PnAlert&)> s_show;
std::deque<PnAlert> s_postponed;

std::string filledIn(std::string text, const std::vector<std::string>& arguments)
{
    constexpr std::string_view place = "%@";
    size_t at = 0;
    for (const auto& argument : arguments) {
        at = text.find(place, at);
        if (at == std::string::npos)
            break;
        text.replace(at, place.size(), argument);
        at += argument.size();
    }
    return text;
}

PnAlert localised(const std::string& text, const std::vector<std::string>& arguments, const std::string& defaultButton,
    const std::string& otherButton = {})
{
    const auto& alertText = PnRuntime::shared().alertText;
    const auto textOf = [&](const std::string& key) { return alertText && !key.empty() ? alertText(key) : key; };
    return {filledIn(textOf(text), arguments), textOf(defaultButton), textOf(otherButton)};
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
    if (isQuestion || !(runtime.isLive || runtime.isIdling))
        return s_show(alert);
    if (std::ranges::find(s_postponed, alert.text, &PnAlert::text) == s_postponed.end())  // may be repeated all evening
        s_postponed.push_back(alert);
    return false;
}

void showAlertAtOnce(const std::string& text, const std::vector<std::string>& arguments)
{
    if (s_show)
        s_show(localised(text, arguments, "OK"));
    else
        logText(filledIn(text, arguments));
}

void showPostponedAlerts()
{
    static bool isShowing = false;
    if (std::exchange(isShowing, true))
        return;
    for (; s_show && !PnRuntime::shared().isLive && !s_postponed.empty(); s_postponed.pop_front())
        s_show(s_postponed.front());
    isShowing = false;
}
