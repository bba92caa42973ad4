// An identity that consists of a text, normally a new UUID. Identities are keys of dictionaries and members of sets;
// they never change and may be read from any thread. They are shared, not copied.
#pragma once

#include <QString>
#include <memory>

#include "platform/model/values/Object.h"

class WsIdentity : public Object {
public:
    // Creates a new UUID.
    WsIdentity();
    // Takes any text.
    explicit WsIdentity(const QString& string);

    virtual QString stringValue() const { return m_uuidString; }

    const QString& uuidString() const { return m_uuidString; }
    // Compares the texts: negative, 0 or positive.
    int compare(const WsIdentity& other) const { return m_uuidString.compare(other.m_uuidString); }

    // Identities with the same text are equal, whatever their classes.
    bool isEqual(const Object& other) const override;
    size_t hash() const override;
    QString description() const override;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    // Parses the result of stringValue(). The text alone decides whether it is a WsPluginIdentity.
    static std::shared_ptr<WsIdentity> identityWithString(const QString& string);

private:
    QString m_uuidString;  // null if an archive contained none: such an identity is equal only to itself
};
