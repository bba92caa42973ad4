// A folder that the user has chosen in the settings, and who could use what is in it then. Where others can write into
// a folder above it, they could give it another name, and put a more open one in its place. Can wait for the disk.
#pragma once

#include <QVariantMap>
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

    // Whether `folder` is another one, and others could read or delete more of what the user puts there.
    bool isMoreClosedThan(const HeldFolder& folder) const;

    static ChosenFolder from(const QVariantMap& stored);
    QVariantMap stored() const;

private:
    ItemNumber m_number;
    std::vector<Permissions> m_limits;
};

// The owner, group and mode of each folder of HeldFolder::limitsIfShared(), for a property list. Access control lists
// are left out: so what was closed with them may become closed to those in it, but never open to others.
QVariantList storedLimits(const std::vector<Permissions>& limits);
std::vector<Permissions> limitsFrom(const QVariantList& stored);
