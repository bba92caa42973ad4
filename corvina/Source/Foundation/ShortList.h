// Names in a message that must stay readable however many there are.
#pragma once

#include <QStringList>

// "Piano, Organ", or "Piano, Organ, Strings and 5 more". Each name once.
QString shortListOf(QStringList names);
