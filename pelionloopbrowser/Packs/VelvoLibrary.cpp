/*
 * Converts libraries from and to property lists, and puts them in the order for display. Reading
 * and writing go through the same tables of keys and members, so a new entry in a table is handled
 * in both directions. Keys that no table names stay in "others" and are written back unchanged.
 * sorted() compares the tuples that place() makes from the group, maker and names.
 */
#include "pelionloopbrowser/Packs/VelvoLibrary.h"

#include <algorithm>
#include <tuple>

namespace {

template <typename T>
struct Field {
    const char* key;
    T VelvoLibrary::*value;
};

constexpr Field<QString> texts[] = {
    {"_DfDisplayName", &VelvoLibrary::displayName},
    {"Manufacturer", &VelvoLibrary::manufacturer},
    {"Instrument Library", &VelvoLibrary::instrumentLibrary},
    {"Korvan Loops Library", &VelvoLibrary::loopsLibrary},
    {"Receipt", &VelvoLibrary::receipt},
    {"Lanternfold Templates", &VelvoLibrary::templates},
};

constexpr Field<QStringList> lists[] = {
    {"_DfReceiptCSTs", &VelvoLibrary::listedChannelStrips},
    {"_DfReceiptPSTs", &VelvoLibrary::listedPlugInSettings},
    {"_DfKvnLpsArray", &VelvoLibrary::loopFolders},
};

// Stored even when they are off, as libraries that come with the program are on at first.
constexpr Field<bool> switches[] = {
    {"_DfILEnabled", &VelvoLibrary::hasInstrumentsEnabled},
    {"_DfKvnLpsEnabled", &VelvoLibrary::hasLoopsEnabled},
};

// These keys are either missing or have themselves as their value.
constexpr Field<bool> marks[] = {
    {"_DfShowAlways", &VelvoLibrary::isKept},
    {"_DfIgnore", &VelvoLibrary::isHidden},
};

constexpr const char* libraryKey = "_DfKey";

int group(const VelvoLibrary& library)
{
    if (library.key == velvoKey::user)
        return 0;
    if (library.key == velvoKey::oldUser || library.key == velvoKey::sharedLoops)
        return 1;
    if (library.isByKorvan())
        return 2;
    // Makers with a name are in group 3, and libraries without one come last.
    return library.manufacturer == unknownManufacturer ? 4 : 3;
}

// Earlier elements decide first. False sorts before true, so "Brimble" leads group 2. Makers
// matter only in group 3, and the key at the end separates libraries with equal names.
auto place(const VelvoLibrary& library)
{
    const int ofGroup = group(library);
    return std::tuple(ofGroup, ofGroup == 3 ? library.manufacturer.toCaseFolded() : QString(),
        ofGroup != 2 || library.displayName != "Brimble", library.displayName.toCaseFolded(), library.key);
}

}  // namespace

bool VelvoLibrary::isInstrumentLibrary() const
{
    return !isHidden && (!instrumentLibrary.isEmpty() || !receipt.isEmpty() || isKept || key == velvoKey::oldUser);
}

VelvoLibrary VelvoLibrary::fromPropertyList(const QString& key, const QVariantMap& entry)
{
    VelvoLibrary library {.key = key, .others = entry};
    // Removes the entry from "others" while reading it. A missing key gives an invalid value,
    // which becomes an empty text, an empty list or false.
    const auto take = [&](const char* name) { return library.others.take(name); };
    // The key passed as argument counts, not the one in the entry.
    take(libraryKey);
    for (const auto& field : texts)
        library.*field.value = take(field.key).toString();
    for (const auto& field : lists)
        library.*field.value = take(field.key).toStringList();
    for (const auto& field : switches)
        library.*field.value = take(field.key).toBool();
    // The presence of the key is enough, whatever its value.
    for (const auto& field : marks)
        library.*field.value = take(field.key).isValid();
    return library;
}

QVariantMap VelvoLibrary::toPropertyList() const
{
    // Known fields are written after the others. Empty texts and lists are left out, which reads
    // back as the same.
    auto entry = others;
    entry[libraryKey] = key;
    for (const auto& field : texts)
        if (const auto& text = this->*field.value; !text.isEmpty())
            entry[field.key] = text;
    for (const auto& field : lists)
        if (const auto& list = this->*field.value; !list.isEmpty())
            entry[field.key] = list;
    for (const auto& field : switches)
        entry[field.key] = this->*field.value;
    for (const auto& field : marks)
        if (this->*field.value)
            entry[field.key] = field.key;
    return entry;
}

QList<VelvoLibrary> sorted(const VelvoLibraries& libraries)
{
    auto list = libraries.values();
    std::ranges::sort(list, {}, place);
    return list;
}

bool haveSameManufacturer(const VelvoLibrary& one, const VelvoLibrary& other)
{
    return one.manufacturer == other.manufacturer || (one.isByKorvan() && other.isByKorvan());
}
