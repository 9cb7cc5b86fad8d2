import { isUtf8 } from "node:buffer";
import { open } from "node:fs/promises";

/** At the end of an archive, with a comment of any length behind it. */
const END = { mark: Buffer.from("PK\x05\x06"), length: 22, longestComment: 0xffff };
const ENTRY = { mark: Buffer.from("PK\x01\x02"), length: 46 };
/** The upper half of an entry's flags, which stand in the list at the end and before its content. */
const FLAGS = { inList: 9, beforeContent: 7 };
const IS_UTF8 = 0x08;
/** An archive that says no more there keeps its places in another form. */
const ELSEWHERE = 0xffffffff;

const isAscii = (name: Buffer) => name.every((byte) => byte < 0x80);

/** Says in a zip file which of its names are UTF-8, where it lacks that. Nothing else changes. */
export async function markZipNames(file: string): Promise<void> {
  const archive = await open(file, "r+");
  try {
    const { size } = await archive.stat();
    const read = async (from: number, length: number) =>
      (await archive.read(Buffer.alloc(length), 0, length, from)).buffer;
    const tailLength = Math.min(size, END.length + END.longestComment);
    const tail = await read(size - tailLength, tailLength);
    const end = tail.lastIndexOf(END.mark);
    if (end < 0 || end + END.length > tail.length) return;
    const [length, start] = [tail.readUInt32LE(end + 12), tail.readUInt32LE(end + 16)];
    if (start + length > size) return;
    const list = await read(start, length);
    for (let at = 0; list.subarray(at, at + 4).equals(ENTRY.mark); ) {
      const nameEnd = at + ENTRY.length + list.readUInt16LE(at + 28);
      const name = list.subarray(at + ENTRY.length, nameEnd);
      const flags = list.readUInt8(at + FLAGS.inList);
      const content = list.readUInt32LE(at + 42);
      if (!(flags & IS_UTF8) && !isAscii(name) && isUtf8(name) && content !== ELSEWHERE) {
        const marked = Buffer.of(flags | IS_UTF8);
        await archive.write(marked, 0, 1, content + FLAGS.beforeContent);
        await archive.write(marked, 0, 1, start + at + FLAGS.inList);
      }
      at = nameEnd + list.readUInt16LE(at + 30) + list.readUInt16LE(at + 32);
    }
  } finally {
    await archive.close();
  }
}
