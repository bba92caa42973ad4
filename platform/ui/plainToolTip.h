// For tool tips with names from concerts and files. Qt takes a text like "<img src=...>" for HTML, and would load the
// picture, which can be any file.
#pragma once

#include <QTextDocument>

inline QString plainToolTip(const QString& text)
{
    return Qt::mightBeRichText(text) ? Qt::convertFromPlainText(text, Qt::WhiteSpaceNormal) : text;
}
