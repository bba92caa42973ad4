// Counts the values in all archives of a concert. Each archive has a limit of its own, but a concert has thousands, and
// a kilobyte is enough for millions of values. Reading and writing count alike.
#pragma once

#include "platform/base/LargestSizes.h"
#include "platform/model/archives/Coder.h"

class ValuesOfConcert {
public:
    // Throws ArchiveError if there are too many.
    void add(quint64 numValues)
    {
        m_count += numValues;
        if (m_count > most)
            throw ArchiveError(QStringLiteral("The concert is too large."));
    }

    static inline quint64 most = largest::valuesInConcert;  // for tests, which need less

private:
    quint64 m_count = 0;
};
