// Transform graphs stored as files: six that come with the program, and the user's own. A file holds one archived graph
// and nothing else. Presets are known by name, wherever they lie. Main thread only.
#pragma once

#include <QStringList>
#include <array>
#include <vector>

#include "corvina/Source/Mixer/Models/TransformGraph.h"
#include "platform/ui/Picture.h"

struct WsGraphPreset {
    QString name;
    QString path;
    TransformGraph graph;
    Picture icon;
};

class WsGraphPresets {
public:
    static constexpr const char* extension = "corvinaGraph";

    // The graph in a preset file. Without points when it is none, cannot be read, or holds anything else. The path of a
    // preset that is damaged is added to `damaged`.
    static TransformGraph graphFromFile(const QString& path, QStringList* damaged = nullptr);
    // Whether the file was written whole; otherwise nothing has changed.
    static bool saveGraph(const TransformGraph& graph, const QString& path);

    // Those that come with the program. One that is missing has no points.
    static constexpr size_t factoryPresetCount = 6;
    static std::array<TransformGraph, factoryPresetCount> factoryPresets(QStringList* damaged = nullptr);

    // The user's folder, which is made when it is missing.
    static QString presetsFolderPath();
    // Reads it anew.
    void reloadPresets();
    // Adds the preset in that file; one of the same name is replaced. False when it is none.
    bool addPresetAtPath(const QString& path);
    const WsGraphPreset* presetWithPath(const QString& path) const;
    // By name, where "Curve 2" comes before "curve 10".
    const std::vector<WsGraphPreset>& presets() const { return m_presets; }
    // The files that are presets and could not be added.
    const QStringList& damagedFiles() const { return m_damagedFiles; }

private:
    QStringList m_damagedFiles;
    std::vector<WsGraphPreset> m_presets;
};
