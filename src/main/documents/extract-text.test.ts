/*
 * Each test writes a small script to a data folder, and the readers start it as a real child
 * process where the extractor would run. The script prints one line of JSON, chosen by its
 * arguments, its environment or a marker file left by an earlier run. This way time limits,
 * aborts, second looks and kept answers are checked without parsing a document.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { findUnseen, readEveryPart, readFileContents } from "./index.ts";

vi.mock("../config/bundles.ts", async (original) => ({
  ...(await original<object>()),
  extractorScriptPath: () => path.join(process.env.TOVIX_USER_DATA_DIR ?? "", "extract.cjs"),
}));

test("a scan, also in an archive, is read to its end unless somebody waits, and then as far as it was read by then", async () => {
  const folder = dataFolderForTest();
  // The variable is set only when no signal is given, so it picks the short answer. For "endless"
  // the interval keeps the process alive without an answer until it is killed.
  const script = `
    const isShort = Boolean(process.env.TOVIX_READ_UNTIL);
    const read = isShort ? { text: "Page 1", unread: "pages 2-9" } : { text: "Pages 1 to 9" };
    const packed = [{ name: "lease.pdf", found: { text: read.text, isUnread: isShort } }];
    if (!isShort && process.argv.at(-1).includes("endless")) setInterval(() => undefined, 1000);
    else if (process.argv[2] === "--packed") console.log(JSON.stringify({ ok: true, text: JSON.stringify(packed) }));
    else console.log(JSON.stringify({ ok: true, ...read }));`;
  writeFileSync(path.join(folder, "extract.cjs"), script);
  const [scan, endless] = ["lease.pdf", "endless.pdf"].map((name) => {
    // An empty file would be refused before the script starts.
    writeFileSync(path.join(folder, name), "%PDF-1.7");
    return path.join(folder, name);
  }) as [string, string];
  const inPart = { text: "Page 1", isUnread: true };
  expect(await readEveryPart(scan, 4000)).toEqual(inPart);
  // A signal that never aborts replaces the time limit, so the script reads all nine pages.
  expect(await readEveryPart(scan, 4000, new AbortController().signal)).toMatchObject({
    text: "Pages 1 to 9",
  });
  const archive = path.join(folder, "leases.zip");
  writeFileSync(archive, "PK\x03\x04");
  const packed = (text: string) => ({
    text: `## In the archive: lease.pdf\n\n${text}`,
    packed: ["lease.pdf"],
  });
  expect(await readEveryPart(archive, 4000)).toEqual({ ...packed("Page 1"), isUnread: true });
  expect(await readEveryPart(archive, 4000, new AbortController().signal)).toEqual({
    ...packed("Pages 1 to 9"),
    isUnread: false,
  });
  const due = new AbortController();
  const read = readEveryPart(endless, 4000, due.signal);
  // This comes while the file's size is still being looked up, so the script starts with a signal
  // that has already aborted and is ended at once. The file is then read again without a signal,
  // which gives page 1.
  due.abort();
  expect(await read).toEqual(inPart);
});

test("the model is told what the card has said of a file, also when reading it again would take too long", async () => {
  const folder = dataFolderForTest();
  // A second run on the same file never answers, so the findings below can only come from what the
  // first look kept.
  const script = `
    const { existsSync, writeFileSync } = require("node:fs");
    const mark = process.argv[3] + ".read";
    if (existsSync(mark)) setInterval(() => undefined, 1000);
    else console.log(JSON.stringify({ ok: true, text: '{"hiddenRows":3}' }));
    writeFileSync(mark, "");`;
  writeFileSync(path.join(folder, "extract.cjs"), script);
  const files = ["a.xlsx", "b.xlsx"].map((name) => path.join(folder, name));
  for (const file of files) {
    writeFileSync(file, "rows");
    await readFileContents(file);
  }
  const unseen = [{ code: "FILE_HIDDEN_ROWS" }];
  expect(await findUnseen(files, "")).toMatchObject([
    { name: "a.xlsx", unseen },
    { name: "b.xlsx", unseen },
  ]);
});

test("an archive is read once more where there was no time for all its files, unless somebody waits", async () => {
  const folder = dataFolderForTest();
  const script = `
    const { existsSync, writeFileSync } = require("node:fs");
    const mark = process.argv[3] + ".read";
    const packed = [{ name: "marks.pdf", contents: existsSync(mark) ? { pages: 2 } : { isUnread: true } }];
    writeFileSync(mark, "");
    console.log(JSON.stringify({ ok: true, text: JSON.stringify({ packed }) }));`;
  writeFileSync(path.join(folder, "extract.cjs"), script);
  const [class5, year] = ["class 5.zip", "year.zip"].map((name) => {
    writeFileSync(path.join(folder, name), "PK");
    return path.join(folder, name);
  }) as [string, string];
  const look = async (file: string, signal?: AbortSignal) =>
    (await readFileContents(file, signal))?.packed?.[0]?.contents;
  expect(await look(class5)).toEqual({ pages: 2 });
  // A partial answer given under a signal is not kept, so the next call runs the script again and
  // finds the marker.
  expect(await look(year, new AbortController().signal)).toEqual({ isUnread: true });
  expect(await look(year)).toEqual({ pages: 2 });
});
