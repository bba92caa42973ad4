/*
 * Checks which keys the layers of nested levels play in the end, first on plain tables and then on
 * engine nodes. In the tables each row lists its levels from the outermost inwards; they are built
 * as layers, passed to effectiveLayers and compared as one line of text. The second test puts
 * layers on a concert and on a patch inside it and asks the nodes for the same kind of result by
 * keyboard. It changes the patch as it goes, so later expectations rest on the steps before them.
 */
#include "corvina/Source/Engine/EffectiveLayers.h"

#include <gtest/gtest.h>

#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"

namespace {

// The cases fill this by position and layersOf unpacks it by position, so a new member must be
// added in both places and in the same order.
struct Layer {
    const char* name;
    int low;
    int high;
    bool overrides = false;
    // How many keys the layer may reach below its low note and above its high note, as far as
    // there is room.
    int lowSmart = 0;
    int highSmart = 0;
};
using Level = std::vector<Layer>;

WsKeyboardLayers layersOf(const Level& level)
{
    WsKeyboardLayers layers;
    for (const auto& [name, low, high, overrides, lowSmart, highSmart] : level) {
        const auto layer = WsKeyboardLayer::layerWithNameColor(name, {});
        layer->setLowNote(low);
        layer->setHighNote(high);
        layer->setOverridesParentsKeyZone(overrides);
        layer->setLowNoteSmart(lowSmart);
        layer->setHighNoteSmart(highSmart);
        layers.append(layer);
    }
    return layers;
}

// "pad 0-59" for each layer, and in brackets the keys that sound when there are more.
QString describe(const WsKeyboardLayers& layers)
{
    QStringList texts;
    for (const auto& layer : layers) {
        const auto [first, count] = layer->smartNoteRange();
        auto text = QStringLiteral("%1 %2-%3").arg(layer->name()).arg(layer->lowNote()).arg(layer->highNote());
        if (first != layer->lowNote() || first + count - 1 != layer->highNote())
            text += QStringLiteral(" (%1-%2)").arg(first).arg(first + count - 1);
        texts.append(text);
    }
    return texts.join(", ");
}

}  // namespace

TEST(EffectiveLayers, overrideCutAndGrow)
{
    // Between 59 and 70 lie ten free keys. Wishes for 5 and 3 both fit; 40 and 40 share them, five
    // each; with 40 and 2 the upper layer gets its two and the lower one the other eight, up to
    // 67. A parent that is cut in its middle keeps only the part below, and one that is covered
    // wholly disappears.
    const struct {
        std::vector<Level> levels;
        const char* effective;
    } cases[] = {
        {{}, ""},
        {{{{"pad", 0, 127}}, {}, {{"piano", 60, 127}, {"bass", 0, 59}}}, "pad 0-127, bass 0-59, piano 60-127"},
        {{{{"pad", 0, 127}}, {{"lead", 72, 127, true}}}, "pad 0-71, lead 72-127"},
        {{{{"pad", 0, 127}}, {{"bass", 0, 35, true}}}, "pad 36-127, bass 0-35"},
        {{{{"pad", 0, 127}}, {{"keys", 48, 60, true}}}, "pad 0-47, keys 48-60"},
        {{{{"pad", 40, 50}}, {{"keys", 40, 60, true}}}, "keys 40-60"},
        {{{{"pad", 0, 127}}, {{"organ", 0, 59, true}}, {{"keys", 50, 70}}}, "pad 60-127, organ 0-59, keys 50-70"},
        {{{{"low", 0, 59, false, 0, 5}, {"high", 70, 127, false, 3, 0}}}, "low 0-59 (0-64), high 70-127 (67-127)"},
        {{{{"low", 0, 59, false, 0, 40}, {"high", 70, 127, false, 40, 0}}}, "low 0-59 (0-64), high 70-127 (65-127)"},
        {{{{"low", 0, 59, false, 0, 40}, {"high", 70, 127, false, 2, 0}}}, "low 0-59 (0-67), high 70-127 (68-127)"},
        {{{{"low", 9, 59, false, 40, 90}, {"high", 50, 70}}}, "low 9-59 (0-59), high 50-70"},
        {{{{"pad", 0, 127, false, 0, 9}}, {{"lead", 72, 80, true}}}, "pad 0-71, lead 72-80"},
        {{{{"pad", 0, 127, false, 0, 9}}, {{"lead", 72, 127, true}}, {{"top", 90, 127, true}}},
            "pad 0-71, lead 72-89, top 90-127"},
    };
    for (const auto& [levels, effective] : cases) {
        QList<WsKeyboardLayers> all;
        // A level without layers still becomes an entry, as in the second case.
        for (const auto& level : levels)
            all.append(layersOf(level));
        EXPECT_EQ(describe(effectiveLayers(all)), effective);
    }
    EXPECT_EQ(unusedKeyRanges(layersOf({{"a", 36, 59}, {"b", 61, 96}})), "0-35, 60, 97-127");
    EXPECT_EQ(unusedKeyRanges(layersOf({{"a", 0, 127}})), "");
}

TEST(EffectiveLayers, nodesInheritThem)
{
    const auto concert = make<WsFolderEngine>();
    const auto patch = make<WsNodeEngine>();
    concert->insertChildrenAtIndex({patch}, 0);
    std::vector<std::shared_ptr<WsChannelEngine>> channels;
    const auto add = [&](WsNodeEngine& node, int keyboard) {
        channels.push_back(make<WsChannelEngine>(std::make_shared<WsChannelID>(WsChannelType::Instrument)));
        const auto layer = channels.back()->keyboardLayer();
        layer->setKeyboardIndex(keyboard);
        node.insertLayerAtIndexOnKeyboardNumber(layer, 0, keyboard);
        return layer;
    };
    // The drums go in under -2, yet the patch lists them for keyboard 1, the first number in both
    // of their settings, and only once.
    const auto pad = add(*concert, 0), piano = add(*patch, 0), drums = add(*patch, -2);
    drums->setMultitimbralSettings({{1, 10}, {1, 11}});

    const auto effective = patch->effectiveKeyboardLayersForIndex(0);
    ASSERT_EQ(effective.size(), 2);
    EXPECT_EQ(effective[0]->channelEngine(), pad->channelEngine());
    EXPECT_EQ(effective[1]->channelEngine(), piano->channelEngine());
    // Effective layers are new objects on each call that share the channel engine with the
    // original, so they cannot be recognised by identity.
    EXPECT_NE(effective[0]->description(), pad->description());
    EXPECT_NE(effective[0]->description(), patch->effectiveKeyboardLayersForIndex(0)[0]->description());

    EXPECT_EQ(patch->keyboardLayersForIndexNumber(1), WsKeyboardLayers {drums});
    EXPECT_EQ(patch->allKeyboardLayersForIndex(0), (WsKeyboardLayers {pad, piano}));
    EXPECT_EQ(patch->effectiveKeyboardLayersMap().keys().size(), 2);
    patch->insertLayerAtIndexOnKeyboardNumber(pad, 0, 0);
    EXPECT_EQ(patch->effectiveKeyboardLayersForIndex(0).size(), 2) << "an alias does not sound twice";
    patch->removeLayerOnKeyboardNumber(pad, 0);
    // Both layers still have the key zone they were made with, so the piano covers the pad
    // completely and one layer is left.
    piano->setOverridesParentsKeyZone(true);
    EXPECT_EQ(patch->effectiveKeyboardLayersForIndex(0).size(), 1);
    EXPECT_TRUE(concert->containsKeyboardLayersForIndex(0));
    EXPECT_FALSE(concert->containsKeyboardLayersForIndex(1));
}
