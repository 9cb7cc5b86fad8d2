/*
 * Runs the commands that replace text, fill places and add comments on small Word documents built
 * for each case, then checks the printed JSON answer and often the text of the written file. Most
 * cases go through `desk`, which stores the lines as paragraphs and hands back a function that
 * runs one command on them. The case about protected blanks and font signs builds its own runs,
 * because plain lines cannot express them. Many inputs differ from the searched words in storage
 * alone: split accents, soft hyphens, special blanks or a cut between runs. Expected texts
 * therefore tell apart letters that look the same on screen.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, NoBreakHyphen, Packer, Paragraph, SymbolRun, TextRun } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import type { officeCommand } from "../office-call.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { commentDocument } from "../word/comments.ts";
import { fillTemplate } from "./fill-template.ts";
import { nearest, paragraphsIn, textOfParagraph } from "./paragraphs.ts";
import { replaceText } from "./replace-text.ts";

/** "¦" cuts a line into runs. */
async function desk(lines: readonly string[]) {
  // The returned function keeps using this folder. `a.docx` is written once and is the source of
  // each call, so calls on one desk do not build on each other; a second pass over a result needs
  // a new desk.
  const cwd = scratchFolder();
  const children = lines.map(
    (line) => new Paragraph({ children: line.split("¦").map((text) => new TextRun(text)) }),
  );
  writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  return async (command: ReturnType<typeof officeCommand>, data: unknown, ...options: string[]) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(data));
    const { stdout } = await runCommand(command, { cwd, args: ["a.docx", "c.json", "b.docx", ...options] });
    const answer = JSON.parse(stdout);
    // After a refusal `b.docx` may be absent or left from an earlier call on this desk, so it is
    // not read.
    if (answer.ok === false || answer.error) return { answer, text: [] };
    const file = await OfficePackage.open(readFileSync(path.join(cwd, "b.docx")), "b.docx");
    // `textOfParagraph` joins the `t` elements outside of deletions. Tracked runs can thus share
    // their expected text with plain ones, while tabs and line breaks do not show up in it.
    return { answer, text: paragraphsIn(await file.part("word/document.xml")).map(textOfParagraph) };
  };
}

/**
 * Splits letters from their accents: "Túñez" grows from 5 characters to 7, though it reads the
 * same.
 */
const apart = (text: string) => text.normalize("NFD");

test.each([
  ["accents as signs of their own", `${apart("Túñez")} signs. ${apart("Señor Tú¦ñez")} pays.`, "Túñez"],
  ["a soft hyphen", "Outei\u00adral signs. Señor Outei¦\u00adral pays.", "Outeiral"],
  ["joined letters", "Ste\ufb03 signs. Señor Ste\ufb03 pays.", "Steffi"],
  [
    "other blanks and hyphens",
    "Ana\u2009Rey\u2010Gil signs. Señor Ana\u00a0Rey\u2011Gil pays.",
    "Ana Rey-Gil",
  ],
  ["accents in the phrase alone", "Túñez signs. Señor Túñez pays.", apart("Túñez")],
])("a name that reads the same is found, and the rest stays as it is stored: %s", async (_, line, name) => {
  // No change names these words, so their split accent and soft hyphen must survive. They stand
  // once behind the replaced names and once in a paragraph of their own, which no change touches.
  const beside = `${apart("Avería")} co\u00adche`;
  const run = await desk([`${line} ${beside}.`, beside]);
  for (const options of [[], ["--everywhere"], ["--track", "Bo"]]) {
    const { answer, text } = await run(replaceText, { [name]: "XXX" }, ...options);
    expect(answer).toMatchObject({ ok: true });
    expect(answer).not.toHaveProperty("stillIn");
    // Normalized, since "Señor" is stored with a split accent in one case and joined in the
    // others.
    expect(text[0]?.normalize()).toContain("XXX signs. Señor XXX pays. ");
    // Compared without normalizing, so a rewritten accent would fail here. The slice takes one
    // character more than `beside` for the full stop of the first line; the second line is shorter
    // than that and comes back whole.
    expect(text.map((one) => one.slice(-beside.length - 1))).toEqual([`${beside}.`, beside]);
  }
});

