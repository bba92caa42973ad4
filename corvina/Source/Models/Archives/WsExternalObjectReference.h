// The placeholder in a split archive for an object that lives elsewhere in the document: its identity and its class.
#pragma once

#include <QString>
#include <QVariant>

#include "platform/model/values/Object.h"

class WsExternalObjectReference : public Object {
public:
    WsExternalObjectReference() = default;
    WsExternalObjectReference(const QVariant& identity, const QString& className)
        : m_identity(identity), m_className(className)
    {
    }

    const QVariant& identity() const { return m_identity; }
    void setIdentity(const QVariant& identity) { m_identity = identity; }
    const QString& className() const { return m_className; }

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    QVariant m_identity;
    QString m_className;
};
