/*
 * Lists the names of the engine's tuning tables and copies out the tuning that a document's song
 * is using, or logs the reason and gives nothing.
 */
#include "corvina/Source/Patchlist/Inspectors/WsTuning.h"

#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "pelionpro/core/Tuning/PnTuning.h"
#include "platform/base/Log.h"

QStringList WsTuning::availablePresets()
{
    // Filled by the first call and shared by later ones, so a table added afterwards would not
    // appear.
    static const auto presets = [] {
        std::vector<std::string> names;
        GetTuningTableNames(names);
        QStringList list;
        for (const auto& name : names)
            list.append(QString::fromStdString(name));
        return list;
    }();
    return presets;
}

std::optional<WsTuning::Table> WsTuning::appliedTuning() const
{
    if (!m_document || !m_document->pelionDocument()) {
        logMessage("no document for tuning");
        return {};
    }
    const auto* tuning = PnSong_GetTuning(m_document->pelionDocument());
    if (!tuning) {
        logMessage("get tuning failed");
        return {};
    }
    Table table;
    std::ranges::copy(tuning->cents, table.begin());
    return table;
}
