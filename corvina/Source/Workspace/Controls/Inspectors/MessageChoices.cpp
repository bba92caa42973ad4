#include "corvina/Source/Workspace/Controls/Inspectors/MessageChoices.h"

#include <QCoreApplication>

#include "corvina/Source/Engine/WsMIDINames.h"

namespace {

constexpr int messageCount = 128;
constexpr int32_t firstNote = -256;  // notes are stored below the other messages

QString tr(const char* text) { return QCoreApplication::translate("MessageChoices", text); }

}  // namespace

MessageChoices::MessageChoices(const WsController& controller) : m_isForNotes(controller.type() == WsController::Note)
{
    const auto port = controller.port();
    const auto channel = controller.channelID();
    const auto names = m_isForNotes ? WsMIDINoteNames(port, channel) : WsMIDIControllerNames(port, channel);
    // A port that does not exist has no names.
    const auto addNamed = [&](int32_t firstID) {
        for (int number = 0; number < messageCount; ++number)
            add(names.value(number, QString::number(number)), firstID + number);
    };
    if (m_isForNotes) {
        addNamed(firstNote);
        if (!isNote(controller.controllerID()))  // such as pitch bend, kept from the previous type
            add('!' + tr("None"), controller.controllerID());
        return;
    }
    // The first item stands for a message that the menu does not offer. Program changes are learned only.
    add('!' + (controller.controllerID() == WsController::ProgramChange ? tr("Program Change") : tr("Multiple Selected")));
    add(tr("Pitch Bend"), WsController::PitchBend);
    add(tr("Channel Pressure"), WsController::ChannelPressure);
    add("-");
    addNamed(0);
    add("-");
    add(tr("Start"), WsController::Start);
    add(tr("Continue"), WsController::Continue);
    add(tr("Stop"), WsController::Stop);
    add(tr("Reset"), WsController::Reset);
    add("-");
    const auto commands = WsMIDIMMCControllerNames(port, channel);
    for (int command = 0; command < commands.size(); ++command)
        if (!commands[command].isEmpty())
            add(commands[command], WsController::FirstMMCCommand + command);
}

bool MessageChoices::isNote(int32_t controllerID)
{
    return controllerID >= firstNote && controllerID < firstNote + messageCount;
}

void MessageChoices::add(const QString& title, std::optional<int32_t> controllerID)
{
    m_titles.append(title);
    m_controllerIDs.append(controllerID);
}

// A controller can keep a note from its previous type. The menu then shows the controller with that number.
int MessageChoices::indexOf(int32_t controllerID) const
{
    const bool isKeptNote = !m_isForNotes && isNote(controllerID);
    return std::max(int(m_controllerIDs.indexOf(isKeptNote ? controllerID - firstNote : controllerID)), 0);
}

std::optional<int32_t> MessageChoices::controllerIDAt(int index) const { return m_controllerIDs.value(index); }
