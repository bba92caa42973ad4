/*
 * Mappings of a control are edited, inherited, announced and undone, mostly on one patch in a set.
 * Many tests write the slots as text: give() puts a text such as "A-B" into a node, and slotsOf()
 * reads it back. Where undo is measured after such a preparation, endAction() comes first, so that
 * undo takes back the edit and not the preparation. The later tests turn to mappings taken from
 * parent nodes, to those bound to mixer channels and to the layout.
 */
#include "corvina/Source/Engine/WsNodeEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsKeyboardParameterMapping.h"
#include "corvina/Source/Mappings/WsNoParameterMapping.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/tests/Patchlist/Models/ConcertForTests.h"
#include "platform/testing/ExpectedRefusal.h"

namespace {

class NodeMappings : public ConcertForTests {
protected:
    // Mappings by letters, "-" for an empty slot: "A-B".
    QString slotsOf(const WsAbstractNode& node) const
    {
        QString text;
        for (const auto& mapping : node.virtualMappingsForPluginIdentity(fader))
            text += mapping->kind() == WsMapping::Kind::None ? '-' : letterOf(mapping);
        return text;
    }
    static QChar letterOf(const std::shared_ptr<WsMapping>& mapping)
    {
        // The letter is the controller number read as a character: 65 comes back as 'A'.
        return QLatin1Char(char(mapping->parameterMapping()->controller()->controllerID()));
    }
    static std::shared_ptr<WsMapping> letter(char name) { return midi(name); }
    void give(WsAbstractNode& node, const QString& slotsText) const
    {
        WsMappings mappings;
        for (const auto name : slotsText)
            if (name != '-')
                mappings.append(letter(name.toLatin1()));
        // The letters go in first without gaps, then the empty slots open from left to right, so
        // that each index is already the final one. For "A-B" this sets AB and then opens slot 1.
        node.setParameterMappingsForPluginIdentity(mappings, fader);
        for (qsizetype slot = 0; slot < slotsText.size(); ++slot)
            if (slotsText[slot] == '-')
                node.newVirtualMappingAtIndexForPluginIdentity(slot, fader);
    }

    std::shared_ptr<WsPluginIdentity> fader = control("fader");
    // The set has to stand before the patch, since members are initialized in this order and the
    // patch is added to it.
    std::shared_ptr<WsSet> set = addSet("Set");
    std::shared_ptr<WsPatch> patch = addPatch("Patch", *set);
};

}  // namespace

