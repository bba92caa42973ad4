// For searches: foreign keyboards lack the letters of "Señorita", and the apostrophes of "Can’t" and "‘Round Midnight".
#pragma once

#include <QRegularExpression>
#include <QString>

inline QString withoutAccents(QString text)
{
    static const QRegularExpression apostrophe("[’‘´`]");
    auto plain = text.replace(apostrophe, "'").normalized(QString::NormalizationForm_KD);
    return plain.removeIf([](QChar letter) { return letter.category() == QChar::Mark_NonSpacing; });
}
