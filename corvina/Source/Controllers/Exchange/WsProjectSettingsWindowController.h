// Selects the kinds of files that are copied to the project whenever it is saved.
#pragma once

#include "corvina/Source/Controllers/Exchange/ProjectWindow.h"
#include "platform/model/observing/Observation.h"

class WsDocument;

class WsProjectSettingsWindowController : public ProjectWindow {
    Q_OBJECT
public:
    explicit WsProjectSettingsWindowController(WsDocument& document);

    static QString windowTitleForDocumentDisplayName(const QString& displayName);

private:
    Observation m_observation;
};
