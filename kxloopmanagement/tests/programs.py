#!/usr/bin/env python3
"""Tries the library's programs from outside: reads index files by their bytes alone, ends a writer in the middle, and
searches by trying every record.

    programs.py LOOPINDEX LOOPSEARCH [NUMBER OF LOOPS]
"""
import itertools
import os
import pathlib
import random
import struct
import subprocess
import sys
import tempfile

INSTRUMENTS = ['Drums', 'Bass', 'Strings', 'Guitars']
MOODS = ['Dry', 'Processed', 'Acoustic', 'Electric', 'Ensemble']


def text(field):
    return os.fsdecode(field.split(b'\0')[0])


def read_index(path):
    """The records of an index file, or None when it is damaged."""
    data = path.read_bytes()
    version, mark, _, _, count, _, table, keywords = struct.unpack_from('>5IH2xQI', data)
    if (version, mark) != (2, 0xABCDDCBA):
        return None
    records = []
    for at in range(1064, 1064 + count * 1464, 1464):
        number, _, top, bottom, scale, tempo, root, beats = struct.unpack_from('>ii3h2xfii', data, at)
        moods, = struct.unpack_from('>i', data, at + 132)
        keys = [data[at + 40:at + 70], data[at + 70:at + 100], data[at + 100:at + 130]]
        keys += [data[at + 136 + 30 * i:at + 166 + 30 * i] for i in range(moods)]
        records.append(dict(number=number, path=text(data[at + 436:at + 1461]), tempo=tempo, signature=(top, bottom),
                            root=root, scale=scale, beats=beats, keywords=[key for key in map(text, keys) if key]))
    entries = [struct.unpack_from('>4x30s2xI', data, table + 40 * i) for i in range(keywords)]
    assert entries == sorted(entries, key=lambda entry: text(entry[0])), 'the keywords are not sorted'
    assert {(text(key), number) for key, number in entries} \
        == {(key, abs(record['number'])) for record in records for key in record['keywords']}
    return records


def check_format(loopindex, folder):
    path = folder / 'made-up.txt'
    subprocess.run([loopindex, 'write', path, '500'], check=True, stderr=subprocess.DEVNULL)
    expected = [f"{r['number']}\t{r['path']}\t{r['tempo']:g}\t{r['signature'][0]}/{r['signature'][1]}\t{r['root']}"
                f"\t{r['scale']}\t{r['beats']}\t" + '\t'.join(r['keywords']) for r in read_index(path)]
    printed = subprocess.run([loopindex, 'print', path], check=True, capture_output=True, text=True).stdout
    assert printed.splitlines()[1:] == expected and len(expected) == 500


def check_crash(loopindex, folder):
    path = folder / 'crashed.txt'
    with subprocess.Popen([loopindex, 'write', path, '100000000'], stderr=subprocess.DEVNULL) as writer:
        while not path.exists() or path.stat().st_size < 100000:
            assert writer.poll() is None
        writer.kill()
    assert read_index(path) is None
    printed = subprocess.run([loopindex, 'print', path], check=True, capture_output=True, text=True).stdout
    assert 'state 4\t0 records' in printed, printed


def write_loop(path, chance):
    """An AIFF loop of two seconds with search tags, or a WAVE file that has only its name."""
    path.parent.mkdir(exist_ok=True)
    if path.suffix == '.wav':
        sound = struct.pack('<4sIHHIIHH4sI', b'fmt ', 16, 1, 1, 8000, 16000, 2, 16, b'data', 32000) + bytes(32000)
        path.write_bytes(b'RIFF' + struct.pack('<I', 4 + len(sound)) + b'WAVE' + sound)
        return
    moods = chance.sample(MOODS, chance.randrange(3))
    chunks = {b'COMM': struct.pack('>hIhHQ', 1, 16000, 16, 0x400B, 8000 << 51), b'SSND': bytes(8 + 32000),
              b'basc': struct.pack('>IIhhhhh66x', 1, 4, chance.choice([0, 48, 51, 55, 59]), chance.randrange(1, 5),
                                   chance.choice([3, 4]), 4, 1),
              b'cate': struct.pack('>I50s50s50s66xH', 1, chance.choice(INSTRUMENTS).encode(), b'', b'Jazz', len(moods))
              + b''.join(struct.pack('50s', mood.encode()) for mood in moods)}
    sound = b'AIFF' + b''.join(kind + struct.pack('>I', len(data)) + data for kind, data in chunks.items())
    path.write_bytes(b'FORM' + struct.pack('>I', len(sound)) + sound)


