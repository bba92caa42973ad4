/*
 * Holds the tables that connect C++ types, archive names and former names with class descriptions.
 * They are shared by the whole process and have no lock, so registration must be over before other
 * threads look anything up.
 */
#include "platform/model/ClassRegistry.h"

#include <cxxabi.h>

#include <QHash>
#include <cstdlib>
#include <unordered_map>

namespace {

struct Tables {
    std::unordered_map<std::type_index, std::unique_ptr<ClassInfo>> byType;
    QHash<QString, const ClassInfo*> byName;
    QHash<QString, QString> formerNames;
};

Tables& tables()
{
    static Tables all;
    return all;
}

}  // namespace

void ClassRegistry::add(std::type_index type, ClassInfo info, std::type_index base)
{
    auto& all = tables();
    // A base that is not registered yet gives null and is not filled in later, so base classes
    // come first.
    const auto found = all.byType.find(base);
    info.base = found == all.byType.end() ? nullptr : found->second.get();
    auto& entry = all.byType[type];
    // Registering a type again overwrites its entry in place, so pointers to it stay valid.
    if (!entry)
        entry = std::make_unique<ClassInfo>();
    *entry = std::move(info);
    all.byName[entry->name] = entry.get();
}

const ClassInfo* ClassRegistry::find(const QString& name)
{
    const auto& all = tables();
    const auto* info = all.byName.value(name);
    // Current names win, and a former name is followed one step only.
    return info ? info : all.byName.value(all.formerNames.value(name));
}

const ClassInfo* ClassRegistry::infoOf(const Object& object)
{
    const auto& all = tables();
    const auto found = all.byType.find(typeid(object));
    return found == all.byType.end() ? nullptr : found->second.get();
}

QString ClassRegistry::nameOf(const Object& object)
{
    if (const auto* info = infoOf(object))
        return info->name;
    int status = 0;
    const std::unique_ptr<char, void (*)(void*)> name(
        abi::__cxa_demangle(typeid(object).name(), nullptr, nullptr, &status), std::free);
    return QString::fromUtf8(name ? name.get() : typeid(object).name());
}

void ClassRegistry::addFormerName(const QString& formerName, const QString& name)
{
    tables().formerNames[formerName] = name;
}
