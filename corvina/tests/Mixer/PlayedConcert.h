// A concert whose channels are heard, in recordings of the device that needs no hardware.
#pragma once

#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "pelionpro/core/tests/Stage.h"

inline namespace corvina_tests {

class PlayedConcert : public testing::Test, protected Stage, protected OpenConcert {
protected:
    using OpenConcert::document;

    PlayedConcert()
    {
        PnDocumentDelete(std::exchange(Stage::document, document.pelionDocument()));
        PnDocumentSetActiveDocument(document.pelionDocument());
    }
    ~PlayedConcert() override { Stage::document = nullptr; }

    std::shared_ptr<WsAbstractChannel> addSampler(const std::shared_ptr<WsAbstractNode>& node)
    {
        const auto channel = add(WsChannelType::Instrument, node);
        EXPECT_TRUE(channel->setCurrentPlugInIndexForSlot(plugIn("SAM1"), 0));
        return channel;
    }
    void press(const std::shared_ptr<WsAbstractChannel>& channel) { Stage::press(channel->instID(), 69); }
    void release(const std::shared_ptr<WsAbstractChannel>& channel)
    {
        Stage::release(channel->instID(), 69);
        play(0.5);
    }
    // How loud the last second was, from its middle on.
    double peakAfter(const std::function<void()>& change, int side = 1)
    {
        change();
        play(1);
        return measure(0.5, 0.4, side).peak;
    }
};

}  // namespace corvina_tests