TEST_F(NodeMappings, standInSlotsOfWhichSomeAreEmpty)
{
    const auto at = [this](auto operation, qsizetype slot) {
        return [=, this](WsPatch& node) { (node.*operation)(slot, fader); };
    };
    const auto remove = &WsPatch::removeVirtualMappingAtIndexForPluginIdentity;
    const auto addEmpty = &WsPatch::newVirtualMappingAtIndexForPluginIdentity;
    const auto deleteEmpty = &WsPatch::deleteVirtualMappingAtIndexForPluginIdentity;
    const auto convert = &WsPatch::convertToVirtualMappingAtIndexForPluginIdentity;
    const auto set = [this](char name, qsizetype slot) {
        return [=, this](WsPatch& node) { node.setMappingAtIndexForPluginIdentity(letter(name), slot, fader); };
    };
    const auto insert = [this](char name, qsizetype slot) {
        return [=, this](WsPatch& node) {
            node.insertParameterMappingAtVirtualIndexForPluginIdentity(letter(name), slot, fader);
        };
    };
    const auto move = [this](qsizetype from, qsizetype to) {
        return [=, this](WsPatch& node) { node.moveVirtualMappingAtIndexToIndexForPluginIdentity(from, to, fader); };
    };
    // An empty action means that the edit must change nothing and register no step. A slot past
    // the end appends, so slot 7 of "A" gives "AB". A mapping equal to one in another slot is not
    // set: B stays out of slot 0 of "A-B". The target of a move counts after the mapping is taken
    // out: for "ABC" from 0 to 2, "BC" remains and A goes behind it.
    const struct {
        const char* before;
        std::function<void(WsPatch&)> edit;
        const char* after;
        const char* action;
    } cases[] = {
        {"", set('A', 0), "A", "Map Parameter"},
        {"A", set('B', 0), "B", "Change Parameter Mapping"},
        {"A", set('B', 1), "AB", "Map Parameter"},
        {"A", set('B', 7), "AB", "Map Parameter"},
        {"A-B", set('C', 1), "ACB", "Map Parameter"},
        {"A-B", set('C', 2), "A-C", "Change Parameter Mapping"},
        {"A-B", set('B', 0), "A-B", ""},
        {"A-B", insert('C', 1), "ACB", "Add Mapping"},
        {"AB", insert('C', 1), "ACB", "Add Mapping"},
        {"AB", insert('B', 0), "AB", ""},
        {"AB", at(remove, 0), "B", "Remove Mapping"},
        {"A", at(remove, 0), "-", "Remove Mapping"},
        {"AB", at(remove, 5), "AB", ""},
        {"A-B", at(remove, 2), "A--", "Remove Mapping"},
        {"A-B", at(remove, 1), "AB", "Remove Empty Mapping"},
        {"-A", at(remove, 0), "-A", ""},
        {"", at(addEmpty, 0), "--", "Add Empty Mapping"},
        {"AB", at(addEmpty, 1), "A-B", "Add Empty Mapping"},
        {"A-B", at(deleteEmpty, 1), "AB", "Remove Mapping"},
        {"A-B", at(deleteEmpty, 0), "A-B", ""},
        {"AB", at(convert, 0), "-B", "Remove Mapping"},
        {"ABC", move(0, 2), "BCA", "Move Parameter Mapping"},
        {"ABC", move(2, 0), "CAB", "Move Parameter Mapping"},
        {"A-B", move(0, 1), "-AB", "Move Parameter Mapping"},
        {"A-B", move(1, 0), "-AB", "Move Parameter Mapping"},
        {"A-BC", move(3, 0), "CA-B", "Move Parameter Mapping"},
        {"ABC", [this](WsPatch& node) { node.removeAllParameterMappingsForPluginIdentity(fader); }, "-",
            "Unmap Parameter"},
        {"A-B", [](WsPatch& node) { node.removeParameterMapping(letter('B')); }, "A--", "Remove Mapping"},
    };
    for (const auto& [before, edit, after, action] : cases) {
        SCOPED_TRACE(std::string(before) + " to " + after + " " + action);
        const auto node = addPatch("", *concert);
        give(*node, before);
        endAction();
        // Read back rather than taken from the table, as a node without mappings can show one
        // empty slot: removing all of "ABC" gives "-".
        const auto shown = slotsOf(*node);
        const auto state = undo.state();
        edit(*node);
        EXPECT_EQ(slotsOf(*node), after);
        EXPECT_EQ(undo.state() != state, *action != 0);
        if (*action) {
            EXPECT_EQ(undo.undoActionName(), action);
            undo.undo();
            EXPECT_EQ(slotsOf(*node), shown);
            undo.redo();
            EXPECT_EQ(slotsOf(*node), after);
        }
    }
}

TEST_F(NodeMappings, tellWhoShowsThem)
{
    QStringList heard;
    const auto hear = [&heard](auto name, const QString& word) {
        // The callback copies the word, whose reference may end with this call, but refers to the
        // list, which is declared before the observations and so outlives them.
        return NotificationCenter::defaultCenter().addObserver(
            name, [&heard, word](const auto& change, const NotificationSender& node) {
                const auto letter = change.mapping ? QString(letterOf(change.mapping)) : "none";
                heard.append(node.as<WsAbstractNode>()->name() + ' ' + word + ' ' + letter);
            });
    };
    const Observation observations[] = {
        hear(WsAbstractNode::effectiveMappingChangedNotification, "effective"),
        hear(WsAbstractNode::mappingDidChangeNotification, "slot"),
        hear(WsAbstractNode::mappingWasSetAgainNotification, "again"),
    };
    const auto other = addPatch("Other", *set);
    give(*other, "X");
    heard.clear();
    // The patch has no mapping of its own and takes over that of the set. It therefore gets a new
    // effective mapping while its slots stay as they are.
    set->setMappingAtIndexForPluginIdentity(letter('A'), 0, fader);
    EXPECT_EQ(heard.join(", "), "Set slot A, Set effective A, Patch effective A") << "Other has its own";
    heard.clear();
    set->setMappingAtIndexForPluginIdentity(letter('A'), 0, fader);
    EXPECT_EQ(heard.join(", "), "Set again A");
    heard.clear();
    // Changes by index announce no slots, only what is now effective, for the set and then the
    // patch at each index. A null mapping is written as "none".
    set->setParameterMappingsByIndexForPluginIdentities({{fader, {{0, letter('B')}, {1, nullptr}}}});
    EXPECT_EQ(heard.join(", "), "Set effective B, Patch effective B, Set effective none, Patch effective none");
}

