// GoogleTest, precompiled for the test programs.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <random>

#if defined(QT_WIDGETS_LIB)
#include <QTest>
#endif

// Failures show a QString as text. Also for test programs that include Qt themselves.
class QString;
template <std::same_as<QString> Text>
void PrintTo(const Text& text, std::ostream* stream)
{
    *stream << '"' << text.toStdString() << '"';
}
