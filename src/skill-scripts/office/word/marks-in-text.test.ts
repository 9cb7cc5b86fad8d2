/*
 * Runs the text replacement command on small Word files and checks that footnotes, comments and
 * italics end up with the words they belong to. Marked strings are built into .docx files, a JSON
 * file maps old wordings to new ones, and the result is read back into marked strings, so a case
 * is one line to compare. Most tests share this path through a scratch folder, and several repeat
 * it with tracked changes, which are then made final, accepted or rejected. The last test needs no
 * document and looks at the emphasis signs of a wording alone.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  Bookmark,
  CommentRangeEnd,
  CommentRangeStart,
  CommentReference,
  Document,
  FootnoteReferenceRun,
  Packer,
  Paragraph,
  type ParagraphChild,
  SimpleField,
  TextRun,
} from "docx";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "../templates/replace-text.ts";
import { rejectAll } from "../testing/rejected.ts";
import { partTitles } from "./word-looks.ts";

/** With a footnote at each "^", a comment on what stands in braces, italics in asterisks and "|" between paragraphs. */
function marked(text: string): Promise<Uint8Array> {
  // Stands outside `childrenOf` so that numbering runs on from paragraph to paragraph: in "Peace
  // came.^|Peace came.^|Bread was dear.^" the third sign cites note 3, "Abe, 9.". Only three notes
  // are defined below, so a text can hold up to three signs.
  let notes = 0;
  // The group in the pattern keeps the signs in the result of `split`: "dear^. The" gives "dear",
  // "^" and ". The". Stars must enclose at least one letter to count as italics.
  const childrenOf = (line: string) =>
    line.split(/([{}^]|\*.+?\*)/).flatMap((part): ParagraphChild | ParagraphChild[] => {
      // Counts up before use, so the first id is 1, the first key in `footnotes` below.
      if (part === "^") return new FootnoteReferenceRun(++notes);
      // Start, end and reference share id 0, the one comment defined below, so a text has room for
      // one pair of braces.
      if (part === "{") return new CommentRangeStart(0);
      if (part.startsWith("*")) return new TextRun({ text: part.slice(1, -1), italics: true });
      // Takes plain words and also the empty strings that `split` leaves between neighbouring
      // signs, as in "^^". These become runs without letters, which the readers below do not show.
      if (part !== "}") return new TextRun(part);
      // A comment needs its reference as well as its range. The reference gets a run of its own
      // behind the range, and such a run is what `isOfNote` tells apart from that of a footnote.
      return [new CommentRangeEnd(0), new TextRun({ children: [new CommentReference(0)] })];
    });
  // Gives the shape that footnotes and comments have in common; a comment adds its id to it.
  const note = (words: string) => ({ children: [new Paragraph(words)] });
  return Packer.toBuffer(
    new Document({
      sections: [{ children: text.split("|").map((line) => new Paragraph({ children: childrenOf(line) })) }],
      footnotes: { 1: note("Ito, 5."), 2: note("Rossi, 7."), 3: note("Abe, 9.") },
      comments: { children: [{ id: 0, ...note("Really?") }] },
    }),
  );
}

/**
 * Paragraphs follow each other without a sign between them, and the letters of struck text stay
 * in, since only tags are dropped. A tracked copy with struck words therefore has to be made final
 * before it is compared.
 */
async function shown(file: string): Promise<string> {
  const xml = await (await JSZip.loadAsync(readFileSync(file))).file("word/document.xml")?.async("string");
  // References and ranges must become signs first, because the last step drops whatever tag is
  // left.
  return (xml ?? "")
    .replace(/<w:footnoteReference [^>]*>/g, "^")
    .replace(/<w:commentRange(Start|End) [^>]*>/g, (_, side) => (side === "Start" ? "{" : "}"))
    .replace(/<[^>]+>/g, "");
}

/**
 * `from` and `to` carry the signs of `marked`, so `to` states the wording and also the place where
 * each mark is expected.
 */
interface Rewording {
  readonly change: string;
  readonly from: string;
  readonly to: string;
  /** Where not the whole text is one. */
  readonly phrase?: readonly [old: string, fresh: string];
  /**
   * The part of the command's answer that tells a user about moved or lost marks. Left out, it
   * means that the answer must have none of these lists.
   */
  readonly told?: Record<string, unknown>;
}

