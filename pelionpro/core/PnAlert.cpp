#include "pelionpro/core/PnAlert.h"

#include "pelionpro/core/PnRuntime.h"
#include "platform/base/Log.h"

namespace {

std::function<bool(const PnAlert&)> s_show;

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
    return s_show({ filledIn(localised(text), arguments), localised(defaultButton), localised(otherButton) });
}
