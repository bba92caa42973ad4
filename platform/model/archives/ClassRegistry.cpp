/*
 * Holds the process-wide tables that tell archives how to create, read and write each registered
 * class. Types are registered through add() or addValue(), which store a ClassInfo under the C++
 * type or the meta type id and index it by name. Writers look it up by object or type, readers by
 * the name in the file. Nothing here locks, so registration must be finished before other threads
 * look classes up.
 */
#include "platform/model/archives/ClassRegistry.h"

#include <cxxabi.h>

#include <QHash>
#include <cstdlib>
#include <unordered_map>

#include "platform/model/archives/ValueClasses.h"

namespace {

struct Tables {
    Tables()
    {
        for (auto& [type, info] : platformValueClasses())
            addValue(type, std::move(info));
    }

    // Existing entries keep their address, as others may point to them.
    template <typename Map, typename Type>
    void add(Map& map, const Type& type, ClassInfo info)
    {
        auto& entry = map[type];
        if (!entry)
            entry = std::make_unique<ClassInfo>();
        *entry = std::move(info);
        // byName only borrows the entry; byType or byValueType owns it.
        byName[entry->name] = entry.get();
    }

    void addValue(QMetaType type, ClassInfo info) { add(byValueType, type.id(), std::move(info)); }

    std::unordered_map<std::type_index, std::unique_ptr<ClassInfo>> byType;
    std::unordered_map<int, std::unique_ptr<ClassInfo>> byValueType;
    QHash<QString, const ClassInfo*> byName;
    QHash<QString, QString> formerNames;
};

Tables& tables()
{
    static Tables all;
    return all;
}

template <typename Map, typename Type>
const ClassInfo* lookUp(const Map& map, const Type& type)
{
    const auto found = map.find(type);
    return found == map.end() ? nullptr : found->second.get();
}

}  // namespace

void ClassRegistry::add(std::type_index type, ClassInfo info, std::type_index base)
{
    // The base is looked up right now, so it must be registered before its subclasses; otherwise
    // the pointer stays null and the chain of classes ends here.
    info.base = infoOf(base);
    tables().add(tables().byType, type, std::move(info));
}

void ClassRegistry::addValue(QMetaType type, ClassInfo info)
{
    tables().addValue(type, std::move(info));
}

const ClassInfo* ClassRegistry::find(const QString& name)
{
    const auto& all = tables();
    // Names are translated in one step only: with A to B and B to C, "A" finds B. Each former name
    // must therefore map directly to the present one.
    return all.byName.value(all.formerNames.value(name, name));
}

const ClassInfo* ClassRegistry::infoOf(std::type_index type)
{
    return lookUp(tables().byType, type);
}

const ClassInfo* ClassRegistry::infoOf(const Object& object)
{
    return infoOf(std::type_index(typeid(object)));
}

const ClassInfo* ClassRegistry::infoOf(QMetaType valueType)
{
    return lookUp(tables().byValueType, valueType.id());
}

QString ClassRegistry::nameOf(const Object& object)
{
    if (const auto* info = infoOf(object))
        return info->name;
    // The demangled name is allocated with malloc(), hence std::free. If demangling fails, the raw
    // type name is used.
    int status = 0;
    const std::unique_ptr<char, void (*)(void*)> name(
        abi::__cxa_demangle(typeid(object).name(), nullptr, nullptr, &status), std::free);
    return QString::fromUtf8(name ? name.get() : typeid(object).name());
}

void ClassRegistry::addFormerName(const QString& formerName, const QString& name)
{
    tables().formerNames[formerName] = name;
}
