/*
 * Runs the replace-text command on small Word files and checks what becomes of tracked changes
 * that are accepted, rejected or left open, by person or by words. The files are put together from
 * raw markup strings, except in the last test, which makes one from Markdown. Each goes into a
 * scratch folder beside a JSON list of replacements, which is empty where only the decision
 * matters. The command writes a second file, and `shown` boils its markup down to a short notation
 * that the expected strings are written in. Some tests feed one output into the next call, so
 * their calls depend on their order.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { commentDocument } from "../word/comments.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { replaceText } from "./replace-text.ts";

/**
 * `shown` prints only the first letter of an author, so the names must differ in it, and the keys
 * here are those same letters.
 */
const NAMES = { P: "Priya Nair", T: "Tom" } as const;
type Who = keyof typeof NAMES;

/**
 * One counter serves the whole module. `TEXT` is built while the module loads, so this and the
 * helpers it calls must stand above it.
 */
let ids = 0;
const nextId = () => {
  ids += 1;
  return ids;
};
/**
 * Content is built before the mark around it, so a nested change has a lower id than its wrapper.
 * Without content this gives an empty element, the form that stands for a changed paragraph end or
 * row.
 */
const mark = (kind: string, who: Who, content = "") =>
  `<w:${kind} w:id="${nextId()}" w:author="${NAMES[who]}" w:date="2026-12-01T09:00:00Z">${content}</w:${kind}>`;
/**
 * `look` is ready markup for the run's format. The preserved space matters because many texts here
 * begin or end with a blank, such as "It cost ".
 */
const run = (text: string, look = "") =>
  `<w:r>${look && `<w:rPr>${look}</w:rPr>`}<w:t xml:space="preserve">${text}</w:t></w:r>`;
/**
 * Text that begins with "<" is taken as finished runs, which allows one person's removal inside
 * another's insertion, as with "soon " in "All soon agreed."
 */
const ins = (who: Who, text: string) => mark("ins", who, text.startsWith("<") ? text : run(text));
/**
 * Struck text has an element name of its own. The word boundary keeps the pattern to the text
 * element, opening and closing tag alike.
 */
const del = (who: Who, text: string) => mark("del", who, run(text).replace(/w:t\b/g, "w:delText"));
/**
 * `end` marks the paragraph's end as added or struck out, which is a change apart from those in
 * `content`. Accepting a struck end joins the paragraph with the next one.
 */
const paragraph = (content: string, { end = "", format = "" } = {}) =>
  `<w:p><w:pPr>${format}<w:rPr>${end}</w:rPr></w:pPr>${content}</w:p>`;
/**
 * Without `who` the row is plain. Otherwise the text, the row and the end of its paragraph are
 * marked with the same kind, so that a decision can take out the row and not just its words.
 */
const row = (text: string, who?: Who, kind: "ins" | "del" = "ins") => {
  const content = who ? { ins, del }[kind](who, text) : run(text);
  const end = who ? mark(kind, who) : "";
  return `<w:tr><w:trPr>${end}</w:trPr><w:tc>${paragraph(content, { end })}</w:tc></w:tr>`;
};
/**
 * Both places of a move carry the range name "move1". That name ties them together, so deciding at
 * one place decides at the other, too.
 */
const moved = (kind: "moveFrom" | "moveTo", who: Who, text: string) => {
  // The start and the end of the range need the same id to be found as a pair, so it is drawn once
  // here and not by `mark`.
  const id = nextId();
  const start = `<w:${kind}RangeStart w:id="${id}" w:author="${NAMES[who]}" w:name="move1"/>`;
  const content = mark(kind, who, run(text));
  return paragraph(`${start}${content}<w:${kind}RangeEnd w:id="${id}"/>`, { end: mark(kind, who) });
};