test("part of a name that is taken out is told, and a comment finds its words, however they are stored", async () => {
  // The full name stands in the first line alone. The second has just its last part, split by a
  // soft hyphen, which the answer must report in square brackets.
  const run = await desk([`Ana ${apart("Túñez")} signs.`, `Then ${apart("Tú")}\u00ad${apart("ñez")} pays.`]);
  const { answer } = await run(replaceText, { "Ana Túñez": "XXX" });
  expect(answer.stillIn).toEqual({ text: [expect.stringMatching(/^Then \[.*\] pays\.$/)] });
  // Starts again from the unchanged `a.docx`. The words to comment on are typed with joined
  // accents, while the file has split ones and a soft hyphen between them.
  const { answer: commented } = await run(
    commentDocument,
    [{ on: "Túñez pays", text: "When?" }],
    "--author",
    "Bo",
  );
  expect(commented).toMatchObject({ ok: true });
});

test("a key without its marks means the places with these, and the answer shows where they stood", async () => {
  // The bare "DNI" before «DNI», "Precio:" and "(Precio neto)" are ordinary wording and must stay,
  // although they equal keys of the data.
  const run = await desk([
    "D. «NOMBRE», con DNI «DNI», hoy.",
    "El Precio: [Precio] (Precio neto), _Precio_.",
    "DNI [DNI]",
  ]);
  const { answer, text } = await run(fillTemplate, { NOMBRE: "Ana", DNI: "123", Precio: "5 €" });
  expect(text).toEqual(["D. Ana, con DNI 123, hoy.", "El Precio: 5 € (Precio neto), 5 €.", "DNI 123"]);
  // The outer square brackets mark the place within its surroundings. "[[DNI]]" is therefore that
  // mark around a place which has brackets of its own.
  expect(answer.replaced.changedIn).toMatchObject({
    "«DNI»": ["DNI [«DNI»], hoy."],
    "[DNI]": ["DNI [[DNI]]"],
  });
  expect(answer).not.toHaveProperty("wordingLeft");
  // Filling one place from the original file leaves the others open, and they are listed with
  // their marks.
  const half = await run(fillTemplate, { "«NOMBRE»": "Ana" });
  expect(half.answer.wordingLeft).toEqual(["«DNI»", "[Precio]", "[DNI]"]);
});

test("places are filled whose names are stored with other letters than the data has", async () => {
  // The file has split accents and the data joined ones. `casa.año` also has to be followed into
  // the nested object.
  const run = await desk([apart("{{Número}} y {{casa.año}}")]);
  expect((await run(fillTemplate, { Número: "7", casa: { año: "2026" } })).text).toEqual(["7 y 2026"]);
});

test("a Roman number is no part of a longer one, while other letters are found within words", async () => {
  // "ANNEX II" becomes "ANNEX B" rather than "ANNEX 2", so the longer key wins over "II". "Annex
  // II" differs in case from that key, so just its number changes. "MI" is replaced inside "MIX",
  // but "II" is not inside "III" or "XII".
  const run = await desk(["ANNEX II", "ANNEX III", "II. Law", "XII. Price", "(ii) Annex II, (iii) MIX"]);
  const { answer, text } = await run(replaceText, { "ANNEX II": "ANNEX B", "(ii": "(b", II: "2", MI: "FI" });
  expect(text).toEqual(["ANNEX B", "ANNEX III", "2. Law", "XII. Price", "(b) Annex 2, (iii) FIX"]);
  expect(answer.leftInNumbers).toEqual(["ANNEX III", "XII", "(iii"]);
});