// Where words are shared, they decide: "Hartwell spoke of negotiation." moves to the end and takes
// its note along. Where none are, as in the German wording, the order of the sentences decides,
// and the answer lists the note and the comment for a check. A note whose sentence goes is listed
// in `notesTakenOut`.
test.each<Rewording>([
  {
    change: "two sentences are reworded as one phrase",
    from: "The crowd was no mob.^ Its actions had rules, and its {violence} was seldom blind.",
    to: "Nobody calls the crowd a mob now.^ It followed rules, and its {violence} was rarely blind.",
  },
  {
    change: "they change their order",
    from: "Hartwell spoke of negotiation.^ Older authors wrote about hunger.",
    to: "Older authors wrote about hunger. Hartwell spoke of negotiation.^",
  },
  {
    change: "a sentence is added behind the one with the note",
    from: "Bread was dear^. The mills burned.^",
    to: "Bread was dear^. Nobody knew why. The mills burned.^ So did the barns.",
  },
  {
    change: "two sentences become one",
    from: "The mills were attacked.^ They belonged to the dealers.",
    to: "The mills that were attacked^ belonged to the dealers.",
  },
  {
    change: "one becomes three",
    from: "Cores of 80 mm inner diameter^ were cut into slices of 1 cm^, dried at 60 °C for 48 h, and acidified with 1 M HCl.^ Peace came.",
    to: "Cores had 80 mm inner diameter^. They were cut into slices of 1 cm^. These were dried at 60 °C for 48 h and then acidified with 1 M HCl.^ Peace came.",
  },
  {
    change: "they hold abbreviations",
    from: "Dort gab es, so Dr. Meier, ca. 1766 Unruhen.^ Sie endeten in Ulm.",
    to: "Unruhen gab es dort um 1766, wie Dr. Meier zeigt.^ Ihr Ende fanden sie in Ulm.",
    told: {
      notesToCheck: [{ note: "Ito, 5.", behind: "Unruhen gab es dort um 1766, wie Dr. Meier zeigt." }],
    },
  },
  {
    change: "a sentence goes",
    from: "Bread was dear.^ The mills burned.^ Peace came.",
    to: "Bread was dear.^ Peace came.",
    told: { notesTakenOut: ["Rossi, 7."] },
  },
  {
    change: "no word tells which sentence is whose",
    from: "Bread was dear.^ {The mills} burned for weeks.",
    to: "Das Brot war teuer.^ {Wochenlang brannten die Mühlen.}",
    told: {
      notesToCheck: [{ note: "Ito, 5.", behind: "Das Brot war teuer." }],
      commentsToCheck: [{ comment: "Really?", on: "Wochenlang brannten die Mühlen." }],
    },
  },
  {
    change: "the words before a note within its sentence are gone",
    from: "Where Ito^ sees hunger, Rossi^ sees anger.",
    to: "Hunger for one was anger for others, as Rossi^^ says.",
    told: {
      notesToCheck: ["Ito, 5.", "Rossi, 7."].map((note) => ({
        ...{ note, behind: "Hunger for one was anger for others, as Rossi" },
      })),
    },
  },
])(
  "a footnote stays with its sentence, and a comment with its words, when $change",
  async ({ from, to, phrase = [from, to], told = {} }) => {
    const cwd = scratchFolder();
    // The changes name words only. Without this the wording itself would give away where the marks
    // belong, and nothing would be tested.
    const bare = (text: string) => text.replace(/[{}^]/g, "");
    writeFileSync(path.join(cwd, "a.docx"), await marked(from));
    // `phrase` is a pair of old and new, so one pair makes an object with one entry, old wording
    // to new.
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(Object.fromEntries([phrase.map(bare)])));
    // A change list without entries, for the run that only makes a tracked text final.
    writeFileSync(path.join(cwd, "none.json"), "{}");
    // Splits at single spaces, which is why the option below begins with its own space: the empty
    // option then adds no empty argument.
    const run = async (line: string) =>
      JSON.parse((await runCommand(replaceText, { cwd, args: line.split(" ") })).stdout);
    for (const option of ["", " --track Bo"]) {
      const { notesTakenOut, notesToCheck, commentsToCheck } = await run(`a.docx c.json b.docx${option}`);
      // `toEqual` passes over keys that are undefined, so with `told` as {} all three lists have
      // to be absent.
      expect({ notesTakenOut, notesToCheck: notesToCheck?.notes, commentsToCheck }).toEqual(told);
      // Writes over b.docx, so that the comparison below reads the final text in both rounds.
      if (option) await run("b.docx none.json b.docx --final");
      // A final text has no comments.
      expect(await shown(path.join(cwd, "b.docx"))).toBe(option ? to.replace(/[{}]/g, "") : to);
    }
  },
);

