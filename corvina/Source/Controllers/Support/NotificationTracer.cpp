/*
 * Keeps one flag for each kind of tracing, and logs notifications while the flag All is set.
 * Setting that flag registers an observer for all notifications, and clearing it drops the
 * observer. The observer passes each name through tracedName, which translates numbered engine
 * messages and returns an empty string for those to leave out. What remains is logged with the
 * class of the sender. The Platform flag is read anew for each notification, so changing it needs
 * no new registration.
 */
#include "corvina/Source/Controllers/Support/NotificationTracer.h"

#include <QStringList>
#include <array>
#include <atomic>

#include "platform/base/Log.h"
#include "platform/model/archives/ClassRegistry.h"
#include "platform/model/observing/AllNotifications.h"

namespace {

// Atomic, as notifications are posted on other threads, too.
std::array<std::atomic<bool>, size_t(NotificationTrace::count)> g_isTracing;

// The low ten bits hold the message number, and the two bits above them are flags. "UM_1175" is
// 1024 + 151, an interim message with number 151, which the table below names UM_TEMPO.
constexpr int messageMask = 1023;
constexpr int interimMessage = 1024;
constexpr int finalMessage = 2048;

// A run of consecutive numbers: the first name belongs to `first`, the next to `first` + 1, and so
// on. The position in the string is the number, so adding or removing a name shifts those after
// it. A gap needs a new run: the one at 256 ends with 261, and as 262 has no name, the next starts
// at 263.
struct MessageNames {
    int first;
    const char* names;
};
constexpr MessageNames messageNames[] = {
    {0, "UM_END"},
    {128,
        "UM_SYS_FIRST UM_CLOCK UM_REC UM_PLAY UM_FORMAT UM_BLINK UM_HDTIME UM_FREE UM_INST UM_DROP UM_RECPENDING "
        "UM_SOLO UM_SYNC UM_GUPD UM_NOP UM_MIDIN UM_MIDOUT UM_VCLOCKSIGNAT UM_AUDIOCYCLE UM_AUDIOPLAY UM_FRAMERATE "
        "UM_GINSTFORCE UM_EXTERN_DRAGGED UM_TEMPO UM_CYCLE UM_LOCAT UM_WINDOW UM_KEYCMD UM_GLOBALPARAM UM_SHUTTLE "
        "UM_TRACKMIXERFOLDER UM_HIDEBUTTON UM_MAKEUNDO UM_SCREENSET UM_SCREENSETLOCK UM_AUTOPREFS UM_MIXGROUP "
        "UM_AUDIODEVICE_REMOVED UM_AUDIODEVICE_ADDED UM_AUDIODEVICE_GAIN_CHANGED UM_REDRAW_PROJMANA "
        "UM_REDRAW_PROJMANA_L UM_REDRAW_PROGRESS UM_REDRAW_PROJMANA_RIGHT UM_REDRAW_CONDUCTOR UM_REDRAW_INSPECTOR "
        "UM_EVENT_INFO UM_SONG UM_AUDIOPREFS UM_IDLE UM_UPDATE_LIBRARY UM_SPIDER UM_NEWTRACKS_DIALOG UM_GLOBALPREFS "
        "UM_COUNT_IN_PLAYBACK_REGION UM_AUTO_CST_CHANGE UM_VARISPEED UM_RULERCHANGED UM_KEYB_PARAM UM_SYS_LAST"},
    {256, "UM_MEM_FIRST UM_CHEV UM_CHSEL UM_PATRACK UM_CHIN UM_CHAURGN"},
    {263,
        "UM_COMPILE UM_EBENE UM_STYLE UM_GSEL UM_GMOVED UM_GEDIT UM_GNAME UM_CHNEWAUTO UM_MIXERVIEW UM_ELASTICMODE "
        "UM_SIGNAT UM_CHHYPERTRACK UM_CHHYPERPARS UM_PAGESETUP UM_RECTRACK UM_HALO UM_TRACKVISIBLE UM_REPEAT "
        "UM_CHAUSEL UM_INSTSET UM_TEXTSTYLE UM_TRANSFORM UM_SCOREPREF UM_SCORESETTING UM_CHAUDIOGAIN UM_SIGNSEL "
        "UM_AUDIOQUA UM_LAYOUT UM_GINSTMAP UM_DRUMGROUP UM_CHAUDIODATA UM_CHAUCONF UM_MARKER UM_TRACKNOTES "
        "UM_ZOOMCHANGED UM_CHLEN UM_CHMNAME UM_MSEQPAR UM_CHSELMUT UM_CHSCO UM_MARQUEE UM_MEM_LAST"},
    {512,
        "UM_ORG_FIRST UM_NEWORDER UM_NEWVOICE UM_NEWPATRACK UM_HIDE UM_GNEW UM_GDEL UM_NEWHYPER UM_NEWAURGN UM_DELEV "
        "UM_NEWEV UM_ORG_LAST"},
};

// Expects the number without its flag bits. Returns an empty string for a number in a gap between
// the runs, such as 262.
QString messageName(int message)
{
    for (const auto& [first, names] : messageNames) {
        const auto list = QString(names).split(' ');
        if (message >= first && message < first + list.size())
            return list[message - first];
    }
    return {};
}

// Tries QObject first, whose meta-object knows the class name, and then Object, which needs the
// registry. A sender that is neither is logged as "(null)".
QString className(const NotificationSender& sender)
{
    if (const auto* object = sender.as<QObject>())
        return object->metaObject()->className();
    const auto* object = sender.as<Object>();
    return object ? ClassRegistry::nameOf(*object) : "(null)";
}

void trackNotifications(const Notification& notification)
{
    const auto name = tracedName(notification.name, isTracing(NotificationTrace::Platform));
    if (!name.isEmpty())
        logText((name + " - " + className(notification.sender)).toStdString());
}

}  // namespace

bool isTracing(NotificationTrace what) { return g_isTracing[size_t(what)]; }

void setTracing(NotificationTrace what, bool isOn)
{
    // Static, so that the observer outlives this call. Assigning an empty Observation ends it. The
    // comparison with the old flag keeps a repeated call from registering again, so the flag must
    // be stored after it.
    static Observation all;
    if (what == NotificationTrace::All && isOn != isTracing(what))
        all = isOn ? NotificationCenter::defaultCenter().addObserver(allNotifications, trackNotifications)
                   : Observation();
    g_isTracing[size_t(what)] = isOn;
}

QString tracedName(AnyNotificationName notification, bool tracesPlatform)
{
    auto name = QString::fromUtf8(notification.text());
    if (name.startsWith("UM_")) {
        const int message = QStringView(name).mid(3).toInt();
        // A number without a name keeps its original text, such as "UM_262", and is logged
        // separately as well. The flag suffixes are added in either case.
        if (const auto known = messageName(message & messageMask); !known.isEmpty())
            name = known;
        else
            logMessage("Baskel message: %d", message);
        if (message & interimMessage)
            name += " UINTERIM";
        if (message & finalMessage)
            name += " UFINAL";
    }
    // Tested after the translation, as engine messages arrive as numbers. The prefix test also
    // catches names with a suffix: "UM_1201" is 1024 + 177 and has become "UM_IDLE UINTERIM" here.
    const bool isFrequent = name == "LoadInfo Notification" || name == "Idle Call Notification"
        || name.startsWith("UM_IDLE") || name.startsWith("UM_BLINK");
    const bool isOfPlatform = name.startsWith("NS") || name.startsWith("_NS");
    // Frequent notifications are dropped even if platform tracing is on.
    return isFrequent || (isOfPlatform && !tracesPlatform) ? QString() : name;
}
