// Base class of shared model objects: nodes, channels, mappings, identities. They are held by std::shared_ptr, stored
// in collections as ObjectRef, and can be archived.
#pragma once

#include <QMetaType>
#include <QString>
#include <QVariant>
#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

class Coder;

class Object : public std::enable_shared_from_this<Object> {
public:
    Object() = default;
    Object(const Object&) : std::enable_shared_from_this<Object>() {}
    Object& operator=(const Object&) { return *this; }
    virtual ~Object();

    // Called after construction (only by make<T>()) and before destruction (always), when virtual calls still reach the
    // derived class. teardown() must not create a shared pointer to the object.
    virtual void init() {}
    virtual void teardown() {}

    // Used by == and the hash of ObjectRef. By default an object only equals itself. Equal objects must have equal
    // hashes, and a hash must not change while the object is in a collection.
    virtual bool isEqual(const Object& other) const { return this == &other; }
    virtual size_t hash() const;
    virtual QString description() const;

    // Write and read the object's fields. Classes that can be archived are registered with registerClass<T>().
    virtual void encodeWithCoder(Coder& coder) const;
    // Called instead of init() on a newly constructed object to read its fields. Returns the object to use, by default
    // this one; null discards it. Call init() from here if it is needed.
    virtual std::shared_ptr<Object> initWithCoder(Coder& coder);

    // This object as a shared pointer to its own class: self(this).
    template <typename T>
    static std::shared_ptr<T> self(T* object)
    {
        return std::static_pointer_cast<T>(object->Object::shared_from_this());
    }
};

// Constructs an object that calls teardown() before its destructor.
template <typename T, typename... Arguments>
std::shared_ptr<T> construct(Arguments&&... arguments)
{
    return std::shared_ptr<T>(new T(std::forward<Arguments>(arguments)...), [](T* last) {
        last->teardown();
        delete last;
    });
}

// Constructs an object, then calls init(). teardown() is called before its destructor. For classes whose setup needs
// virtual calls.
template <typename T, typename... Arguments>
std::shared_ptr<T> make(Arguments&&... arguments)
{
    auto object = construct<T>(std::forward<Arguments>(arguments)...);
    object->init();
    return object;
}

// A shared object as a member of a collection or QVariant. Comparison and hashing call isEqual() and the hash function
// of the object.
class ObjectRef {
public:
    ObjectRef() = default;
    template <typename T>
    ObjectRef(std::shared_ptr<T> object) : m_object(std::const_pointer_cast<std::remove_const_t<T>>(std::move(object)))
    {
    }

    explicit operator bool() const { return m_object != nullptr; }
    const std::shared_ptr<Object>& get() const { return m_object; }
    Object* operator->() const { return m_object.get(); }

    // Returns the object if it is a T, otherwise null.
    template <typename T>
    std::shared_ptr<T> as() const
    {
        return std::dynamic_pointer_cast<T>(m_object);
    }

    // Converts to a QVariant and back; null if the value holds no object.
    QVariant toVariant() const;
    static const ObjectRef* in(const QVariant& value);

    friend bool operator==(const ObjectRef& a, const ObjectRef& b)
    {
        return a.m_object == b.m_object || (a.m_object && b.m_object && a.m_object->isEqual(*b.m_object));
    }

private:
    std::shared_ptr<Object> m_object;
};

size_t qHash(const ObjectRef& object, size_t seed = 0);

// Wraps an object in a QVariant, as collections of mixed values hold it.
template <typename T>
QVariant variantOf(const std::shared_ptr<T>& object)
{
    return object ? ObjectRef(object).toVariant() : QVariant();
}

// Returns the object in `value` if it is a T, otherwise null.
template <typename T = Object>
std::shared_ptr<T> objectIn(const QVariant& value)
{
    const auto* object = ObjectRef::in(value);
    return object ? object->as<T>() : nullptr;
}

// Convert a list of objects to a QVariantList and back; objects that are not a T are skipped.
template <typename List>
QVariantList listOf(const List& objects)
{
    QVariantList list;
    list.reserve(qsizetype(objects.size()));
    for (const auto& object : objects)
        list.append(variantOf(object));
    return list;
}

template <typename T = Object>
std::vector<std::shared_ptr<T>> objectsIn(const QVariant& list)
{
    std::vector<std::shared_ptr<T>> objects;
    for (const auto& value : list.toList())
        if (auto object = objectIn<T>(value))
            objects.push_back(std::move(object));
    return objects;
}