/** As Word keeps the changes of two people in one text. */
const TEXT = [
  paragraph(
    `<w:commentRangeStart w:id="0"/>${run("It cost ")}${del("P", "3")}${ins("P", "4")}<w:commentRangeEnd w:id="0"/>` +
      `${mark("del", "P", '<w:r><w:commentReference w:id="0"/></w:r>')}${ins("T", " or 5")}${run(" pounds.")}`,
  ),
  paragraph(ins("P", `${run("All ")}${del("T", "soon ")}${run("agreed.")}`), { end: mark("ins", "P") }),
  paragraph(del("P", "Nobody") + ins("T", "Some") + del("P", " knew."), { end: mark("del", "P") }),
  moved("moveFrom", "T", "Moved."),
  paragraph(run("Bold", `<w:b/>${mark("rPrChange", "P", "<w:rPr><w:i/></w:rPr>")}`), {
    format: '<w:pStyle w:val="Heading1"/>',
    end: "",
  }).replace("</w:pPr>", `${mark("pPrChange", "T", '<w:pPr><w:pStyle w:val="Quote"/></w:pPr>')}</w:pPr>`),
  moved("moveTo", "T", "Moved."),
  `<w:tbl>${row("kept")}${row("new", "P")}${row("old", "T", "del")}</w:tbl>`,
  paragraph(run("End.")),
].join("");

/**
 * The package is put together once and written anew for each `decide`, so several calls on one
 * desk start from the same undecided text.
 */
function desk() {
  const cwd = scratchFolder();
  const inWord = (name: string, content: string) =>
    `<w:${name} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${content}</w:${name}>`;
  const comment = `<w:comment w:id="0" w:author="Tom">${paragraph(run("Says who?"))}</w:comment>`;
  const zip = new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", inWord("document", `<w:body>${TEXT}</w:body>`))
    .file("word/comments.xml", inWord("comments", comment));
  // An empty list of replacements, so whatever differs in the output comes from the options alone.
  writeFileSync(path.join(cwd, "none.json"), "{}");
  return {
    async decide(...options: string[]) {
      writeFileSync(path.join(cwd, "a.docx"), await zip.generateAsync({ type: "uint8array" }));
      const args = ["a.docx", "none.json", "b.docx", ...options];
      const answer = JSON.parse((await runCommand(replaceText, { cwd, args })).stdout);
      // After a refusal `b.docx` may still be there from an earlier call, so it is not read.
      if (!answer.ok) return { answer, shown: "" };
      const made = await JSZip.loadAsync(readFileSync(path.join(cwd, "b.docx")));
      return { answer, shown: shown((await made.file("word/document.xml")?.async("string")) ?? "") };
    },
  };
}