test("a new wording brings footnotes along, which stand among the old ones", async () => {
  const cwd = scratchFolder();
  // A line "[^a]: ..." behind the wording defines a new note. "[^c]" has no such line and is
  // expected to stay in the text as letters, in front of the old note.
  const changes = {
    "Bread was dear.": "Bread was dear.[^a] Nobody knew[^b] why.\n[^a]: Weber, *Brot*, 3.\n[^b]: Ott, 4.",
    "The mills burned.": "The mills burned.[^c]",
  };
  writeFileSync(path.join(cwd, "a.docx"), await marked("Peace came.^ Bread was dear. The mills burned.^"));
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  for (const option of ["", " --track Bo"]) {
    await runCommand(replaceText, { cwd, args: `a.docx c.json b.docx${option}`.split(" ") });
    // The tracked copy is compared without being made final. As `shown` keeps struck letters, this
    // also demands that the old sentences stay in place and are not struck and set anew.
    expect(await shown(path.join(cwd, "b.docx"))).toBe(
      "Peace came.^ Bread was dear.^ Nobody knew^ why. The mills burned.[^c]^",
    );
    const file = await JSZip.loadAsync(readFileSync(path.join(cwd, "b.docx")));
    const notes = (await file.file("word/footnotes.xml")?.async("string")) ?? "";
    // Cuts behind each note. Notes without words and the rest behind the last end tag turn into
    // empty strings, which the filter below removes.
    const texts = notes.split("</w:footnote>").map((note) => note.replace(/<[^>]+>/g, "").trim());
    // Readers go by their order alone.
    expect(texts.filter(Boolean)).toEqual(["Ito, 5.", "Weber, Brot, 3.", "Ott, 4.", "Rossi, 7."]);
    // The stars around "Brot" in the definition line must have become real italics in the note,
    // which the text without tags cannot show.
    expect(notes).toMatch(/<w:i\/>.*>Brot</);
  }
});

/** With the first name of each note, comments in braces, italics in asterisks and "|" between paragraphs. */
async function read(file: string): Promise<string> {
  const zip = await JSZip.loadAsync(readFileSync(file));
  const partOf = async (name: string) => (await zip.file(`word/${name}.xml`)?.async("string")) ?? "";
  // Leads from kind and id to the first word, such as "footnote1" to "Ito". The kind is part of
  // the key because a footnote and an endnote may have the same id.
  const notes = new Map(
    [
      ...`${await partOf("footnotes")}${await partOf("endnotes")}`.matchAll(
        /<w:(\w+) [^>]*?w:id="(\d+)".*?<\/w:\1>/g,
      ),
    ].map(([note, kind, id]) => [`${kind}${id}`, /\p{L}+/u.exec(note.replace(/<[^>]+>/g, ""))?.[0]]),
  );
  // Tags with a meaning here become signs before the last step drops the others. Italics are found
  // from their property to the text of the same run, never beyond its end. A "|" needs a further
  // paragraph directly behind, so none stands at the end. Bold leaves no sign, so "**not**" in a
  // wording is expected back as "not".
  return (await partOf("document"))
    .replace(/<w:(\w+)Reference w:id="(\d+)"\/>/g, (_, kind, id) =>
      kind === "comment" ? "" : `[${notes.get(kind + id)}]`,
    )
    .replace(/<w:commentRange(Start|End) [^>]*>/g, (_, side) => (side === "Start" ? "{" : "}"))
    .replace(/<w:i\/>(?:(?!<\/w:r>).)*<w:t[^>]*>([^<]+)/g, "*$1*")
    .replace(/<\/w:p>(?=<w:p[ >])/g, "|")
    .replace(/<[^>]+>/g, "");
}

/**
 * Written as `read` gives it, with names for the notes. The test turns each name back into "^" for
 * `marked`, which works because Ito and Rossi are the first and second note there.
 */
const STORY = "Bread was dear in Bremen.[Ito] {The mills} burned for weeks.[Rossi]|Peace came to *la plaza*.";