TEST_F(NodeMappings, changeByIndexAndBack)
{
    give(*patch, "ABC");
    endAction();
    const auto mappings = patch->parameterMappingsForPluginIdentity(fader);
    using ByIndex = QMap<qsizetype, std::shared_ptr<WsMapping>>;
    const auto edited = [&](auto operation, const ByIndex& changes) {
        return [=, this] { (*patch.*operation)({{fader, changes}}); };
    };
    const auto set = &WsPatch::setParameterMappingsByIndexForPluginIdentities;
    const auto add = &WsPatch::addParameterMappingsByIndexForPluginIdentities;
    const auto remove = &WsPatch::removeParameterMappingsByIndexForPluginIdentities;
    // The indexes of add count in the finished list: X at 0 gives XABC, then Y at 2 gives XAYBC.
    // Those of remove count in the list before the edit, so 0 and 2 of ABC leave B, and the
    // mapping beside an index may be null. When a whole list is set, a second B equal to the first
    // is dropped.
    const struct {
        std::function<void()> edit;
        const char* after;
    } cases[] = {
        {edited(set, {{0, nullptr}}), "BC"},
        {edited(set, {{0, mappings[1]}, {1, mappings[0]}}), "BAC"},
        {edited(add, {{0, letter('X')}, {2, letter('Y')}}), "XAYBC"},
        {edited(remove, {{0, mappings[0]}, {2, nullptr}}), "B"},
        {[&] { patch->removeParameterMappingsForPluginIdentities({{fader, {mappings[2], mappings[0]}}}); }, "B"},
        {[&] { patch->setParameterMappingsForPluginIdentity({mappings[1], letter('B'), letter('D')}, fader); }, "BD"},
    };
    for (const auto& [edit, after] : cases) {
        edit();
        EXPECT_EQ(slotsOf(*patch), after);
        undo.undo();
        // Pointers are compared by address, so undo must bring back the objects that were taken
        // out. Later cases rely on this too, as they name entries of the same list again.
        EXPECT_EQ(patch->parameterMappingsForPluginIdentity(fader), mappings) << "the very same, not copies";
    }
}

TEST_F(NodeMappings, emptySlotsKeepTheirPositionsWhenMappingsChangeByIndex)
{
    // The empty slot stays at 1 while the mappings move around it: B goes from slot 2 to slot 0
    // when A is removed, and back to 2 when C comes in front.
    give(*patch, "A-B");
    patch->removeParameterMappingsForPluginIdentities({{fader, {letter('A')}}});
    EXPECT_EQ(slotsOf(*patch), "B-");
    patch->addParameterMappingsByIndexForPluginIdentities({{fader, {{0, letter('C')}}}});
    EXPECT_EQ(slotsOf(*patch), "C-B");
    patch->setParameterMappingsByIndexForPluginIdentities({{fader, {{0, nullptr}}}});
    EXPECT_EQ(slotsOf(*patch), "B-");
}

TEST_F(NodeMappings, onlyThoseOfAChannelsParameterNeedAnIndex)
{
    const auto mapping = std::make_shared<ChannelMapping>(*addStrip(*patch), -1);
    {
        // The refusal is expected in this block alone. With the flag turned off further down, the
        // same index of -1 must be accepted.
        const ExpectedRefusal refusal("[newParameterMapping index] != -1");
        patch->setMappingAtIndexForPluginIdentity(mapping, 0, fader);
        EXPECT_FALSE(patch->mappingForPluginIdentityAtIndex(fader, 0));
    }
    mapping->isParameter = false;
    patch->setMappingAtIndexForPluginIdentity(mapping, 0, fader);
    EXPECT_TRUE(patch->mappingForPluginIdentityAtIndex(fader, 0));
}