/** "+" and "-" with who wrote or struck out the words behind them, "~" for a format, and "|" for the end of a paragraph. */
const shown = (xml: string) =>
  xml
    .replace(/<w:pPr>(.*?)<\/w:pPr>/gs, (_, format: string) => {
      // Only a style at the very start counts. The former style sits further on inside the format
      // change, so a heading that was a quote reads "Heading1:~T" and not "Quote:".
      const style = /^<w:pStyle w:val="(\w+)"/.exec(format)?.[1];
      // Paragraph ends are read here, ahead of the replacement for marks around text, which would
      // otherwise print these empty marks as brackets.
      const ends = [...format.matchAll(/<w:(ins|del|moveFrom|moveTo) [^>]*author="(.)/g)];
      // "T" is fixed for a changed paragraph format, as "P" is further down for a changed run
      // format, because in `TEXT` Tom made the one and Priya Nair the other.
      return `${style ? `${style}:` : ""}${/pPrChange/.test(format) ? "~T" : ""}${ends.map(([, kind, who]) => `¶${SIGNS[kind as keyof typeof SIGNS]}${who}`).join("")}`;
    })
    .replace(/<w:trPr>(.*?)<\/w:trPr>/gs, (_, format: string) => (/<w:(?:ins|del)/.test(format) ? "row" : ""))
    .replace(
      /<w:rPr><w:(\w)\/>(<w:rPrChange.*?<\/w:rPrChange>)?<\/w:rPr>/g,
      (_, look, change) => `${look}${change ? "~P" : ""}:`,
    )
    .replace(
      /<w:(ins|del|moveFrom|moveTo) [^>]*author="(.)[^>]*[^/]>/g,
      (_, kind, who) => `[${SIGNS[kind as keyof typeof SIGNS]}${who} `,
    )
    .replace(/<\/w:(?:ins|del|moveFrom|moveTo)>/g, "]")
    .replace(/<w:commentReference[^>]*>/g, "^")
    .replace(/<\/w:p>/g, "|")
    .replace(/<[^>]+>/g, "");
/**
 * A moved text reads like a removal at its old place and an addition at its new one.
 */
const SIGNS = { ins: "+", del: "-", moveFrom: "-", moveTo: "+" };

/**
 * The undecided text, piece by piece. The keys must stay in document order, since the tests join
 * the values. For example, "¶-P[-P Nobody]" is a paragraph whose end and first word Priya Nair
 * struck out.
 */
const ALL = {
  cost: "It cost [-P 3][+P 4][-P ^][+T  or 5] pounds.|",
  agreed: "¶+P[+P All [-T soon ]agreed.]|",
  knew: "¶-P[-P Nobody][+T Some][-P  knew.]|",
  away: "¶-T[-T Moved.]|",
  bold: "Heading1:~Tb~P:Bold|",
  here: "¶+T[+T Moved.]|",
  rows: "kept|row¶+P[+P new]|row¶-T[-T old]|End.|",
};

// `becomes` names only the pieces that differ from `ALL`, and without `left` both people still
// have open changes. Words outrank names whatever the order: in the case with three options, "It
// cost 4" turns Priya Nair's accepted 3 → 4 back into 3, while her other changes stay accepted.
// The "^" survives in every case, although she struck out the run that holds it, because a
// comment's marks are lifted out of a removal before it goes.
test.each<{ asked: string[]; becomes: Partial<typeof ALL>; left?: string[] }>([
  {
    asked: ["--accept", "Priya Nair"],
    becomes: {
      cost: "It cost 4^[+T  or 5] pounds.|",
      agreed: "All [-T soon ]agreed.|",
      // A paragraph without its end goes on in the next one.
      knew: "",
      away: "¶-T[+T Some][-T Moved.]|",
      bold: "Heading1:~Tb:Bold|",
      rows: "kept|new|row¶-T[-T old]|End.|",
    },
    left: ["Tom"],
  },
  {
    asked: ["--reject", "Priya Nair"],
    becomes: {
      cost: "It cost 3^[+T  or 5] pounds.|",
      agreed: "",
      knew: "Nobody[+T Some] knew.|",
      bold: "Heading1:~Ti:Bold|",
      rows: "kept|row¶-T[-T old]|End.|",
    },
    left: ["Tom"],
  },
  {
    asked: ["--reject", "Tom"],
    becomes: {
      cost: "It cost [-P 3][+P 4][-P ^] pounds.|",
      agreed: "¶+P[+P All soon agreed.]|",
      knew: "¶-P[-P Nobody][-P  knew.]|",
      away: "Moved.|",
      bold: "Quote:b~P:Bold|",
      here: "",
      rows: "kept|row¶+P[+P new]|old|End.|",
    },
    left: ["Priya Nair"],
  },
  {
    asked: ["--reject", "Tom", "--accept", "Priya Nair", "--reject", "It cost 4"],
    becomes: {
      cost: "It cost 3^ pounds.|",
      agreed: "All soon agreed.|",
      knew: "",
      away: "Moved.|",
      bold: "Quote:b:Bold|",
      here: "",
      rows: "kept|new|old|End.|",
    },
    left: [],
  },
  { asked: ["--reject", "soon"], becomes: { agreed: "¶+P[+P All soon agreed.]|" } },
  { asked: ["--accept", "Moved."], becomes: { away: "", here: "Moved.|" } },
  { asked: ["--accept", "new"], becomes: { rows: "kept|new|row¶-T[-T old]|End.|" } },
  { asked: ["--reject", "Bold"], becomes: { bold: "Quote:i:Bold|" } },
])(
  "changes are decided on by $asked, and the others and the comments stay",
  async ({ asked, becomes, left }) => {
    const { answer, shown } = await desk().decide(...asked);
    // Overwritten keys keep their place in the spread, so the joined string stays in document
    // order.
    expect(shown).toBe(Object.values({ ...ALL, ...becomes }).join(""));
    expect(answer).not.toHaveProperty("commentsTakenOut");
    // People are sorted because they are reported in the order of their changes. No one left may
    // mean that the property is absent, hence the empty list.
    expect((answer.changesLeftOf ?? []).toSorted()).toEqual(left ?? ["Priya Nair", "Tom"]);
  },
);

// `--final` accepts everything first, and the named person's verdict then overrides that for his
// changes. So "Moved." stays at its first place and is gone from the second. Unlike the cases
// above, the comment goes as well and its text is reported.
test("a final text may leave out one person's changes, and words without a change are refused", async () => {
  const { decide } = desk();
  const { answer, shown } = await decide("--final", "--reject", "Tom");
  expect(shown).toBe("It cost 4 pounds.|All soon agreed.|Moved.|Quote:b:Bold|kept|new|old|End.|");
  expect(answer.commentsTakenOut).toEqual(["Says who?"]);
  // "pounds" does stand in the text, but its run lies in no change, and no figure caption holds
  // the word either.
  expect((await decide("--accept", "pounds")).answer).toMatchObject({
    error: "NO_SUCH_CHANGE",
    people: ["Priya Nair", "Tom"],
  });
});

/**
 * A field takes five runs: begin, instruction, separator, the result a reader sees, and end. The
 * instruction is text in the markup too, so the tests cut it out before they call `shown`.
 */
const field = (instruction: string, shown: string) =>
  `<w:r><w:fldChar w:fldCharType="begin"/></w:r><w:r><w:instrText>${instruction}</w:instrText></w:r>` +
  `<w:r><w:fldChar w:fldCharType="separate"/></w:r>${run(shown)}<w:r><w:fldChar w:fldCharType="end"/></w:r>`;
/**
 * One removal goes around the whole line. Field instructions have a struck form of their own, just
 * as text has.
 */
const struck = (line: string) =>
  mark("del", "P", line.replace(/w:t\b/g, "w:delText").replace(/w:instrText/g, "w:delInstrText"));

/** Figures 1 to 3 with captions in two languages, as Word keeps them while somebody's removal of the second waits. */
function figures(): Promise<Uint8Array> {
  const caption = (label: string, number: number, name: string) =>
    `${run(label)}${field(`SEQ ${label}`, String(number))}${run(name)}`;
  // Three paragraphs for each figure: the picture and its two captions. In the second figure both
  // the content and the end of each are struck out, so accepting leaves no empty lines behind.
  const content = ["一", "二", "三"].flatMap((name, index) => {
    const lines = [
      `<w:r><w:drawing><a:blip r:embed="r${name}"/></w:drawing></w:r>`,
      caption("图 ", index + 1, ` ${name}`),
      caption("Fig. ", index + 1, ` ${"ABC"[index]}`),
    ];
    return lines.map((line) =>
      index === 1 ? paragraph(struck(line), { end: mark("del", "P") }) : paragraph(line),
    );
  });
  const names =
    'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:a="a" xmlns:r="r"';
  // Tom's "Yes." has nothing to do with the figures. It shows whether a decision reaches beyond
  // what was asked.
  const body = `${content.join("")}${paragraph(run("End.") + ins("T", "Yes."))}`;
  return new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", `<w:document ${names}><w:body>${body}</w:body></w:document>`)
    .generateAsync({ type: "uint8array" });
}

test("a figure that somebody struck out goes or stays with its picture and captions, and the others count on", async () => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await figures());
  writeFileSync(path.join(cwd, "none.json"), "{}");
  // The line is split at blanks, so no file name or option value in it may contain one.
  const decide = async (line: string) => {
    const { stdout } = await runCommand(replaceText, { cwd, args: line.split(" ") });
    const xml = await (await JSZip.loadAsync(readFileSync(path.join(cwd, "b.docx"))))
      .file("word/document.xml")
      ?.async("string");
    // Each picture becomes a sign in brackets, taken from its relation id: "r二" reads "[二]".
    // Without this the tag would be stripped and the picture could not be seen in the result.
    const text = (xml ?? "")
      .replace(/<w:instrText.*?<\/w:instrText>/gs, "")
      .replace(/<a:blip[^>]*"r(.)"\/>/g, "[$1]");
    return [JSON.parse(stdout).leftOut, shown(text)];
  };
  // The lines as they stood before the count was renewed, so the figure is reported as number 2,
  // although the third one has that number afterwards.
  const leftOut = ["[Picture]", "图 2 二", "Fig. 2 B"];
  const others = "[一]|图 1 一|Fig. 1 A|[三]|图 2 三|Fig. 2 C|End.";
  expect(await decide("a.docx none.json b.docx --final")).toEqual([leftOut, `${others}Yes.|`]);
  // "二" stands in one caption only. The picture and the English caption go with it because the
  // whole figure is one person's removal, while Tom's insertion stays open.
  expect(await decide("a.docx none.json b.docx --accept 二")).toEqual([leftOut, `${others}[+T Yes.]|`]);
  expect(await decide("a.docx none.json b.docx --final --reject 二")).toEqual([
    undefined,
    "[一]|图 1 一|Fig. 1 A|[二]|图 2 二|Fig. 2 B|[三]|图 3 三|Fig. 3 C|End.Yes.|",
  ]);
});

