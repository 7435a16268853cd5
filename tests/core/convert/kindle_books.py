"""kindle_books.py PICTURE: writes old.mobi and new.azw3, two small books for Kindle readers.

Shares nothing with the program, so that no misreading of these formats can agree with itself."""
import struct
import sys

NONE = 0xFFFFFFFF


def numbers(*values):
    return b"".join(struct.pack(">I", value) for value in values)


def variable(value):
    groups = [value & 0x7F | 0x80]
    while value := value >> 7:
        groups.insert(0, value & 0x7F)
    return bytes(groups)


def base32(value, width):
    digits = ""
    while value or len(digits) < width:
        digits = "0123456789ABCDEFGHIJKLMNOPQRSTUV"[value % 32] + digits
        value //= 32
    return digits


def compress(text):
    packed, at = b"", 0
    while at < len(text):
        for length in range(min(10, len(text) - at), 2, -1):
            before = text.rfind(text[at:at + length], max(0, at - 2047), at)
            if before >= 0:
                break
        else:
            before = -1
        if before >= 0:
            packed += struct.pack(">H", 0x8000 | (at - before) << 3 | length - 3)
            at += length
        elif text[at] == 0x20 and at + 1 < len(text) and 0x40 <= text[at + 1] < 0x80:
            packed += bytes([text[at + 1] ^ 0x80])
            at += 2
        elif text[at] == 0 or 9 <= text[at] < 0x80:
            packed += text[at:at + 1]
            at += 1
        else:
            packed += b"\1" + text[at:at + 1]
            at += 1
    return packed


def text_records(text, flags):
    records = []
    for start in range(0, len(text), 4096):
        record = compress(text[start:start + 4096])
        if flags & 1:
            rest = b""
            while start + 4096 + len(rest) < len(text) and text[start + 4096 + len(rest)] & 0xC0 == 0x80:
                rest += text[start + 4096 + len(rest):][:1]
            record += rest + bytes([len(rest)])
        for entry in range(1, 16):
            if flags >> entry & 1:
                record += b"\5" * entry + bytes([0x80 | entry + 1])  # any bytes, then their number and its own
        records.append(record)
    return records


