// Shared objects of the model: nodes, channels, mappings, identities. They are held by std::shared_ptr, stand in
// collections as ObjectRef, and can be written to archives.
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

    // Called around the object's life, when overridable operations reach the whole object: init() by make<T>(),
    // teardown() always. In teardown() no new shared pointer to the object can be made.
    virtual void init() {}
    virtual void teardown() {}

    // What == and the hash of an ObjectRef ask. An object equals itself only, unless its class says otherwise. Objects
    // that are equal hash alike; hash only what never changes while the object stands in a collection.
    virtual bool isEqual(const Object& other) const { return this == &other; }
    virtual size_t hash() const;
    virtual QString description() const;

    // Writes and reads the object's fields. A class that can stand in archives is made known with registerClass<T>().
    virtual void encodeWithCoder(Coder& coder) const;
    // Fills an object that was constructed for this and answers the one that takes its place, by default the object
    // itself; null reads as none. It stands for init(), which is not called unless this operation calls it.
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

// Makes an object whose creation or teardown calls overridable operations: constructs it, calls init(), and calls
// teardown() before the destructor.
template <typename T, typename... Arguments>
std::shared_ptr<T> make(Arguments&&... arguments)
{
    auto object = construct<T>(std::forward<Arguments>(arguments)...);
    object->init();
    return object;
}

// An object as a member of a collection or of a QVariant. Comparing and hashing ask the object.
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

    // The object when it is a T, else null.
    template <typename T>
    std::shared_ptr<T> as() const
    {
        return std::dynamic_pointer_cast<T>(m_object);
    }

    // As a value, and back: null for a value that holds no object.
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

// "Any object" in a collection is a QVariant that holds a plain value or an ObjectRef.
template <typename T>
QVariant variantOf(const std::shared_ptr<T>& object)
{
    return object ? ObjectRef(object).toVariant() : QVariant();
}

// The object in `value` when it is a T, else null.
template <typename T = Object>
std::shared_ptr<T> objectIn(const QVariant& value)
{
    const auto* object = ObjectRef::in(value);
    return object ? object->as<T>() : nullptr;
}

// A list of objects as a value, and the objects in such a value that are a T.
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
