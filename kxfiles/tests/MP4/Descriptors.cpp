/*
 * Checks how MP4 descriptors and commands are read and written, by comparing bytes built here with
 * those the library returns. The descriptor helper builds the expected form, rewrittenWith runs a
 * parser and then serialise, and an error becomes text so that it fits the same table of results.
 * Input need not come back unchanged: sizes are widened to four bytes, reserved bits set and
 * children put in a fixed order. The last test takes another path, on which functions build
 * descriptors directly as bytes in handles and add to them step by step.
 */
#include "kxfiles/Source/MP4/Descriptors/MP4Commands.h"
#include "kxfiles/Source/MP4/Descriptors/MP4ESDescriptor.h"
#include "kxfiles/Source/MP4/Descriptors/MP4IPMPDescriptors.h"
#include "kxfiles/Source/MP4/Descriptors/MP4ObjectDescriptor.h"
#include "kxfiles/tests/MP4/MP4Files.h"

namespace {

std::string descriptor(uint8_t tag, const std::string& body)
{
    // The size takes four bytes of 7 bits each, and the top bit says that another follows. A body
    // of 200 bytes gives 0x80 0x80 0x81 0x48, as 200 = 1 * 128 + 72. The first two bytes are
    // fixed, so bodies may have up to 16383 bytes.
    return big(tag, uint8_t(0x80), uint8_t(0x80), uint8_t(0x80 | body.size() >> 7), uint8_t(body.size() & 0x7F)) + body;
}

std::string rewrittenWith(auto parse, const std::string& file)
{
    const MP4Handle bytes = handleOf(file);
    MP4InputStream stream(bytes);
    std::unique_ptr<MP4Descriptor> parsed;
    MP4Handle output;
    MP4Err error = parse(stream, parsed);
    // parsed is used only after success.
    if (error == MP4ErrNone)
        error = parsed->serialise(output);
    return error != MP4ErrNone ? "error " + std::to_string(error) : textOf(output);
}
std::string rewrittenDescriptor(const std::string& file) { return rewrittenWith(MP4ParseDescriptor, file); }

const std::string kReference = descriptor(15, big(uint16_t(7)));
const std::string kSLConfig = descriptor(6, big(uint8_t(2)));
// 0x15 is stream type 5 in the upper six bits, then 0 for the direction and the reserved bit,
// which is 1. The 8-bit zero and 1536 together form a 24-bit buffer size. All fields take 13
// bytes, the length of the zeros in the table below.
const std::string kDecoderConfig =
    descriptor(4, big(uint8_t(0x40), uint8_t(0x15), uint8_t(0), uint16_t(1536), 128000, 96000));
// Built from the two strings above it, which must stay defined first, since these are initialised
// in order.
const std::string kStream = descriptor(3, zeros(3) + kDecoderConfig + kSLConfig);
const std::string kPointer = descriptor(10, big(uint8_t(255), uint16_t(1), uint16_t(2)));

}  // namespace

TEST(MP4Descriptors, areWrittenBackWithSizesOfFourBytes)
{
    struct Case {
        const char* what;
        std::string file;
        std::string result;
    };
    const auto lengths = big(1000, 600, uint8_t(32), uint8_t(0), uint8_t(0), uint8_t(0), uint16_t(0x0017));
    // A size of one byte comes back as four. Tags 0x11 and 2 are written as 1 and 0x10. A
    // dependency on stream 0 is dropped along with its flag, so 0x80 becomes 0. The two cases with
    // lengths differ in a single byte, 0x24 against 0, and that alone makes the second an error.
    const Case cases[] = {
        {"short size", big(uint8_t(5), uint8_t(2), uint16_t(0x1210)), descriptor(5, big(uint16_t(0x1210)))},
        {"unknown tag", descriptor(0xC0, "data"), descriptor(0xC0, "data")},
        {"stream", kStream, kStream},
        {"reserved bit of the configuration", descriptor(4, big(uint8_t(0x40), uint8_t(0x14)) + zeros(11)),
            descriptor(4, big(uint8_t(0x40), uint8_t(0x15)) + zeros(11))},
        {"other descriptor in place of the decoder's", descriptor(4, zeros(13) + kSLConfig),
            descriptor(4, big(uint8_t(0), uint8_t(1)) + zeros(11))},
        {"stream that depends on none", descriptor(3, big(uint16_t(1), uint8_t(0x80), uint16_t(0))),
            descriptor(3, big(uint16_t(1), uint8_t(0)))},
        {"stream with all fields",
            descriptor(3, big(uint16_t(1), uint8_t(0xE5), uint16_t(2), uint8_t(1), "u", uint16_t(3))),
            descriptor(3, big(uint16_t(1), uint8_t(0xE5), uint16_t(2), uint8_t(1), "u", uint16_t(3)))},
        {"explicit packets", descriptor(6, big(uint8_t(0), uint8_t(0x24)) + lengths),
            descriptor(6, big(uint8_t(0), uint8_t(0x24)) + lengths)},
        {"packets without time stamps", descriptor(6, big(uint8_t(0), uint8_t(0)) + lengths), "error -1000"},
        {"unknown packets", descriptor(6, big(uint8_t(1))), "error -8"},
        {"two decoders", descriptor(3, zeros(3) + kDecoderConfig + kDecoderConfig), "error -8"},
        {"object of a file", descriptor(0x11, big(uint16_t(0x005F)) + kReference),
            descriptor(1, big(uint16_t(0x005F)) + kReference)},
        {"initial object", descriptor(0x10, big(uint16_t(0x004F), uint32_t(0xFFFF01FF), uint8_t(0xFF)) + kPointer),
            descriptor(0x10, big(uint16_t(0x004F), uint32_t(0xFFFF01FF), uint8_t(0xFF)) + kPointer)},
        {"initial object elsewhere", descriptor(2, big(uint16_t(0x006F), uint8_t(1), "u") + kPointer + kSLConfig),
            descriptor(0x10, big(uint16_t(0x006F), uint8_t(1), "u") + kSLConfig)},
        {"cut", descriptor(3, kStream).substr(0, 20), "error -4"},
    };
    for (const auto& [what, file, result] : cases)
        EXPECT_EQ(rewrittenDescriptor(file), result) << what;
}

