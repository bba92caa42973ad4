/*
 * Keeps a list of the installed LV2 bundles and of what became of trying their plug-ins. Starting
 * reads the cache, keeps the entries whose files are unchanged, and queues the other bundles for a
 * background thread. That thread takes one bundle at a time, has it tried in a separate process,
 * inserts the result in the list and finally writes the cache. The queue, the list and the bundle
 * being tried are shared under one mutex, which is released while a bundle is tried. A condition
 * variable wakes the thread after a pause or stop, and wakes callers that wait for a particular
 * plug-in.
 */
#include "frameworks/KxAudioUnitSupport/PlugInScanner.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <map>
#include <string_view>

#include "frameworks/KxAudioUnitSupport/RemotehostClient.h"
#include "frameworks/KxCore/core/Checksum.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/base/ReadFile.h"
#include "platform/base/ReplaceFile.h"

using std::filesystem::path;

namespace lv2 {

namespace {

// Comes first in the cache, so that readCache() can refuse a file of another type.
constexpr uint32_t kSignature = bytes::fourCC("LV2C");
// Increment it to rescan all plug-ins, for instance after a change that makes more of them usable.
constexpr uint32_t kVersion = 3;
constexpr size_t kChecksumSize = 4;
// The longest time for which hurryFor() blocks its caller.
constexpr std::chrono::seconds kLongestWait(20);

// Hashes the name, size and modification time of each entry in the bundle's folder with 64-bit
// FNV-1a. Contents are not read, which keeps this quick enough for start(). Subfolders count as
// entries, but are not searched.
uint64_t stampOf(const path& bundle)
{
    std::vector<std::string> files;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(bundle, error), end; !error && entry != end; entry.increment(error)) {
        struct stat about {};
        if (stat(entry->path().c_str(), &about) == 0) {
            // The line breaks keep the fields apart: without them, a file "a" of 12 bytes would
            // look like a file "a1" of 2 bytes.
            files.push_back(entry->path().filename().string() + '\n' + std::to_string(about.st_size) + '\n'
                + std::to_string(about.st_mtim.tv_sec) + '\n' + std::to_string(about.st_mtim.tv_nsec));
        }
    }
    // Folders are listed in no particular order, which must not affect the stamp.
    std::ranges::sort(files);
    uint64_t stamp = 14695981039346656037U;
    for (const auto& file : files) {
        for (const char character : file)
            stamp = (stamp ^ uint8_t(character)) * 1099511628211U;
    }
    return stamp;
}

std::vector<path> installedBundles()
{
    std::vector<path> bundles;
    for (const auto& folder : PlugInScanner::folders()) {
        // Only the part that this folder added is sorted, as the order of the folders themselves
        // decides precedence. It is an index because push_back() can invalidate iterators.
        const auto first = std::ptrdiff_t(bundles.size());
        std::error_code error, ignored;
        for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
             entry.increment(error)) {
            if (exists(entry->path() / "manifest.ttl", ignored))
                bundles.push_back(entry->path());
        }
        std::sort(bundles.begin() + first, bundles.end());
    }
    return bundles;
}

// Exists while a LoadingPlugIns does.
path loadingFile() { return PlugInScanner::cacheFile().parent_path() / "Loading Plug-ins"; }

// True if the bundle could not be read or if at least one of its plug-ins has a failure, even if
// the others work.
bool hasFailed(const std::shared_ptr<const Bundle>& bundle)
{
    return !bundle->failure.empty()
        || !std::ranges::all_of(bundle->plugIns, &std::string::empty, &TriedPlugIn::failure);
}

}  // namespace

LoadingPlugIns::LoadingPlugIns()
{
    std::error_code error;
    create_directories(loadingFile().parent_path(), error);
    const std::ofstream file(loadingFile());
}

// Does not run if the program crashes. The file then remains, and the next start() finds it.
LoadingPlugIns::~LoadingPlugIns()
{
    std::error_code error;
    remove(loadingFile(), error);
}

// ---- The cache

std::vector<uint8_t> writeCache(const std::vector<std::shared_ptr<const Bundle>>& bundles)
{
    ByteWriter to;
    to.write<uint32_t>(kSignature);
    to.write<uint32_t>(kVersion);
    to.write<uint32_t>(uint32_t(bundles.size()));
    for (const auto& bundle : bundles) {
        writeText(to, bundle->path.string());
        to.write<uint64_t>(bundle->stamp);
        writeText(to, bundle->failure);
        to.write<uint32_t>(uint32_t(bundle->plugIns.size()));
        for (const auto& [about, failure] : bundle->plugIns) {
            write(to, about);
            writeText(to, failure);
        }
        // The list of URIs stays empty, as the full descriptions above contain them.
        write(to, BundleContents {{}, bundle->presets});
    }
    // Covers everything before it, including the signature and version. It must stay last, where
    // readCache() looks for it.
    to.write<uint32_t>(checksumOf(to.data()));
    return to.takeData();
}

