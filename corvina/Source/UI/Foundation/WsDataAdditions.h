#pragma once

#include <QByteArray>

// The 16 bytes of the MD5 digest of `data`, by which equal data is recognised. From any thread.
QByteArray MD5(const QByteArray& data);
