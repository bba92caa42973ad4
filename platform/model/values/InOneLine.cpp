#include "platform/model/values/InOneLine.h"

#include "platform/model/files/FileNameLength.h"

QString inOneLine(QString name)
{
    for (auto& sign : name)
        if (sign.category() == QChar::Other_Control || sign == QChar::LineSeparator
            || sign == QChar::ParagraphSeparator)
            sign = ' ';
    return name;
}

QString nameInText(const QString& name)
{
    constexpr qsizetype longest = 60;
    return inOneLine(name.size() > longest ? shortened(name, longest) + u'…' : name).replace('"', '\'');
}
