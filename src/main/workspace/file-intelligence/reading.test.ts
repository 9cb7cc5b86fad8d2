/*
 * Runs the reading functions from `index.ts` on small and large files written to fixture
 * workspaces. It begins with what `inspectPath` says of kind, line count and image size, goes on
 * to the entries and lines that `samplePath` picks, and ends with the exact ranges, character sets
 * and refusals of `extractPath`. Results are matched in part, so a field that a case does not name
 * may hold anything.
 */
import { symlinkSync } from "node:fs";
import { expect, test } from "vitest";
import { aWorkspace, numberedLines } from "../folder-fixture.ts";
import { extractPath, inspectPath, samplePath } from "./index.ts";

const MIB = 1024 * 1024;
/**
 * Latin-1 turns each character up to \xff into one byte, so "\x89PNG" starts with the single byte
 * 0x89. UTF-8 would make two of it and spoil the signature.
 */
const bytes = (text: string) => Buffer.from(text, "latin1");
/**
 * 130 bytes in UTF-8, so 20,000 such lines pass 2.6 million bytes, well over `MIB`, while 1000
 * stay far below it.
 */
const CHINESE = " 合同条款".repeat(10);

// Name and bytes decide together: PK\x03\x04 is a document as .docx but an archive as .txt, and
// "PK,name" stays text. A JPEG stores height before width, so \0\x02\0\x03 means 3 by 2.
test.each([
  ["table.csv", "PK,name\n1,a\n", { kind: "text", lineCount: 2, estimated: false }],
  ["notes", "plain words", { kind: "text", extension: "", lineCount: 1 }],
  ["empty.txt", "", { kind: "text", lineCount: 0, estimated: false }],
  ["dump.log", "a\0b", { kind: "binary", recommendedActions: ["sample-metadata"] }],
  ["letter.docx", "PK\x03\x04", { kind: "document", indexPolicy: "paragraph-index" }],
  ["saved.eml", "MIME-Version: 1.0\n\nU2Now7ZuZW4=\n", { kind: "document", indexPolicy: "paragraph-index" }],
  ["letter.rtf", "{\\rtf1 R\\'e4umung}", { kind: "document" }],
  ["broken.txt", "PK\x03\x04", { kind: "archive", archiveListError: "ARCHIVE_LIST_FAILED" }],
  ["a.png", "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\x03\0\0\0\x02", { image: { width: 3, height: 2 } }],
  ["a.jpg", "\xff\xd8\xff\xe0\0\x02\xff\xc0\0\x11\x08\0\x02\0\x03\0\0", { image: { width: 3, height: 2 } }],
])("%s is known by its name and its first bytes", async (name, content, expected) => {
  const path = aWorkspace().write(name, bytes(content));
  expect(await inspectPath({ path })).toMatchObject({ ok: true, coverage: "metadata", ...expected });
});

test("a folder's listing says whether it is whole", async () => {
  const { root, at, write } = aWorkspace();
  for (let number = 1; number < 80; number += 1) write(`${number}.md`, "x");
  // A link without a target still counts: 79 files and this one make 80, the most listed here as
  // "full". One more turns the coverage to "sampled".
  symlinkSync(at("nowhere"), at("broken"));
  expect(await samplePath({ path: root })).toMatchObject({
    coverage: "full",
    entryCount: 80,
    entries: expect.arrayContaining([{ name: "broken", kind: "unknown" }]),
  });
  write("one more", "");
  expect(await inspectPath({ path: root })).toMatchObject({ coverage: "sampled", entryCount: 81 });

  const small = aWorkspace();
  small.write("Makefile", "all:");
  expect(await inspectPath({ path: small.root })).toMatchObject({
    entries: [{ name: "Makefile", kind: "text" }],
  });
});

// A sample has 40 lines here. The middle of 1000 leaves 480 on either side, hence 481 to 520.
// `closeTo` with -3 lets an estimated total be off by less than 500.
test.each([
  ["head", 1000, { rangeStart: 1, rangeEnd: 40, totalLines: 1000 }],
  ["middle", 1000, { rangeStart: 481, rangeEnd: 520 }],
  ["tail", 10, { rangeStart: 1, rangeEnd: 10 }],
  ["tail", 20_000, { rangeStart: 19_961, rangeEnd: 20_000, totalLines: 20_000 }],
  ["head", 20_000, { rangeStart: 1, estimated: true, totalLines: expect.closeTo(20_000, -3) }],
] as const)("the %s of %i lines", async (strategy, count, expected) => {
  const path = aWorkspace().write("big.log", numberedLines(count, CHINESE));
  const text = expect.stringMatching(new RegExp(`^line ${expected.rangeStart} `));
  expect(await samplePath({ path, strategy })).toMatchObject({ coverage: "sampled", text, ...expected });
});

