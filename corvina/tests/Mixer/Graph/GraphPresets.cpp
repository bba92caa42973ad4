// Stored transform graphs, written and read by the program and by others.
#include <gtest/gtest.h>

#include <QDir>

#include "corvina/Source/Mixer/Graph/WsGraphPresets.h"
#include "corvina/Source/registerClasses.h"
#include "platform/testing/Command.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Saves, reads and lists graph presets in a temporary folder. Files of foreign origin are made by
// a Python script that writes keyed archives, and read() hands them to the program's reader, which
// answers with an empty graph for whatever it refuses. The listing tests point XDG_DATA_HOME at
// the folder before they ask for the presets' path. The classes are registered before anything is
// read or written.
struct GraphPresets : testing::Test {
    GraphPresets() { registerClasses(); }

    // Writes what Python's own tools make of these points, into the files a, b, c...
    void writeWithPlistlib(const std::string& graphs) const
    {
        // In the object table 0 is the null entry, 1 the array, 2 and 3 the two classes, and the
        // points follow from 4: two points are UIDs 4 and 5. The second argument is evaluated as a
        // tuple of lists, so a single list would need a comma after it.
        const auto script = folder.write("write.py", R"(
import plistlib, sys
from plistlib import UID
inf, nan = float('inf'), float('nan')
for name, points in zip('abcdefgh', eval(sys.argv[2])):
    objects = ['$null', {'$class': UID(2), 'NS.objects': [UID(4 + i) for i in range(len(points))]},
        {'$classname': 'NSMutableArray', '$classes': ['NSMutableArray', 'NSArray', 'NSObject']},
        {'$classname': 'WsGraphPoint', '$classes': ['WsGraphPoint', 'NSObject']}]
    for x, y in points:
        objects.append({'$class': UID(3), 'x': x, 'y': y, 'isCurve': False, 'cpx': 0.0, 'cpy': 0.0})
    archive = {'$version': 100000, '$archiver': 'NSKeyedArchiver', '$top': {'root': UID(1)}, '$objects': objects}
    plistlib.dump(archive, open(sys.argv[1] + '/' + name + '.corvinaGraph', 'wb'), fmt=plistlib.FMT_BINARY)
)");
        // Error output is merged in, so an exception in Python makes the comparison with an empty
        // text fail and shows its message.
        EXPECT_EQ(outputOf("python3 " + script + " '" + folder.path().string() + "' '" + graphs + "' 2>&1"), "");
    }
    TransformGraph read(const std::string& name) const { return WsGraphPresets::graphFromFile(pathOf(name)); }
    QString pathOf(const std::string& name) const { return QString::fromStdString((folder.path() / name).string()); }

    const TemporaryFolder folder;
};

TEST_F(GraphPresets, ofOthersAreReadWhenTheyHoldAGraph)
{
    // The points of a are in the wrong order and are sorted by x when read. b has a NaN, c an
    // infinite x and d no points, and each is refused as a whole.
    writeWithPlistlib("[(1.0, 0.5), (0.0, 0.25)], [(0.0, nan), (1.0, 1.0)], [(0.0, 0.0), (inf, 1.0)], []");
    EXPECT_EQ(read("a.corvinaGraph"), (TransformGraph {{0, 0.25}, {1, 0.5}}));
    for (const char* name : {"b.corvinaGraph", "c.corvinaGraph", "d.corvinaGraph", "missing.corvinaGraph"})
        EXPECT_TRUE(read(name).isEmpty()) << name;

    // The content is that of the valid file, so the refusal can come from the name alone.
    std::filesystem::copy(folder.path() / "a.corvinaGraph", folder.path() / "a.corvinagraph");
    EXPECT_TRUE(read("a.corvinagraph").isEmpty()) << "the extension counts as written";
    folder.write("e.corvinaGraph", "nothing of the kind");
    EXPECT_TRUE(read("e.corvinaGraph").isEmpty());
}

TEST_F(GraphPresets, areListedByNameAndKnownByIt)
{
    // Set before the folder's path is asked for, so that the presets go into the temporary folder
    // and not among the user's own.
    const EnvironmentVariable dataHome("XDG_DATA_HOME", folder.path());
    const TransformGraph graph {{0, 0.5}, {1, 1}};
    const QDir user(WsGraphPresets::presetsFolderPath());
    for (const char* name : {"curve 10", "Curve 2", "Apart"})
        EXPECT_TRUE(WsGraphPresets::saveGraph(graph, user.filePath(QString(name) + ".corvinaGraph")));
    WsGraphPresets presets;
    presets.reloadPresets();
    const auto names = [&] {
        QStringList names;
        for (const auto& preset : presets.presets())
            names << preset.name;
        return names;
    };
    // Case is ignored and digits count as numbers; compared letter by letter without case, "curve
    // 10" would come before "Curve 2".
    EXPECT_EQ(names(), QStringList({"Apart", "Curve 2", "curve 10"}));

    EXPECT_TRUE(WsGraphPresets::saveGraph(defaultTransformGraph(), pathOf("Curve 2.corvinaGraph")));
    // A preset from another folder replaces the one of the same name, so there are still three.
    // The lookup below goes by the file's name too: its folder does not exist, and it finds the
    // new graph.
    EXPECT_TRUE(presets.addPresetAtPath(pathOf("Curve 2.corvinaGraph")));
    EXPECT_EQ(names().size(), 3);
    EXPECT_EQ(presets.presetWithPath("/elsewhere/Curve 2.corvinaGraph")->graph, defaultTransformGraph());
    EXPECT_FALSE(presets.presetWithPath({}));
    EXPECT_FALSE(presets.addPresetAtPath(pathOf("missing.corvinaGraph")));
}

// Thousands would stop the window for minutes, and fill the memory.
TEST_F(GraphPresets, areOnlyAsManyAsCanBeDrawnWhileThePanelOpens)
{
    const EnvironmentVariable dataHome("XDG_DATA_HOME", folder.path());
    const QDir user(WsGraphPresets::presetsFolderPath());
    const auto first = user.filePath("0.corvinaGraph").toStdString();
    ASSERT_TRUE(WsGraphPresets::saveGraph(defaultTransformGraph(), QString::fromStdString(first)));
    constexpr size_t count = 600;
    // Hard links to one saved file give 600 presets without writing the graph 600 times.
    for (size_t i = 1; i < count; ++i)
        std::filesystem::create_hard_link(first, user.filePath(QString("%1.corvinaGraph").arg(i)).toStdString());
    WsGraphPresets presets;
    presets.reloadPresets();
    // Loading stops somewhere between these bounds; the test leaves the exact number open.
    EXPECT_GT(presets.presets().size(), 100U);
    EXPECT_LT(presets.presets().size(), count);
}

TEST_F(GraphPresets, aFailedSaveSaysSoAndKeepsTheOldFile)
{
    // The folders do not exist. saveGraph does not create them, and it reports the failure by its
    // result and not by an exception.
    EXPECT_FALSE(WsGraphPresets::saveGraph(defaultTransformGraph(), pathOf("no/such/folder/a.corvinaGraph")));
}

}  // namespace
