// A screen control runs its script with each value, on the main thread.
#include <gtest/gtest.h>

#include "platform/model/scripting/ScriptInterpreter.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/TemporaryFolder.h"

TEST(ScriptSpeed, aScriptFileRunsForEachStepOfAKnob)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.write("knob.lua", "function action(event) return event.value end"));
    const auto time = timeOf([&] {
        // Each step makes a new interpreter and loads the file again, so the time covers setting
        // up and reading, not only the call. The values 0 to 127 travel inside an event map and
        // must come back unchanged.
        for (int value = 0; value < 128; ++value) {
            ScriptInterpreter interpreter;
            ASSERT_TRUE(interpreter.runFile(path));
            EXPECT_EQ(interpreter.call("action", {QVariantMap {{"value", value}}}), value);
        }
    });
    reportTime("128 runs of a script", time, std::chrono::milliseconds(50));
}
