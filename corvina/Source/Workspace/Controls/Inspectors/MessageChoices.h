// The messages to which a screen control can be assigned, in the order of their menu: notes for a controller of the
// type Note; else pitch bend, pressure, the controllers, and the commands of sequencers and tape machines. Main thread.
#pragma once

#include <QStringList>
#include <optional>

#include "corvina/Source/Mappings/WsController.h"

class MessageChoices {
public:
    // The names are those defined for the controller's port and channel.
    explicit MessageChoices(const WsController& controller);

    // Also true for a controller of another type: a pad can be learned as a button.
    static bool isNote(int32_t controllerID);

    // In the format of Form::popUp().
    const QStringList& titles() const { return m_titles; }
    // The index of a message, given its WsController::controllerID(). 0 for a message that the menu lacks.
    int indexOf(int32_t controllerID) const;
    // Returns nullopt for separators and the like.
    std::optional<int32_t> controllerIDAt(int index) const;

private:
    void add(const QString& title, std::optional<int32_t> controllerID = {});

    QStringList m_titles;
    QList<std::optional<int32_t>> m_controllerIDs;
    bool m_isForNotes;
};