// In the first case each sentence is the new wording of the other. Both changes must be found in
// the old text: done one after the other, the second would meet the outcome of the first and turn
// it back. The marks of a sentence that goes to another paragraph are expected there, and not in
// `notesTakenOut`.
test.each<{ what: string; changes: Record<string, string>; to: string; told?: Record<string, unknown> }>([
  {
    what: "two sentences change places",
    changes: {
      "Bread was dear in Bremen.": "The mills burned for weeks.",
      "The mills burned for weeks.": "Bread was dear in Bremen.",
    },
    to: "{The mills} burned for weeks.[Rossi] Bread was dear in Bremen.[Ito]|Peace came to *la plaza*.",
  },
  {
    what: "they do so reworded, as one phrase",
    changes: {
      "Bread was dear in Bremen. The mills burned for weeks.":
        "For weeks the mills burned there. And in Bremen bread was very dear.",
    },
    to: "{For weeks the mills burned there.}[Rossi] And in Bremen bread was very dear.[Ito]|Peace came to *la plaza*.",
    told: {
      notesToCheck: [
        { note: "Rossi, 7.", behind: "For weeks the mills burned there." },
        { note: "Ito, 5.", behind: "And in Bremen bread was very dear." },
      ],
    },
  },
  {
    what: "a sentence goes into another paragraph",
    changes: {
      " The mills burned for weeks.": "",
      "Peace came to la plaza.": "The mills burned for weeks. Peace came to la plaza.",
    },
    to: "Bread was dear in Bremen.[Ito]|{The mills} burned for weeks.[Rossi] Peace came to *la plaza*.",
  },
  {
    what: "two paragraphs become one",
    changes: {
      "Bread was dear in Bremen. The mills burned for weeks.":
        "Bread was dear in Bremen. The mills burned for weeks. Peace came to la plaza.",
      "Peace came to la plaza.": "",
    },
    to: "Bread was dear in Bremen.[Ito] {The mills} burned for weeks.[Rossi] Peace came to *la plaza*.",
  },
  {
    what: "a paragraph is parted",
    changes: { "Bremen. The": "Bremen.\nThe" },
    to: "Bread was dear in Bremen.[Ito]|{The mills} burned for weeks.[Rossi]|Peace came to *la plaza*.",
  },
  {
    what: "a paragraph is struck out",
    changes: { "Bread was dear in Bremen. The mills burned for weeks.": "" },
    to: "Peace came to *la plaza*.",
    told: { notesTakenOut: ["Ito, 5.", "Rossi, 7."], commentsTakenOut: ["Really?"] },
  },
  {
    what: "a footnote is deleted",
    changes: { "Ito, 5.": "" },
    to: "Bread was dear in Bremen. {The mills} burned for weeks.[Rossi]|Peace came to *la plaza*.",
    told: { notesTakenOut: ["Ito, 5."] },
  },
  {
    what: "a foreign word moves in its sentence, and a title comes in",
    changes: { "Peace came to la plaza.": "In la plaza they sang *Pax* at last." },
    to: "Bread was dear in Bremen.[Ito] {The mills} burned for weeks.[Rossi]|In *la plaza* they sang *Pax* at last.",
  },
  {
    what: "two titles and a bold word begin a paragraph",
    changes: { "Peace came": "*Pax*, **not** the *Gloria*, came" },
    to: "Bread was dear in Bremen.[Ito] {The mills} burned for weeks.[Rossi]|*Pax*, not the *Gloria*, came to *la plaza*.",
  },
])("notes, comments and italics belong to their words when $what", async ({ changes, to, told = {} }) => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await marked(STORY.replace(/\[\w+\]/g, "^")));
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  writeFileSync(path.join(cwd, "none.json"), "{}");
  const run = async (line: string) =>
    JSON.parse((await runCommand(replaceText, { cwd, args: line.split(" ") })).stdout);
  // Makes sure that builder and reader agree before a change is judged by them.
  expect(await read(path.join(cwd, "a.docx"))).toBe(STORY);
  const { notesTakenOut, notesToCheck, commentsToCheck, commentsTakenOut } =
    await run("a.docx c.json b.docx");
  expect({ notesTakenOut, notesToCheck: notesToCheck?.notes, commentsToCheck, commentsTakenOut }).toEqual(
    told,
  );
  expect(await read(path.join(cwd, "b.docx"))).toBe(to);
  await run("a.docx c.json t.docx --track Bo");
  // Rejecting must bring back the old text with its notes, comment and italics. The result goes
  // into r.docx, because t.docx is still needed for the final text.
  await rejectAll(path.join(cwd, "t.docx"), path.join(cwd, "r.docx"));
  expect(await read(path.join(cwd, "r.docx"))).toBe(STORY);
  // With no changes to make, this run settles the tracked ones, and it writes over its own input.
  const final = await run("t.docx none.json t.docx --final");
  // A final text keeps no comments, so the answer has to name the one that was there, even where
  // its words remain.
  expect(final.commentsTakenOut).toContain("Really?");
  // Tracked and then made final, the text must equal the one changed directly, but for the braces
  // of the comment.
  expect(await read(path.join(cwd, "t.docx"))).toBe(to.replace(/[{}]/g, ""));
});

