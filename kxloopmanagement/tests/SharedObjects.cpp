/*
 * Tests the lifetime of counted objects, the messages and types of exceptions, and a few text
 * helpers. Counted reports its construction and destruction through an int that the test owns and
 * that must outlive it. messageOf turns a thrown CException into its text, so that a test can
 * compare it in one expression.
 */
#include <cerrno>
#include <gtest/gtest.h>

#include "kxloopmanagement/ztcore/CException.h"
#include "kxloopmanagement/ztcore/CSharedObject.h"
#include "kxloopmanagement/ztcore/Text.h"
#include "platform/base/Log.h"

using namespace ztcore;

namespace {

struct Counted : CSharedObject {
    explicit Counted(int& count) : alive(count) { ++alive; }
    ~Counted() override { --alive; }
    int& alive;
};

// Returns an empty text if nothing was thrown, so a comparison with an expected message fails then
// too.
std::string messageOf(auto&& run)
{
    try {
        run();
    } catch (const CException& problem) {
        return problem.message();
    }
    return {};
}

}  // namespace

TEST(SharedObjects, LiveAsLongAsAReference)
{
    int alive = 0;
    {
        auto first = makeRef<Counted>(alive);
        const Ref<CSharedObject> second = first;
        auto& same = first;
        // The alias makes this a self-assignment, which must neither drop nor add a reference.
        first = same;
        EXPECT_EQ(first->referenceCount(), 2);
        // second still holds the object, so it lives until the block ends.
        first = nullptr;
        EXPECT_EQ(alive, 1);
    }
    EXPECT_EQ(alive, 0);
}

TEST(SharedObjects, RefuseMisuse)
{
    int alive = 0;
    EXPECT_EQ(messageOf([] { Ref<Counted>()->alive = 1; }), "INVOKING METHOD OR ACCESSING MEMBER FOR NULL REFERENCE");
    Counted onTheStack(alive);
    // The count is 0 here, so the release must throw before it reaches the delete, which is not
    // allowed for an object on the stack.
    EXPECT_EQ(messageOf([&] { onTheStack.releaseReference(); }), "REFERENCE WAS SOMEHOW RELEASED TOO MANY TIMES");
    LogCapture log;
    {
        Counted held(alive);
        held.addReference();
    }
    EXPECT_TRUE(log.take().starts_with("DELETING OBJECT THAT IS REFERENCED"));
}

TEST(Exceptions, AreCaughtAsTheirBaseWhateverWasBuilt)
{
    try {
        CParamException("%d of %s", 3, "it").raise();
    } catch (const CParamException&) {
        FAIL() << "Whoever catches this would miss the others.";
    } catch (const CException& problem) {
        EXPECT_EQ(problem.type(), ErrorType::Param);
        EXPECT_EQ(problem.message(), "3 of it");
    }
}

TEST(Exceptions, TellAllInOneLine)
{
    const auto problem = CException(ErrorType::File, "gone").setSubtypes(2, 1);
    EXPECT_EQ(problem.typeWord(), 0x03020100u);
    EXPECT_EQ(problem.reason(), "type = 50462976, error = 0, message = gone");
}

TEST(Exceptions, CutLongMessagesBetweenCharacters)
{
    CException problem(ErrorType::IO, SystemError {ENOENT});
    EXPECT_EQ(problem.message(), "System Error = 2 {No such file or directory}, ");
    EXPECT_EQ(problem.error(), ENOENT);
    std::string text;
    // The sign takes three bytes. The message already has 46, which leaves 977 of 1023: room for
    // 325 signs (975 bytes), while the last two bytes must stay unused rather than hold part of a
    // sign.
    while (text.size() < 2000)
        text += "€";
    problem.appendMessage("%s", text.c_str());
    EXPECT_LE(problem.message().size(), CException::kMaxMessage);
    EXPECT_TRUE(problem.message().ends_with("€"));
}

TEST(Texts, AreComparedWithoutCase)
{
    // ß and the invalid byte 0xFF have to pass through unchanged.
    EXPECT_EQ(upperCase("Grüße, ß, \xFF ok"), "GRÜßE, ß, \xFF OK");
    EXPECT_TRUE(lessIgnoringCase("bass", "Drums"));
    EXPECT_EQ(utf16Length("aé€😀"), 5u);
}