TEST_F(NodeMappings, undoOnTheLayoutAsksForLayoutModeFirst)
{
    auto& layout = *document.layoutProxyNode();
    QStringList slotsWhenAsked;
    // Declared after the list, so it ends first and takes the connection with it while the list
    // still exists.
    const QObject observer;
    QObject::connect(&document, &WsDocument::layoutWillChange, &observer, [&] { slotsWhenAsked << slotsOf(layout); });
    give(layout, "AB");
    endAction();
    layout.convertToVirtualMappingAtIndexForPluginIdentity(0, fader);
    EXPECT_EQ(undo.undoActionName(), "Assign Controller");
    // Closes the layout's edit, so that the patch's edit becomes a step of its own, whose undo
    // must not give the signal.
    endAction();
    give(*patch, "P");
    undo.undo();
    EXPECT_TRUE(slotsWhenAsked.isEmpty());
    undo.undo();
    undo.redo();
    // These are the slots before each change: "-B" ahead of undo and "AB" ahead of redo. The
    // signal thus has to come before the layout is touched.
    EXPECT_EQ(slotsWhenAsked, (QStringList {"-B", "AB"}));
}

TEST_F(NodeMappings, ofTheNearestNodeHold)
{
    const QVariantMap type {{"WsPluginObjectIdentityKey", variantOf(fader)}};
    EXPECT_TRUE(patch->parameterMappingActiveForIdentity(fader));
    give(*concert, "C");
    give(*document.layoutProxyNode(), "L");
    // Both the concert and the layout have a mapping now, and the concert's comes first.
    EXPECT_EQ(letterOf(patch->effectiveParameterMappingsForPluginIdentity(fader).value(0)), 'C');
    EXPECT_EQ(patch->nodeOverridingForObjectType(type), concert);
    EXPECT_TRUE(patch->effectiveParameterMappingExistsInParentForIdentity(fader));
    EXPECT_FALSE(patch->parameterMappingActiveForIdentity(fader));
    give(*patch, "P");
    patch->engineNode()->parameterMappingMap()->setOverrideForKey(true, fader);
    EXPECT_TRUE(patch->parameterMappingActiveForIdentity(fader));
    EXPECT_EQ(letterOf(patch->effectiveParameterMappingsForPluginIdentity(fader).value(0)), 'P');
    give(*concert, "");
    // With the concert emptied the set falls back to the layout, which does not count as an
    // overriding node.
    EXPECT_EQ(letterOf(set->effectiveParameterMappingsForPluginIdentity(fader).value(0)), 'L');
    EXPECT_EQ(set->nodeOverridingForObjectType(type), nullptr);
}

TEST_F(NodeMappings, thatTransposeAKeyboardCanBeSetAgain)
{
    const auto step = [this](int offset) {
        return WsKeyboardParameterMapping::keyboardMappingWithEngineIndexAndOffset(
            document.corvinaEngine(), 0, offset);
    };
    // Reads the slot anew on each call, as setting may put another object there. The cast is
    // unchecked, so slot 0 has to hold a keyboard mapping.
    const auto offset = [this] {
        const auto mapping = patch->mappingForPluginIdentityAtIndex(fader, 0);
        return std::static_pointer_cast<WsKeyboardParameterMapping>(mapping)->offset();
    };
    patch->setMappingAtIndexForPluginIdentity(step(1), 0, fader);
    patch->setMappingAtIndexForPluginIdentity(letter('A'), 1, fader);
    // If steps of 1 and 12 were taken for the same mapping, this would change nothing and the
    // offset would stay at 1.
    patch->setMappingAtIndexForPluginIdentity(step(12), 0, fader);
    EXPECT_EQ(offset(), 12);
    patch->setMappingAtIndexForPluginIdentity(step(2), 1, fader);
    EXPECT_EQ(patch->parameterMappingsForPluginIdentity(fader).size(), 2) << "nothing is lost to an equal one";
}

