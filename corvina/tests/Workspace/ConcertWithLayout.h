// For tests of layouts and screen controls.
#pragma once

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/base/MainThread.h"
#include "platform/jack/JackClient.h"

inline namespace corvina_tests {

using Port = WsMIDIPortReference;

// A concert with a layout of its own.
struct ConcertWithLayout : OpenConcert {
    // Loading without data must succeed before a test calls stage(), which dereferences the
    // workspace.
    ConcertWithLayout() { EXPECT_TRUE(manager.loadData()); }

    WsStandardWorkspace& stage() const { return *manager.standardWorkspace(); }
    template <typename Control>
    std::shared_ptr<Control> addControl(const QRectF& rect)
    {
        // The control is made for the backing shelf and belongs to the stage's view items only
        // after the second call.
        const auto control = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<Control>(
            rect, stage().shelfManager()->backingShelf(), stage());
        stage().addViewItems({control});
        return control;
    }
    std::shared_ptr<WsPKBPlugin> addKeyboard(const QRectF& rect = {20, 10, 86, 20})
    {
        return addControl<WsPKBPlugin>(rect);
    }
    void assign(const WsPluginFactory& control, Port port, int channel)
    {
        manager.hardwareSetup()->setPluginIdentityForController(
            control.identity(), WsController(port, channel, 0, WsController::KeyboardRange));
    }
    // Gives null if the identity belongs to no control or to one of another type.
    std::shared_ptr<WsPKBPlugin> keyboard(const Key& identity) const
    {
        return std::dynamic_pointer_cast<WsPKBPlugin>(stage().pluginForIdentity(identity));
    }

    // Work queued for the main thread waits until a test calls run() on this.
    ManualMainThread mainThread;
    WsWorkspaceManager& manager = *document.workspaceManager();
};

// On a machine with two keyboards.
class WithTwoPorts : public testing::Test {
    // The client is a member, so it exists before WsMIDIStartup uses it and is destroyed only
    // after WsMIDIShutdown, which runs in the destructor's body.
    struct MIDI {
        MIDI() { WsMIDIStartup(jack); }
        ~MIDI() { WsMIDIShutdown(); }
        JackClient jack {"Corvina", "no server"};
    } m_midi;

protected:
    // The ports come after m_midi because members are initialized in the order of their
    // declaration, and MIDI has to be started before a port is created.
    const Port upper = WsMIDIFindOrCreatePort(Port::Hardware, true, 0, "Upper");
    const Port lower = WsMIDIFindOrCreatePort(Port::Hardware, true, 0, "Lower");
};

}  // namespace corvina_tests
