// Alerts to the user. The user interface installs a handler that shows them. Main thread only.
#pragma once

#include <functional>
#include <string>
#include <vector>

struct PnAlert {
    std::string text;
    std::string defaultButton;
    std::string otherButton;  // empty: only one button
};

// Sets the function that shows alerts. It returns whether the other button was chosen.
void PnApplicationSetAlertHandler(std::function<bool(const PnAlert& alert)> show);

// Used within the framework. Texts are keys for the program's alert callback; each "%@" in `text` is replaced by the
// next argument. In live mode, and without a handler, the alert is only logged and false is returned.
bool showAlert(const std::string& text, const std::vector<std::string>& arguments = {},
    const std::string& defaultButton = "OK", const std::string& otherButton = {});

// Shows one queued alert. Alerts with a single button are queued during PnApplicationIdle.
void showPostponedAlerts();
