// A plane of the stage that screen controls stand on. Its front edge lies on a row of the background, counted in blocks
// from the bottom, and it is tilted about that edge. Keyboards, pedals and wheels stand on such a shelf; all others on
// the background itself, which is a WsBackgroundShelf.
//
// From any thread but those that play, where nothing else is said.
#pragma once

#include <QString>
#include <atomic>
#include <mutex>
#include <set>

#include "platform/model/Guarded.h"
#include "platform/model/Key.h"

class WsPluginFactory;
class WsStandardWorkspace;

class WsShelf : public Object {
public:
    // The tilt of a new shelf in radians: 0 lies flat, π/2 stands upright.
    static constexpr float defaultRotationAngle = 0.27557829F;

    WsShelf() = default;  // for archives
    WsShelf(float row, float rotationAngle, WsStandardWorkspace& workspace);

    // Stays the same in archives.
    const QString& uuidString() const { return m_uuidString; }
    virtual bool isBackgroundShelf() const { return false; }
    virtual float row() const { return m_row; }
    void setRow(float row) { m_row = row; }
    float rotationAngle() const;
    // What is drawn later has the lower one.
    int renderOrder() const { return int(row() * 10); }

    // The stage, for as long as it has the shelf. Main thread.
    WsStandardWorkspace* standardWorkspace() const { return m_standardWorkspace; }
    void setStandardWorkspace(WsStandardWorkspace* workspace) { m_standardWorkspace = workspace; }

    // The controls that stand on it, which say so themselves. A shelf leaves the stage with its last control. Main
    // thread.
    void addPlugin(const WsPluginFactory* plugin);
    void removePlugin(const WsPluginFactory* plugin);
    int pluginCount() const;

    // The keyboard on the shelf, which its pedals and wheels belong to.
    Key keyboardIdentity() const;
    void setKeyboardIdentity(const Key& identity);

    // The control that is being dragged over it, and which of its features may line up: see WsAlignmentFlag.
    std::shared_ptr<WsPluginFactory> dragPlugin() const { return m_dragPlugin.get().lock(); }
    void setDragPlugin(const std::shared_ptr<WsPluginFactory>& control) { m_dragPlugin = std::weak_ptr(control); }
    int manipulationStyle() const { return m_manipulationStyle; }
    void setManipulationStyle(int flags) { m_manipulationStyle = flags; }

    QString description() const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    WsStandardWorkspace* m_standardWorkspace = nullptr;
    QString m_uuidString;
    std::atomic<float> m_row = 0;
    std::atomic<float> m_trueRotationAngle = 0;  // from upright

    mutable std::recursive_mutex m_pluginLock;  // taken before the lock of the shelf manager
    std::set<const WsPluginFactory*> m_pluginSet;
    Key m_keyboardIdentity;

    Guarded<std::weak_ptr<WsPluginFactory>> m_dragPlugin;
    std::atomic<int> m_manipulationStyle = 0;
};

// The plane of the screen. It is always there.
class WsBackgroundShelf : public WsShelf {
public:
    using WsShelf::WsShelf;
    bool isBackgroundShelf() const override { return true; }
    float row() const override { return 0; }
};
