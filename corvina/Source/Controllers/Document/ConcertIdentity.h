// Tells a concert on disk from others, also after it was renamed, replaced or copied. Thread-safe.
#pragma once

#include <QString>
#include <optional>

struct ConcertIdentity {
    quint64 folder = 0;    // the number of its folder: stays when that is renamed, but is reused after it is deleted
    qint64 writtenAt = 0;  // in nanoseconds

    // Empty if no concert lies there.
    static std::optional<ConcertIdentity> of(const QString& path);
    // Whether both were written at the same time, like a concert and its copy on another disk. False without another.
    bool isSameVersionAs(const std::optional<ConcertIdentity>& other) const;
    friend bool operator==(const ConcertIdentity&, const ConcertIdentity&) = default;
};
