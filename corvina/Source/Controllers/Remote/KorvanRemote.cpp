/*
 * Translates bursts from the receiver into button numbers for the delegate. hear() joins a burst's
 * element numbers into a key, and report() looks it up, so the order of the changes matters.
 */
#include "corvina/Source/Controllers/Remote/KorvanRemote.h"

#include <algorithm>

#include "platform/base/Log.h"

namespace {

constexpr int remoteIdElement = 19;

// The elements of each burst, in the order of their arrival.
const QMap<QString, int> buttons {
    {"31_29_28_18_", 0}, {"31_30_28_18_", 1}, {"31_20_18_31_20_18_", 2}, {"31_21_18_31_21_18_", 3},
    {"31_22_18_31_22_18_", 4}, {"31_23_18_31_23_18_", 5}, {"31_18_4_2_", 6}, {"31_18_3_2_", 7},
    {"31_18_31_18_", 8}, {"35_31_18_35_31_18_", 9}, {"19_", 10}};

}  // namespace

KorvanRemote::KorvanRemote(std::unique_ptr<RemoteSource> source) : m_source(std::move(source)) {}

void KorvanRemote::startListening()
{
    // If open() fails, the flag stays false and a later call tries again.
    if (!m_isListening)
        m_isListening = m_source->open(m_openInExclusiveMode, [this](const auto& burst) { hear(burst); });
}

void KorvanRemote::stopListening()
{
    if (std::exchange(m_isListening, false))
        m_source->close();
}

void KorvanRemote::hear(const RemoteSource::Burst& burst)
{
    QString cookies;
    int sum = 0;
    for (const auto& change : burst) {
        const auto cookie = QString::number(change.element) + '_';
        // This element is reported by itself, as "19_", with the sum 0, so the delegate gets
        // button 10 as not pressed.
        if (change.element == remoteIdElement) {
            m_remoteId = change.value;
            report(cookie, 0);
        } else {
            // Elements 31, 18, 4 and 2 give "31_18_4_2_", which is button 6.
            cookies += cookie;
            sum += change.value;
        }
    }
    report(cookies, sum);
}

void KorvanRemote::report(const QString& cookies, int sumOfValues) const
{
    const auto found = buttons.constFind(cookies);
    if (found == buttons.constEnd())
        logMessage("Unknown button for cookiestring %s", qUtf8Printable(cookies));
    else if (m_delegate)
        m_delegate(*found, sumOfValues > 0);
}
