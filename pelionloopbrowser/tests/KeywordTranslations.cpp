/*
 * Installs a translator that knows one word and checks that keywords are shown translated while
 * the real keyword stays as it was. The shared search engine objects are deleted at the end,
 * before the temporary home goes.
 */
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QTranslator>

#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "pelionloopbrowser/tests/OwnHome.h"

namespace {

struct German : QTranslator {
    bool isEmpty() const override { return false; }
    QString translate(const char*, const char* text, const char*, int) const override
    {
        // A null string tells Qt that there is no translation, so "Jazz" stays as it is.
        return QLatin1String(text) == "Drums" ? "Schlagzeug" : QString();
    }
};

}  // namespace

TEST(KeywordTranslations, areShownWhileLoopsKeepTheirKeywords)
{
    const OwnHome home;
    German german;
    QCoreApplication::installTranslator(&german);
    const auto keywords = sharedSEWrapper().localizedKeywordsForRealKeywords({"Drums", "Jazz"});
    QCoreApplication::removeTranslator(&german);
    EXPECT_EQ(keywords[0].localizedKeyword(), "Schlagzeug");
    EXPECT_EQ(keywords[0].keyword(), "Drums");
    EXPECT_EQ(keywords[1].localizedKeyword(), "Jazz");
    deleteSharedSEWrapper();
    DfSearchEngineWrapper::deleteSharedObjects();
}
