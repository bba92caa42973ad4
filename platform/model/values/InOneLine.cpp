#include "platform/model/values/InOneLine.h"

QString inOneLine(QString name)
{
    for (auto& sign : name)
        if (sign.category() == QChar::Other_Control || sign == QChar::LineSeparator
            || sign == QChar::ParagraphSeparator)
            sign = ' ';
    return name;
}
