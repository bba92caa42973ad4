// What the user has to be told or asked. The user interface installs the way to show it. Main thread.
#pragma once

#include <functional>
#include <string>
#include <vector>

struct PnAlert {
    std::string text;
    std::string defaultButton;
    std::string otherButton;  // empty: there is nothing to choose
};

// Shows alerts from now on; answers whether the other button was chosen.
void PnApplicationSetAlertHandler(std::function<bool(const PnAlert& alert)> show);

// For the framework. Texts are keys for the program's alert callback; each "%@" in the first one stands for the next
// argument. Where nothing may wait, or nobody can show it, the alert is logged and the answer is false.
bool showAlert(const std::string& text, const std::vector<std::string>& arguments = {},
    const std::string& defaultButton = "OK", const std::string& otherButton = {});

// Alerts without a choice that come up within PnApplicationIdle wait for this. It shows one at a time.
void showPostponedAlerts();
