// Transform graphs stored as files: six that come with the program, and the user's own. A file holds one archived
// graph. Presets are identified by name, regardless of their folder. Main thread only.
#pragma once

#include <QStringList>
#include <array>
#include <vector>

#include "corvina/Source/Mixer/Models/TransformGraph.h"
#include "platform/model/application/Picture.h"

struct WsGraphPreset {
    QString name;
    QString path;
    TransformGraph graph;
    Picture icon;
};

class WsGraphPresets {
public:
    static constexpr const char* extension = "corvinaGraph";

    // Reads the graph from a preset file. Returns an empty graph if the file cannot be read or is not a preset. The
    // path of a damaged preset is added to `damaged`.
    static TransformGraph graphFromFile(const QString& path, QStringList* damaged = nullptr);
    // False if the file could not be written completely; the old file is then unchanged.
    static bool saveGraph(const TransformGraph& graph, const QString& path);

    // The presets that come with the program. A missing one is empty.
    static constexpr size_t factoryPresetCount = 6;
    static std::array<TransformGraph, factoryPresetCount> factoryPresets(QStringList* damaged = nullptr);

    // The user's folder, which is created if it is missing.
    static QString presetsFolderPath();
    // Reads the user's folder again.
    void reloadPresets();
    // Adds the preset in that file, or replaces one of the same name. False if the file is not a preset.
    bool addPresetAtPath(const QString& path);
    const WsGraphPreset* presetWithPath(const QString& path) const;
    // Sorted by name in natural order: "Curve 2" comes before "curve 10".
    const std::vector<WsGraphPreset>& presets() const { return m_presets; }
    // Preset files that could not be read.
    const QStringList& damagedFiles() const { return m_damagedFiles; }

private:
    QStringList m_damagedFiles;
    std::vector<WsGraphPreset> m_presets;
};
