// The order in which people expect the names of files: "2 Pianos" before "10 Pianos", whatever the case of the letters.
#pragma once

#include <QCollator>
#include <QLocale>

inline QCollator nameCollator(const QLocale& locale = {})
{
    // Qt compares numbers by value in real languages only.
    QCollator collator(locale.language() == QLocale::C ? QLocale(QLocale::English) : locale);
    collator.setCaseSensitivity(Qt::CaseInsensitive);
    collator.setNumericMode(true);
    return collator;
}
