/*
 * Compares, hashes, describes and archives the three numbers that identify a channel. Equality
 * rests on compare and uses the same fields as the hash, so equal IDs have equal hashes, as
 * dictionary keys require. A further field would have to be added to both.
 */
#include "corvina/Source/Mixer/Models/WsChannelID.h"

#include <QHash>
#include <tuple>

#include "platform/model/archives/Coder.h"

int WsChannelID::compare(const WsChannelID& other) const
{
    // Tuples compare field by field: index 2 with alias 1 comes after index 2 with alias 0, but
    // before index 3.
    const auto fields = [](const WsChannelID& id) { return std::tuple(id.m_type, id.m_index, id.m_aliasIndex); };
    return fields(*this) < fields(other) ? -1 : fields(other) < fields(*this) ? 1 : 0;
}

bool WsChannelID::isEqual(const Object& other) const
{
    const auto* id = dynamic_cast<const WsChannelID*>(&other);
    return id && compare(*id) == 0;
}

size_t WsChannelID::hash() const { return qHashMulti(0, qint32(m_type), m_index, m_aliasIndex); }

QString WsChannelID::description() const
{
    return QStringLiteral("Channel: type %1, index %2, alias %3").arg(qint32(m_type)).arg(m_index).arg(m_aliasIndex);
}

void WsChannelID::encodeWithCoder(Coder& coder) const
{
    coder.encodeIntForKey(qint32(m_type), "type");
    coder.encodeIntForKey(m_index, "index");
    coder.encodeIntForKey(m_aliasIndex, "aliasIndex");
}

std::shared_ptr<Object> WsChannelID::initWithCoder(Coder& coder)
{
    const auto type = coder.decodeIntForKey("type");
    m_index = coder.decodeIntForKey("index");
    m_aliasIndex = coder.decodeIntForKey("aliasIndex");
    // The type is tested as a plain number before it is cast, so that m_type does not receive a
    // value from the archive that is no channel type.
    if (!isChannelType(type) || m_index < 0 || m_aliasIndex < 0)
        throw ArchiveError(QStringLiteral("There is no channel of type %1 with index %2.").arg(type).arg(m_index));
    m_type = WsChannelType(type);
    return shared_from_this();
}
