// main() of every test program, with two options beside GoogleTest's:
//     --file=tests/NAME.cpp   runs the tests of that file
//     --timeout=SECONDS       prints all threads' stacks a minute before that time is over
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <span>
#include <string>
#include <string_view>

#include "platform/base/HangingDisks.h"
#include "platform/base/Log.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/ExpectedRefusal.h"
#include "platform/testing/StacksOfHungTest.h"
#include "platform/testing/TemporaryFolder.h"

#if defined(QT_WIDGETS_LIB)
#include <QApplication>

#include "platform/testing/VirtualScreen.h"
#elif defined(QT_CORE_LIB)
#include <QCoreApplication>
#endif

namespace {

// A GoogleTest filter that names every test whose source file ends in `path`.
std::string filterForFile(std::string_view path)
{
    std::string filter;
    const auto* all = testing::UnitTest::GetInstance();
    for (int s = 0; s < all->total_test_suite_count(); ++s) {
        const auto* suite = all->GetTestSuite(s);
        for (int t = 0; t < suite->total_test_count(); ++t) {
            const auto* test = suite->GetTestInfo(t);
            if (std::string_view(test->file()).ends_with(path))
                filter += std::string(filter.empty() ? "" : ":") + suite->name() + "." + test->name();
        }
    }
    return filter;
}

// The value of an argument "--NAME=VALUE", or an empty text.
std::string option(int argc, char** argv, const std::string& name)
{
    const auto start = "--" + name + "=";
    for (const std::string_view argument : std::span(argv, size_t(argc)))
        if (argument.starts_with(start))
            return std::string(argument.substr(start.size()));
    return {};
}

// The program quits at once if the sound server does not let go of it. CTest then says "Skipped", not "Passed".
void reportEarlyExit()
{
    std::fprintf(stderr, "A hanging sound server has ended the program in the middle of a test.\n");
    std::_Exit(77);
}

}  // namespace

int main(int argc, char** argv)
{
    std::at_quick_exit(reportEarlyExit);
    if (const auto timeout = option(argc, argv, "timeout"); !timeout.empty())
        printStacksAfter(std::chrono::seconds(std::stoi(timeout) - 60));
    setRefusalHandler(ExpectedRefusal::handleRefusal);
    setenv("CORVINA_FATAL_PRECONDITIONS", "1", 1);
    diskTimeout = diskStart = patience;
    setenv("LV2_PATH", "", 1);  // no test tries all that is installed here
    const TemporaryFolder data;
    setenv("XDG_DATA_HOME", data.path().c_str(), 1);  // nor finds what the program has left on this machine
#if defined(QT_WIDGETS_LIB)
    const VirtualScreen screen;
    QCoreApplication::setAttribute(Qt::AA_DontCreateNativeWidgetSiblings);  // as in the program
    QApplication application(argc, argv);
#elif defined(QT_CORE_LIB)
    QCoreApplication application(argc, argv);
#endif
    // A death test that starts this program again names its own filter.
    const bool isDeathTest = !option(argc, argv, "gtest_internal_run_death_test").empty();
    testing::InitGoogleTest(&argc, argv);
    if (const auto file = option(argc, argv, "file"); !file.empty() && !isDeathTest) {
        const auto filter = filterForFile("/" + file);
        if (filter.empty()) {
            std::fprintf(stderr, "No test stands in %s\n", file.c_str());
            return 1;
        }
        testing::GTEST_FLAG(filter) = filter;
    }
    return RUN_ALL_TESTS();
}
