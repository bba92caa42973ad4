// Writes and reads integer types for which Coder has no function. They are written as number objects; plain 32-bit
// integers in an archive can be read, too. An absent key reads as 0, and a number too large for the type loses its
// upper bits: 300 reads as the unsigned char 44.
#pragma once

#include <QString>

class Coder;

void encodeLongForKey(Coder& coder, qint32 value, const QString& key);

qint32 decodeLongForKey(Coder& coder, const QString& key);

// ---- Offered: Corvina does not call these ----

void encodeUnsignedCharForKey(Coder& coder, quint8 value, const QString& key);
void encodeUnsignedIntForKey(Coder& coder, quint32 value, const QString& key);
void encodeLongLongForKey(Coder& coder, qint64 value, const QString& key);
void encodeUnsignedLongForKey(Coder& coder, quint32 value, const QString& key);
void encodeUnsignedLongLongForKey(Coder& coder, quint64 value, const QString& key);

quint8 decodeUnsignedCharForKey(Coder& coder, const QString& key);
quint32 decodeUnsignedIntForKey(Coder& coder, const QString& key);
qint64 decodeLongLongForKey(Coder& coder, const QString& key);
quint32 decodeUnsignedLongForKey(Coder& coder, const QString& key);
// A plain -1 reads as 4294967295.
quint64 decodeUnsignedLongLongForKey(Coder& coder, const QString& key);
