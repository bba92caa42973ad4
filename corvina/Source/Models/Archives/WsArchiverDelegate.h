// The counterpart of WsUnarchiverDelegate for writing: it provides the references to objects outside the archive. A
// channel that is in no node is written in full.
#pragma once

#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"

class WsArchiverDelegate : public WsUnarchiverDelegate {
public:
    using WsUnarchiverDelegate::WsUnarchiverDelegate;

    QVariant identityForExternalObject(const QVariant& object) override;

    bool isBackup = false;  // of a concert: see PnDocumentGetData()
};