// Each case sets the numbers that the fields show beforehand, which may be out of step with one
// another. In "it is accepted" the third caption shows 3 but its reference 2: the reference
// becomes 3, while the typed "图1-2" is no field, so it stays and its line is reported for a check.
// Without `line` nothing is decided, and without `changes` no words are replaced.
test.each<{
  what: string;
  second: "ins" | "del";
  /** What the captions show, the references to the second and the third, and one that is typed. */
  shows: readonly string[];
  line?: string;
  changes?: Record<string, string>;
  becomes: string;
  told?: object;
}>([
  {
    what: "a new one is refused that only the captions were counted with",
    ...{ second: "ins", shows: ["1", "2", "3", "", "2", "2"], line: "--reject 二" },
    becomes: "图 1-1 一|图 1-2 三|见图 1-2。另见图1-2。|",
  },
  {
    what: "it is accepted",
    ...{ second: "ins", shows: ["1", "2", "3", "", "2", "2"], line: "--accept 二" },
    becomes: "图 1-1 一|图 1-2 二|图 1-3 三|见图 1-3。另见图1-2。|",
    told: { numbersChanged: { "图 1-2": "图 1-3" }, linesToCheck: ["见图 1-3。⟦另见图1-2。⟧"] },
  },
  {
    what: "it came with the number of another",
    ...{ second: "ins", shows: ["1", "1", "2", "", "2", "2"], line: "--final" },
    becomes: "图 1-1 一|图 1-2 二|图 1-3 三|见图 1-3。另见图1-2。|",
    told: { numbersChanged: { "图 1-2": "图 1-3" }, linesToCheck: ["见图 1-3。⟦另见图1-2。⟧"] },
  },
  {
    what: "nobody decides on that",
    ...{ second: "ins", shows: ["1", "1", "2", "", "2", "2"], changes: { 另见: "又见" } },
    becomes: "图 1-1 一|¶+P[+P 图 1-1 二]|图 1-2 三|见图 1-2。又见图1-2。|",
    told: { referencesToCheck: { "图 1-[1] 二": expect.stringContaining("becomes 2") } },
  },
  {
    what: "one is struck out for good",
    ...{ second: "del", shows: ["1", "2", "3", "", "3", "2"], line: "--accept 二" },
    becomes: "图 1-1 一|图 1-2 三|见图 1-2。另见图1-2。|",
    told: {
      numbersChanged: { "图 1-2": "taken out", "图 1-3": "图 1-2" },
      linesToCheck: ["见图 1-2。⟦另见图1-2。⟧"],
    },
  },
  {
    what: "another goes while that is open",
    ...{ second: "del", shows: ["1", "2", "3", "2", "3", "2"], changes: { "图 1-1 一": "" } },
    becomes: "¶-P[-P 图 1-1 二]|图 1-2 三|见图 1-1图 1-2。另见图1-2。|",
    told: {
      numbersChanged: { "图 1-1": "taken out", "图 1-2 – 图 1-3": "图 1-1 – 图 1-2" },
      linesToCheck: ["见图 1-1图 1-2。⟦另见图1-2。⟧"],
    },
  },
])("captions and references have one number when $what", async (one) => {
  const cwd = scratchFolder();
  // The first three values belong to the captions. An empty `toSecond` means that there is no
  // reference to the second one.
  const [toSecond = "", toThird = "", typed = ""] = one.shows.slice(3);
  const captions = ["一", "二", "三"].map((name, index) => {
    // "1-" is typed, and only the last number is a field that can be counted anew.
    const label = run("图 1-") + field("SEQ 图", one.shows[index] ?? "");
    const text = label + run(` ${name}`);
    const isSecond = index === 1;
    const content = !isSecond ? text : one.second === "del" ? struck(text) : mark("ins", "P", text);
    // Names count from 0, so `REF p1` points to the second caption and `REF p2` to the third.
    const place = `<w:bookmarkStart w:id="${index}" w:name="p${index}"/>`;
    // The bookmark begins inside the insertion or removal, if there is one, and ends before the
    // run that holds a blank and a single sign, such as " 二". It thus spans label and number
    // without the name.
    return paragraph(
      // A reference shows the label alone.
      content
        .replace(/^(?:<w:(?:ins|del) [^>]*>)?/, `$&${place}`)
        .replace(/(?=<w:r><w:(?:t|delText) [^>]*> .<)/, `<w:bookmarkEnd w:id="${index}"/>`),
      { end: isSecond ? mark(one.second, "P") : "" },
    );
  });
  const references = [toSecond && field("REF p1", `图 1-${toSecond}`), field("REF p2", `图 1-${toThird}`)];
  const text = paragraph(run("见") + references.join("") + run(`。另见图1-${typed}。`));
  const names = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
  const file = new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file(
      "word/document.xml",
      `<w:document ${names}><w:body>${captions.join("")}${text}</w:body></w:document>`,
    );
  writeFileSync(path.join(cwd, "a.docx"), await file.generateAsync({ type: "uint8array" }));
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(one.changes ?? {}));
  const args = ["a.docx", "c.json", "b.docx", ...(one.line?.split(" ") ?? [])];
  const answer = JSON.parse((await runCommand(replaceText, { cwd, args })).stdout);
  const { numbersChanged, referencesToCheck, linesToCheck } = answer;
  const made = await JSZip.loadAsync(readFileSync(path.join(cwd, "b.docx")));
  const xml = (await made.file("word/document.xml")?.async("string")) ?? "";
  // Struck instructions are cut out, too, since a caption whose removal is still open keeps them.
  // The back reference pairs each opening tag with its own closing tag.
  expect(shown(xml.replace(/<w:(instr|delInstr)Text.*?<\/w:\1Text>/gs, ""))).toBe(one.becomes);
  // `toEqual` passes over undefined properties, so a case without `told` demands that none of the
  // three reports is there.
  expect({ numbersChanged, referencesToCheck, linesToCheck }).toEqual(one.told ?? {});
});