/**
 * Ito belongs to the 6.1 kg and Rossi to the 4.2 kg. When the two change places, the notes are
 * expected in the order Rossi, Ito.
 */
const STOCKS = "It was 6.1 kg near Jos^ and 4.2 kg near Kaduna^.";
/**
 * The word before the first note is "shoots", not the figure. When 412 and 288 change places, Ito
 * is left behind "288 shoots", which is why that case expects the notes to be shown.
 */
const DENSITY = "Density was 412 shoots^ in June and 288 by September.^";
/**
 * Has all three notes in one sentence. If two parts change places, Abe is expected in the list
 * too, though "and Faro none" stays as it was.
 */
const PORTS = "Lisbon has the older port^, Porto the larger one^, and Faro none^.";

// `to` is the whole text, `shown` the notes listed for a check, each behind its words. Without
// `shown` the answer must list none: so where all is reworded in its old order, and where the
// wording places the notes itself with marks such as "[^2]". Words that lead to no note are
// missing from `shown`, as "and Ott fled to Hamburg" is.
test.each<{ what: string; from: string; changes: Record<string, string>; to: string; shown?: string }>([
  {
    what: "in one phrase",
    from: STOCKS,
    changes: {
      "It was 6.1 kg near Jos and 4.2 kg near Kaduna.": "It was 4.2 kg near Kaduna and 6.1 kg near Jos.",
    },
    to: "It was 4.2 kg near Kaduna[Rossi] and 6.1 kg near Jos[Ito].",
    shown: "It was 4.2 kg near Kaduna[Rossi] and 6.1 kg near Jos[Ito]",
  },
  {
    what: "in a phrase for each",
    from: STOCKS,
    changes: { "6.1 kg near Jos": "4.2 kg near Kaduna", "4.2 kg near Kaduna": "6.1 kg near Jos" },
    to: "It was 4.2 kg near Kaduna[Rossi] and 6.1 kg near Jos[Ito].",
    shown: "It was 4.2 kg near Kaduna[Rossi] and 6.1 kg near Jos[Ito]",
  },
  {
    what: "before another sentence, and the last name is short",
    from: "It was 0.9 kg near Bremen^ and 2.2 kg off Alta^. It rained all summer^.",
    changes: { "0.9 kg near Bremen and 2.2 kg off Alta": "2.2 kg off Alta and 0.9 kg near Bremen" },
    to: "It was 2.2 kg off Alta[Rossi] and 0.9 kg near Bremen[Ito]. It rained all summer[Abe].",
    shown: "It was 2.2 kg off Alta[Rossi] and 0.9 kg near Bremen[Ito]",
  },
  {
    what: "and the words before one are gone",
    from: STOCKS,
    changes: {
      "It was 6.1 kg near Jos and 4.2 kg near Kaduna.": "It was less in the north than the 6.1 kg near Jos.",
    },
    to: "It was less in the north than the 6.1 kg near Jos[Ito][Rossi].",
    shown: "It was less in the north than the 6.1 kg near Jos[Rossi]",
  },
  {
    what: "and only the last has a note, which may speak for both",
    from: "This agrees with Ott (2010) and lies above the 4.2 kg of Weber (2016)^.",
    changes: {
      "This agrees with Ott (2010) and lies above the 4.2 kg of Weber (2016).":
        "This lies above the 4.2 kg of Weber (2016) and agrees with Ott (2010).",
    },
    to: "This lies above the 4.2 kg of Weber (2016) and agrees with Ott (2010)[Ito].",
    shown: "This lies above the 4.2 kg of Weber (2016) and agrees with Ott (2010)[Ito]",
  },
  {
    what: "and are Chinese",
    from: "甲报告6公斤^，乙报告4公斤^。",
    changes: { "甲报告6公斤，乙报告4公斤。": "乙报告4公斤，甲报告6公斤。" },
    to: "乙报告4公斤[Rossi]，甲报告6公斤[Ito]。",
    shown: "乙报告4公斤[Rossi]，甲报告6公斤[Ito]",
  },
  {
    what: "around words that stay before their notes",
    from: DENSITY,
    changes: {
      "Density was 412 shoots in June and 288 by September.":
        "Density fell to 288 shoots by September, from 412 in June.",
    },
    to: "Density fell to 288 shoots[Ito] by September, from 412 in June.[Rossi]",
    shown: "Density fell to 288 shoots[Ito] by September, from 412 in June.[Rossi]",
  },
  {
    what: "around two of three notes",
    from: PORTS,
    changes: {
      "Lisbon has the older port, Porto the": "Porto has the larger port, Lisbon the",
      larger: "older",
    },
    to: "Porto has the larger port[Ito], Lisbon the older one[Rossi], and Faro none[Abe].",
    shown: "Porto has the larger port[Ito], Lisbon the older one[Rossi], and Faro none[Abe]",
  },
  {
    what: "and the sentence is parted",
    from: "Meadows cover 2 % of the floor^ but bury half of the carbon^, and they do so at 138 g a year on average.^",
    changes: {
      "Meadows cover 2 % of the floor but bury half of the carbon, and they do so at 138 g a year on average.":
        "Although meadows bury half of the carbon, they cover 2 % of the floor. On average they bury 138 g a year.",
    },
    to: "Although meadows bury half of the carbon[Rossi], they cover 2 % of the floor[Ito]. On average they bury 138 g a year.[Abe]",
    shown:
      "Although meadows bury half of the carbon[Rossi], they cover 2 % of the floor[Ito] On average they bury 138 g a year.[Abe]",
  },
  {
    what: "between two sentences",
    from: "Bread was dear in Bremen.^ The mills burned, and Ott fled to Hamburg.^",
    changes: {
      "Bread was dear in Bremen. The mills burned, and Ott fled to Hamburg.":
        "Bread was dear in Bremen, and Ott fled to Hamburg. The mills burned.",
    },
    to: "Bread was dear in Bremen[Ito], and Ott fled to Hamburg. The mills burned.[Rossi]",
    shown: "Bread was dear in Bremen[Ito] The mills burned.[Rossi]",
  },
  {
    what: "in appearance alone, since all is reworded in its order",
    from: DENSITY,
    changes: {
      "Density was 412 shoots in June and 288 by September.":
        "Density still reached 412 shoots in early June but had fallen to 288 by September.",
    },
    to: "Density still reached 412 shoots[Ito] in early June but had fallen to 288 by September.[Rossi]",
  },
  {
    what: "and the new wording says where each note goes",
    from: PORTS,
    changes: {
      "Lisbon has the older port, Porto the larger one, and Faro none.":
        "Porto has the larger port[^2], Lisbon the older one[^1], and Faro none[^3].",
    },
    to: "Porto has the larger port[Rossi], Lisbon the older one[Ito], and Faro none[Abe].",
  },
  {
    what: "whose marks a copied phrase has too",
    from: PORTS,
    changes: {
      "Lisbon has the older port[^1], Porto the larger one[^2], and Faro none[^3].":
        "Porto has the larger port[^2], Lisbon the older one[^1], and Faro none[^3].",
    },
    to: "Porto has the larger port[Rossi], Lisbon the older one[Ito], and Faro none[Abe].",
  },
  {
    what: "and it says so for a note of a parted sentence, and for one that another cites again",
    from: "Mills burned in Ulm^ but not in Bonn, where bread was dear.^ Peace came.",
    changes: {
      "Mills burned in Ulm but not in Bonn, where bread was dear.":
        "Bread was dear in Bonn.[^2] No mills burned there, as they did in Ulm.[^1]",
      "Peace came.": "Peace came.[^1]",
    },
    to: "Bread was dear in Bonn.[Rossi] No mills burned there, as they did in Ulm.[Ito] Peace came.[Ito]",
  },
])("a reader is shown all notes of a sentence when words in it change places, $what", async (one) => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await marked(one.from));
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(one.changes));
  writeFileSync(path.join(cwd, "none.json"), "{}");
  // Read from the file and not taken from `from`, since that has "^" where `read` gives names.
  const before = await read(path.join(cwd, "a.docx"));
  for (const option of ["", " --track Bo"]) {
    const args = `a.docx c.json b.docx${option}`.split(" ");
    const { notesToCheck, notesTakenOut } = JSON.parse((await runCommand(replaceText, { cwd, args })).stdout);
    // Within the loop this name means a list of strings and hides the function above. "Ito, 5." is
    // cut at its comma, so that the names look as they do in `read`.
    const shown = (notesToCheck?.notes ?? []).map(
      ({ note, behind }: Record<string, string>) => `${behind}[${note?.split(",")[0]}]`,
    );
    // Words behind an earlier note may begin with a comma. Joined by a space, ", Lisbon the older
    // one" would give "[Ito] , Lisbon", so a space before a comma goes, the Chinese one included.
    expect(shown.join(" ").replace(/ (?=[,，])/g, "")).toBe(one.shown ?? "");
    // Even a note whose words are gone, as Rossi's about Kaduna, has to stay in the text.
    expect(notesTakenOut).toBeUndefined();
    if (option) {
      // Must come before the final run, which writes over b.docx and leaves no tracked changes to
      // reject.
      await rejectAll(path.join(cwd, "b.docx"), path.join(cwd, "r.docx"));
      expect(await read(path.join(cwd, "r.docx"))).toBe(before);
      await runCommand(replaceText, { cwd, args: "b.docx none.json b.docx --final".split(" ") });
    }
    expect(await read(path.join(cwd, "b.docx"))).toBe(one.to);
  }
});

