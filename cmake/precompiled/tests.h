// GoogleTest, precompiled for the test programs.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <random>

#if defined(QT_WIDGETS_LIB)
#include <QTest>
#endif
