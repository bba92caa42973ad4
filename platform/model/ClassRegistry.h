// The classes that an archive may name. Nothing else in a file can make an object. Each library has one
// registerClasses() that calls registerClass() for its own; a program and a test call it first, from the main thread.
#pragma once

#include <QString>
#include <functional>
#include <memory>
#include <typeindex>
#include <typeinfo>

#include "platform/model/Object.h"

struct ClassInfo {
    QString name;
    int version = 0;                // is written into archives when it is not 0
    const ClassInfo* base = nullptr;
    std::function<std::shared_ptr<Object>()> create;
};

class ClassRegistry {
public:
    static void add(std::type_index type, ClassInfo info, std::type_index base);
    // None for a name that no class has.
    static const ClassInfo* find(const QString& name);
    static const ClassInfo* infoOf(const Object& object);
    // The registered name, or the language's own for a class that is not registered.
    static QString nameOf(const Object& object);

    // Lets archives that name a class by a former name read as the class of today.
    static void addFormerName(const QString& formerName, const QString& name);
};

// registerClass<WsPluginIdentity, WsIdentity>("WsPluginIdentity", 2): T's name in archives, its nearest registered base
// class, and its version.
template <typename T, typename Base = Object>
void registerClass(const char* name, int version = 0)
{
    ClassRegistry::add(typeid(T), { QString::fromUtf8(name), version, nullptr, [] { return make<T>(); } }, typeid(Base));
}
