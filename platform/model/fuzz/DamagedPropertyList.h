// Damages property lists, such as archives, for fuzz targets and tests. With random bit flips, hardly any file would
// still parse.
#pragma once

#include <algorithm>
#include <limits>
#include <random>
#include <string>

#include "platform/model/archives/PropertyList.h"

// Changes or removes one random value: the file still parses, but its content is wrong. Appends a description of the
// change to `what`.
inline QVariant withDamage(const QVariant& value, std::mt19937& random, std::string& what)
{
    const auto below = [&](size_t end) { return size_t(random()) % std::max<size_t>(end, 1); };
    if (value.metaType() == QMetaType::fromType<QVariantMap>() && !value.toMap().isEmpty()) {
        auto map = value.toMap();
        // Nearly all data of an archive are in $objects.
        const auto key = map.contains("$objects") && below(8) > 0 ? QString("$objects")
                                                                  : map.keys()[qsizetype(below(size_t(map.size())))];
        what += "/" + key.toStdString();
        below(8) == 0 ? (void)(map.remove(key), what += " missing")
                      : (void)(map[key] = withDamage(map[key], random, what));
        return map;
    }
    if (value.metaType() == QMetaType::fromType<QVariantList>() && !value.toList().isEmpty()) {
        auto list = value.toList();
        const auto index = qsizetype(below(size_t(list.size())));
        what += "/" + std::to_string(index);
        below(16) == 0 ? (void)(list.removeAt(index), what += " missing")
                       : (void)(list[index] = withDamage(list[index], random, what));
        return list;
    }
    const QVariantList others {0, 1, -1, 3, 127, 1e9, -1e30, std::numeric_limits<qint64>::min(),
        std::numeric_limits<int>::max(), std::numeric_limits<double>::quiet_NaN(),
        std::numeric_limits<double>::infinity(), 0.5, true, "", "x", QString(5000, 'y'), "{{1e20, nan}, {-5, 0}}",
        QByteArray(), QByteArray(64, '\xFF'), QVariantList(), QVariantMap(),
        QVariant::fromValue(ArchiveUid {quint32(below(200))}), QVariant::fromValue(ArchiveUid {quint32(below(200))}),
        QVariant::fromValue(ArchiveUid {quint32(below(200))})};
    const auto which = below(size_t(others.size()));
    what += " is value " + std::to_string(which);
    return others[qsizetype(which)];
}

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t mostBytes);

// Custom mutator for a fuzz target. Changes the bytes in place (capacity: `mostBytes`) and returns their new number.
inline size_t mutatePropertyList(uint8_t* data, size_t size, size_t mostBytes, unsigned seed)
{
    std::mt19937 random(seed);
    const auto list = readPropertyList({reinterpret_cast<const char*>(data), qsizetype(size)});
    if (!list.isValid() || random() % 16 == 0)
        return LLVMFuzzerMutate(data, size, mostBytes);
    std::string what;
    const auto damaged = writePropertyList(withDamage(list, random, what), PropertyListFormat::Binary);
    if (damaged.isEmpty() || size_t(damaged.size()) > mostBytes)
        return LLVMFuzzerMutate(data, size, mostBytes);
    std::ranges::copy(damaged, data);
    return size_t(damaged.size());
}
