/*
 * Builds small Word files from raw XML, runs the replace-text and make-document commands on them,
 * and checks which lines come out as headings and how new lines look. A test writes paragraphs as
 * markup, `desk` packs them into a.docx in a scratch folder, and the commands write their results
 * beside it. `lines` reads a result back as plain text, with "#" before each paragraph whose XML
 * has all the given fragments, so one array tells both words and look. Calls on one desk share
 * their file names and have to be awaited in turn.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer } from "docx";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "../templates/replace-text.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * Both parts that `desk` writes by hand need this on their root, or the prefix "w:" would be bound
 * to nothing.
 */
const SPACE = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const FACE = '<w:rFonts w:eastAsia="仿宋"/>';
/**
 * `run` goes into the properties of the run and `format` into those of the paragraph. The text is
 * put in unescaped, so it must not hold "<" or "&".
 */
const paragraph = (text: string, run = FACE, format = "") =>
  `<w:p><w:pPr>${format}</w:pPr><w:r><w:rPr>${run}</w:rPr><w:t>${text}</w:t></w:r></w:p>`;

/** Of a line that begins with "#", which has the `look`. */
const lineIn = (look: readonly string[]) => (line: string) =>
  line.startsWith("#") ? paragraph(line.slice(1), ...look) : paragraph(line);

/** Only Word's own styles for headings lie in it, unused. */
async function desk(body: string) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  // The style named "heading 1" has the id "1", so a paragraph in Word's own heading style is
  // found below by `<w:pStyle w:val="1"/>`.
  const styles = `<w:style w:type="paragraph" w:default="1" w:styleId="a"><w:name w:val="Normal"/></w:style><w:style w:type="paragraph" w:styleId="1"><w:name w:val="heading 1"/></w:style>`;
  // An empty document of the library supplies the rest of the package; just its text and its
  // styles are replaced.
  const zip = await JSZip.loadAsync(await Packer.toBuffer(new Document({ sections: [] })));
  zip.file("word/document.xml", `<w:document ${SPACE}><w:body>${body}<w:sectPr/></w:body></w:document>`);
  zip.file("word/styles.xml", `<w:styles ${SPACE}>${styles}</w:styles>`);
  writeFileSync(at("a.docx"), await zip.generateAsync({ type: "uint8array" }));
  return {
    // Each call starts from a.docx again and overwrites b.docx, so the changes of a loop don't add
    // up.
    async change(changes: Record<string, string>, ...options: string[]) {
      writeFileSync(at("c.json"), JSON.stringify(changes));
      await runCommand(replaceText, { cwd, args: ["a.docx", "c.json", "b.docx", ...options] });
    },
    // To go on from what `change` wrote, pass b.docx as the template and another name for the
    // output.
    async make(text: string, template = "a.docx", output = "b.docx") {
      writeFileSync(at("a.md"), text);
      const args = ["a.md", output, "--template", template];
      return JSON.parse((await runCommand(makeWordDocument, { cwd, args })).stdout);
    },
    /** With "#" before those that have all of the `look`. */
    async lines(look: readonly string[], name = "b.docx") {
      const file = await JSZip.loadAsync(readFileSync(at(name)));
      const xml = (await file.file("word/document.xml")?.async("string")) ?? "";
      // The space or ">" after "w:p" keeps out "w:pPr", and the lazy match ends at the first
      // closing tag, so paragraphs in table cells come one by one. Fragments are compared as
      // literal text, so the order of elements and attributes within them counts.
      return (xml.match(/<w:p[ >].*?<\/w:p>/gs) ?? []).map(
        (one) => (look.every((part) => one.includes(part)) ? "#" : "") + one.replace(/<[^>]+>/g, ""),
      );
    },
  };
}

/**
 * Each of the three marked lines stands above a plain one. `headingsByHand` takes a look for that
 * of headings if more than one of its lines does so, and more than half of them; here it is 3 of
 * 3.
 */
