// A group of patches, such as those of one song. Made with make<WsSet>(document).
#pragma once

#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"

class WsSet : public WsAbstractFolder {
    Q_DECLARE_TR_FUNCTIONS(WsSet)

public:
    using WsAbstractFolder::WsAbstractFolder;

    bool isSet() const override { return true; }
    QString localizedTypeName() const override { return tr("Set"); }
    QString exportNameWithNumDigits(int digits) const override;
};
