// An identity made of one text, normally a new UUID. Identities are keys of dictionaries and members of sets; they
// never change and may be read from any thread. They are shared, not copied.
#pragma once

#include <QString>
#include <memory>

#include "platform/model/values/Object.h"

class WsIdentity : public Object {
public:
    // A new UUID.
    WsIdentity();
    // Any text.
    explicit WsIdentity(const QString& string);

    // Reads what stringValue() answers. The text alone says whether it is a WsPluginIdentity.
    static std::shared_ptr<WsIdentity> identityWithString(const QString& string);
    virtual QString stringValue() const { return m_uuidString; }

    const QString& uuidString() const { return m_uuidString; }
    // Below 0, 0 or above 0, as this identity's text comes before, with or after the other's.
    int compare(const WsIdentity& other) const { return m_uuidString.compare(other.m_uuidString); }

    // Identities with the same text are equal, whatever their classes.
    bool isEqual(const Object& other) const override;
    size_t hash() const override;
    QString description() const override;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    QString m_uuidString;  // null when an archive held none: such an identity equals itself only
};