const LETTER = [
  ...["各文化站：", "我馆定于十月举办公益培训班，现将有关事项通知如下。"],
  ...["#一、时间", "周六上午。", "#二、地点", "三楼多功能厅。", "#三、报名", "请于九月三十日前报名。"],
];

// A look replaces the default FACE, so the rows after the first repeat it to differ from the text
// in one respect alone. Only the last has a second part, for the paragraph's properties.
test.each([
  ["typeface", ['<w:rFonts w:eastAsia="黑体"/>']],
  ["size", [`${FACE}<w:sz w:val="36"/>`]],
  ["weight", [`${FACE}<w:b/>`]],
  ["colour", [`${FACE}<w:color w:val="C00000"/>`]],
  ["level", [FACE, '<w:outlineLvl w:val="0"/>']],
])("lines that stand out by their %s are headings, and new ones look like them", async (_, look) => {
  const { change, make, lines } = await desk(LETTER.map(lineIn(look)).join(""));
  const added = ["#三、名额", "每班二十人。", "#四、报名"];
  // Index 6 is "#三、报名". Three lines take its place, so the 8 lines become 10.
  const expected = LETTER.toSpliced(6, 1, ...added);
  // The new headings are given once as bare text and once with a number sign, as "三、名额" and "#
  // 三、名额"; both must lead to the same result.
  for (const sign of ["", "# "]) {
    await change({ "三、报名": added.map((line) => line.replace("#", sign)).join("\n") });
    expect(await lines(look)).toEqual(expected);
  }
  // The template shows the look of one rank only, so the line with "##" must come out without it.
  await make(
    "---\ntitle: none\n---\n各站：\n\n# 一、甲方\n\n乙。\n\n## （一）丙方\n\n丁。\n\n# 二、戊方\n\n己。",
  );
  expect(await lines(look)).toEqual([
    "各站：",
    "#一、甲方",
    "乙。",
    "（一）丙方",
    "丁。",
    "#二、戊方",
    "己。",
  ]);
});

