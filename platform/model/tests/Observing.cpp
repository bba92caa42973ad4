/*
 * Observes properties of small model objects by key or by path and compares what the observers are
 * told. Layer announces its changes with willChange before and didChange after an assignment, and
 * Log writes them down as text. The tests go from single keys to paths, lists and dependent keys,
 * then to observers that end during a call, other threads, refused keys and access by name.
 */
#include "platform/model/observing/Observable.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QObject>
#include <thread>

#include "platform/model/values/Object.h"
#include "platform/testing/ExpectedRefusal.h"

namespace {

// A gadget and not a QObject, so it can be copied. keys() names the meta-object in which keys are
// looked up, and a subclass with properties of its own has to override it to make them known.
class Layer : public Object, public Observable {
    Q_GADGET
    Q_PROPERTY(QString name READ name WRITE setName)
    Q_PROPERTY(ObjectRef next READ next)
    Q_PROPERTY(QVariantList members READ members)
    Q_PROPERTY(int low MEMBER low)
    Q_PROPERTY(int high MEMBER high)
    Q_PROPERTY(QString range READ range)

public:
    explicit Layer(const QString& name = {}) : m_name(name) {}
    const QMetaObject& keys() const override { return staticMetaObject; }
    // low and high affect each other, and range names only low. A change of high thus reaches
    // range by way of low, and following the dependencies must stop when it comes round to high
    // again.
    QStringList keysAffecting(const QString& key) const override
    {
        static const QHash<QString, QStringList> affecting {{"range", {"low"}}, {"low", {"high"}}, {"high", {"low"}}};
        return affecting.value(key);
    }

    QString name() const { return m_name; }
    void setName(const QString& name) { change("name", m_name, name); }
    std::shared_ptr<Layer> next() const { return m_next; }
    void setNext(const std::shared_ptr<Layer>& next) { change("next", m_next, next); }
    QVariantList members() const { return m_members; }
    // Passes on the index of the new member, which observers of "members" find in change.indexes.
    void insertMember(const std::shared_ptr<Layer>& member, qsizetype index)
    {
        willChange("members");
        m_members.insert(index, variantOf(member));
        didChange("members", {index});
    }
    QString range() const { return QString("%1-%2").arg(low).arg(high); }

    int low = 1;
    int high = 9;

private:
    // willChange has to come first, while the old value can still be read. Values are not
    // compared, so setting an equal one is announced as well.
    template <typename T>
    void change(const char* key, T& field, const T& value)
    {
        willChange(key);
        field = value;
        didChange(key);
    }

