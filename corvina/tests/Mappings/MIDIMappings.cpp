/*
 * Checks mappings that take or send MIDI instead of driving a channel's parameter. Tests build a
 * mapping, change its input or its surroundings and compare what it reports. Archives are written
 * and read by the fixture, whose reader also serves as delegate, so that a mapping read from an
 * archive can find the engine that the test put there. The equality checks matter as much as the
 * values, because they show which properties tell two mappings apart.
 */
#include <gtest/gtest.h>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/EngineOfCoder.h"
#include "corvina/Source/Mappings/WsKeyboardParameterMapping.h"
#include "corvina/Source/Mappings/WsNoParameterMapping.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Mappings/WsSameAsInputMIDIParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Mappings/CenteredControllers.h"
#include "platform/midi/Midi.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"

namespace {

using Port = WsMIDIPortReference;

// Reads archives of one document.
struct Reader : CoderDelegate, WsEngineSource {
    // Null until a test fills it in. A mapping that needs the engine when it is read depends on
    // this being set beforehand.
    std::shared_ptr<WsCorvinaEngine> corvinaEngine() const override { return engine; }
    std::shared_ptr<WsCorvinaEngine> engine;
};

class MIDIMappings : public testing::Test {
protected:
    MIDIMappings()
    {
        registerClasses();
        registerCenteredControllers();
    }

    // The mapping travels as a variant, since archives hold variants, and is cast back to T on
    // return. The reader is passed as delegate on the way in and plays no part in writing.
    template <typename T>
    std::shared_ptr<T> archivedAndRead(const std::shared_ptr<T>& mapping)
    {
        const auto data = KeyedArchiver::archivedData(variantOf(mapping));
        return objectIn<T>(KeyedUnarchiver::unarchivedObject(data, &m_reader));
    }

    Reader m_reader;
};

// A pitch wheel on channel 2 with 14 bits, so values run from 0 to 16383 and the middle is 8192.
WsController wheel(Port port, int32_t value) { return {port, 2, WsController::PitchBend, 5, value, 14}; }

}  // namespace

TEST_F(MIDIMappings, sendAMessageToAKeyboard)
{
    const auto make = [](uint32_t keyboard, const WsController& controller) {
        return WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(keyboard, controller);
    };
    const auto mapping = make(1, wheel(Port::all(), 99));
    // The 99 that the controller carries is kept as input but does not become the value. The value
    // is the middle of 14 bits, 8192.
    EXPECT_EQ(mapping->longValue(), 8192) << "where the wheel rests";
    EXPECT_EQ(mapping->inputController()->value(), 99);
    EXPECT_EQ(mapping->maxLongValue(), 16383);
    EXPECT_EQ(mapping->midiStatus(), 0xE0);
    EXPECT_EQ(mapping->controlFlags(), ControlFlag::Centred);
    EXPECT_EQ(mapping->name(), "Pitch Bend");
    // The value of the controller does not count in a comparison, 99 against 5, while the keyboard
    // and the kind of controller do.
    EXPECT_TRUE(mapping->isEqual(*make(1, wheel(Port::all(), 5))));
    EXPECT_FALSE(mapping->isEqual(*make(0, wheel(Port::all(), 99))));
    EXPECT_FALSE(mapping->isEqual(*make(1, WsController(Port::all(), 2, 7))));
    EXPECT_TRUE(mapping->isEqual(*archivedAndRead(mapping)));
    EXPECT_TRUE(mapping->isEqual(static_cast<const Object&>(*mapping->copy())));
}

TEST_F(MIDIMappings, shareTheOneForNothing)
{
    const auto empty = WsNoParameterMapping::emptyMapping();
    // Reading and copying yield the same object, so code may compare pointers to find out whether
    // a control is unmapped.
    EXPECT_EQ(archivedAndRead(empty), empty);
    EXPECT_EQ(empty->copy(), empty);
    EXPECT_EQ(empty->name(), "Unmapped");
    EXPECT_EQ(empty->index(), -1);
    EXPECT_EQ(empty->destination(), -1);
    // The shared object must ignore its input, as it has no state of its own to put it in.
    empty->setInputController(wheel(Port::all(), 99));
    EXPECT_FALSE(empty->inputController()) << "or every control without a mapping would show it";
}