std::vector<std::shared_ptr<const Bundle>> readCache(std::span<const uint8_t> data)
{
    // Without this check, the subtraction below would wrap around for data shorter than the
    // checksum.
    if (data.size() < kChecksumSize)
        return {};
    const auto checked = data.first(data.size() - kChecksumSize);
    ByteReader from(checked);
    if (bytes::loadBig<uint32_t>(data.last(kChecksumSize).data()) != checksumOf(checked)
        || from.read<uint32_t>() != kSignature || from.read<uint32_t>() != kVersion)
        return {};
    std::vector<std::shared_ptr<const Bundle>> bundles;
    // The counts of bundles and plug-ins are not checked in advance, but nothing is allocated by
    // them: a count that is too high ends with an empty result when a description or the contents
    // cannot be read.
    for (auto count = from.read<uint32_t>(); count > 0; --count) {
        auto bundle = std::make_shared<Bundle>();
        bundle->path = readText(from);
        bundle->stamp = from.read<uint64_t>();
        bundle->failure = readText(from);
        for (auto plugIns = from.read<uint32_t>(); plugIns > 0; --plugIns) {
            auto about = readPlugIn(from);
            if (!about)
                return {};
            bundle->plugIns.push_back({std::move(*about), readText(from)});
        }
        auto contents = readBundleContents(from);
        if (!contents)
            return {};
        bundle->presets = std::move(contents->presets);
        bundles.push_back(std::move(bundle));
    }
    return bundles;
}

// Distributions differ in the folder for plug-ins. Some link one of these folders to another.
std::vector<path> PlugInScanner::folders()
{
    const char* listed = std::getenv("LV2_PATH");
    // Used only if LV2_PATH is not set. If it is set but empty, no folder is searched.
    const std::string usual = homeFolder().string()
        + "/.lv2:/usr/local/lib/lv2:/usr/local/lib64/lv2:/usr/lib/" LIBRARY_ARCHITECTURE
          "/lv2:/usr/lib/lv2:/usr/lib64/lv2";
    std::vector<path> folders;
    for (std::string_view rest = listed ? std::string_view(listed) : usual; !rest.empty();) {
        const auto folder = rest.substr(0, rest.find(':'));
        // The minimum is for the last folder, which no colon follows. "~/a::/b" gives "~/a", an
        // empty name and "/b"; the empty one is dropped below, as it is not an absolute path.
        rest.remove_prefix(std::min(folder.size() + 1, rest.size()));
        const path named = folder.starts_with("~/") ? homeFolder() / folder.substr(2) : path(folder);
        std::error_code error;
        // equivalent() recognises links to the same folder. It fails for folders that do not
        // exist, so names are compared first. The earliest of several equal folders stays, and
        // keeps its precedence.
        const auto isSame = [&](const path& other) { return other == named || equivalent(other, named, error); };
        if (named.is_absolute() && std::ranges::none_of(folders, isSame))
            folders.push_back(named);
    }
    return folders;
}

// Must pass the same checks as the user's cache. After a change of kVersion, an old file counts as
// empty until it is written anew.
path PlugInScanner::firstCacheFile() { return resourceFolder() / "com.korvan.audio.units.cache"; }
path PlugInScanner::cacheFile() { return cacheFolder() / "Corvina" / "com.korvan.audio.units.cache"; }

// Must be called without holding the mutex, as bundles() locks it.
void PlugInScanner::store() const
{
    std::error_code error;
    create_directories(cacheFile().parent_path(), error);
    if (const auto failure = replaceFile(cacheFile(), writeCache(bundles())))
        logMessage("The list of plug-ins could not be stored: %s.", failure.message().c_str());
}

// ---- Beginning and end

PlugInScanner::~PlugInScanner() { stop(); }

void PlugInScanner::stop()
{
    {
        // Locking ensures that scan() cannot miss the notification between its check of m_mustStop
        // and its wait.
        const std::lock_guard lock(m_mutex);
        m_mustStop = true;
    }
    m_changed.notify_all();
    // Can take a while, as the thread first has to return from the bundle that it is trying.
    if (m_thread.joinable())
        m_thread.join();
}