def index(tags, entries, strings=()):
    """Tags as (number, values, mask); entries as (label, control byte, values)."""
    def record(kind, body, offsets, fields):
        body = body.ljust(-(-len(body) // 4) * 4, b"\0")
        head = bytearray(192)
        head[0:12] = b"INDX" + numbers(192, kind)
        for at, value in {20: 192 + len(body), 28: 65001, 32: NONE, **fields}.items():
            head[at:at + 4] = numbers(value)
        return bytes(head) + body + b"IDXT" + b"".join(struct.pack(">H", offset) for offset in offsets)

    keys, pool = {}, b""
    for string in strings:
        keys[string] = len(pool)
        pool += variable(len(string)) + string
    body, offsets = b"", []
    for label, control, values in entries:
        offsets.append(192 + len(body))
        values = [keys.get(value, value) for value in values]
        body += bytes([len(label)]) + label + bytes([control]) + b"".join(map(variable, values))
    definitions = b"".join(bytes([*tag, 0]) for tag in tags) + b"\0\0\0\1"
    tag_section = b"TAGX" + numbers(12 + len(definitions), 1) + definitions
    last = entries[-1][0]
    head = record(0, tag_section + bytes([len(last)]) + last + struct.pack(">H", len(entries)),
                  [192 + len(tag_section)], {24: 1, 36: len(entries), 52: 1 if pool else 0})
    return [head, record(1, body, offsets, {24: len(entries)})] + ([pool + b"\0\0"] if pool else [])


def header(length, fields, exth, name):
    record = bytearray(b"\xFF" * (16 + length))
    for at, value in {0: 2 << 16, 12: 0, 20: length, 24: 2, 84: 0, 88: len(name), 128: 0x40, **fields}.items():
        record[at:at + 4] = numbers(value)
    record[16:20] = b"MOBI"
    block = b"".join(numbers(kind, 8 + len(data)) + data for kind, data in exth)
    record += b"EXTH" + numbers(12 + len(block), len(exth)) + block + b"\0" * (4 - len(block) % 4)
    record[84:88] = numbers(len(record))
    return bytes(record) + name + b"\0\0"


def write(file, name, records):
    records += [b"FLIS\0\0\0\x08", b"FCIS\0\0\0\x14", b"\xE9\x8E\r\n"]
    head = name.ljust(32, b"\0") + bytes(28) + b"BOOKMOBI" + struct.pack(">IIH", 2 * len(records), 0, len(records))
    at = len(head) + 8 * len(records) + 2
    for number, record in enumerate(records):
        head += numbers(at, 2 * number)
        at += len(record)
    with open(file, "wb") as out:
        out.write(head + b"\0\0" + b"".join(records))


FILLING = "".join(f"<p>Line {i} — “naïve” words, é and ü.</p>" for i in range(200))


def old_book(picture):
    first = ("<html><head><guide></guide></head><body><h1>One</h1><p>Go to <a filepos=%010d>the second</a>.</p>"
             '<img recindex="00001">')
    second = "<mbp:pagebreak/><h1>Two</h1><p>The end</body></html>"
    front = (first % 0 + FILLING).encode("cp1252")
    target = len(front) + len("<mbp:pagebreak/>")
    text = (first % target + FILLING + second).encode("cp1252")
    pages = text_records(text, 6)
    contents = index([(1, 1, 1), (2, 1, 2), (3, 1, 4), (4, 1, 8)],
                     [(b"000", 15, [text.index(b"<h1>"), 9, b"One \x96 first", 0]), (b"001", 15, [target, 9, b"Two", 0])],
                     [b"One \x96 first", b"Two"])
    images = 1 + len(pages) + len(contents)
    exth = [(100, b"Ann Lee; Bo Chen"), (104, b"978-0-306-40615-7"), (105, b"Sea;Ships"), (201, numbers(0)),
            (503, b"The Old \x93Way\x94"), (524, b"en")]
    fields = {4: len(text), 8: len(pages) << 16 | 4096, 28: 1252, 36: 6, 108: images, 240: 6, 244: 1 + len(pages)}
    write("old.mobi", b"The_Old_Way", [header(232, fields, exth, b"The Old Way")] + pages + contents + [picture])


def new_book(picture):
    link = "kindle:pos:fid:" + base32(2, 4) + ":off:" + base32(len("<p>Before</p>"), 10)
    skeleton = ('<html xmlns="http://www.w3.org/1999/xhtml"><head><title>x</title><link rel="stylesheet" type="text/css"'
                ' href="kindle:flow:0001?mime=text/css"/></head><body aid="%d">', "</body></html>")
    # Two fragments go into the first page and one into the second.
    pages = [[f'<h1>One</h1><p>Go to <a href="{link}">the second</a>.</p>',
              '<img src="kindle:embed:0001?mime=image/jpeg" alt=""/>' + FILLING],
             ["<p>Before</p><h1>Two</h1><p>The end</p>"]]
    text, skeletons, fragments, places = b"", [], [], []
    for number, page in enumerate(pages):
        start, front, end = len(text), skeleton[0] % number, skeleton[1]
        text += (front + end).encode()
        skeletons.append((b"SKEL%010d" % number, 0b1010, [len(page)] * 2 + [start, len(front + end)] * 2))
        place = start + len(front)
        for piece in page:
            piece = piece.encode()
            selector = b"P-//*[@aid='%d']" % number
            fragments.append((b"%010d" % place, 15, [selector, number, len(fragments), 0, len(piece)]))
            places.append(place)
            place += len(piece)
            text += piece
    css = b"h1 { color: red }"
    pages = text_records(text + css, 3)
    fragment_table = index([(2, 1, 1), (3, 1, 2), (4, 1, 4), (6, 2, 8)], fragments,
                           [b"P-//*[@aid='0']", b"P-//*[@aid='1']"])
    skeleton_table = index([(1, 1, 3), (6, 2, 12)], skeletons)  # each value stands there twice
    titles = ["Öne".encode(), b"Two"]
    tags = [(1, 1, 1), (2, 1, 2), (3, 1, 4), (4, 1, 8), (6, 2, 16), (21, 1, 32), (22, 1, 64), (23, 1, 128)]
    contents = index(tags, [(b"000", 0b11011111, [places[0], 9, titles[0], 0, 0, 0, 1, 1]),
                            (b"001", 0b00111111, [places[2] + 13, 9, titles[1], 1, 2, 13, 0])], titles)
    after = 1 + len(pages)
    tables = [after, after + len(fragment_table), after + len(fragment_table) + len(skeleton_table)]
    images = tables[2] + len(contents)
    exth = [(100, "Zoë Ann".encode()), (100, b"Bo Chen"), (113, b"B00TEST123"), (201, numbers(0)), (501, b"EBOK"),
            (503, "The New — Way".encode()), (524, b"de")]
    fields = {4: len(text + css), 8: len(pages) << 16 | 4096, 28: 65001, 36: 8, 108: images, 192: images + 1, 196: 2,
              240: 3, 244: tables[2], 248: tables[0], 252: tables[1]}
    flows = b"FDST" + numbers(12, 2, 0, len(text), len(text), len(text + css))
    write("new.azw3", b"The_New_Way", [header(264, fields, exth, b"The New Way")] + pages + fragment_table +
          skeleton_table + contents + [picture, flows])


with open(sys.argv[1], "rb") as file:
    PICTURE = file.read()
old_book(PICTURE)
new_book(PICTURE)