// In the expected texts "~" is a protected blank, "{-}" a protected hyphen, "{F0B0}" a sign by its
// code, and square brackets hold a deleted run. Words that move are written anew: the degree sign
// arrives as a plain "°", and its old place is struck out as three runs, hence three pairs of
// brackets.
test.each([
  [
    "another word",
    { "non-native reefs removed 9.8 g N at 25 °C": "non-native reefs took up 9.8 g N at 25 °C" },
    "The non{-}native reefs took up 9.8~g~N at 25~{F0B0}C, slope {F062}.",
    "The non{-}native reefs [removed]took up 9.8~g~N at 25~{F0B0}C, slope {F062}.",
  ],
  [
    "words that move",
    { "reefs removed 9.8 g N at 25 °C": "reefs at 25 °C removed 9.8 g N" },
    "The non{-}native reefs at 25~°C removed 9.8~g~N, slope {F062}.",
    "The non{-}native reefs at 25~°C removed 9.8~g~N[ at 25~][{F0B0}][C], slope {F062}.",
  ],
  [
    "a plain blank that is asked for",
    { "9.8\u00a0g\u00a0N": "9.8 g\u00a0N" },
    "The non{-}native reefs removed 9.8 g~N at 25~{F0B0}C, slope {F062}.",
    "The non{-}native reefs removed 9.8[~] g~N at 25~{F0B0}C, slope {F062}.",
  ],
  [
    "words added behind a sign, which don't get its font",
    { "slope β.": "slope β, as before." },
    "The non{-}native reefs removed 9.8~g~N at 25~{F0B0}C, slope β, as before.",
    "The non{-}native reefs removed 9.8~g~N at 25~{F0B0}C, slope {F062}, as before.",
  ],
])(
  "protected blanks, hyphens and signs of a font stay with their words: %s",
  async (_, changes, plain, tracked) => {
    const symbol = (char: string) => new SymbolRun({ char, symbolfont: "Symbol", font: "Symbol" });
    const children = [
      ...[new TextRun("The non"), new TextRun({ children: [new NoBreakHyphen()] })],
      ...[new TextRun("native reefs removed 9.8\u00a0g\u00a0N at 25\u00a0"), symbol("F0B0")],
      ...[new TextRun("C, slope "), symbol("F062"), new TextRun(".")],
    ];
    const cwd = scratchFolder();
    const text = new Document({ sections: [{ children: [new Paragraph({ children })] }] });
    writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(text));
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    const shown = async (...options: string[]) => {
      const { stdout } = await runCommand(replaceText, {
        cwd,
        args: ["a.docx", "c.json", "b.docx", ...options],
      });
      expect(JSON.parse(stdout)).toMatchObject({ ok: true });
      const file = await OfficePackage.open(readFileSync(path.join(cwd, "b.docx")), "b.docx");
      // Goes run by run, so that each deleted run gets its own brackets and a sign or hyphen
      // without a text element still shows.
      const runs = elementsIn(await file.part("word/document.xml"), "r").map((run) => {
        const words = elementsIn(run, "*").map((one) => {
          if (one.localName === "noBreakHyphen") return "{-}";
          if (one.localName === "sym") return `{${one.getAttribute("w:char")}}`;
          // Struck-out words are stored in `delText` instead of `t`; without it the brackets would
          // be empty.
          return /^(?:t|delText)$/.test(one.localName ?? "") ? one.textContent : "";
        });
        const fonts = elementsIn(run, "rFonts").map((one) => one.getAttribute("w:ascii"));
        expect(fonts).toEqual([]);
        return nearest(run, ["del"]) ? `[${words.join("")}]` : words.join("");
      });
      return runs.join("").replaceAll("\u00a0", "~");
    };
    expect(await shown()).toBe(plain);
    expect(await shown("--track", "Bo")).toBe(tracked);
  },
);

test.each([
  ["a plain run", []],
  ["whole words", ["--words"]],
  ["everywhere", ["--everywhere"]],
  ["tracked changes", ["--track", "Bo"]],
])("a new name that holds the old one comes once, also when the list runs again: %s", async (_, options) => {
  // The cut falls right behind the old name, so the new one has to be recognized across two runs.
  // "Annex Attached" begins with the letters of "Annex A" but does not have the new name yet, so
  // it must still change.
  const run = await desk(["By Ann Lee¦-Roe", "Ann Lee-Roes text, by Ann Lee.", "Annex Attached"]);
  const changes = { "Ann Lee": "Ann Lee-Roe", Annex: "Annex A" };
  const { answer, text } = await run(replaceText, changes, ...options);
  expect(text).toEqual(["By Ann Lee-Roe", "Ann Lee-Roes text, by Ann Lee-Roe.", "Annex A Attached"]);
  expect(answer.alreadyThere).toMatchObject({ places: 2 });
  // The result becomes the source of a new desk. Now four places have the new wording: three with
  // "Ann Lee-Roe" and one with "Annex A", so the same list must change nothing.
  const again = await desk(text);
  const second = await again(replaceText, changes, ...options);
  expect(second.answer).toMatchObject({
    error: "NOTHING_CHANGED",
    alreadyThere: { places: 4, standsIn: { Annex: ["[Annex] A"] } },
  });
  const twice = await again(replaceText, { "Lee-Roe": "Lee-Roe-Roe" }, ...options);
  expect(twice.text[0]).toBe("By Ann Lee-Roe-Roe");
});

