// The shelves of a stage: the background, and those that keyboards, pedals and wheels stand on. Changed on the main
// thread; read from any but those that play.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "platform/model/Object.h"

class WsShelf;
class WsStandardWorkspace;

class WsShelfManager : public Object {
public:
    using Shelves = std::vector<std::shared_ptr<WsShelf>>;

    WsShelfManager() = default;  // for archives
    explicit WsShelfManager(WsStandardWorkspace& workspace);
    ~WsShelfManager() override;

    const std::shared_ptr<WsShelf>& backingShelf() const { return m_backingShelf; }
    // All, the background first.
    Shelves shelves() const;
    // The one whose front edge lies exactly there; never the background. Null when there is none.
    std::shared_ptr<WsShelf> shelfAtRow(int row) const;
    std::shared_ptr<WsShelf> shelfWithUUID(const QString& uuid) const;

    // The one that is at that row already, or a new one.
    std::shared_ptr<WsShelf> createShelfAtRow(int row);
    std::shared_ptr<WsShelf> createShelfAtRowWithRotation(int row, float rotationAngle);
    // The background stays.
    void removeShelf(const std::shared_ptr<WsShelf>& shelf);

    QString description() const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    WsStandardWorkspace* m_standardWorkspace = nullptr;
    std::shared_ptr<WsShelf> m_backingShelf;
    mutable std::mutex m_lock;
    Shelves m_shelfSet;
};
