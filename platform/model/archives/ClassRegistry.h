// The classes that archives may instantiate; files cannot create objects of any other class. Each library has a
// registerClasses() that calls registerClass() and registerValueClass() for its own classes. Programs and tests call it
// first, on the main thread.
#pragma once

#include <QString>
#include <QVariant>
#include <functional>
#include <memory>
#include <type_traits>
#include <typeindex>
#include <typeinfo>

#include "platform/model/values/Object.h"

class Coder;

struct ClassInfo {
    QString name;
    int version = 0;                // written into archives unless 0
    const ClassInfo* base = nullptr;

    // Exactly one of these two is set, depending on the kind of class. Abstract classes have neither; they are
    // registered only for their version.
    std::function<std::shared_ptr<Object>()> create {};
    std::function<QVariant(Coder&)> decodeValue {};

    std::function<void(const QVariant&, Coder&)> encodeValue {};
};

class ClassRegistry {
public:
    static void add(std::type_index type, ClassInfo info, std::type_index base);
    static void addValue(QMetaType type, ClassInfo info);

    // Returns null if no class has this name.
    static const ClassInfo* find(const QString& name);
    static const ClassInfo* infoOf(const Object& object);
    static const ClassInfo* infoOf(QMetaType valueType);
    template <typename T>
    static const ClassInfo* infoOf()
    {
        return infoOf(std::type_index(typeid(T)));
    }
    // The registered name; for an unregistered class its C++ name.
    static QString nameOf(const Object& object);

    // Maps the former name of a class in old archives to its present name.
    static void addFormerName(const QString& formerName, const QString& name);

private:
    static const ClassInfo* infoOf(std::type_index type);
};

// registerClass<WsPluginIdentity, WsIdentity>("WsPluginIdentity", 2): T's name in archives, its nearest registered base
// class, and its version. T is made with its default constructor.
template <typename T, typename Base = Object>
void registerClass(const char* name, int version = 0)
{
    ClassInfo info { .name = QString::fromUtf8(name), .version = version };
    if constexpr (std::is_default_constructible_v<T>)
        info.create = [] { return construct<T>(); };
    ClassRegistry::add(typeid(T), std::move(info), typeid(Base));
}

// Registers a value type, which a QVariant holds directly. T has encodeWithCoder(Coder&) const and
// initWithCoder(Coder&), which fills a new value.
template <typename T>
void registerValueClass(const char* name, int version = 0)
{
    ClassRegistry::addValue(QMetaType::fromType<T>(), {
        .name = QString::fromUtf8(name),
        .version = version,
        .decodeValue = [](Coder& coder) {
            T value {};
            value.initWithCoder(coder);
            return QVariant::fromValue(value);
        },
        .encodeValue = [](const QVariant& value, Coder& coder) {
            static_cast<const T*>(value.constData())->encodeWithCoder(coder);
        },
    });
}
