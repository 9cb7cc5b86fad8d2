/*
 * Each case is one short notation for a document's text, with letters and signs marking its
 * citations, controls and formulas. `paragraph` turns the notation into Word XML, `read` turns a
 * saved file back into it, and `plain` leaves only the words. The command is given nothing but
 * plain words, so the marks in the expected text show whether it put each field back with its own
 * words. Every case runs untracked, then tracked, and the tracked file is both rejected and made
 * final.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "../templates/replace-text.ts";

const SPACES =
  'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"';
const run = (content: string) => `<w:r>${content}</w:r>`;
const words = (text = "") => run(`<w:t xml:space="preserve">${text}</w:t>`);
const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
const code = (text: string) => run(`<w:instrText>${text}</w:instrText>`);

/** Written as `{A:[1]}`, `<B:(Ito, 2020)>` and `$a=b$`. The data of a work lie in a field within its own. */
const KINDS: Readonly<Record<string, (name: string, shown: string) => string>> = {
  "{": (name, shown) =>
    `${mark("begin")}${code(`ADDIN CITE ${name}`)}${mark("begin")}${code("ADDIN DATA")}${mark("end")}${mark("separate")}${words(shown)}${mark("end")}`,
  "<": (name, shown) =>
    `<w:sdt><w:sdtPr><w:tag w:val="${name}"/></w:sdtPr><w:sdtContent>${words(shown)}</w:sdtContent></w:sdt>`,
  $: (_, shown) => `<m:oMath><m:r><m:t>${shown}</m:t></m:r></m:oMath>`,
};
/**
 * The name is one letter or digit, and the shown text ends at the first closing sign, so it can't
 * hold `}` or `>` itself. `{A:[1]}` gives "{", "A" and "[1]" in groups 1 to 3. A formula fills
 * groups 4 to 6, where the empty group 5 stands in for the name it lacks.
 */
const PART = /([{<])(\w):(.+?)[}>]|(\$)()(.+?)\$/g;

const paragraph = (text: string) => {
  let [xml, last] = ["", 0];
  // `last` is the end of the previous match, so the words between two marks become a run of their
  // own, and what follows the last mark is added after the loop.
  for (const { 0: all, index, ...part } of text.matchAll(PART)) {
    const [kind = "", name = "", shown = ""] = [part[1] ?? part[4], part[2] ?? part[5], part[3] ?? part[6]];
    xml += words(text.slice(last, index)) + KINDS[kind]?.(name, shown);
    last = index + all.length;
  }
  return `<w:p>${xml}${words(text.slice(last))}</w:p>`;
};

/**
 * Groups that took no part in a match are replaced by nothing, so one replacement serves both
 * notations: "sleep {A:[1]}." becomes "sleep [1].".
 */
const plain = (text: string) => text.replace(PART, "$3$6");

async function read(file: string): Promise<string> {
  const xml =
    (await (await JSZip.loadAsync(readFileSync(file))).file("word/document.xml")?.async("string")) ?? "";
  // The order matters. The inner data field goes with its own end mark before end marks become
  // "}", or each citation would close twice. Angle brackets of controls stay escaped until all
  // tags are stripped, since they would be stripped too. A "|" is written only where another
  // paragraph follows directly.
  return xml
    .replace(/ xml:space="preserve"/g, "")
    .replace(/<w:instrText>ADDIN CITE (\w)<\/w:instrText>/g, "{$1:")
    .replace(/<w:r><w:fldChar w:fldCharType="begin"\/><\/w:r><w:r><w:instrText>ADDIN DATA.*?"end"\/>/g, "")
    .replace(/<w:instrText.*?<\/w:instrText>/g, "")
    .replace(/<w:fldChar w:fldCharType="end"\/>/g, "}")
    .replace(/<w:tag w:val="(\w)"\/>/g, "&lt;$1:")
    .replace(/<\/w:sdt>/g, "&gt;")
    .replace(/<\/?m:oMath>/g, "$$")
    .replace(/<\/w:p>(?=<w:p>)/g, "|")
    .replace(/<[^>]+>/g, "")
    .replace(/&lt;/g, "<")
    .replace(/&gt;/g, ">");
}

interface Rewording {
  readonly what: string;
  readonly from: string;
  readonly to: string;
  /**
   * The field's words in an extra pair of brackets, with some text around them: "[1]" after
   * "sleep" is named as "sleep [[1]]. Shift". Left out, it means that the answer must have no
   * `fieldsLost`.
   */
  readonly lost?: readonly string[];
  /** Where it is another in tracked changes. */
  readonly tracked?: { readonly to: string; readonly lost: readonly string[] };
}

