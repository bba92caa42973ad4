/*
 * Shows one message box about channels that feed back and passes the answer to a callback. open()
 * collects the channels, then either creates the box or only refreshes its text; answering clears
 * the list for the next question.
 */
#include "corvina/Source/Mixer/Views/FeedbackPanel.h"

#include <QLabel>
#include <QMessageBox>
#include <QPushButton>
#include <utility>

#include "platform/ui/ClearedScreen.h"
#include "platform/ui/stayAbove.h"

FeedbackPanel::~FeedbackPanel() { delete m_box; }

bool FeedbackPanel::isOpen() const { return m_box; }

void FeedbackPanel::open(
    const WsChannels& channels, QWidget* window, bool isPerforming, std::function<void(Answer)> end)
{
    for (const auto& channel : channels)
        if (!m_channels.contains(channel))
            m_channels.append(channel);
    // The open question keeps the `end` of the call that created it; the one passed now is
    // dropped.
    if (m_box)
        return showChannels();

    m_box = new QMessageBox(QMessageBox::Warning, {}, tr("Feedback Detected"), QMessageBox::NoButton, window);
    m_box->setAttribute(Qt::WA_DeleteOnClose);
    const auto* proceed = m_box->addButton(tr("Continue"), QMessageBox::AcceptRole);
    auto* mute = m_box->addButton(tr("Mute Channels"), QMessageBox::RejectRole);
    const auto* turnOff = m_box->addButton(tr("Turn Off Protection"), QMessageBox::ActionRole);
    m_box->setDefaultButton(mute);
    // Return and Escape both choose muting, as does closing the box.
    m_box->setEscapeButton(mute);
    ClearedScreen::keepAbove(*m_box);
    QObject::connect(m_box, &QMessageBox::finished, m_box, [this, box = m_box.data(), proceed, turnOff, end] {
        const auto* clicked = box->clickedButton();
        // Cleared first, so that isOpen() is already false inside `end`, while channels() still
        // holds the strips that the answer is about.
        m_box = nullptr;
        end(clicked == turnOff ? Answer::TurnOffProtection : clicked == proceed ? Answer::Continue : Answer::Mute);
        m_channels.clear();
    });
    showChannels();
    if (isPerforming)
        showBeside(*m_box);
    else
        m_box->open();
}

void FeedbackPanel::showChannels()
{
    QStringList names;
    for (const auto& channel : std::as_const(m_channels))
        names.append(channel->name());
    m_box->setInformativeText(
        tr("The input of these channel strips hears the loudspeakers, and is silent until you answer:\n%1")
            .arg(names.join('\n')));
}
