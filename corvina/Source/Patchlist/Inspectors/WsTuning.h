// The tunings that the engine framework offers, and the one that it uses for a concert. Main thread only.
#pragma once

#include <QPointer>
#include <QStringList>
#include <array>
#include <optional>

class WsDocument;

class WsTuning {
public:
    // In cents for each of the 128 keys.
    using Table = std::array<float, 128>;

    explicit WsTuning(WsDocument* document) : m_document(document) {}

    // The names of the tables that a node can be tuned by, in their order.
    static QStringList availablePresets();
    // The tuning that is being played; nullopt while the engine has none for the concert.
    std::optional<Table> appliedTuning() const;

private:
    QPointer<WsDocument> m_document;
};
