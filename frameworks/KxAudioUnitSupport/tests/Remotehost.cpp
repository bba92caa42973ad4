// Remotehost as a client sees it that knows nothing but the page's layout.
#include <gtest/gtest.h>

#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"

namespace {

constexpr const char* client = R"(
import mmap, os, struct, subprocess, sys, time, zlib

page = sys.argv[2]
open(page, 'wb').write(bytes(4096))
host = subprocess.Popen([sys.argv[1], page], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
memory = mmap.mmap(os.open(page, os.O_RDWR), 4096)

def send(command, argument):
    struct.pack_into('<I', memory, 4, argument)
    struct.pack_into('<I', memory, 0, command)
    end = time.time() + 60
    while struct.unpack_from('<I', memory, 0)[0]:
        assert host.poll() is None and time.time() < end, 'no answer'
        time.sleep(0.001)
    return struct.unpack_from('<h', memory, 8)[0]

def component(type, subtype, maker, size=20):
    struct.pack_into('<5I', memory, 10, type, subtype, maker, 0, 0)
    return send(2, size)

def info(property, size=20):
    struct.pack_into('<5I', memory, 10, property, 0, 0, 0, 1)
    return send(3, size), struct.unpack_from('<I', memory, 22)[0]

def fetch(property, size):
    struct.pack_into('<4I', memory, 10, property, 0, 0, size)
    return send(4, 16), struct.unpack_from('<I', memory, 22)[0]

def read(wanted):
    send(5, wanted)
    return memory[10:4096]

def code(text): return int.from_bytes(text, 'big')

say = lambda *values: print(*values, flush=True)
say('before any', info(64001)[0], fetch(4000, 8)[0])
say('wrong size', component(0, 0, 0, 16))
say('unknown', component(0, 1, 0), component(0, 0, code(b'aple')))

say('bundle', component(code(b'bndl'), 0, 0))
size = info(64000)[1]
status, fetched = fetch(64000, size)
parts = [read(4086) for part in range(fetched // 4086 + 1)]
say('contents', status, size == fetched and fetched > 4086, b'presets#Ambience' in b''.join(parts) or b'EPiano' in parts[0])
last = read(4086)
say('past the end', last == parts[-1])
fetch(64000, 10)
marks = memory[20:4096]
say('short', struct.unpack_from('<I', memory, 22)[0], read(0xFFFFFFFF)[10:] == marks)

uri = b'http://drobilla.net/plugins/mda/EPiano'
say('plug-in', component(code(b'inst'), zlib.crc32(uri), code(b'LV2 ')), component(code(b'efct'), zlib.crc32(uri), 0))
say('closed', info(64001)[0])
component(0, zlib.crc32(uri), 0)
fetch(64001, 0xFFFFFFFF)
say('description', uri in read(4086), info(64001, 16)[0], info(5)[0], fetch(4000, 8))

struct.pack_into('<I', memory, 0, 77)
start = time.time()
time.sleep(0.2)
say('nonsense', struct.unpack_from('<I', memory, 0)[0])
say('end', host.wait(60), time.time() - start > 15)
say('no file', subprocess.call([sys.argv[1], page + '?']), subprocess.call([sys.argv[1]]))
open(page, 'wb').write(bytes(4095))
say('small file', subprocess.call([sys.argv[1], page]))
)";

constexpr const char* expected = R"(before any -10863 -10863
wrong size -10875
unknown -10875 -10875
bundle 0
contents 0 True True
past the end True
short 10 True
plug-in 0 -10875
closed -10863
description True -10863 -10879 (-10863, 8)
nonsense 77
end 0 True
no file 1 1
small file 1
)";

TEST(Remotehost, talksToAnyClientAndEndsWhenThatIsSilent)
{
    const TestBundles bundles;
    bundles.addInstalled("mda.lv2");
    const TemporaryFolder folder;
    const auto script = folder.write("client.py", client);
    EXPECT_EQ(outputOf("CORVINA_LV2_BUNDLE=" + bundles.path("mda.lv2").string() + " python3 " + script + " "
                  + TestBundles::libraryFolder().string() + "/remotehost " + folder.path().string() + "/page 2>&1"),
        expected);
}

// Ends at once after it has asked for a plug-in that hangs, and leaves its Remotehost behind.
constexpr const char* dyingClient = R"(
import mmap, os, struct, subprocess, sys, time, zlib
open(sys.argv[2], 'wb').write(bytes(4096))
host = subprocess.Popen([sys.argv[1], sys.argv[2]], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
memory = mmap.mmap(os.open(sys.argv[2], os.O_RDWR), 4096)
struct.pack_into('<I', memory, 0, 1)
while memory[0]:
    time.sleep(0.001)
struct.pack_into('<5I', memory, 10, 0, zlib.crc32(b'urn:corvina:test:hang'), 0, 0, 0)
struct.pack_into('<I', memory, 4, 20)
struct.pack_into('<I', memory, 0, 2)
print(host.pid, flush=True)
os._exit(0)
)";

TEST(Remotehost, doesNotOutliveItsClientWithAPlugInThatHangs)
{
    const TestBundles bundles;
    bundles.add("hang", TestBundles::Sound);
    const TemporaryFolder folder;
    const auto script = folder.write("client.py", dyingClient);
    const int process = std::atoi(outputOf("CORVINA_LV2_BUNDLE=" + bundles.path("hang.lv2").string() + " python3 " + script
        + " " + TestBundles::libraryFolder().string() + "/remotehost " + folder.path().string() + "/page").c_str());
    ASSERT_GT(process, 0);
    const auto state = [&] {  // gone, or a zombie if the container has no init process
        const auto line = outputOf("ps -o stat= -p " + std::to_string(process));
        return line.empty() ? 'Z' : line[0];
    };
    EXPECT_NE(state(), 'Z');
    EXPECT_TRUE(eventually([&] { return state() == 'Z'; }));
}

}  // namespace
