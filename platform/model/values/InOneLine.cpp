#include "platform/model/values/InOneLine.h"

#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>

QString inOneLine(QString name)
{
    // Invisible signs that turn the direction of writing would also turn the text around the name.
    name.removeIf([](QChar sign) {
        return (sign >= u'\u202A' && sign <= u'\u202E') || (sign >= u'\u2066' && sign <= u'\u2069');
    });
    for (auto& sign : name)
        if (sign.category() == QChar::Other_Control || sign == QChar::LineSeparator
            || sign == QChar::ParagraphSeparator)
            sign = ' ';
    return name;
}

QString nameInText(const QString& name)
{
    constexpr qsizetype longest = 60;
    QString start = name.left(longest);
    if (start.size() < name.size()) {
        if (start.back().isHighSurrogate())
            start.chop(1);
        start += u'…';
    }
    static const QRegularExpression quotes(QStringLiteral("[\"“”„«»]"));
    return inOneLine(start).replace(quotes, QStringLiteral("'"));
}

QString fileNameInText(const QString& path) { return nameInText(QFileInfo(QDir::cleanPath(path)).fileName()); }