// A straight sign in a key matches its curly or long form, and the new words take over the form
// found there. Where the typed form itself occurs, as in the last case, the curly one is left
// alone.
test.each([
  ["I can’t, and won’t.", { "I can't": "I don't" }, "I don’t, and won’t."],
  ["„Ja“, sagt er. 10–12 Uhr", { '"Ja"': '"Nein"', "10-12": "10-14" }, "„Nein“, sagt er. 10–14 Uhr"],
  ["I can't, but you can’t.", { "can't": "don't" }, "I don't, but you can’t."],
])(
  "typed signs also mean those of a finished text, which the new words get: %s",
  async (line, changes, expected) => {
    expect((await (await desk([line]))(replaceText, changes)).text).toEqual([expected]);
  },
);

/**
 * Four figure spaces, while the keys below are typed with four plain blanks.
 */
const ROOM = "(\u2007\u2007\u2007\u2007)";

// Swapped lines must be matched against the original text: one after the other, both would end as
// "One". In the case with tabs the expected text lacks them because `desk` reads text elements
// alone.
test.each<[string, string[], Record<string, string>, string[]]>([
  [
    "a line that another one comes above",
    [`Which one? ${ROOM}`],
    { "Which one? (    )": "Which gas? (    )\nWhich one? (    )" },
    [`Which gas? ${ROOM}`, `Which one? ${ROOM}`],
  ],
  [
    "lines that change places",
    [`One ${ROOM}`, "Two\u00a0x"],
    { "One (    )": "Two x", "Two x": "One (    )" },
    ["Two\u00a0x", `One ${ROOM}`],
  ],
  [
    "one of two lines that are named together",
    [`One ${ROOM}`, "Two\u2009x"],
    { "One (    )\nTwo x": "One (    )\nTwo y" },
    [`One ${ROOM}`, "Two\u2009y"],
  ],
  [
    "signs that nobody sees",
    ["Donau\u00addampf\u00adschiff heute"],
    { "Donaudampfschiff heute": "Donaudampfschiff morgen" },
    ["Donau\u00addampf\u00adschiff morgen"],
  ],
  [
    "several kinds of quotation marks and dashes",
    ["“Yes\u00a0I” and „no“, 10–12 and 14-15"],
    { '"Yes I" and "no", 10-12 and 14-15': '"Yes I" and "no", 10-12 and 14-16' },
    ["“Yes\u00a0I” and „no“, 10–12 and 14-16"],
  ],
  ["tabs", ["A.\tSun\tB.\tMoon"], { "A. Sun B. Moon": "A. Sun B. Mars" }, ["A.SunB.Mars"]],
  [
    "the room of a form, which is for new words",
    ["Name:\u00a0\u00a0\u00a0\u00a0Date:"],
    { "Name: Date:": "Name: Ann Date: today" },
    ["Name: Ann Date: today"],
  ],
])("what a new wording repeats keeps the file's own letters: %s", async (_, lines, changes, expected) => {
  const run = await desk(lines);
  for (const options of [[], ["--track", "Bo"]])
    expect((await run(replaceText, changes, ...options)).text).toEqual(expected);
});

test("a sign that is named alone is no other sign", async () => {
  // Within a phrase a typed quote or hyphen also stands for its typographic forms; as a whole key
  // it does not, so both are missing here.
  const { answer } = await (await desk(["“Yes” – no"]))(replaceText, { '"': "“", "-": "" });
  expect(answer).toMatchObject({ error: "TEXT_NOT_FOUND", missing: ['"', "-"] });
});

test.each([
  ["the sign alone", { "\x92": "’" }],
  ["its word", { "Moyo’s": "Moyo’s" }],
])("a file that was made without its signs gets them: %s", async (_, changes) => {
  // The file holds a control character where the apostrophe belongs. In the second case key and
  // value are equal, yet the stored word differs from them and has to be corrected.
  const run = await desk(["Stanley Moyo\x92s tree"]);
  expect((await run(replaceText, changes)).text).toEqual(["Stanley Moyo’s tree"]);
});
