// A text for support staff that lists the program's own plug-ins with their parameters. Main thread only.
#pragma once

#include <QString>
#include <optional>

class WsDocument;

// Loads the plug-ins into a temporary strip, which leaves no trace in the concert. If there can be no more strips,
// returns nullopt and sets `error`.
std::optional<QString> plugInInfo(WsDocument& document, QString* error = nullptr);
