#include "pelionpro/core/PnAlert.h"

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

}  // namespace

void PnApplicationSetAlertHandler(std::function<bool(const PnAlert& alert)> show) { s_show = std::move(show); }

bool showAlert(const std::string& text, const std::vector<std::string>& arguments, const std::string& defaultButton,
    const std::string& otherButton)
{
    const auto& runtime = PnRuntime::shared();
    if (runtime.isLive || !s_show) {
        logText(filledIn(text, arguments));
        return false;
    }
    const auto localised = [&](const std::string& key) {
        return runtime.alertText && !key.empty() ? runtime.alertText(key) : key;
    };
    const PnAlert alert { filledIn(localised(text), arguments), localised(defaultButton), localised(otherButton) };
    if (!runtime.isIdling || !otherButton.empty())
        return s_show(alert);
    s_postponed.push_back(alert);
    return false;
}

void showPostponedAlerts()
{
    static bool isShowing = false;
    if (std::exchange(isShowing, true))
        return;
    for (; s_show && !s_postponed.empty(); s_postponed.pop_front())
        s_show(s_postponed.front());
    isShowing = false;
}