test.each(["", "(a) 左  (b) 右", "注:虚线为多年平均。"])(
  "an exchanged picture is named by its caption, and a figure is struck out as a whole, with '%s' between them",
  async (line) => {
    const cwd = scratchFolder();
    const picture = (name: string) => `<w:r><w:drawing><a:blip r:embed="r${name}"/></w:drawing></w:r>`;
    // Here the instruction is an attribute of the field's tag, so it vanishes with the tag and the
    // number remains.
    const caption = (name: string) =>
      paragraph(`${run("图 ")}<w:fldSimple w:instr="SEQ 图">${run("1")}</w:fldSimple>${run(` ${name}`)}`);
    // The exchange of the picture is tracked, but the caption is not. "湖" therefore meets no
    // change of its own and has to lead to those of the picture above it. "Yes." is by the same
    // person and must stay open when only the figure is decided on.
    const body = [
      paragraph(mark("del", "P", picture("旧")) + mark("ins", "P", picture("新"))),
      ...[line && paragraph(run(line)), caption("湖"), paragraph(run("End.") + ins("P", "Yes."))],
    ].join("");
    const names =
      'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:a="a" xmlns:r="r"';
    const file = new JSZip()
      .file("[Content_Types].xml", "<Types/>")
      .file(
        "_rels/.rels",
        '<Relationships><Relationship Id="a" Type="officeDocument" Target="word/document.xml"/></Relationships>',
      )
      .file("word/document.xml", `<w:document ${names}><w:body>${body}</w:body></w:document>`);
    writeFileSync(path.join(cwd, "a.docx"), await file.generateAsync({ type: "uint8array" }));
    writeFileSync(path.join(cwd, "none.json"), "{}");
    // The key names the picture and its caption and leaves out the line between them, which is
    // expected to go with the figure all the same.
    writeFileSync(path.join(cwd, "out.json"), JSON.stringify({ "[Picture]\n图 1 湖": "" }));
    const text = async (line: string) => {
      const { stdout } = await runCommand(replaceText, { cwd, args: line.split(" ") });
      // Returns before the output is opened, so this answer does not depend on a file being there.
      if (JSON.parse(stdout).unchanged) return "UNCHANGED";
      const made = await JSZip.loadAsync(readFileSync(path.join(cwd, line.split(" ")[2] ?? "")));
      const xml = (await made.file("word/document.xml")?.async("string")) ?? "";
      return shown(
        xml.replace(/<w:instrText.*?<\/w:instrText>/gs, "").replace(/<a:blip[^>]*"r(.)"\/>/g, "[$1]"),
      );
    };
    const below = line && `${line}|`;
    expect(await text("a.docx none.json b.docx --reject 湖")).toBe(`[旧]|${below}图 1 湖|End.[+P Yes.]|`);
    expect(await text("a.docx none.json b.docx --final")).toBe(`[新]|${below}图 1 湖|End.Yes.|`);
    // The input has no open change left, so a second `--final` finds nothing to do.
    expect(await text("b.docx none.json c.docx --final")).toBe("UNCHANGED");
    // Called for its file alone: the next two calls both start from this `c.docx` with Ann's
    // tracked removal. Accepting it must give the same text as the untracked removal after them.
    await text("b.docx out.json c.docx --track Ann");
    expect(await text("c.docx none.json d.docx --reject Ann")).toBe(`[新]|${below}图 1 湖|End.Yes.|`);
    expect(await text("c.docx none.json d.docx --accept Ann")).toBe("End.Yes.|");
    expect(await text("b.docx out.json d.docx")).toBe("End.Yes.|");
    // "End.Yes." is a paragraph of the file but not the caption of a picture, so the pair names no
    // figure.
    writeFileSync(path.join(cwd, "out.json"), JSON.stringify({ "[Picture]\nEnd.Yes.": "" }));
    const { stdout } = await runCommand(replaceText, { cwd, args: ["b.docx", "out.json", "d.docx"] });
    expect(JSON.parse(stdout)).toMatchObject({ error: "FIGURE_NOT_FOUND" });
  },
);

