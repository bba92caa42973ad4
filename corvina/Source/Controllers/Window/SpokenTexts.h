// What the program itself tells screen readers, whatever has the keyboard focus. Does nothing while none can listen.
// Main thread only.
//
//     announce(tr("Input lost."), tr("Check all cables."));
#pragma once

#include <QObject>
#include <QStringList>
#include <QTimer>
#include <chrono>
#include <functional>

// Says `text` at once, and `more` when there is nothing else to say.
void announce(const QString& text, const QString& more = {});
// Says the name of the patch that is now played. If it waits for another text, a later name replaces it.
void announcePatch(const QString& name);

// A screen reader reads one text after the other. This passes each on at the right time, so that the name of a patch
// need not wait until older texts have been read.
class SpokenTexts : public QObject {
public:
    // `say` passes a text to the screen reader.
    explicit SpokenTexts(std::function<void(const QString&)> say);

    // See announce().
    void add(const QString& text, const QString& more = {});
    // See announcePatch(). Says the name when the former text has probably been read. By then only the latest name
    // counts: a pedal steps through patches faster than their names are read.
    void addPatch(const QString& name);

protected:
    // A key silences the screen reader.
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    using Clock = std::chrono::steady_clock;
    void sayNow(const QString& text);
    void sayNext();

    std::function<void(const QString&)> m_say;
    QString m_patch;          // not yet said
    QStringList m_more;       // the same
    Clock::time_point m_end;  // when all that was said has probably been read
    QTimer m_timer;
};