TEST_F(MIDIMappings, passMessagesOnFromAnyPort)
{
    const Port port {Port::Hardware, 3};
    // The controller names hardware port 3, yet both the mapping's controller and its input come
    // back with the port for all.
    const auto mapping = make<WsAutoAssociateParameterMapping>(WsController(port, 2, 7));
    mapping->setInputController(WsController(port, 2, 7));
    EXPECT_EQ(mapping->controller()->port(), Port::all());
    EXPECT_EQ(mapping->inputController()->port(), Port::all());
    // The channel, 9 against 2, makes no difference here, but the number does, 8 against 7. The
    // class counts too: a plain pass-through with the same number is not equal.
    EXPECT_TRUE(mapping->isEqual(*make<WsAutoAssociateParameterMapping>(WsController(port, 9, 7))));
    EXPECT_FALSE(mapping->isEqual(*make<WsAutoAssociateParameterMapping>(WsController(port, 2, 8))));
    EXPECT_FALSE(mapping->isEqual(*make<WsPassThroughParameterMapping>(WsController(Port::all(), 2, 7))));
    EXPECT_TRUE(mapping->isAutoAssociate());
}

TEST_F(MIDIMappings, startWhereTheControllerRests)
{
    // The controller comes by value, so moving it to 99 does not touch the caller's. The mapping
    // is built before the move. If the 99 were restored from the archive, a 7-bit controller would
    // stand at 99 / 127, about 0.78, and not at its rest.
    const auto positionOf = [&](WsController controller) {
        const auto mapping = make<WsAutoAssociateParameterMapping>(controller);
        // As the engine does when the controller moves.
        controller.setValue(99);
        mapping->setController(controller);
        mapping->setInputController(controller);
        const auto read = archivedAndRead(mapping);
        EXPECT_FLOAT_EQ(read->inputFloatValue(), read->floatValue()) << "it stands where its text says";
        return read->inputFloatValue();
    };
    // The middle of 14 bits is 8192 / 16383, slightly above one half, hence the tolerance.
    EXPECT_NEAR(positionOf(wheel(Port::all(), 0)), 0.5, 0.001);
    EXPECT_EQ(positionOf(WsController(Port::all(), 2, midi::Modulation)), 0);
    EXPECT_EQ(positionOf(WsController(Port::all(), 2, midi::Expression)), 1) << "at which the strips are";
}

TEST_F(MIDIMappings, standForTheLayoutsOwn)
{
    const Key fader = std::make_shared<WsPluginIdentity>("fader");
    const auto proxy = WsSameAsInputMIDIParameterMapping::midiMappingWithIdentity(fader);
    EXPECT_TRUE(proxy->isAutoAssociate());
    EXPECT_EQ(proxy->parameterMapping()->kind(), WsMapping::Kind::PassThrough);
    const auto target = make<WsAutoAssociateParameterMapping>(WsController(Port::all(), 2, 7));
    proxy->setProxiedMapping(target);
    // Null does not clear the target. The input set next must still reach the mapping from the
    // line before.
    proxy->setProxiedMapping(nullptr);
    proxy->setInputController(wheel(Port::all(), 99));
    EXPECT_EQ(proxy->parameterMapping(), target);
    EXPECT_EQ(target->inputController()->value(), 99);
    EXPECT_EQ(proxy->copy(), proxy);
    EXPECT_EQ(archivedAndRead(proxy)->identity(), fader);
    // Copying gives the proxy itself, but reading makes another one, which is not equal although
    // its identity is the same.
    EXPECT_FALSE(proxy->isEqual(*archivedAndRead(proxy)));
}

TEST_F(MIDIMappings, transposeAKeyboard)
{
    // The engine must be in the reader before the archive is read, because the mapping takes it
    // from there.
    m_reader.engine = make<WsCorvinaEngine>();
    const auto down = archivedAndRead(
        WsKeyboardParameterMapping::keyboardMappingWithEngineIndexAndOffset(m_reader.engine, 1, -12));
    EXPECT_EQ(down->corvinaEngine(), m_reader.engine);
    EXPECT_EQ(down->name(), "Transpose -12");
    const struct {
        int32_t offset;
        const char* text;
        bool isLit;
    } cases[] = {{0, "0", false}, {-24, "-24", true}, {12, "+12", false}};
    // The text shows the keyboard's present offset with its sign, not the mapping's own -12. The
    // light does not need an exact match: at -24 a button for -12 is lit, at 0 and +12 it is dark.
    for (const auto& [offset, text, isLit] : cases) {
        m_reader.engine->corvinaConfiguration().setTransposeOffsetForKeyboardIndex(offset, 1);
        EXPECT_EQ(down->stringValue(), text);
        EXPECT_EQ(down->boolValue(), isLit);
        EXPECT_EQ(down->floatValue(), 0);
    }
    // Mappings for the same keyboard are equal even with different offsets, here -12 and 12.
    EXPECT_TRUE(down->isEqual(
        *WsKeyboardParameterMapping::keyboardMappingWithEngineIndexAndOffset(m_reader.engine, 1, 12)));
    EXPECT_FALSE(down->momentaryType());
    // Without an engine there is no keyboard to ask, and the value is 0 instead of the offset 12.
    EXPECT_EQ(archivedAndRead(make<WsKeyboardParameterMapping>(nullptr, 0, 12))->longValue(), 0);
}
