// A folder that the user has chosen, such as for recordings or a concert, and who could use what is in it then. Where
// others can write into a folder above it, they could give it another name, and put a more open one in its place. Can
// wait for the disk.
#pragma once

#include <QVariantMap>
#include <utility>
#include <vector>

#include "platform/base/HeldFolder.h"
#include "platform/base/ItemNumber.h"
#include "platform/base/Permissions.h"

class ChosenFolder {
public:
    ChosenFolder() = default;  // nothing is known of it
    explicit ChosenFolder(const HeldFolder& folder) : m_number(folder.numberOf({})), m_limits(folder.limitsIfShared())
    {
    }
    // One of which only HeldFolder::limitsIfShared() is known.
    explicit ChosenFolder(std::vector<Permissions> limits) : m_limits(std::move(limits)) {}

    // Whether `folder` is another one, and others could read or delete more of what the user puts there.
    bool isMoreClosedThan(const HeldFolder& folder) const;
    // Empty if nobody else could exchange it.
    const std::vector<Permissions>& limits() const { return m_limits; }

    static ChosenFolder from(const QVariantMap& stored);
    QVariantMap stored() const;

private:
    ItemNumber m_number;
    std::vector<Permissions> m_limits;
};

// HeldFolder::limitsIfShared() for a property list: who may do what with each folder.
QVariantList storedLimits(const std::vector<Permissions>& limits);
std::vector<Permissions> limitsFrom(const QVariantList& stored);