test("a copied phrase finds a note by its own line, and is refused where only its marks tell what is meant", async () => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await marked("Peace came.^|Peace came.^|Bread was dear.^"));
  // Starts from a.docx at each call, so one change does not build on another.
  const change = async (changes: Record<string, string>) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    return JSON.parse((await runCommand(replaceText, { cwd, args: ["a.docx", "c.json", "b.docx"] })).stdout);
  };
  // The definition line of a note can be a phrase too. Its number picks the note, and the words
  // behind it are replaced.
  expect(await change({ "[^3]: Abe, 9.": "[^3]: Abe, 8." })).toHaveProperty("ok", true);
  const notes = await (await JSZip.loadAsync(readFileSync(path.join(cwd, "b.docx"))))
    .file("word/footnotes.xml")
    ?.async("string");
  // Without tags the notes run together, so one string shows that the third has changed and the
  // second has not.
  expect(notes?.replace(/<[^>]+>/g, "")).toContain("Rossi, 7.Abe, 8.");
  // "Peace came." stands twice, and only "[^2]" would tell which is meant. In the second pair, old
  // and new differ in nothing but the mark. Both must fail, with a message that says how a note is
  // deleted.
  for (const [phrase, wording] of [
    ["Peace came.[^2]", "War came."],
    ["Bread was dear.[^3]", "Bread was dear."],
  ] as const)
    expect(await change({ [phrase]: wording })).toMatchObject({
      ...{ error: "TEXT_NOT_FOUND", missing: [phrase] },
      message: expect.stringContaining("To delete a note, name its own text."),
    });
});