test("a figure moves as a whole, with the changes that others have made, and comes back when that is rejected", async () => {
  const cwd = scratchFolder();
  const picture = (name: string) => `<w:r><w:drawing><a:blip r:embed="r${name}"/></w:drawing></w:r>`;
  const caption = (label: string, name: string) =>
    paragraph(`${run(label)}<w:fldSimple w:instr="SEQ ${label}">${run("1")}</w:fldSimple>${run(name)}`);
  const body = [
    ...[paragraph(run("Start.")), paragraph(picture("旧")), paragraph(run("(a) 左") + ins("P", "  (b) 右"))],
    ...[caption("图 ", " 湖"), caption("Fig. ", " Lake"), paragraph(run("Text.")), paragraph(run("End."))],
  ].join("");
  const names =
    'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:a="a" xmlns:r="r"';
  // The same picture paragraph with an exchange that is still open, for the one move that is
  // refused.
  const exchanged = mark("del", "P", picture("旧")) + mark("ins", "P", picture("新"));
  for (const [name, content] of [
    ["a.docx", body],
    ["exchanged.docx", body.replace(picture("旧"), exchanged)],
  ] as const) {
    const file = new JSZip()
      .file("[Content_Types].xml", "<Types/>")
      .file("word/document.xml", `<w:document ${names}><w:body>${content}</w:body></w:document>`);
    writeFileSync(path.join(cwd, name), await file.generateAsync({ type: "uint8array" }));
  }
  writeFileSync(path.join(cwd, "none.json"), "{}");
  // Only the picture and its first caption are named, at the old place and the new. The line "(a)
  // 左" and the English caption have to travel along unasked.
  const move = { "[Picture]\n图 1 湖": "", "End.": "[Picture]\n图 1 湖\nEnd." };
  writeFileSync(path.join(cwd, "move.json"), JSON.stringify(move));
  // The texts around the figure change places and the figure is not named. It is expected to stay
  // between "Start." and "Text."
  const around = { "Start.": "", "Text.": "", "End.": "End.\nStart.\nText." };
  writeFileSync(path.join(cwd, "around.json"), JSON.stringify(around));
  const text = async (line: string) => {
    await runCommand(replaceText, { cwd, args: line.split(" ") });
    const made = await JSZip.loadAsync(readFileSync(path.join(cwd, line.split(" ")[2] ?? "")));
    const xml = (await made.file("word/document.xml")?.async("string")) ?? "";
    return shown(
      xml.replace(/<w:instrText.*?<\/w:instrText>/gs, "").replace(/<a:blip[^>]*"r(.)"\/>/g, "[$1]"),
    );
  };
  // The four lines of the figure, which have to stay together. Only the inserted "(b) 右" differs:
  // still an open change of Priya Nair's, or plain text once Ann's tracked move is accepted.
  const lines = (inserted: string) => `[旧]|(a) 左${inserted}|图 1 湖|Fig. 1 Lake|`;
  const added = "[+P   (b) 右]";
  expect(await text("a.docx move.json b.docx")).toBe(`Start.|Text.|${lines(added)}End.|`);
  expect(await text("a.docx around.json b.docx")).toBe(`End.|Start.|${lines(added)}Text.|`);
  // Overwrites `b.docx` with a tracked move, from which the accepting and the rejecting call below
  // both start.
  await text("a.docx move.json b.docx --track Ann");
  expect(await text("b.docx none.json c.docx --accept Ann")).toBe(`Start.|Text.|${lines("  (b) 右")}End.|`);
  expect(await text("b.docx none.json c.docx --reject Ann")).toBe(`Start.|${lines(added)}Text.|End.|`);
  const args = ["exchanged.docx", "move.json", "d.docx", "--track", "Ann"];
  expect((await runCommand(replaceText, { cwd, args })).stdout).toContain("can't move in tracked changes");
});

