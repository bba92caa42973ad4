#include "corvina/Source/Controllers/ConnectionWatch.h"

#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/MissingThings.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "pelionpro/ui/PnAlertCollector.h"

namespace {

QStringList missing()
{
    const auto* document = WsApplication::currentDocument();
    if (!document || !document->concert())
        return {};
    return missingThings::connectionsOf(*document) + missingThings::metronomeOf(*document, 0);
}

// What is missing, without the patches that use it: those can change. Once the stage has another keyboard, the missing
// one can still be the "MIDI controller" of a pedal. So a device is known by its name alone.
QString thingIn(const QString& sentence)
{
    const auto thing = sentence.section(": ", 0, 0);
    return (thing.endsWith('.') ? thing.chopped(1) : thing).mid(std::max(thing.indexOf('"'), qsizetype(0)));
}

bool tellsOf(const QStringList& sentences, const QString& thing)
{
    return std::ranges::any_of(sentences, [&](const auto& sentence) { return thingIn(sentence) == thing; });
}

}  // namespace

ConnectionWatch::ConnectionWatch(std::function<bool()> isServerReady) : m_isServerReady(std::move(isServerReady))
{
    auto& center = NotificationCenter::defaultCenter();
    m_observations.push_back(center.addObserver(MIDIConfChangedNotification, [this] { checkSoon(); }));
    m_observations.push_back(center.addObserver(WsMixerModel::outputsChangedNotification, [this] { checkSoon(); }));
    // Patches and strips that are pasted or imported can need a keyboard that their former concert has.
    m_observations.push_back(
        center.addObserver(WsMixerModel::channelAddedNotification, [this](const auto&) { checkSoon(); }));
    // A keyboard can have been deleted in Layout mode.
    m_observations.push_back(
        center.addObserver(WsMainWindowController::windowModeChangedNotification, [this] { checkSoon(); }));
    m_observations.push_back(
        center.addObserver(WsDocument::didBecomeMainNotification, [this](const auto&) { remember(); }));
}

void ConnectionWatch::remember()
{
    const auto before = std::exchange(m_told, missing());
    if (!m_isServerReady()) {  // what was missing may still be
        m_told += before;
        m_told.removeDuplicates();
        return;
    }
    PnAlertCollector::sharedInstance().withdraw([&](const QString& message) {
        return tellsOf(before, thingIn(message)) && !tellsOf(m_told, thingIn(message));
    });
}

void ConnectionWatch::checkSoon()
{
    constexpr double calm = 3;  // devices return one after the other
    m_delayed.cancel("check");
    m_delayed.perform("check", calm, [this] { check(); });
}

void ConnectionWatch::check()
{
    if (!m_isServerReady())
        return checkSoon();
    const auto before = m_told;
    remember();
    for (const auto& sentence : std::as_const(m_told))
        if (!tellsOf(before, thingIn(sentence)))
            PnAlertCollector::sharedInstance().add(sentence);
}