test("bold lines that are made headings look as before, and a new table of contents lists them beside a new chapter", async () => {
  const bold = "<w:b/>";
  const text = [
    "Cover",
    "#1 Aims",
    "We ask what the lakes are like.",
    "#2 Results",
    "Much.",
    "#3 End",
    "So.",
  ];
  const { change, make, lines } = await desk(text.map(lineIn([bold])).join(""));
  const opening = (words: string) =>
    `---\ntitle: none\ncontents: Contents\nafter: Cover\nbefore: 1 Aims\n---\n${words}`;
  // With no words the call adds no heading, and bold type alone gives Word no level to list.
  expect(await make(opening(""))).toMatchObject({
    contents: expect.stringContaining("no line is a heading for Word"),
  });
  // The untracked run has to come last: what it leaves in b.docx is the template for the loop
  // below.
  for (const options of [["--track", "Ann"], []]) {
    await change({ "1 Aims": "# 1 Aims", "2 Results": "## 2 Results", "3 End": "# 3 End" }, ...options);
    expect(await lines([bold])).toEqual(text);
    // "##" puts "2 Results" on a lower level, so it alone loses its mark here, though it is still
    // bold above.
    expect(await lines([bold, '<w:outlineLvl w:val="0"/>'])).toEqual(
      text.map((line) => line.replace("#2", "2")),
    );
  }
  for (const words of ["", "# Thanks\n\nTo all."]) {
    const answer = await make(opening(words), "b.docx", "c.docx");
    expect(answer).toMatchObject({ note: expect.stringContaining("Word offers to renew it") });
    const listed = (await lines(["PAGEREF"], "c.docx")).flatMap(
      (line) => /^#(?:TOC .*\\u)?(.*?) PAGEREF/.exec(line)?.[1] ?? [],
    );
    // The new chapter goes between "Cover" and "1 Aims", so it is listed first.
    expect(listed).toEqual([...(words ? ["Thanks"] : []), "1 Aims", "2 Results", "3 End"]);
    expect(await lines(['w:dirty="true"'], "c.docx")).toContainEqual(expect.stringMatching(/^#TOC /));
  }
});

test("a new letter has the form of the old one: the address at the margin, the line above it, and each rank's typeface", async () => {
  const [isCentred, isSetIn] = ['<w:jc w:val="center"/>', '<w:ind w:firstLine="640"/>'];
  const ranks = ['<w:rFonts w:eastAsia="黑体"/>', '<w:rFonts w:eastAsia="楷体"/>'];
  const text =
    "我馆定于十月举办公益培训班，请各站通知当地居民，并在九月三十日之前把报名的人的名单报给我们。现将有关事项通知如下：";
  const { make, lines } = await desk(
    [
      paragraph("关于培训的通知", FACE, isCentred) + paragraph("") + paragraph("各文化站："),
      paragraph(text, FACE, isSetIn) + paragraph("一、要求", ranks[0], isSetIn),
      paragraph("（一）早到。各站派一人。", ranks[1], isSetIn) + paragraph("谢谢。", FACE, isSetIn),
    ].join(""),
  );
  await make(
    `---\ntitle: 关于比赛的通知\n---\n各学校：\n\n${text}\n\n# 一、时间\n\n## （一）初赛\n\n周六上午。`,
  );
  // The empty second line is not in the Markdown. It comes from the old letter, where it stands
  // between title and address.
  const expected = ["关于比赛的通知", "", "各学校：", text, "一、时间", "（一）初赛", "周六上午。"];
  const marked = (...those: number[]) =>
    expected.map((line, index) => (those.includes(index) ? `#${line}` : line));
  expect(await lines([isSetIn])).toEqual(marked(3, 4, 5, 6));
  expect(await lines([ranks[0] ?? ""])).toEqual(marked(4));
  // In the old letter this typeface covers a heading together with the sentence behind it. The new
  // heading at 5 takes it, but the text at 6 must not.
  expect(await lines([ranks[1] ?? ""])).toEqual(marked(5));
});

test("what is annexed to a signed letter has a title like the letter's, and an aligned line is not set in", async () => {
  const [centre, right, setIn] = [
    '<w:jc w:val="center"/>',
    '<w:jc w:val="right"/>',
    '<w:ind w:firstLine="640"/><w:jc w:val="both"/>',
  ];
  const [large, black] = ['<w:sz w:val="44"/>', '<w:rFonts w:eastAsia="黑体"/>'];
  const text =
    "我馆定于十月举办公益培训班，请各站通知当地居民，并在九月三十日之前把报名的人的名单报给我们。现将有关事项通知如下：";
  // The letterhead at size 80 is larger than the title at 44 and centred like it, so the largest
  // line is not the one that an annex should look like.
  const letter = [
    paragraph("县政府文件", '<w:sz w:val="80"/>', centre) + paragraph("关于培训的通知", large, centre),
    paragraph("") + paragraph(text, FACE, setIn) + paragraph("一、时间", black, setIn),
    paragraph("周六。", FACE, setIn) + paragraph("二、地点", black, setIn) + paragraph("三楼。", FACE, setIn),
  ].join("");
  const annex =
    '<!-- pagebreak -->\n\n附件\n\n# 回执\n\n| 单位 | 姓名 |\n|---|---|\n| | |\n\n<p align="center">谢谢</p>\n\n请于周五前交。';
  const signed = await desk(letter + paragraph("文化馆", FACE, right));
  await signed.make(`---\ntitle: none\nafter: 文化馆\n---\n${annex}`);
  const unsigned = await desk(letter);
  await unsigned.make(`---\ntitle: none\nafter: 三楼\n---\n${annex}`);
  expect((await signed.lines([large])).filter((line) => line.startsWith("#"))).toEqual([
    "#关于培训的通知",
    "#回执",
  ]);
  // With no signature before it, the annex has the look of the letter's headings and not that of
  // its title.
  expect((await unsigned.lines([black])).filter((line) => line.startsWith("#"))).toEqual([
    "#一、时间",
    "#二、地点",
    "#回执",
  ]);
  // Eight lines come before the signature, so the slice begins with "文化馆". Of what follows, only
  // the last line is running text and has the indent.
  const added = (await signed.lines(['w:firstLine="640"'])).slice(8);
  expect(added).toEqual(["文化馆", "附件", "回执", "", "单位", "姓名", "", "", "谢谢", "#请于周五前交。"]);
  // Pages that lie across begin without a break.
  const across = annex.replace("<!-- pagebreak -->\n\n", "");
  await signed.make(`---\ntitle: none\nafter: 文化馆\norientation: landscape\n---\n${across}`);
  expect((await signed.lines(['w:firstLine="640"'])).slice(8)).toEqual(added);
  expect(await signed.lines([large])).toContain("#回执");
  // A new letter is signed where the old one was, though its text fills the lines.
  await signed.make(`---\ntitle: 关于比赛的通知\n---\n${text}\n\n文化馆\n\n${annex}`);
  expect(await signed.lines([right])).toContain("#文化馆");
  expect(await signed.lines([large])).toContain("#回执");
});

test("quotations and a list in another typeface are no headings", async () => {
  const look = ['<w:rFonts w:eastAsia="楷体"/>'];
  const text = [
    "湖水在这些年里一直很清。",
    "#湖是一面镜子。",
    "人们这样说，也这样写。",
    "#湖水很深。",
    "今天也是如此。",
  ];
  // The quotations end like statements, and "东湖" and "西湖" each stand above a line of their own
  // look. That leaves "南湖" as the only one of five above other text, and `headingsByHand` asks for
  // more than one.
  const list = ["#东湖", "#西湖", "#南湖", "这些湖都很大，也都很深。"];
  const { make, lines } = await desk([...text, ...list].map(lineIn(look)).join(""));
  await make("---\ntitle: none\n---\n# 甲\n\n乙。\n\n# 丙\n\n丁。");
  expect(await lines(['<w:pStyle w:val="1"/>'])).toEqual(["#甲", "乙。", "#丙", "丁。"]);
});

test("the first heading of an Arabic file runs from the right, whatever its style says", async () => {
  const { change, lines } = await desk(paragraph("ما عاصمة بلدك؟", "<w:rtl/>", "<w:bidi/>"));
  await change({ "ما عاصمة بلدك؟": "# القسم ج\nما عاصمة بلدك؟" });
  // The fragment holds the style and the direction in one piece, so both must stand in the same
  // paragraph, one right behind the other.
  expect(await lines(['<w:pStyle w:val="1"/><w:bidi'])).toEqual(["#القسم ج", "ما عاصمة بلدك؟"]);
});

test("a number sign in a table or a sentence stays one, also in tracked changes", async () => {
  const cell = `<w:tbl><w:tr><w:tc>${paragraph("Plots")}</w:tc></w:tr></w:tbl>`;
  const { change, lines } = await desk(
    cell + ["No. 5 is closed.", "End"].map((line) => paragraph(line)).join(""),
  );
  for (const options of [[], ["--track", "Ann"]]) {
    // Only "End" is replaced as a whole paragraph outside a table. "# 5" also comes to stand at
    // the start of its line, but the rest of the sentence follows it.
    await change({ Plots: "# of plots", "No. 5": "# 5", End: "# End" }, ...options);
    expect(await lines(['<w:pStyle w:val="1"/>'])).toEqual([
      expect.stringContaining("# of plots"),
      expect.stringContaining("# 5"),
      "#End",
    ]);
  }
});

test("a title that is made a heading keeps its lines and its size", async () => {
  // The indents on both sides decide where a long title breaks into lines, so they have to outlast
  // the change as the size does.
  const ofTitle = [
    '<w:sz w:val="44"/>',
    '<w:ind w:left="1672" w:right="1672"/><w:jc w:val="center"/>',
  ] as const;
  const { change, lines } = await desk(
    [paragraph("Notice", ...ofTitle), ...LETTER.map(lineIn([`${FACE}<w:b/>`]))].join(""),
  );
  await change({ Notice: "# Notice" });
  expect((await lines([...ofTitle, '<w:outlineLvl w:val="0"/>']))[0]).toBe("#Notice");
});
