/*
 * Checks that REF fields survive when `replaceText` swaps Chinese paragraphs for English ones.
 * `translated` packs the paragraphs of `BODY` into a small .docx in a scratch folder, runs the
 * command on it with a JSON map of old to new text, and flattens the resulting XML into plain text
 * with each reference in braces. The tests differ only in the changes and extra arguments that
 * they pass, and look at that text and at the references reported as lost.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "../templates/replace-text.ts";

const words = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
const field = (code: string, shown: string) =>
  `<w:fldSimple w:instr=" ${code} ">${words(shown)}</w:fldSimple>`;
/**
 * The id comes from the length of the name, 3 for "Fig" and 6 for "Clause", so names in one
 * document must differ in length.
 */
const place = (name: string, content: string) =>
  `<w:bookmarkStart w:id="${name.length}" w:name="${name}"/>${content}<w:bookmarkEnd w:id="${name.length}"/>`;
const LISTED = '<w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr>';
const SPACE = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const OF_LISTS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships/numbering";

/**
 * The order matters: "Clause" marks the second numbered paragraph, which agrees with the "2" that
 * the last one shows.
 */
const BODY = [
  words("曲线见") + field("REF Fig \\h", "图 3-1") + words("。"),
  place("Fig", words("图 3-") + field("SEQ 图 \\* ARABIC", "1")) + words(" 曲线"),
  LISTED + words("甲方付款。"),
  LISTED + place("Clause", words("乙方交货。")),
  LISTED + words("违反第") + field("REF Clause \\r \\h", "2") + words("条的，赔偿10%。"),
];

async function translated(changes: Readonly<Record<string, string>>, ...more: string[]) {
  const cwd = scratchFolder();
  const body = BODY.map((one) => `<w:p>${one}</w:p>`).join("");
  const level =
    '<w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1"/></w:lvl>';
  const zip = new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", `<w:document ${SPACE}><w:body>${body}</w:body></w:document>`)
    .file(
      "word/_rels/document.xml.rels",
      `<Relationships><Relationship Id="n" Type="${OF_LISTS}" Target="numbering.xml"/></Relationships>`,
    )
    .file(
      "word/numbering.xml",
      `<w:numbering ${SPACE}><w:abstractNum w:abstractNumId="0">${level}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
    );
  writeFileSync(path.join(cwd, "a.docx"), await zip.generateAsync({ type: "uint8array" }));
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  const args = ["a.docx", "c.json", "b.docx", "--language", "en-GB", ...more];
  const { referencesLost } = JSON.parse((await runCommand(replaceText, { cwd, args })).stdout);
  const made = await JSZip.loadAsync(readFileSync(path.join(cwd, "b.docx")));
  const xml = (await made.file("word/document.xml")?.async("string")) ?? "";
  // Tracked deletions go first, or the old words would be read too. The "<" left after the name
  // lets the last step swallow the rest of the field's code: `{Fig:< \h ">` ends as `{Fig:`.
  const references = xml
    .replace(/<w:del .*?<\/w:del>/gs, "")
    .replace(/<w:(?:fldSimple w:instr="|instrText[^>]*>) REF (\w+)/g, "{$1:<")
    .replace(/<\/w:fldSimple>|<w:fldChar w:fldCharType="end"\/>/g, "}")
    .replace(/<[^>]*>?/g, "");
  return { lost: referencesLost?.words, references };
}

/**
 * A key is the whole text of a paragraph, with what its fields show.
 */
const FIGURE = { "曲线见图 3-1。": "Figure 3-1 shows the curves." };

test.each([[[]], [["--track", "Bo"]]])(
  "what a translation calls a figure or a clause still follows its number (%j)",
  async (more) => {
    const { lost, references } = await translated(
      {
        ...FIGURE,
        "图 3-1 曲线": "Figure 3-1 Curves",
        "违反第2条的，赔偿10%。": "Whoever breaks clause 2 pays 10%.",
      },
      ...more,
    );
    expect(lost).toBeUndefined();
    expect(references).toContain("{Fig:Figure 3-1} shows the curves.");
    expect(references).toMatch(/breaks clause \{Clause:.*2\} pays 10%/);
  },
);

test("one that can't follow is told, as where its caption keeps its name, or its number stands for two things", async () => {
  const { lost, references } = await translated({
    ...FIGURE,
    "违反第2条的，赔偿10%。": "Whoever breaks clause 2 pays 10% in 2 days.",
  });
  expect(lost).toEqual(["曲线见[图 3-1]。", "违反第[2]条的，赔偿10%。"]);
  // The sentence is still translated, but as plain words: a kept field would put "}" before "
  // shows".
  expect(references).toContain("Figure 3-1 shows");
});
