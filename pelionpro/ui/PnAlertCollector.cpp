/*
 * Routes the engine's alerts along two paths. Questions go through ask() and give their answer to
 * the engine directly, while messages are numbered, queued in m_collected and answered with false.
 * The queue is emptied by showCollected(), either from the event loop or by the outermost finish
 * call, and showTogether() turns each batch into one alert. Alerts on the screen stay in m_open
 * until they close, so that withdraw() can still change them.
 */
#include "pelionpro/ui/PnAlertCollector.h"

#include <utility>

#include "pelionpro/ui/EnginePanels.h"

namespace {

bool ask(const PnAlert& alert)
{
    Alert question(Alert::Warning, QString::fromStdString(alert.text));
    question.setButtons(QString::fromStdString(alert.defaultButton), QString::fromStdString(alert.otherButton));
    question.setEscapeAnswer(Alert::Default);  // the other button copies, replaces or deletes something
    return question.runModal() == Alert::Alternate;
}

}  // namespace

PnAlertCollector::PnAlertCollector()
{
    // The handler captures `this`, so the destructor has to take it back.
    PnApplicationSetAlertHandler([this](const PnAlert& alert) { return hear(alert); });
    installEnginePanels();
}

PnAlertCollector::~PnAlertCollector()
{
    removeEnginePanels();
    PnApplicationSetAlertHandler(nullptr);
}

bool PnAlertCollector::hear(const PnAlert& alert)
{
    if (!alert.otherButton.empty())
        return ask(alert);
    collect({QString::fromStdString(alert.text), alert.subject});
    return false;
}

void PnAlertCollector::collect(Message message)
{
    // Numbers rise from 1 and are not reused, so cancelCollecting() can tell by them what came
    // after a start call.
    message.number = ++m_numMessages;
    m_collected.push_back(std::move(message));
    if (m_collecting.empty())
        m_delayed.perform("show", 0, [this] { showCollected(); });
}

void PnAlertCollector::startCollecting() { m_collecting.push_back(m_numMessages); }

void PnAlertCollector::finishCollecting()
{
    if (m_collecting.empty())
        return;
    m_collecting.pop_back();
    showCollected();
}

void PnAlertCollector::cancelCollecting()
{
    // Must run before finishCollecting() removes the mark. With marks 0 and 1 and messages 1 and
    // 2, it drops message 2 and keeps message 1, which belongs to the outer start call.
    if (!m_collecting.empty())
        std::erase_if(m_collected, [&](const Message& message) { return message.number > m_collecting.back(); });
    finishCollecting();
}

// Messages that arrive while a modal alert is open are shown in the next one.
void PnAlertCollector::showCollected()
{
    // The order matters: m_isShowing is set only if nothing is being collected, as this early
    // return would otherwise leave it set and block all later alerts.
    if (!m_collecting.empty() || std::exchange(m_isShowing, true))
        return;
    while (!m_collected.empty())
        showTogether(std::exchange(m_collected, {}));
    m_isShowing = false;
}

static constexpr qsizetype mostOnScreen = 16;

Alert PnAlertCollector::alertAbout(const std::vector<Message>& messages)
{
    QStringList sentences;
    for (const auto& message : messages)
        sentences << message.sentence;
    sentences.removeDuplicates();
    return {Alert::Warning, shortList(sentences, mostOnScreen).join('\n')};
}

void PnAlertCollector::showTogether(std::vector<Message> messages)
{
    QSet<QString> sentences;
    for (auto& [text, subject, sentence, number] : messages) {
        // Only now: a concert has no patches yet while its plug-ins are loaded. Only for those that are shown, as the
        // search takes its time.
        const bool isShown = sentences.size() < mostOnScreen;
        // Once 16 different sentences exist, further messages keep their plain text and cost no
        // search.
        const auto patches = subject.empty() || !isShown ? QString() : patchesThatUse(subject);
        sentence = patches.isEmpty() ? text : tr("%1 Used in: %2.").arg(text, patches);
        sentences.insert(sentence);
    }
    const auto alert = alertAbout(messages);
    const auto text = alert.text();
    // `show` does not repeat an alert that is still open.
    auto& open = m_open->try_emplace(text, OpenAlert {alert, {}}).first->second;
    // The entry may exist already, with a text that withdraw() has shortened. The key is the full
    // text, so this restores the lines. With the modal `show`, the entry is erased before the call
    // returns, so `open` must not be used after it.
    open.alert.setTextsFrom(alert);
    open.messages = std::move(messages);
    show(open.alert, [all = std::weak_ptr(m_open), text] {
        if (const auto alerts = all.lock())
            alerts->erase(text);
    });
}

void PnAlertCollector::withdraw(const std::function<bool(const QString& message)>& which)
{
    const auto isMeant = [&](const Message& message) { return which(message.text); };
    std::erase_if(m_collected, isMeant);
    // Closed after the loop, as closing can call `end`, which erases from the map that the loop
    // walks through.
    std::vector<Alert> settled;
    for (auto& [text, open] : *m_open) {
        if (std::erase_if(open.messages, isMeant) == 0)
            continue;
        if (open.messages.empty())
            settled.push_back(open.alert);
        else
            open.alert.setTextsFrom(alertAbout(open.messages));
    }
    for (auto& alert : settled)
        alert.close();
}
