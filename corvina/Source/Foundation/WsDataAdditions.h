#pragma once

#include <QByteArray>

// The 16 bytes of the MD5 digest of `data`, to recognise equal data. From any thread.
QByteArray MD5(const QByteArray& data);