// While a tracked move is open, the clause stands at both places, and its comment may do so as
// well. Whichever place goes, one comment has to remain at the other.
test("a clause that moved has its comment once, whether the move is accepted or rejected", async () => {
  const cwd = scratchFolder();
  const clause = "The fee is 300 euros.";
  // The clause is taken out as a key and added behind "Term.", with the same wording in both,
  // which makes it a move.
  const files = {
    "a.md": `1. Scope.\n2. ${clause}\n3. Term.`,
    "q.json": JSON.stringify([{ on: "300 euros", text: "Too much?" }]),
    "c.json": JSON.stringify({ [clause]: "", "Term.": `Term.\n${clause}` }),
    "none.json": "{}",
  };
  for (const [name, content] of Object.entries(files)) writeFileSync(path.join(cwd, name), content);
  const call = (command: Command, line: string) => runCommand(command, { cwd, args: line.split(" ") });
  await call(makeWordDocument, "a.md a.docx");
  // The comment is written into `a.docx` itself and has to be there before the move, so that the
  // move has something to carry along.
  await call(commentDocument, "a.docx q.json a.docx --author Bo");
  await call(replaceText, "a.docx c.json b.docx --track Ann");
  for (const [option, text] of [
    ["--accept", `Scope.|Term.|${clause}`],
    ["--reject", `Scope.|${clause}|Term.`],
  ]) {
    await call(replaceText, `b.docx none.json c.docx ${option} Ann`);
    const made = await JSZip.loadAsync(readFileSync(path.join(cwd, "c.docx")));
    const [xml, comments] = await Promise.all(
      ["document", "comments"].map((name) => made.file(`word/${name}.xml`)?.async("string")),
    );
    // The style names that `shown` puts before paragraphs are cut off, as they do not matter here.
    // The "^" must follow "euros", the end of the words that were commented on.
    expect(shown(xml ?? "").replace(/\w+:/g, "")).toBe(`${text?.replace("euros", "euros^")}|`);
    // The comments part is counted as well, since a comment could linger there after its sign has
    // left the text.
    expect(comments?.match(/Too much/g)).toHaveLength(1);
  }
});