    QString m_name;
    std::shared_ptr<Layer> m_next;
    QVariantList m_members;
};

// Its meta-object includes the inherited properties, so "name" works beside "depth".
class MidLayer : public Layer {
    Q_GADGET
    Q_PROPERTY(int depth READ depth)
public:
    const QMetaObject& keys() const override { return staticMetaObject; }
    int depth() const { return 7; }
};

// Leaves keys() as Layer has it, so its own property "width" is not a known key.
class ForgetfulLayer : public Layer {
    Q_GADGET
    Q_PROPERTY(int width MEMBER low)
};

class Controller : public QObject, public Observable {
    Q_OBJECT
    Q_PROPERTY(QString title MEMBER title)
public:
    const QMetaObject& keys() const override { return staticMetaObject; }
    QString title = "Mixer";
};

// Writes down what it is told: "old>new".
struct Log {
    // The callback refers to this Log, so the Log must outlive the observation. The tests declare
    // it first for that reason.
    std::function<void(const Observable::Change&)> hear()
    {
        return [this](const Observable::Change& change) {
            lines.append(text(change.oldValue) + ">" + text(change.newValue));
        };
    }
    QStringList take() { return std::exchange(lines, {}); }
    // Tells a missing value from an empty one: an invalid value gives "none", while an empty list
    // or string gives nothing, as in ">b". Lists are joined with commas.
    static QString text(const QVariant& value)
    {
        return value.isValid() ? value.toStringList().join(",") : QString("none");
    }
    QStringList lines;
};

TEST(Observing, tellsOldAndNewValuesUntilTheObservationEnds)
{
    Layer layer("a");
    Log log;
    QString before;
    // The last argument is called before the change, when name still returns "a".
    auto observation = layer.observe("name", log.hear(), [&] { before = layer.name(); });
    layer.setName("b");
    EXPECT_EQ(log.take(), QStringList {"a>b"});
    EXPECT_EQ(before, "a");

    Layer copy = layer;
    copy.setName("c");
    EXPECT_EQ(log.take(), QStringList()) << "a copy has no observers";

    // Nothing was assigned, so old and new are both "b", but the change is told all the same.
    layer.didChange("name");
    EXPECT_EQ(log.take(), QStringList {"b>b"});
    observation = {};
    layer.setName("d");
    EXPECT_EQ(log.take(), QStringList());
}

TEST(Observing, tellsTheNamesOfAllKeysThatChange)
{
    Layer layer;
    QStringList names;
    const auto observation = layer.observeKeys([&](const QString& key) { names.append(key); });
    layer.setName("b");
    EXPECT_EQ(std::exchange(names, {}), QStringList {"name"});
    layer.didChange("high");
    names.sort();
    EXPECT_EQ(names, (QStringList {"high", "low", "range"}));
}

TEST(Observing, followsAPathThroughObjectsThatAreReplaced)
{
    Layer root;
    auto first = std::make_shared<Layer>("first"), second = std::make_shared<Layer>("second");
    Log log;
    const auto observation = root.observe("next.next.name", log.hear());
    // first has no next yet, so the path ends nowhere both before and after: "none>none". The
    // observer is told nevertheless.
    root.setNext(first);
    EXPECT_EQ(log.take(), QStringList {"none>none"});
    first->setNext(second);
    second->setName("2");
    EXPECT_EQ(log.take(), (QStringList {"none>second", "second>2"}));

    auto other = std::make_shared<Layer>();
    other->setNext(std::make_shared<Layer>("other"));
    // Replaces two objects of the path at once, which gives a single line from the old end "2" to
    // the new end "other". first and second are no longer on the path, so their later changes go
    // unheard.
    root.setNext(other);
    EXPECT_EQ(log.take(), QStringList {"2>other"});
    second->setName("unheard");
    first->setNext(nullptr);
    EXPECT_EQ(log.take(), QStringList());
}

TEST(Observing, followsEveryMemberOfAList)
{
    Layer root;
    const auto a = std::make_shared<Layer>("a"), b = std::make_shared<Layer>("b");
    QList<QList<qsizetype>> indexes;
    Log log;
    // A path through a list collects the names of all its members, so renaming b tells the whole
    // list, "a,b>a,c". The observer of "members" hears the two insertions but not the renaming.
    const auto names = root.observe("members.name", log.hear());
    const auto members = root.observe("members", [&](const auto& change) { indexes.append(change.indexes); });
    root.insertMember(b, 0);
    root.insertMember(a, 0);
    b->setName("c");
    EXPECT_EQ(log.take(), (QStringList {">b", "b>a,b", "a,b>a,c"}));
    EXPECT_EQ(indexes, (QList<QList<qsizetype>> {{0}, {0}}));
}

TEST(Observing, tellsOfKeysThatDependOnOthersAlsoInACircle)
{
    Layer layer;
    Log log;
    const auto observation = layer.observe("range", log.hear());
    // The text of range has to be taken here, before high is assigned, or the old value "1-9"
    // would be lost. Despite the circle between low and high, the observer is told once.
    layer.willChange("high");
    layer.high = 5;
    layer.didChange("high");
    EXPECT_EQ(log.take(), QStringList {"1-9>1-5"});
}

TEST(Observing, observersAndObjectsMayEndWhileTold)
{
    auto layer = std::make_shared<Layer>("a");
    Log log;
    Observation own, later, added;
    // When "b" is set, the first observer ends itself and the one after it, and adds another. The
    // added one is not told of "b", so its first line is "b>c".
    own = layer->observe("name", [&](const auto&) {
        own = {};
        later = {};
        added = layer->observe("name", log.hear());
    });
    later = layer->observe("name", log.hear());
    layer->setName("b");
    EXPECT_EQ(log.take(), QStringList());
    layer->setName("c");
    EXPECT_EQ(log.take(), QStringList {"b>c"});

    const auto last = layer->observe("name", log.hear());
    added = layer->observe("name", log.hear());
    // Told after last and added, which have written "c>c" by then. It destroys the object in the
    // midst of didChange, so untold is not called, and the observations outlive what they
    // observed.
    const auto destroyer = layer->observe("name", [&](const auto&) { layer.reset(); });
    const auto untold = layer->observe("name", log.hear());
    layer->didChange("name");
    EXPECT_EQ(layer, nullptr);
    EXPECT_EQ(log.take(), (QStringList {"c>c", "c>c"}));
}

TEST(Observing, changesOfOtherThreadsAreToldOnTheMainThread)
{
    const auto layer = std::make_shared<Layer>("a");
    std::thread::id told;
    const auto observation = layer->observe("name", [&](const auto&) { told = std::this_thread::get_id(); });
    std::thread([&] { layer->setName("b"); }).join();
    // The value has changed, but the observer has not been called on either thread. The call waits
    // until this thread handles its posted events.
    EXPECT_EQ(told, std::thread::id());
    QCoreApplication::sendPostedEvents();
    EXPECT_EQ(told, std::this_thread::get_id());
}

TEST(Observing, refusesKeysThatTheObjectDoesNotHave)
{
    ForgetfulLayer layer;
    // These have to exist before the calls below that are refused.
    const ExpectedRefusal refusals[] = {ExpectedRefusal("Layer has the key \"nmae\""), ExpectedRefusal("\"nxet\""),
        ExpectedRefusal("\"lwo\""), ExpectedRefusal("\"hihg\""), ExpectedRefusal("\"width\"")};
    layer.willChange("lwo");  // although nobody observes
    layer.didChange("hihg");
    layer.didChange("width");
    Log log;
    const auto first = layer.observe("nxet.name", log.hear());
    const auto second = layer.observe("next.nmae", log.hear());
    // While next was null there was no object to ask for "nmae". Now a Layer takes that place, and
    // the misspelt key is refused.
    layer.setNext(std::make_shared<Layer>());
}

TEST(Observing, readsAndWritesValuesByName)
{
    MidLayer layer;
    EXPECT_TRUE(layer.setValueForKey("new", "name"));
    EXPECT_EQ(layer.name(), "new");
    EXPECT_EQ(layer.valueForKey("depth"), 7);
    EXPECT_FALSE(layer.setValueForKey(3, "depth")) << "read only";
    EXPECT_FALSE(layer.hasKey("missing"));
    EXPECT_FALSE(layer.valueForKey("missing").isValid());

    Controller controller;
    EXPECT_TRUE(controller.setValueForKey("Keys", "title"));
    EXPECT_EQ(controller.valueForKey("title"), "Keys");
    // The path starts in a plain map, finds the object under "owner" and goes on to its property,
    // so maps and objects can be mixed along the way.
    const QVariantMap row {{"owner", QVariant::fromValue<QObject*>(&controller)}};
    EXPECT_EQ(Observable::valueForPath(row, "owner.title"), "Keys");
}

}  // namespace

#include "Observing.moc"