test.each([
  ["a\r\nb\r\nc", 2, 9, { text: "b\nc", rangeEnd: 3, totalLines: 3 }],
  ["a\n\n\nd\n", 2, 3, { text: "\n", rangeEnd: 3, totalLines: 4 }],
  ["a\nb\n", 7, 9, { text: "", rangeEnd: 7, totalLines: 2 }],
  ["a\nb\n", 2, 1, { text: "b", rangeEnd: 2 }],
  ["", 1, 5, { text: "", rangeEnd: 1, totalLines: 1 }],
])("of %j lines %i to %i", async (content, start, end, expected) => {
  const path = aWorkspace().write("small.txt", content);
  expect(await extractPath({ path, range: { start, end } })).toMatchObject({
    coverage: "partial",
    ...expected,
  });
});

test.each(["utf16le", "big-endian"])(
  "a text in UTF-16 (%s) is read like any other, line by line",
  async (order) => {
    const little = Buffer.from(`\ufeff${numberedLines(300, "上海")}`, "utf16le");
    // `swap16` turns the byte order mark around along with the text, so the mark still tells the
    // order.
    const path = aWorkspace().write("Unicode text.txt", order === "utf16le" ? little : little.swap16());
    expect(await inspectPath({ path })).toMatchObject({ kind: "text", lineCount: 300 });
    expect(await extractPath({ path, range: { start: 299, end: 300 } })).toMatchObject({
      text: numberedLines(300, "上海").split("\n").slice(298, 300).join("\n"),
      totalLines: 300,
    });
  },
);

test("a large file is read by range only, with its characters whole, and no range gives more than 1 MiB", async () => {
  const { write } = aWorkspace();
  const content = numberedLines(20_000, CHINESE);
  const lines = content.split("\n");
  const path = write("big.log", content);
  const read = (start: number, end: number) => extractPath({ path, range: { start, end } });
  expect(await extractPath({ path })).toMatchObject({ error: "RANGE_REQUIRED", coverage: "failed" });
  expect(await read(1200, 5000)).toMatchObject({
    text: lines.slice(1199, 5000).join("\n"),
    totalLinesSeen: 5000,
  });
  // Past the end of a large file `rangeEnd` is its last line, whereas the small file above answers
  // with the start asked for.
  expect(await read(30_000, 30_001)).toMatchObject({ text: "", rangeEnd: 20_000 });

  const cut = await read(1, 1e9);
  if (!cut.ok) throw new Error(cut.error);
  expect(cut).toMatchObject({ truncated: true, text: lines.slice(0, cut.rangeEnd).join("\n") });
  expect(Buffer.byteLength(cut.text)).toBeLessThanOrEqual(MIB);

  // Each character takes three bytes, so 349,525 of them fill 1,048,575 bytes. The one byte left
  // must not hold a piece of the next.
  const endless = await extractPath({
    path: write("line.json", "条".repeat(MIB)),
    range: { start: 1, end: 1 },
  });
  expect(endless).toMatchObject({ truncated: true, rangeEnd: 1, text: "条".repeat(Math.floor(MIB / 3)) });
});

test("a table that Windows saved is read and searched in its own characters, and a damaged log stays readable", async () => {
  // The table's bytes are not valid UTF-8 and need another character set. In the log a single 0xff
  // is wrong, which must cost one replacement character and not the reading of the rest.
  const { at } = aWorkspace({
    "export.csv": Buffer.from("c3fbb3c62ccafdc1bf0ab2e8d2b62c33300a", "hex"),
    "app.log": Buffer.concat([
      Buffer.from("温度正常，压力正常\n"),
      Buffer.from([0xff]),
      Buffer.from("完成\n"),
    ]),
  });
  expect(await extractPath({ path: at("export.csv") })).toMatchObject({ text: "名称,数量\n茶叶,30\n" });
  expect(await samplePath({ path: at("export.csv"), strategy: "tail", lines: 1 })).toMatchObject({
    text: "茶叶,30",
  });
  expect(await extractPath({ path: at("app.log") })).toMatchObject({
    text: "温度正常，压力正常\n\ufffd完成\n",
  });
});

test("what is no text is refused with a code", async () => {
  // The zero byte comes after 300,000 plain ones, so a look at the beginning alone would take this
  // for text.
  const { root, at } = aWorkspace({ "a.pdf": "%PDF", "late.txt": `${"x".repeat(300_000)}\0` });
  const paths = ["", at("missing"), root, at("a.pdf"), at("late.txt")];
  expect(await Promise.all(paths.map((path) => extractPath({ path })))).toMatchObject([
    { error: "PATH_REQUIRED" },
    { error: "PATH_UNAVAILABLE" },
    { error: "RANGE_REQUIRED", kind: "directory" },
    { error: "UNSUPPORTED_BINARY", kind: "pdf" },
    { error: "UNSUPPORTED_BINARY", kind: "binary" },
  ]);
});