test("a counted reference follows a note that moves in tracked changes, whatever becomes of these", async () => {
  const cwd = scratchFolder();
  const note = (words: string) => ({ children: [new Paragraph(words)] });
  const children = [
    new TextRun("It was 5 in May"),
    new Bookmark({ id: "_RefMay", children: [new FootnoteReferenceRun(1)] }),
    new TextRun(" and 3 in June"),
    new FootnoteReferenceRun(2),
    new TextRun("."),
  ];
  // A field that repeats the number of the note inside the bookmark. The "1" is the stored result,
  // so it has to be rewritten when the note becomes the second.
  const reference = [new TextRun("For May see note "), new SimpleField("NOTEREF _RefMay \\h", "1")];
  const made = new Document({
    sections: [{ children: [new Paragraph({ children }), new Paragraph({ children: reference })] }],
    footnotes: { 1: note("Ito"), 2: note("Kim") },
  });
  writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(made));
  // The first two names are input and output; what follows goes to the command as options.
  const change = async (changes: Record<string, string>, ...args: string[]) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    const [from = "", to = "", ...options] = args;
    const { stdout } = await runCommand(replaceText, { cwd, args: [from, "c.json", to, ...options] });
    return JSON.parse(stdout);
  };
  // The marks say where the notes go: May's note, number 1 so far, now comes second.
  const turned = { "It was 5 in May and 3 in June.": "It was 3 in June[^2] and 5 in May[^1]." };
  expect(await change(turned, "a.docx", "b.docx", "--track", "Ann")).not.toHaveProperty("referencesToCheck");
  // Accepted, May's note is the second in the text and the reference must read 2. Rejected, the
  // old order returns and with it 1. Both start from the same b.docx, so neither decision sees the
  // other's result.
  for (const [decision, number] of [
    ["--accept", 2],
    ["--reject", 1],
  ] as const) {
    expect(await change({}, "b.docx", "c.docx", decision, "Ann")).not.toHaveProperty("referencesToCheck");
    // The reference ends the last paragraph, so its number is the last sign of the text. The ".*"
    // leaves room for a field code, whose letters stay when tags are dropped.
    expect(await shown(path.join(cwd, "c.docx"))).toMatch(new RegExp(`For May see note .*${number}$`));
  }
});