TEST(MP4Descriptors, commandsWriteTheirDescriptorsInOrder)
{
    const auto object = descriptor(1, big(uint16_t(0x005F)));
    // The number of the object is in the upper ten bits: 0x017F is 5 followed by six set bits,
    // which are written as zeros, giving 0x0140. Streams go before references, whatever their
    // order in the file.
    EXPECT_EQ(rewrittenWith(MP4ParseCommand, descriptor(3, big(uint16_t(0x017F)) + kReference + kStream)),
        descriptor(3, big(uint16_t(0x0140)) + kStream + kReference));
    EXPECT_EQ(rewrittenWith(MP4ParseCommand, descriptor(1, kSLConfig + object)), descriptor(1, object + kSLConfig));
    // This command refuses a descriptor that command 1, just above, accepts and keeps.
    EXPECT_EQ(rewrittenWith(MP4ParseCommand, descriptor(9, kSLConfig)), "error -6");
    EXPECT_EQ(rewrittenWith(MP4ParseCommand, descriptor(2, "data")), descriptor(2, "data"));
}

TEST(MP4Descriptors, toolsOfProtectionAreBuiltAsBytes)
{
    const MP4IPMPToolID id {1, 2}, alternate {3, 4};
    MP4Handle tool, list, initialize, toolDescriptor, command, pointer;
    const auto data = handleOf(descriptor(7, big(uint8_t(1)) + "data"));
    EXPECT_EQ(MP4NewIPMPTool(tool, id), MP4ErrNone);
    EXPECT_EQ(tool.size(), 23U);
    // The handle still holds the tool made before; the new one replaces it.
    EXPECT_EQ(MP4NewIPMPTool(tool, id, {&alternate, 1}, &data), MP4ErrNone);
    EXPECT_EQ(MP4AddIPMPToolURL(tool, handleOf("url")), MP4ErrNone);
    EXPECT_EQ(MP4NewIPMPToolList(list), MP4ErrNone);
    EXPECT_EQ(MP4AddIPMPToolToList(list, tool), MP4ErrNone);
    // The tool was complete before it was added, and the list contains its bytes whole, header
    // included. Each function that adds something must also correct the size in front.
    EXPECT_EQ(textOf(list), descriptor(0x60, textOf(tool)));
    EXPECT_EQ(rewrittenDescriptor(textOf(list)), textOf(list));

    EXPECT_EQ(MP4NewIPMPInitialize(initialize, 1, 2), MP4ErrNone);
    EXPECT_EQ(MP4AddIPMPXDataToInitialize(initialize, data), MP4ErrNone);
    EXPECT_EQ(MP4NewIPMPToolDescriptor(toolDescriptor, 5, id, &initialize), MP4ErrNone);
    EXPECT_EQ(MP4AddIPMPXDataToToolDescriptor(toolDescriptor, data), MP4ErrNone);
    EXPECT_EQ(rewrittenDescriptor(textOf(toolDescriptor)), textOf(toolDescriptor));
    EXPECT_EQ(MP4NewIPMPToolDescriptorUpdate(command), MP4ErrNone);
    EXPECT_EQ(MP4AddDescriptorToCommand(command, toolDescriptor), MP4ErrNone);
    EXPECT_EQ(textOf(command), descriptor(9, textOf(toolDescriptor)));
    // This command takes tool descriptors, not the tools that go into a list.
    EXPECT_EQ(MP4AddDescriptorToCommand(command, tool), MP4ErrMalformed);

    // 255 says that the real number follows in 16 bits, and that number may not be 0. The third
    // field was not given and is written as 0.
    EXPECT_EQ(MP4NewIPMPDescriptorPointer(pointer, 255, 0), MP4ErrBadArgument);
    EXPECT_EQ(MP4NewIPMPDescriptorPointer(pointer, 255, 1), MP4ErrNone);
    EXPECT_EQ(textOf(pointer), descriptor(10, big(uint8_t(255), uint16_t(1), uint16_t(0))));
    // The right tag is not enough; a body of one byte is refused.
    EXPECT_EQ(MP4AddIPMPXDataToInitialize(initialize, handleOf(descriptor(7, big(uint8_t(2))))), MP4ErrMalformed);
}
