/*
 * Reads, checks and writes graph files and keeps a sorted list of the presets loaded from them. A
 * file reaches the list through addPresetAtPath(), which has graphFromFile() check it, and files
 * that fail the check are collected by path for a later message. The name of a preset is its file
 * name without folder and extension, and it serves as the key: a second file of the same name
 * replaces the first.
 */
#include "corvina/Source/Mixer/Graph/WsGraphPresets.h"

#include <QDir>
#include <QFileInfo>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Mixer/Graph/GraphPlane.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/FileContents.h"

namespace {

constexpr qint64 maxFileSize = 1 << 20;
constexpr QSize iconSize(200, 200);

// The reader replaces such numbers by 0, which would give a different graph than the one in the file.
bool hasOnlyFiniteNumbers(const QVariant& value)
{
    if (value.metaType() == QMetaType::fromType<double>())
        return std::isfinite(value.toDouble());
    if (value.metaType() == QMetaType::fromType<QVariantList>())
        return std::ranges::all_of(value.toList(), hasOnlyFiniteNumbers);
    // Lists and maps are searched to any depth. Values of other types, such as strings and
    // integers, pass.
    return value.metaType() != QMetaType::fromType<QVariantMap>()
        || std::ranges::all_of(value.toMap(), hasOnlyFiniteNumbers);
}

}  // namespace

TransformGraph WsGraphPresets::graphFromFile(const QString& path, QStringList* damaged)
{
    std::error_code problem;
    const auto archive = contentsOfFile(path, maxFileSize, &problem);
    // A missing file or another extension gives an empty graph without counting as damaged. A file
    // that exists but cannot be read goes on and ends up among the damaged ones.
    if (QFileInfo(path).suffix() != extension || problem == std::errc::no_such_file_or_directory)
        return {};
    try {
        const auto graph = archive ? unarchivedGraph(*archive) : TransformGraph();
        // The graph is tested first because archive may be empty, and only a graph that was read
        // proves that it can be dereferenced.
        if (!graph.isEmpty() && hasOnlyFiniteNumbers(readPropertyList(*archive).toMap()["$objects"]))
            return graph;
        logMessage("The graph preset %s holds no graph.", path.toUtf8().constData());
    } catch (const ArchiveError& error) {
        logMessage("The graph preset %s cannot be read: %s", path.toUtf8().constData(), error.what());
    }
    if (damaged && !damaged->contains(path))
        damaged->append(path);
    return {};
}

bool WsGraphPresets::saveGraph(const TransformGraph& graph, const QString& path)
{
    const auto archive = archivedGraph(graph);
    const std::span bytes(reinterpret_cast<const uint8_t*>(archive.constData()), size_t(archive.size()));
    // The result is an error, so a false value means success. The span only refers to the bytes of
    // archive, which must live until this call returns.
    if (!replaceChosenFile(path.toStdString(), bytes))
        return true;
    logText("error saving preset to file");
    return false;
}

std::array<TransformGraph, WsGraphPresets::factoryPresetCount> WsGraphPresets::factoryPresets(QStringList* damaged)
{
    const auto folder = QString::fromStdString((resourceFolder() / "Graphs").string());
    std::array<TransformGraph, factoryPresetCount> graphs;
    // The files are numbered from 1, so index 0 holds Graph1. One that fails leaves an empty graph
    // in its place, and the others keep their positions.
    for (size_t i = 0; i < graphs.size(); ++i)
        graphs[i] = graphFromFile(folder + "/Graph" + QString::number(i + 1) + '.' + extension, damaged);
    return graphs;
}

QString WsGraphPresets::presetsFolderPath()
{
    const auto path = WsPreferences::userApplicationSupportFolder() + "/Corvina Graphs";
    QDir().mkpath(path);
    return path;
}

void WsGraphPresets::reloadPresets()
{
    m_presets.clear();
    m_damagedFiles.clear();
    constexpr qsizetype most = 300;  // drawing each takes some milliseconds, and the panel waits for it
    const auto files = QDir(presetsFolderPath()).entryInfoList({QStringLiteral("*.") + extension}, QDir::Files);
    for (const auto& file : files.mid(0, most))
        addPresetAtPath(file.filePath());
}

bool WsGraphPresets::addPresetAtPath(const QString& path)
{
    const auto graph = graphFromFile(path, &m_damagedFiles);
    if (graph.isEmpty())
        return false;
    const auto name = QFileInfo(path).completeBaseName();
    // Runs only after the new file has proved readable, so a damaged file does not remove a good
    // preset of the same name.
    std::erase_if(m_presets, [&](const WsGraphPreset& preset) { return preset.name == name; });
    m_presets.push_back({name, path, graph, graphThumbnail(graph, iconSize, false)});
    std::ranges::stable_sort(
        m_presets, [](const auto& a, const auto& b) { return numericCompare(a.name, b.name) < 0; });
    return true;
}

const WsGraphPreset* WsGraphPresets::presetWithPath(const QString& path) const
{
    // The folder is ignored, and only the last extension is cut off: "/a/Soft.v2.x" looks for
    // "Soft.v2". The returned pointer is valid until a preset is added or the list is reloaded.
    const auto found = std::ranges::find(m_presets, QFileInfo(path).completeBaseName(), &WsGraphPreset::name);
    return path.isEmpty() || found == m_presets.end() ? nullptr : &*found;
}