test.each<Rewording>([
  {
    what: "two change places",
    from: "Smoking harms sleep {A:(Ito, 2020)}, although not all studies agree {B:(Kim, 2021)}.",
    to: "Not all studies agree {B:(Kim, 2021)}, but smoking harms sleep {A:(Ito, 2020)}.",
  },
  {
    what: "their sentences do",
    from: "Smoking harms sleep {A:[1]}. Shift work shortens nights {B:[2]}.",
    to: "Shift work shortens nights {B:[2]}. Smoking harms sleep {A:[1]}.",
  },
  {
    what: "a sentence goes into another paragraph",
    from: "Smoking harms sleep {A:[1]}. Shift work shortens nights {B:[2]}.|Coffee keeps people awake.",
    to: "Smoking harms sleep {A:[1]}.|Shift work shortens nights {B:[2]}. Coffee keeps people awake.",
  },
  {
    what: "two sentences are joined, and 1 is part of a number too",
    from: "Smoking harms sleep.{A:1} The effect in men was 1.5 times as large.{B:2,3}",
    to: "Smoking harms sleep,{A:1} and the effect was 1.5 times as large in men.{B:2,3}",
  },
  {
    what: "two go into one bracket",
    from: "Smoking harms sleep {A:[1]}. Shift work does too {B:[2]}.",
    to: "Smoking and shift work harm sleep [1, 2].",
    lost: ["sleep [[1]]. Shift", "too [[2]]."],
  },
  {
    what: "they are controls, which have no tracked changes",
    from: "Coffee delays sleep <A:(Ito, 2020)>, and alcohol shortens it <B:(Kim, 2021)>.",
    to: "Alcohol shortens sleep <B:(Kim, 2021)>, and coffee delays it <A:(Ito, 2020)>.",
    tracked: {
      to: "Alcohol shortens sleep (Kim, 2021), and coffee delays it <A:(Ito, 2020)>.",
      lost: ["it [(Kim, 2021)]."],
    },
  },
  {
    what: "a control is filled in",
    from: "Place: <A:Bonn>, signed",
    to: "Place: <A:Ulm>, signed",
  },
  {
    what: "a formula moves",
    from: "We estimated the ratio as $OR=exp(β)$, where β belongs to smoking.",
    to: "With β for smoking, the ratio is $OR=exp(β)$.",
  },
])(
  "citations and formulas go with their words, or are named, when $what",
  async ({ from, to, lost, tracked }) => {
    const cwd = scratchFolder();
    const at = (name: string) => path.join(cwd, name);
    const zip = new JSZip()
      .file("[Content_Types].xml", "<Types/>")
      .file(
        "word/document.xml",
        `<w:document ${SPACES}><w:body>${from.split("|").map(paragraph).join("")}</w:body></w:document>`,
      );
    writeFileSync(at("a.docx"), await zip.generateAsync({ type: "uint8array" }));
    // Proves that the notation survives writing and reading, so later differences come from the
    // command.
    expect(await read(at("a.docx"))).toBe(from);
    const fresh = plain(to).split("|");
    // Paragraphs are paired by their position, so `from` and `to` need equally many. One without a
    // partner would get undefined, which JSON leaves out.
    const changes = plain(from)
      .split("|")
      .map((phrase, index) => [phrase, fresh[index]]);
    writeFileSync(at("c.json"), JSON.stringify(Object.fromEntries(changes)));
    writeFileSync(at("none.json"), "{}");
    // Arguments are split at spaces, so no file name or value may hold one.
    const change = async (line: string) =>
      JSON.parse((await runCommand(replaceText, { cwd, args: line.split(" ") })).stdout);
    expect((await change("a.docx c.json b.docx")).fieldsLost?.words).toEqual(lost);
    expect(await read(at("b.docx"))).toBe(to);
    // Starts from the old file again and replaces the untracked b.docx, which has been compared by
    // now.
    expect((await change("a.docx c.json b.docx --track Bo")).fieldsLost?.words).toEqual(
      tracked?.lost ?? lost,
    );
    // Rejecting writes to another file, because b.docx must keep its tracked changes for the last
    // step, which overwrites it.
    await change("b.docx none.json r.docx --reject Bo");
    expect(await read(at("r.docx"))).toBe(from);
    await change("b.docx none.json b.docx --final");
    expect(await read(at("b.docx"))).toBe(tracked?.to ?? to);
  },
);
