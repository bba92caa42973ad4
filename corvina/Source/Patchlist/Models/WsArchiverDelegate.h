// The same for writing an archive: it names what the archive refers to. A channel that is in no node is written in
// full.
#pragma once

#include "corvina/Source/Patchlist/Models/WsUnarchiverDelegate.h"

class WsArchiverDelegate : public WsUnarchiverDelegate {
public:
    using WsUnarchiverDelegate::WsUnarchiverDelegate;

    QVariant identityForExternalObject(const QVariant& object) override;
};
