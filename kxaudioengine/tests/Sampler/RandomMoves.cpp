// Renames, moves, copies or takes away a folder of a disk with two instruments, whose samples have the same names and
// often the same length. No instrument may play a sample of the other one: what is found is saved, and would sound for
// ever.
//
// To look for faults, play more than the usual rounds. Round N begins with the seed CORVINA_SEED + N:
//
//     CORVINA_ROUNDS=10000 CORVINA_SEED=7000 kxaudioengine_tests --file=tests/Sampler/RandomMoves.cpp
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <random>

#include "kxaudioengine/tests/Sampler/SamplerHost.h"
#include "platform/base/LostFiles.h"

namespace fs = std::filesystem;

namespace {

class Disk {
public:
    explicit Disk(unsigned seed) : m_random(seed), m_layout(below(5))
    {
        for (const std::string set : {"Grand", "Upright"}) {
            const auto folder = m_home / "Sounds" / set, samples = m_home / "Samples" / set;
            const std::vector<fs::path> places[] {{folder}, {folder / "Samples"}, {folder / "Soft", folder / "Loud"},
                {samples}, {samples / "Soft", samples / "Loud"}};
            CSamplerInst instrument(true);
            for (const auto& place : places[m_layout]) {
                for (const auto* note : {"C3.wav", "D3.wav"}) {
                    m_owners.push_back(set + ".ovt");
                    const std::vector<float> sound(below(4) ? 100 : 120, float(m_owners.size()) / 100);
                    addSample(instrument, writeSound(place / note, sound));
                }
            }
            fs::create_directories(folder);
            const CFileRef file((folder / (set + ".ovt")).c_str());
            EXPECT_EQ(instrument.Save(&file), 0);
        }
    }

    void change()
    {
        std::vector<fs::path> folders;
        for (const auto& item : fs::recursive_directory_iterator(m_home)) {
            if (item.is_directory())
                folders.push_back(item.path());
        }
        std::ranges::sort(folders);
        const auto anyFolder = [&] { return folders[size_t(below(int(folders.size())))]; };
        const char* const names[] {"Soft", "Loud", "Grand", "Samples", "New"};
        const auto folder = anyFolder();
        const int action = below(4);
        const auto target = action == 0 ? folder.parent_path() / names[below(5)]
            : action == 3               ? m_drawer.path() / "Away"
                                        : anyFolder() / folder.filename();
        if (fs::exists(target) || (target.string() + '/').starts_with(folder.string() + '/'))
            return;
        m_log = (action == 2 ? "copy " : "move ") + folder.string() + " to " + target.string();
        m_mustFindAll = action == 0 && m_layout < 3;  // the samples lie with their instruments
        if (action == 2)
            fs::copy(folder, target, fs::copy_options::recursive);
        else
            fs::rename(folder, target);
    }

    // Opens the instruments, and returns what is wrong with their samples, or "".
    std::string faults()
    {
        std::string faults;
        for (const auto& item : fs::recursive_directory_iterator(m_home)) {
            if (item.path().extension() != ".ovt")
                continue;
            lookAnew();
            CSamplerInst instrument(true);
            EXPECT_EQ(instrument.Load(CFileRef(item.path().c_str())), 0);
            instrument.IncRefCount(true);
            for (const auto& sample : instrument.all<CSamplerFile>()) {
                const auto audio = sample.audio();
                const auto owner = audio ? m_owners.at(size_t(std::lround(audio->floats()[0] * 100)) - 1) : "nobody";
                if (owner != item.path().filename() && (audio || m_mustFindAll))
                    faults += "\n" + item.path().string() + " has " + sample.fileName() + " of " + owner;
            }
            instrument.DecRefCount();
        }
        return faults;
    }

    const std::string& log() const { return m_log; }

private:
    int below(int end) { return int(m_random() % unsigned(end)); }

    std::mt19937 m_random;
    const SamplerHost m_host;
    const TemporaryFolder m_folder, m_drawer;
    const fs::path m_home = m_folder.path() / "Home";
    const int m_layout;
    std::vector<std::string> m_owners;  // of the samples, whose level tells their number
    std::string m_log;
    bool m_mustFindAll = false;
};

int numberFrom(const char* variable, int fallback)
{
    const char* text = std::getenv(variable);
    return text ? std::atoi(text) : fallback;
}

}  // namespace

TEST(RandomMoves, giveNoInstrumentTheSamplesOfAnother)
{
    const int first = numberFrom("CORVINA_SEED", 1), end = first + numberFrom("CORVINA_ROUNDS", 100);
    for (int seed = first; seed < end; ++seed) {
        Disk disk {unsigned(seed)};
        disk.change();
        const auto faults = disk.faults();
        ASSERT_EQ(faults, "") << "seed " << seed << ": " << disk.log();
    }
}
