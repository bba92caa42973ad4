// main() of every test program. With --file=tests/NAME.cpp it runs the tests that stand in that file.
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "platform/base/Log.h"
#include "platform/testing/ExpectedRefusal.h"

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

}  // namespace

int main(int argc, char** argv)
{
    setRefusalHandler(ExpectedRefusal::handleRefusal);
    setenv("CORVINA_FATAL_PRECONDITIONS", "1", 1);
    setenv("LV2_PATH", "", 1);  // no test tries all that is installed here
#if defined(QT_WIDGETS_LIB)
    const VirtualScreen screen;
    QApplication application(argc, argv);
#elif defined(QT_CORE_LIB)
    QCoreApplication application(argc, argv);
#endif
    testing::InitGoogleTest(&argc, argv);
    for (int i = 1; i < argc; ++i) {
        if (std::strncmp(argv[i], "--file=", 7) != 0)
            continue;
        const auto filter = filterForFile(std::string("/") + (argv[i] + 7));
        if (filter.empty()) {
            std::fprintf(stderr, "No test stands in %s\n", argv[i] + 7);
            return 1;
        }
        testing::GTEST_FLAG(filter) = filter;
    }
    return RUN_ALL_TESTS();
}
