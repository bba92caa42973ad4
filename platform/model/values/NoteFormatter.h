// The names of MIDI notes: "C3", "C#3". Whether note 60 is C3 or C4 is the user's setting "MiddleC" (0 or 1); after a
// change middleCNotification is posted, and displayed names must be updated. Thread-safe, but not real-time safe.
#pragma once

#include "platform/base/NotificationName.h"
#include "platform/model/values/Formatter.h"

inline constexpr NotificationName<> middleCNotification {"Middle C Notification"};

class NoteFormatter : public Formatter {
public:
    static QString noteName(int note);
    static int lowestOctave();  // of note 0
    QString stringForObjectValue(const QVariant& note) const override;

    // ---- Offered: Corvina does not call these ----

    static const NoteFormatter& sharedNoteFormatter();
};

// For editable fields: also parses a note's name, with a sharp or a flat, or its number.
class SegmentedNoteFormatter : public NoteFormatter {
public:
    static const SegmentedNoteFormatter& sharedSegmentedNoteFormatter();

    QVariant getObjectValueForString(const QString& string) const override;
};