void PlugInScanner::start()
{
    // Assigning a new thread to m_thread while the old one is joinable would end the program.
    stop();
    const auto bundlesIn = [](const path& file) { return readCache(readFile(file).value_or(std::vector<uint8_t>())); };
    // A missing, damaged or outdated cache gives an empty list, which leads to the initial cache.
    auto known = bundlesIn(cacheFile());
    if (known.empty())
        known = bundlesIn(firstCacheFile());
    std::error_code error;
    // remove() returns true only if the file existed, so the last run ended while it loaded
    // plug-ins. Nothing known is trusted then. In the comparison below, a missing file counts as
    // the oldest possible, so failures in the initial cache are tried again on a new user's
    // system.
    if (remove(loadingFile(), error))
        known.clear();
    else if (last_write_time(path("/etc/ld.so.cache"), error) > last_write_time(cacheFile(), error))
        std::erase_if(known, hasFailed);  // the system's libraries were updated, which may have mended them
    start(known, false);
}

void PlugInScanner::startOver()
{
    stop();
    // Passes the current results on, so that they remain available until take() replaces them one
    // by one.
    start(bundles(), true);
}

// Discards cached descriptions of bundles that have changed, as they would not match the plug-ins' code.
void PlugInScanner::start(const std::vector<std::shared_ptr<const Bundle>>& all, bool triesAll)
{
    // Held to the end, so the new thread cannot look at the queue before this function has
    // returned.
    const std::lock_guard lock(m_mutex);
    m_installed = installedBundles();
    m_bundles.clear();
    m_waiting.clear();
    // Following the order of m_installed leaves m_bundles sorted in the same way, which take()
    // relies on.
    for (const auto& bundle : m_installed) {
        const auto known = std::ranges::find(all, bundle, &Bundle::path);
        const bool isKnown = known != all.end() && (*known)->stamp == stampOf(bundle);
        if (isKnown)
            m_bundles.push_back(*known);
        // With triesAll, an unchanged bundle is in both lists: its old result is shown while it
        // waits.
        if (!isKnown || triesAll)
            m_waiting.push_back(bundle);
    }
    ++m_revision;
    // Has to come before the thread starts, or scan() could end at once.
    m_mustStop = false;
    if (!m_waiting.empty())
        m_thread = std::thread([this] { scan(); });
}

// A bundle that is being tried is still finished; the pause begins before the next one.
void PlugInScanner::setResting(bool rests)
{
    {
        const std::lock_guard lock(m_mutex);
        m_isResting = rests;
    }
    m_changed.notify_all();
}

bool PlugInScanner::isScanning() const
{
    const std::lock_guard lock(m_mutex);
    // The last bundle has left the queue while it is tried, so the queue alone would report the
    // end too early.
    return !m_waiting.empty() || !m_current.empty();
}

std::vector<std::shared_ptr<const Bundle>> PlugInScanner::bundles() const
{
    const std::lock_guard lock(m_mutex);
    return m_bundles;
}

// ---- Trying

// Inserts a bundle in the order of the folders, as the first of several folders with the same plug-in takes precedence.
void PlugInScanner::take(std::shared_ptr<const Bundle> bundle)
{
    // Sorts by position in m_installed, not by name. If A, B and C are installed and A and C are
    // known, B goes between them. The caller must hold the mutex.
    const auto placeOf = [this](const auto& one) { return std::ranges::find(m_installed, one->path); };
    const auto place = std::ranges::lower_bound(m_bundles, placeOf(bundle), {}, placeOf);
    if (place != m_bundles.end() && (*place)->path == bundle->path)
        *place = std::move(bundle);
    else
        m_bundles.insert(place, std::move(bundle));
}

void PlugInScanner::scan()
{
    bool hasNews = false;
    for (std::unique_lock lock(m_mutex); !m_mustStop && !m_waiting.empty();) {
        if (m_isResting) {
            // May wake without a reason, so the loop checks all conditions again.
            m_changed.wait(lock);
            continue;
        }
        m_current = m_waiting.front();
        m_waiting.erase(m_waiting.begin());
        lock.unlock();
        // Runs unlocked, so that other threads can use the list meanwhile. Reading m_current is
        // allowed here because only this thread changes it.
        auto bundle = tryBundle(m_current, stampOf(m_current));
        lock.lock();
        m_current.clear();
        // A stop may have cut the trial short. An incomplete result must not reach the cache,
        // where it would pass for a complete one.
        if (m_mustStop)
            break;
        take(std::move(bundle));
        ++m_revision;
        hasNews = true;
        m_changed.notify_all();
    }
    // The loop's lock is gone here, as store() requires. Results completed before a stop are
    // stored, too.
    if (hasNews)
        store();
}

