// Shows a screen control in the inspectors: its values by name. Each control has one. Main thread.
#pragma once

#include <optional>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/model/Object.h"
#include "platform/model/Observable.h"

class WsDocument;
class WsHardwareSetup;
class WsPluginFactory;

class WsPluginController : public Object, public Observable {
    Q_GADGET
    Q_PROPERTY(bool hasController READ hasController)
    Q_PROPERTY(int midiChannel READ midiChannel)
public:
    explicit WsPluginController(WsPluginFactory& plugin) : m_plugin(&plugin) {}
    const QMetaObject& keys() const override { return staticMetaObject; }

    // The control, which takes itself away when it goes.
    WsPluginFactory* plugin() const { return m_plugin; }
    void setPlugin(WsPluginFactory* plugin) { m_plugin = plugin; }
    // Null without a control on a stage.
    WsDocument* document() const;
    std::shared_ptr<WsHardwareSetup> hardwareSetup() const;

    // What the control is assigned to. Without it, all ports and channel -1.
    std::optional<WsController> controller() const;
    bool hasController() const { return controller().has_value(); }
    WsMIDIPortReference midiPort() const;
    int midiChannel() const;

    // Announce that all values change.
    virtual void willReloadValues();
    virtual void didReloadValues();

private:
    WsPluginFactory* m_plugin;
};
