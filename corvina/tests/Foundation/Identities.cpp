/*
 * Checks that an identity and its text are interchangeable: the text leads back to an equal
 * identity of the same class, and identities with equal text are the same dictionary key even if
 * their classes differ.
 */
#include <gtest/gtest.h>

#include <QRegularExpression>

#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "platform/model/values/Key.h"

namespace {

TEST(Identities, aTextFormGivesBackTheSameIdentity)
{
    struct Case {
        std::shared_ptr<WsIdentity> identity;
        QString text;
    };
    const auto fresh = std::make_shared<WsIdentity>();
    // Numbers stand in the text as hexadecimal digits: -1 becomes FFFFFFFF and 171 becomes AB.
    const Case cases[] = {
        {fresh, fresh->uuidString()},
        {std::make_shared<WsIdentity>(""), ""},
        {std::make_shared<WsPluginIdentity>(""), "Plugin:"},
        {std::make_shared<WsPluginIdentity>("a"), "Plugin:a"},
        {WsPluginIdentity::initWithPortAndController(-1, 171), "Plugin:FFFFFFFF:AB"},
        {WsPluginIdentity::initAsMidiNoteType(3), "Plugin:Keyboard 3"},
    };
    for (const auto& [identity, text] : cases) {
        EXPECT_EQ(identity->stringValue(), text);
        const auto again = WsPluginIdentity::identityWithString(text);
        EXPECT_TRUE(again->isEqual(*identity)) << text.toStdString();
        // Dereferencing gives the dynamic type, so a text without the "Plugin:" prefix must yield
        // a plain WsIdentity although the plug-in class was asked.
        EXPECT_EQ(typeid(*again), typeid(*identity)) << "the text decides the class, not the class asked";
    }
    const QRegularExpression uuid("^[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}$");
    EXPECT_TRUE(uuid.match(fresh->uuidString()).hasMatch());
}

TEST(Identities, areKeysByTheirTextWhateverTheirClass)
{
    Dictionary settings;
    settings[std::make_shared<WsPluginIdentity>("a")] = 1;
    EXPECT_EQ(settings.value(std::make_shared<WsIdentity>("a")), 1);
    EXPECT_FALSE(settings.contains(std::make_shared<WsIdentity>("b")));
    EXPECT_FALSE(settings.contains(std::make_shared<WsIdentity>()));
    EXPECT_LT(WsIdentity("a").compare(WsPluginIdentity("b")), 0);
}

}  // namespace
