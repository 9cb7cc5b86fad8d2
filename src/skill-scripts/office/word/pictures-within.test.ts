/*
 * Checks how pictures inside table cells are exchanged, added, dropped or refused, by running the
 * real commands on Word files. Each test gets a folder of its own from `desk`, which builds
 * `t.docx` from the form. A change is written to `o.docx`, and `shown` reads that file back as one
 * string of words and picture widths. So a test expects `OLD` with one piece replaced, which also
 * proves that the rest of the document stayed as it was.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { linksOf, targetOf } from "../package-links.ts";
import { replaceText } from "../templates/replace-text.ts";
import { makeWordDocument } from "./make-document.ts";

/** Each is known by its width. */
const PICTURES = { "a.png": 30, "b.png": 31, "c.png": 32, "n.png": 33 };

/**
 * The first row has three pictures in one cell, the second has one between the words of each cell,
 * and the last has none.
 */
const FORM = `# Form

| Works<br>(three) | ![](a.png) ![](b.png) ![](c.png)<br>Deer, market |
|---|---|
| 1. Which shape?<br>![](a.png)<br>Answer: .... | 2. Which shape?<br>![](b.png)<br>Answer: .... |
| Plan | Paint |`;

async function desk() {
  const cwd = scratchFolder();
  const write = (name: string, content: string | Uint8Array) => writeFileSync(path.join(cwd, name), content);
  for (const [name, width] of Object.entries(PICTURES))
    write(
      name,
      await sharp({ create: { width, height: 40, channels: 3, background: "red" } })
        .png()
        .toBuffer(),
    );
  // The line is split at each space, so no single argument may hold one. Refusals are parsed as
  // well, so they have to come as JSON on stdout.
  const run = async (command: typeof replaceText, line: string) =>
    JSON.parse((await runCommand(command, { cwd, args: line.split(" ") })).stdout);
  write("t.md", FORM);
  await run(makeWordDocument, "t.md t.docx");
  return {
    async exchange(head: string, text: string) {
      write("n.md", `---\n${head}\n---\n${text}`);
      return run(makeWordDocument, "n.md o.docx --template t.docx");
    },
    async change(changes: Record<string, string>, line = "t.docx o.docx") {
      write("c.json", JSON.stringify(changes));
      // Only the first space is replaced, which puts the changes between input and output: "t.docx
      // k.docx --track Ann" becomes "t.docx c.json k.docx --track Ann".
      return run(replaceText, line.replace(" ", " c.json "));
    },
    /** All words and the widths of the pictures among them, in their order. */
    async shown(name = "o.docx") {
      const file = await OfficePackage.open(readFileSync(path.join(cwd, name)), name);
      const links = elementsIn(await linksOf(file, "word/document.xml"), "Relationship");
      const shown: (string | undefined)[] = [];
      for (const one of elementsIn(await file.part("word/document.xml"), "*")) {
        // A picture names its file only by the id of a relationship. The width is measured in the
        // stored file, so the size at which the page draws it plays no part.
        const link = links.find((each) => each.getAttribute("Id") === one.getAttribute("r:embed"));
        const target = one.localName === "blip" && link && targetOf("word/document.xml", link);
        if (target) shown.push(`#${(await sharp(await file.bytes(target)).metadata()).width}`);
        else if (one.localName === "t") shown.push(one.textContent?.trim());
      }
      return shown.filter(Boolean).join(" ");
    },
  };
}

const OLD =
  "Form Works (three) #30 #31 #32 Deer, market 1. Which shape? #30 Answer: .... 2. Which shape? #31 Answer: .... Plan Paint";

// Width 33 is not in the form, so "#33" can only be the new picture. In the second case `[No
// picture]` also takes #32 away, which leaves "#33 Deer" of "#31 #32 Deer".
test.each([
  ["after: Works (three)\nbefore: Deer", "[Picture] [Picture] ![](n.png)", "#32 Deer", "#33 Deer"],
  ["before: Deer, market", "[Picture] ![](n.png) [No picture]", "#31 #32 Deer", "#33 Deer"],
  ['after: 2. Which shape?\nbefore: "Answer: ...."', "![](n.png)", "#31 Answer", "#33 Answer"],
  ["after: 2. Which shape?", "![](n.png)", "#31 Answer", "#33 Answer"],
])("a picture between the words of a cell is exchanged in its place: %j", async (head, text, old, fresh) => {
  const { exchange, shown } = await desk();
  expect(await exchange(head, text)).toMatchObject({ ok: true });
  expect(await shown()).toBe(OLD.replace(old, fresh));
});

test("where a cell has no such place, nothing outside the table is touched, and the way that is named works", async () => {
  const { exchange, change, shown } = await desk();
  expect(await exchange("before: Deer", "![](n.png)")).toMatchObject({ error: "OTHER_PICTURES_THERE" });
  // Neither place has a picture to exchange. The refusal has to name the other command, which is
  // then used below.
  for (const head of ["before: Plan", "after: Works\nbefore: Plan"]) {
    const { ok, message } = await exchange(head, "![](n.png)");
    expect([ok, message]).toEqual([
      false,
      expect.stringMatching(/replace_text\.cjs.*whole row.*!\[\]\(new\.png\)/),
    ]);
  }
  await change({ "| Plan | Paint |": "| Plan | Paint<br>![](n.png) |" });
  expect(await shown()).toBe(`${OLD} #33`);
});

const ROW = "| Works (three) | [Picture] [Picture] [Picture] Deer, market |";

// A mark without a number stands for the picture at its own place: in the second case the third
// mark keeps #32. In the last case Picture 2 is not mentioned, so #31 goes.
test.each([
  ["[Picture 1] [Picture 2] ![](n.png) Deer, rain", "#32 Deer, market", "#33 Deer, rain"],
  ["[Picture] ![](n.png) [Picture] Deer, market", "#31 #32 Deer", "#33 #32 Deer"],
  ["[Picture 1] [Picture 3] Deer, market", "#31 #32 Deer", "#32 Deer"],
])("the row of a table says what becomes of each of its pictures: %s", async (wording, old, fresh) => {
  const { change, shown } = await desk();
  const changes = { [ROW]: `| Works (three) | ${wording} |` };
  expect(await change(changes)).toMatchObject({ ok: true });
  expect(await shown()).toBe(OLD.replace(old, fresh));
  // The same change once more, but tracked and into `k.docx`. Accepting must give what the direct
  // change gave, and rejecting must bring back every old picture.
  await change(changes, "t.docx k.docx --track Ann");
  for (const [decision, expected] of [
    ["--accept", OLD.replace(old, fresh)],
    ["--reject", OLD],
  ]) {
    // No new changes, only the decision on those of Ann. Each round starts from `k.docx` and
    // overwrites `o.docx`, so the first decision can't affect the second.
    await change({}, `k.docx o.docx ${decision} Ann`);
    expect(await shown()).toBe(expected);
  }
});

test("pictures of a row that would change places are refused, with what can be written for each", async () => {
  const { change } = await desk();
  const answer = await change({
    [ROW]: "| Works (three) | [Picture 2] [Picture 1] [Picture 3] Deer, market |",
  });
  expect(answer).toMatchObject({
    error: "PICTURE_IN_ROW",
    message: expect.stringContaining('"![](new.png)"'),
  });
});
