// Alerts to the user. The user interface installs a handler that shows them. Main thread only.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "pelionpro/core/PnTypes.h"

struct PnAlert {
    std::string text {};
    std::string defaultButton {};
    std::string otherButton {};  // empty: only one button
    std::string subject {};      // see showAlertAbout()
    std::function<bool()> isTrue {};  // see showAlertAbout()
};

// Sets the function that shows alerts. It returns whether the other button was chosen.
void PnApplicationSetAlertHandler(std::function<bool(const PnAlert& alert)> show);

// Used within the framework. Texts are keys for the program's alert callback; each "%@" in `text` is replaced by the
// next argument. In live mode, alerts with a single button are postponed until it ends. Questions in live mode, and all
// alerts without a handler, are only logged, and false is returned.
bool showAlert(const std::string& text, const std::vector<std::string>& arguments = {},
    const std::string& defaultButton = "OK", const std::string& otherButton = {});

// The same with a single button, about a file, an instrument or a plug-in. The handler can add which strips use it.
// What is wrong may pass while the alert is postponed in live mode: it is only shown if `isTrue` then says so.
void showAlertAbout(const std::string& subject, const std::string& text, const std::vector<std::string>& arguments = {},
    std::function<bool()> isTrue = {});

// The strips that use this file (its path), sampler instrument or plug-in (their names).
std::vector<int32_t> PnStripsThatUse(PNDOCUMENT document, const std::string& subject);

// Whether an open concert uses it.
bool isInUse(const std::string& subject);

// The names of the first files, for an alert.
std::string shortListOf(const std::vector<std::string>& files, size_t most = 5);

// The same with a single button, also in live mode: for the outcome of what the user has just asked for.
void showAlertAtOnce(const std::string& text, const std::vector<std::string>& arguments);

// Shows the postponed alerts, except in live mode. Alerts with a single button are also postponed during
// PnApplicationIdle. Those of a performance would hold up the next concert while it is opened.
void showPostponedAlerts(bool alsoOfPerformance = false);
