// Tells screen readers what has changed while playing, whatever has the keyboard focus: recording, the transport, the
// metronome, mutes, clipping, the window's mode, saving, what was learned, the value of the strip's control that has
// the keys, and the tuner's note. Others see it on the stage and in the tool bar.
#pragma once

#include <QAccessible>
#include <QHash>
#include <QTimer>

#include "corvina/Source/Workspace/Controls/Tuner/SpokenPitch.h"

class WsDocument;
class WsPerformanceView;

// Belongs to the view. Does nothing while no screen reader runs.
class StageAnnouncements : public QObject, private QAccessible::ActivationObserver {
public:
    explicit StageAnnouncements(WsPerformanceView& view);
    ~StageAnnouncements() override;

    // What has changed since it was last announced, in words. Called 10 times a second.
    QStringList takeChanges();

private:
    void accessibilityActiveChanged(bool isActive) override;
    QList<std::pair<QString, QString>> states(WsDocument& document) const;
    QString tunerMessage(const WsDocument& document);

    WsPerformanceView& m_view;
    QTimer m_timer;
    // States in words, by what they are about: as last read, and as last announced.
    QHash<QString, QString> m_latest;
    QHash<QString, QString> m_announced;
    SpokenPitch m_pitch;
};