def passes(record, keywords, filters):
    """What the program promises to find, in plain words."""
    name = filters.get('name', '').lower()
    in_name = record['path'].lower() if len(name) > 1 else pathlib.Path(record['path']).name.lower()[:1]
    distance = abs(record['root'] - 48 - filters.get('key', -1))
    return record['number'] > 0 and all(key in record['keywords'] for key in keywords) and name in in_name \
        and (not filters.get('scale') or not record['root'] or record['scale'] == filters['scale']) \
        and filters.get('signature', (0, 0)) in [(0, 0), record['signature']] \
        and (filters.get('key', -1) == -1 or not record['root'] or distance in (0, 1, 2, 10, 11))


def check_searches(loopsearch, folder, count):
    chance = random.Random(1)
    loops = folder / 'loops'
    loops.mkdir()
    for i in range(count):
        instrument = chance.choice(INSTRUMENTS)
        write_loop(loops / f'Pack {i % 7}' / f'{instrument} {i}.{"wav" if i % 4 == 0 else "aif"}', chance)
    (loops / 'broken.aif').write_bytes(b'FORM')
    (loops / 'notes.txt').write_text('Drums')
    (folder / 'index').mkdir()

    with subprocess.Popen([loopsearch, folder / 'index'], stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                          text=True) as program:
        def ask(question):
            print(question, file=program.stdin, flush=True)
            return [line.rstrip('\n') for line in iter(program.stdout.readline, '\n')]

        assert ask(f'index {loops / "Pack 1"}') == []
        ask('wait')
        ask(f'index {loops}')
        assert ask('key -1') == ask('signature 0/0') == []
        assert any('/Pack 1/' in path for path in ask('find Drums'))  # the first folder answers while the other is indexed
        assert ask('wait') == [f'{count} indexed, 1 not']

        index, = [path for path in (folder / 'index').iterdir() if path.stat().st_size > 1064 + (count - 1) * 1464]
        records = read_index(index)
        found = subprocess.run(['find', loops, '-name', '*.wav', '-o', '-name', '*.aif', '!', '-name', 'broken*'],
                               check=True, capture_output=True, text=True).stdout.splitlines()
        assert sorted(record['path'] for record in records) == sorted(found)

        keywords = [[key] for key in INSTRUMENTS + MOODS] + list(itertools.product(INSTRUMENTS, MOODS))
        for filters in [{}, {'name': 'd'}, {'name': 'pack 3'}, {'key': 0}, {'key': 3}, {'scale': 1}, {'scale': 4},
                        {'signature': (3, 4)}, {'name': 'bass', 'key': 11, 'scale': 2, 'signature': (4, 4)}]:
            for name, neutral in {'name': '', 'key': -1, 'scale': 0, 'signature': (0, 0)}.items():
                value = filters.get(name, neutral)
                ask(f'{name} {value}' if name != 'signature' else 'signature %d/%d' % value)
            for keys in keywords:
                expected = sorted(record['path'] for record in records if passes(record, keys, filters))
                assert sorted(ask('find ' + ','.join(keys))) == expected, (keys, filters)
        program.stdin.close()


def main(loopindex, loopsearch, count='300'):
    with tempfile.TemporaryDirectory() as folder:
        check_format(loopindex, pathlib.Path(folder))
        check_crash(loopindex, pathlib.Path(folder))
        check_searches(loopsearch, pathlib.Path(folder), int(count))


main(*sys.argv[1:])
