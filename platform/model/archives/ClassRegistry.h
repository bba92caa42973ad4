// The classes that an archive may name. Nothing else in a file can make an object. Each library has one
// registerClasses() that calls registerClass() and registerValueClass() for its own; a program and a test call it
// first, from the main thread.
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
    int version = 0;                // is written into archives when it is not 0
    const ClassInfo* base = nullptr;

    // One of these two, by the kind of class. An abstract class has neither: it is known for its version.
    std::function<std::shared_ptr<Object>()> create {};
    std::function<QVariant(Coder&)> decodeValue {};

    std::function<void(const QVariant&, Coder&)> encodeValue {};
};

class ClassRegistry {
public:
    static void add(std::type_index type, ClassInfo info, std::type_index base);
    static void addValue(QMetaType type, ClassInfo info);

    // None for a name that no class has.
    static const ClassInfo* find(const QString& name);
    static const ClassInfo* infoOf(const Object& object);
    static const ClassInfo* infoOf(QMetaType valueType);
    template <typename T>
    static const ClassInfo* infoOf()
    {
        return infoOf(std::type_index(typeid(T)));
    }
    // The registered name, or the language's own for a class that is not registered.
    static QString nameOf(const Object& object);

    // Lets archives that name a class by a former name read as the class of today.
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

// The same for a plain value, which stands in a QVariant as itself. T has encodeWithCoder(Coder&) const and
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