TEST_F(NodeMappings, followTheirChannelsWhileThoseAreInTheMixer)
{
    const auto strip = addStrip(*patch);
    patch->setMappingAtIndexForPluginIdentity(std::make_shared<ChannelMapping>(*strip, 7), 0, fader);
    const auto mapping =
        std::static_pointer_cast<ChannelMapping>(patch->mappingForPluginIdentityAtIndex(fader, 0));
    EXPECT_EQ(mapping->channel(), strip);
    EXPECT_EQ(mapping->savedValue, 64);
    EXPECT_EQ(patch->parameterMappingsForChannel(*strip)[fader], WsMappings {mapping});
    // Outside the tree the mapping has no channel, though the fixture still holds the patch. Once
    // the patch is in the concert again, the mapping finds the same strip.
    patch->removeFromParent();
    EXPECT_EQ(mapping->channel(), nullptr);
    concert->addPatch(patch);
    EXPECT_EQ(mapping->channel(), strip);
    document.setMixerModel(nullptr);
    EXPECT_EQ(mapping->channel(), nullptr);
}

TEST_F(NodeMappings, areTidiedAfterReading)
{
    const auto strip = addStrip(*patch);
    const auto button = control("button"), gone = control("gone");
    const auto shared = std::make_shared<ChannelMapping>(*strip, 7);
    const auto map = patch->engineNode()->parameterMappingMap();
    // The engine's map is filled directly while the patch is outside the tree, so that one mapping
    // object stands under three controls.
    patch->removeFromParent();
    for (const auto& identity : {fader, button, gone})
        map->addObjectForKey(shared, identity);
    concert->addPatch(patch);
    patch->newVirtualMappingAtIndexForPluginIdentity(0, gone);
    patch->engineNode()->dictForIdentity(gone);
    patch->engineNode()->dictForIdentity(fader);
    // The setup knows the fader and the button but not the third control, and this decides what
    // tidying keeps.
    const auto setup = make<WsHardwareSetup>();
    setup->addPluginIdentity(fader);
    setup->addPluginIdentity(button);
    document.setHardwareSetup(setup);
    endAction();
    const auto state = undo.state();

    // The shared mapping must become two separate, equal ones for the known controls and vanish
    // for the unknown one. Of the two dictionaries asked for above, only the fader's may stay.
    // None of this may register an undo step.
    patch->optimizeNode();
    const auto first = patch->mappingForPluginIdentityAtIndex(fader, 0);
    const auto second = patch->mappingForPluginIdentityAtIndex(button, 0);
    ASSERT_TRUE(first && second);
    EXPECT_NE(first, second);
    EXPECT_TRUE(first->isEqual(*second));
    EXPECT_TRUE(patch->parameterMappingsForPluginIdentity(gone).isEmpty());
    EXPECT_EQ(patch->virtualMappingsForPluginIdentity(gone).size(), 1);
    EXPECT_EQ(patch->engineNode()->_uiPluginDataDictIdentities(), KeySet {fader});
    EXPECT_EQ(undo.state(), state);
}

TEST_F(NodeMappings, ofTheLayoutPassTheControllersMessagesOn)
{
    const auto& layout = *document.layoutProxyNode();
    const auto kind = [&](int type) {
        document.layoutProxyNode()->setPassThroughObjectForPluginIdentity(type, fader);
        EXPECT_EQ(undo.undoActionName(), "Assign Controller");
        return layout.mappingForPluginIdentityAtIndex(fader, 0)->kind();
    };
    EXPECT_EQ(kind(2), WsMapping::Kind::AutoAssociate);
    // Type 1 puts a mapping of kind None into the slot rather than leaving a null pointer, on
    // which kind() could not be called.
    EXPECT_EQ(kind(1), WsMapping::Kind::None);
    EXPECT_EQ(kind(5), WsMapping::Kind::TranslatingMIDI);
    // The slot still holds what type 5 put there, as that was the last call.
    EXPECT_EQ(layout.mappingForPluginIdentityAtIndex(fader, 0)->index(), 2);
}