std::shared_ptr<const Bundle> PlugInScanner::tryBundle(const path& file, uint64_t stamp) const
{
    auto bundle = std::make_shared<Bundle>();
    bundle->path = file;
    bundle->stamp = stamp;
    auto client = std::make_unique<RemotehostClient>(file, m_mustStop);
    auto contents = client->contents();
    if (!contents) {
        bundle->failure = "Its description cannot be read.";
        return bundle;
    }
    bundle->presets = std::move(contents->presets);
    // Replaces a client whose process has ended, so that one crashing plug-in does not spoil the
    // trial of those after it.
    const auto revive = [&] {
        if (!client->isAlive())
            client = std::make_unique<RemotehostClient>(file, m_mustStop);
    };
    for (const auto& uri : contents->plugIns) {
        if (m_mustStop)
            break;
        revive();
        TriedPlugIn& tried = bundle->plugIns.emplace_back();
        // Remains as the description if none can be read below.
        tried.about.uri = tried.about.name = uri;
        tried.about.bundle = file;
        const bool isOpen = client->open(uri);
        if (auto about = isOpen ? client->description() : std::nullopt; about && about->uri == uri) {
            // Has to precede the move, which empties the description. A plug-in that opens can
            // still have an obstacle.
            tried.failure = about->obstacle();
            tried.about = std::move(*about);
        } else {
            // Must be asked before revive(), as a new client would hide the crash.
            tried.failure = client->isAlive() ? "It cannot be loaded." : "It crashed or hung when it was tried.";
            revive();
            // Gets a description without a successful trial, so that the plug-in can be listed
            // with its name. Its failure stays set.
            if (about = client->describe(uri); about && about->uri == uri)
                tried.about = std::move(*about);
        }
    }
    return bundle;
}

void PlugInScanner::hurryFor(const std::string& uri)
{
    // A manifest can contain the URI in two parts: the beginning where a prefix is defined for it, and the end, which
    // may be as common as "mono".
    const auto end = uri.find_last_of("#/:") + 1;
    // Rates a bundle from 0 (cannot contain it) to 2 (likely). For "urn:amps#mono", a manifest
    // without "mono" gives 0. One that also has the whole URI or "urn:amps#>" gives 2, and "mono"
    // alone gives 1. An unreadable manifest gives 0.
    const auto likelihoodOf = [&](const path& bundle) {
        const auto data = readFile(bundle / "manifest.ttl").value_or(std::vector<uint8_t>());
        const std::string_view manifest(reinterpret_cast<const char*>(data.data()), data.size());
        const auto contains = [&](const std::string& text) { return manifest.find(text) != std::string_view::npos; };
        if (!contains(uri.substr(end)))
            return 0;
        return contains(uri) || contains(uri.substr(0, end) + '>') ? 2 : 1;
    };
    std::unique_lock lock(m_mutex);
    std::map<path, int> likelihood;
    for (const auto& bundle : m_waiting)
        likelihood[bundle] = likelihoodOf(bundle);
    // Puts the likeliest first; equally likely bundles keep their order.
    std::ranges::stable_sort(m_waiting, std::greater(), [&](const path& bundle) { return likelihood[bundle]; });
    // The bundle being tried is no longer in the queue, so it was not rated. It might be the right
    // one.
    likelihood[m_current] = 1;
    // True if a fresh result contains the plug-in, or if no bundle that is queued or being tried
    // may hold it. With nothing left to scan, the wait therefore ends at once.
    const auto isTried = [&] {
        const auto isIt = [&](const TriedPlugIn& tried) { return tried.about.uri == uri; };
        const auto mayHold = [&](const path& bundle) { return !bundle.empty() && likelihood[bundle] > 0; };
        const auto isOld = [&](const path& bundle) {  // see startOver()
            return bundle == m_current || std::ranges::count(m_waiting, bundle) > 0;
        };
        return std::ranges::any_of(m_bundles, [&](const auto& bundle) {
            return std::ranges::any_of(bundle->plugIns, isIt) && !isOld(bundle->path);
        }) || (!mayHold(m_current) && std::ranges::none_of(m_waiting, mayHold));
    };
    // Lifts a pause for the time of the wait, as scan() would not take up a bundle otherwise.
    const bool rested = std::exchange(m_isResting, false);
    m_changed.notify_all();
    // Releases the mutex while waiting. The caller is not told whether the plug-in was found, and
    // has to look in bundles().
    m_changed.wait_for(lock, kLongestWait, [&] { return m_mustStop || isTried(); });
    m_isResting = rested;
}

}  // namespace lv2
