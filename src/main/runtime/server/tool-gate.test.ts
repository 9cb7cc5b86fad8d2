/*
 * Tests the tool gate over its real loopback address, with records posted as the engine's plug-in
 * would post them. `openGate` starts a gate for each test, reads address and secret from the
 * variable that the gate sets for the engine, and returns a function that sends one record and
 * gives back the fields of the answer. The tests cover the size of pictures, the pages of a fax,
 * covered words on a rendered page, and the hint about files that repeat what became private.
 */
import { randomBytes } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import sharp from "sharp";
import { expect, it, onTestFinished } from "vitest";
import { TOOL_GATE_VARIABLE } from "../../../shared/engine-plugins/index.ts";
import { type PictureWord, textOfWords } from "../../../shared/picture-words/index.ts";
import { scanOf } from "../../../shared/testing/scans.ts";
import { fieldsOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { runCommand } from "../../../skill-scripts/base/testing/index.ts";
import { makePdf } from "../../../skill-scripts/office/pdf/make-pdf.ts";
import { renderDocument } from "../../../skill-scripts/office/render-document.ts";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { followPrivatePlaces } from "../../files/index.ts";
import { openToolGate } from "./tool-gate.ts";

async function openGate() {
  const gate = await openToolGate(() => {
    // Nobody is asked.
  });
  onTestFinished(() => gate.close());
  const { url, secret } = fieldsOf(parseJson(gate.env[TOOL_GATE_VARIABLE] ?? ""));
  return async (call: object) => {
    const response = await fetch(textOf(url), {
      method: "POST",
      headers: { authorization: `Bearer ${textOf(secret)}` },
      body: JSON.stringify(call),
    });
    return fieldsOf(await response.json().catch(() => null));
  };
}

it("makes a large scan smaller for the model, and tells it where it can't read that any more", async () => {
  dataFolderForTest();
  const ask = await openGate();
  const raw = { width: 2400, height: 2400, channels: 3 } as const;
  // Random pixels, stored without compression: 2400 × 2400 × 3 is over 17 million bytes, so this
  // also shows that the gate takes a call of that size.
  const scan = await sharp(randomBytes(2400 * 2400 * 3), { raw })
    .png({ compressionLevel: 0 })
    .toBuffer();
  const { picture, message } = await ask({ picture: `data:image/png;base64,${scan.toString("base64")}` });
  const sent = Buffer.from(textOf(picture).split(",")[1] ?? "", "base64");
  expect(await sharp(sent).metadata()).toMatchObject({ width: 2000, height: 2000 });
  expect(message).toBeUndefined();
  const long = sharp({ create: { width: 1080, height: 7000, channels: 3, background: "red" } });
  const poster = (await long.png().toBuffer()).toString("base64");
  // The height of 7000 shrinks to 2000, so the width becomes 1080 × 2000 / 7000, rounded 309. The
  // scan above shrank by far less and brought no message.
  expect((await ask({ picture: `data:image/png;base64,${poster}` })).message).toContain(
    "1080 × 7000 pixels large, and you see it at 309 × 2000",
  );
});

it("shows the model the first page of a fax as a picture that it takes, and tells it of the others", async () => {
  dataFolderForTest();
  const ask = await openGate();
  // The first page has 200 dots per inch across and 100 down, so its 500 lines stand for twice the
  // height: 1000 at an equal scale.
  const fax = scanOf([
    { width: 800, height: 500, across: 200, down: 100 },
    { width: 800, height: 1000 },
  ]);
  const { picture, message } = await ask({ picture: `data:image/tiff;base64,${fax.toString("base64")}` });
  const sent = Buffer.from(textOf(picture).split(",")[1] ?? "", "base64");
  expect(await sharp(sent).metadata()).toMatchObject({ format: "png", width: 800, height: 1000 });
  expect(message).toContain("has 2 pages");
});

it("covers on a page's picture whatever is named of its words, wherever they stand", async () => {
  const cwd = path.join(dataFolderForTest(), "pages");
  mkdirSync(cwd);
  writeFileSync(path.join(cwd, "a.md"), "Back gate opens with 2291.\n\nDeed safe: 55-20-91");
  await runCommand(makePdf, { cwd, args: ["a.md", "a.pdf"], env: process.env });
  const { stdout } = await runCommand(renderDocument, { cwd, args: ["a.pdf"], env: process.env });
  const [file = ""] = JSON.parse(stdout).images;
  const picture = `data:image/png;base64,${readFileSync(file, "base64")}`;
  const ask = await openGate();
  // The words come from the note that rendering left for this file, as nothing here asks for
  // recognition.
  const { words } = (await ask({ picture, file })) as { words: PictureWord[] };
  expect(textOfWords(words)).toContain("Back gate opens with 2291.\nDeed safe: 55-20-91");
  const shown = await ask({ picture, covers: words });
  const covered = Buffer.from(textOf(shown.picture).split(",")[1] ?? "", "base64");
  const darkest = async (image: Buffer | string) =>
    (await sharp(image).flatten().greyscale().stats()).channels[0]?.min ?? 0;
  expect(await darkest(file)).toBeLessThan(60);
  // The cover's grey is 176 of 255 and the text is darker than 60, so a value above 150 means that
  // no letter shows through.
  expect(await darkest(covered)).toBeGreaterThan(150);
  // Changed since, it may have other words in their places.
  expect(await ask({ picture: textOf(shown.picture), file })).not.toHaveProperty("words");
});

it("names many lists without what became private by their folder and columns, once", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  mkdirSync(path.join(folder, "Shops"), { recursive: true });
  const receipts = Array.from({ length: 8 }, (_, index) => [
    `AB1234567${index}`,
    `Customer ${index}`,
    "17.5",
  ]);
  const write = (name: string, rows: readonly (readonly string[])[]) =>
    writeFileSync(path.join(folder, name), rows.map((cells) => cells.join(",")).join("\n"));
  write("Receipts.csv", [["Receipt", "Customer", "Sum"], ...receipts]);
  for (const shop of [0, 1, 2, 3]) {
    // Two receipts for each shop: shop 3 takes the rows 6 and 7. The customer is dropped, so what
    // these lists share with the private one is receipt numbers and sums.
    const own = receipts.slice(2 * shop, 2 * shop + 2).map(([number = "", , sum = ""]) => [number, "4", sum]);
    write(`Shops/${shop}.csv`, [["Receipt", "Shop", "Sum"], ...own]);
  }
  // The folder is followed before the test lists anything in it as private, so that the entries
  // written later are new.
  await followPrivatePlaces(folder);
  const ask = await openGate();
  const list = async (...names: string[]) => {
    writeFileSync(path.join(folder, ".ignore"), ["# private", ...names].join("\n"));
    return textOf((await ask({ listedIn: folder, sessionId: "here" })).message);
  };
  expect(await list("Receipts.csv")).toMatch(
    /can still read them: Shops\/ \(4\) \(Receipt, Shop, Sum\)\. .*A copy made without that stays open/,
  );
  // The same conversation was told of these lists already, so one more private name brings no
  // second message.
  expect(await list("Receipts.csv", "Diary")).toBe("");
});
