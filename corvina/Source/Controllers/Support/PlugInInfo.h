// A text for support staff: the program's own plug-ins, each with its parameters. Main thread only.
#pragma once

#include <QString>
#include <optional>

class WsDocument;

// Tries them in a strip of their own, which leaves no trace in the concert. None, with the reason, when there can be no
// more strips.
std::optional<QString> plugInInfo(WsDocument& document, QString* error = nullptr);
