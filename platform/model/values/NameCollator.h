// Natural sort order for names: "2 Pianos" before "10 Pianos", ignoring case.
#pragma once

#include <QCollator>
#include <QLocale>

inline QCollator nameCollator(const QLocale& locale = {})
{
    // Qt ignores numeric mode in the C locale.
    QCollator collator(locale.language() == QLocale::C ? QLocale(QLocale::English) : locale);
    collator.setCaseSensitivity(Qt::CaseInsensitive);
    collator.setNumericMode(true);
    return collator;
}
