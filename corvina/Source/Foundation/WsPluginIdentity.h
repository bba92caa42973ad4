// The identity of a screen control: the key of its assignments, mappings and settings.
#pragma once

#include "corvina/Source/Foundation/WsIdentity.h"

class WsPluginIdentity : public WsIdentity {
public:
    // The prefix of stringValue().
    static const QString prefix;

    using WsIdentity::WsIdentity;

    QString stringValue() const override { return prefix + uuidString(); }

    // ---- Offered: Corvina does not call these ----

    // These return equal identities whenever they are called with the same arguments.
    static std::shared_ptr<WsPluginIdentity> initWithPortAndController(qint32 port, qint32 controller);
    static std::shared_ptr<WsPluginIdentity> initAsMidiNoteType(quint32 number);
};
