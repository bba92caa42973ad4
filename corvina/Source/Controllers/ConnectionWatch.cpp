#include "corvina/Source/Controllers/ConnectionWatch.h"

#include <QPointer>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/MissingThings.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "pelionpro/ui/PnAlertCollector.h"

namespace {

QStringList missing()
{
    const auto* document = WsApplication::currentDocument();
    return document && document->concert() ? missingThings::connectionsOf(*document) : QStringList();
}

// What is missing, without the patches that use it: those can change.
QString thingIn(const QString& sentence) { return sentence.section(": ", 0, 0); }

bool tellsOf(const QStringList& sentences, const QString& thing)
{
    return std::ranges::any_of(sentences, [&](const auto& sentence) { return thingIn(sentence) == thing; });
}

}  // namespace

ConnectionWatch::ConnectionWatch(std::function<bool()> isServerThere) : m_isServerThere(std::move(isServerThere))
{
    constexpr double calm = 3;  // devices return one after the other
    auto& center = NotificationCenter::defaultCenter();
    const auto checkSoon = [this] {
        m_delayed.cancel("check");
        m_delayed.perform("check", calm, [this] { check(); });
    };
    m_observations.push_back(center.addObserver(MIDIConfChangedNotification, checkSoon));
    m_observations.push_back(center.addObserver(WsMixerModel::outputsChangedNotification, checkSoon));
    m_observations.push_back(
        center.addObserver(WsDocument::didBecomeMainNotification, [this](const auto&) { remember(); }));
}

void ConnectionWatch::tell(const WsDocument& document, const QString& sentence)
{
    PnAlertCollector::sharedInstance().add(sentence, [document = QPointer(&document), thing = thingIn(sentence)] {
        return document && document->concert() && tellsOf(missingThings::connectionsOf(*document), thing);
    });
}

void ConnectionWatch::remember() { m_told = missing(); }

void ConnectionWatch::check()
{
    if (!m_isServerThere())
        return;
    const auto before = std::exchange(m_told, missing());
    for (const auto& sentence : std::as_const(m_told))
        if (!tellsOf(before, thingIn(sentence)))
            tell(*WsApplication::currentDocument(), sentence);
}