test("among endnotes a new note is one", async () => {
  const cwd = scratchFolder();
  const zip = await JSZip.loadAsync(await marked("Bread was dear.^ Peace came."));
  // Turns the footnotes into endnotes: the references in the document, and the part that holds the
  // notes.
  for (const name of ["document", "footnotes"]) {
    const part = (await zip.file(`word/${name}.xml`)?.async("string")) ?? "";
    // "document" has no "foot" in its name and is written back in place, while "footnotes" is
    // stored as "endnotes". The pattern leaves names with "footnotePr" as they are.
    zip.file(`word/${name.replace("foot", "end")}.xml`, part.replace(/footnote(?!Pr)/g, "endnote"));
  }
  writeFileSync(path.join(cwd, "a.docx"), await zip.generateAsync({ type: "uint8array" }));
  // "[^e1]" names the endnote that is there and moves it behind "Bread". "[^1]" comes with its own
  // definition line and so makes a new note.
  writeFileSync(
    path.join(cwd, "c.json"),
    JSON.stringify({
      "Bread was dear.": "Bread[^e1] was dear.",
      "Peace came.": "Peace came.[^1]\n[^1]: Ott, 4.",
    }),
  );
  await runCommand(replaceText, { cwd, args: ["a.docx", "c.json", "b.docx"] });
  expect(await read(path.join(cwd, "b.docx"))).toBe("Bread[Ito] was dear. Peace came.[Ott]");
  const made = await JSZip.loadAsync(readFileSync(path.join(cwd, "b.docx")));
  // The new note has to follow the kind in use, although "[^1]" does not say which kind it is.
  expect(await made.file("word/document.xml")?.async("string")).not.toContain("footnoteReference");
});

// In the expected texts "_" stands for italics and "#" for bold. Stars that remain there are meant
// as signs of their own, as in "0.85*和0.92*" or "5 * 3 * 2".
test.each([
  [
    "symbols, and the stars behind figures",
    "其中*C*为浓度，y = 0.02*x*（*R*² = 0.99），r为0.85*和0.92*，甲*与乙*，a*b*c，2*x*3。",
    "其中_C_为浓度，y = 0.02_x_（_R_² = 0.99），r为0.85*和0.92*，甲*与乙*，a*b*c，2*x*3。",
  ],
  [
    "numbers of volumes",
    "*Landscape*, *22*(3), *22(3)*, [*2027*]; **12** and 5 * 3 * 2, 3*4*5.",
    "_Landscape_, _22_(3), _22(3)_, [_2027_]; #12# and 5 * 3 * 2, 3*4*5.",
  ],
  [
    "bold words",
    "这是**重点：**说明，0.85**和0.92**，***Rain* falls**, \\(x\\) `a` ____ _old_ https://a.test/*b*/",
    "这是#重点：#说明，0.85**和0.92**，#_Rain_ falls#, \\(x\\) `a` ____ _old_ https://a.test/*b*/",
  ],
])("a new wording has its emphasis as a new text has, and keeps its other signs: %s", (_, old, seen) => {
  const { phrase = "" } = partTitles({ phrase: old });
  // The closing sign is the same for both kinds, so what is open has to be remembered. In
  // "***Rain* falls**" bold opens first and italics second; the first closing sign then gives "_"
  // and the second "#".
  const open: string[] = [];
  expect(
    phrase.replace(/[\u{10E000}-\u{10E004}]/gu, (sign) => {
      // An opening sign is put on the stack and then read from its top, a closing one takes the
      // top away. A closing sign with nothing open becomes an empty string, and the comparison
      // fails for want of a partner.
      if (sign !== "\u{10E001}") open.push(sign === "\u{10E004}" ? "#" : "_");
      return (sign === "\u{10E001}" ? open.pop() : open.at(-1)) ?? "";
    }),
  ).toBe(seen);
});
