// The identity of a screen control: the key of its assignments, mappings and settings.
#pragma once

#include "corvina/Source/UI/Foundation/WsIdentity.h"

class WsPluginIdentity : public WsIdentity {
public:
    // What stringValue() begins with.
    static const QString prefix;

    using WsIdentity::WsIdentity;
    // Identities that are the same each time they are made.
    static std::shared_ptr<WsPluginIdentity> initWithPortAndController(qint32 port, qint32 controller);
    static std::shared_ptr<WsPluginIdentity> initAsMidiNoteType(quint32 number);

    QString stringValue() const override { return prefix + uuidString(); }
};
