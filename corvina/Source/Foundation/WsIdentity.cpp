/*
 * Creates, compares, parses and archives identities whose whole content is a text. A constructor
 * or initWithCoder() sets that text; equality, hash and archive all rest on it. The prefix of
 * plugin identities is no part of it: stringValue() puts it in front, and identityWithString()
 * cuts it off again.
 */
#include "corvina/Source/Foundation/WsIdentity.h"

#include <QUuid>

#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "platform/model/archives/Coder.h"

const QString WsPluginIdentity::prefix = QStringLiteral("Plugin:");

WsIdentity::WsIdentity() : m_uuidString(QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper()) {}

// Null is reserved for an archive without a text, so a null argument becomes an empty text.
WsIdentity::WsIdentity(const QString& string) : m_uuidString(string.isNull() ? QStringLiteral("") : string) {}

std::shared_ptr<WsIdentity> WsIdentity::identityWithString(const QString& string)
{
    if (string.startsWith(WsPluginIdentity::prefix))
        return std::make_shared<WsPluginIdentity>(string.mid(WsPluginIdentity::prefix.size()));
    return std::make_shared<WsIdentity>(string);
}

bool WsIdentity::isEqual(const Object& other) const
{
    if (this == &other)
        return true;
    const auto* identity = dynamic_cast<const WsIdentity*>(&other);
    // Qt treats two null texts as equal, hence the explicit checks: without them, all identities
    // that lack a text would be one key.
    return identity && !m_uuidString.isNull() && !identity->m_uuidString.isNull()
        && m_uuidString == identity->m_uuidString;
}

size_t WsIdentity::hash() const { return qHash(m_uuidString); }

QString WsIdentity::description() const { return QStringLiteral("Identity: %1").arg(m_uuidString); }

void WsIdentity::encodeWithCoder(Coder& coder) const
{
    coder.encodeObjectForKey(m_uuidString.isNull() ? QVariant() : QVariant(m_uuidString), "uuidString");
}

std::shared_ptr<Object> WsIdentity::initWithCoder(Coder& coder)
{
    const auto text = coder.decodeObjectForKey("uuidString");
    m_uuidString = text.isValid() ? WsIdentity(text.toString()).m_uuidString : QString();
    return shared_from_this();
}

std::shared_ptr<WsPluginIdentity> WsPluginIdentity::initWithPortAndController(qint32 port, qint32 controller)
{
    // Negative numbers appear as 32-bit two's complement: port -1 with controller 7 gives
    // "FFFFFFFF:7".
    const auto hexadecimal = [](qint32 number) { return QString::number(quint32(number), 16).toUpper(); };
    return std::make_shared<WsPluginIdentity>(hexadecimal(port) + ':' + hexadecimal(controller));
}

std::shared_ptr<WsPluginIdentity> WsPluginIdentity::initAsMidiNoteType(quint32 number)
{
    // Numbers from 2^31 up appear negative: 4294967295 gives "Keyboard -1".
    return std::make_shared<WsPluginIdentity>(QStringLiteral("Keyboard %1").arg(qint32(number)));
}
