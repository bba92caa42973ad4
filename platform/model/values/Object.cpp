/*
 * Default behaviour of model objects, with identity as equality, and their passage through
 * QVariant.
 */
#include "platform/model/values/Object.h"

#include <QHash>
#include <typeinfo>

#include "platform/model/archives/ClassRegistry.h"

Object::~Object() = default;

size_t Object::hash() const
{
    // The address fits the default isEqual(); a class that overrides one must usually override
    // both.
    return qHash(this);
}

QString Object::description() const
{
    return QStringLiteral("<%1: %2>").arg(ClassRegistry::nameOf(*this)).arg(quintptr(this), 0, 16);
}

void Object::encodeWithCoder(Coder&) const {}

std::shared_ptr<Object> Object::initWithCoder(Coder&)
{
    // Throws std::bad_weak_ptr if no shared pointer owns the object.
    return shared_from_this();
}

size_t qHash(const ObjectRef& object, size_t seed)
{
    return object ? qHash(object->hash(), seed) : seed;
}

QVariant ObjectRef::toVariant() const { return QVariant::fromValue(*this); }

const ObjectRef* ObjectRef::in(const QVariant& value)
{
    // Only this exact type makes the cast below valid. The result points into `value` and must not
    // outlive it.
    const bool isObject = value.metaType() == QMetaType::fromType<ObjectRef>();
    return isObject ? static_cast<const ObjectRef*>(value.constData()) : nullptr;
}
