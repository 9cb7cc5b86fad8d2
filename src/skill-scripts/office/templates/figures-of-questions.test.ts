/*
 * Runs `replaceText` on tiny Word files and checks what becomes of a drawing when the text beside
 * it goes. `desk` turns a one-line notation into a.docx and hands back a function that applies
 * changes and reads the result in nearly the same notation, so that a test can compare short
 * strings. A picture either goes, listed in `figuresTakenOut`, or stays and is listed in
 * `figuresLeft`; `leftBy` checks the second case and also tries the phrase that each entry offers.
 * Calls on one desk share its folder, and the desk writes a.docx just once, so those that read it
 * begin from the same paper.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "./replace-text.ts";

const WORDS = "<w:txbxContent><w:p><w:r><w:t>F</w:t></w:r></w:p></w:txbxContent>";
const floating = (content: string) => `<w:drawing><wp:anchor>${content}</wp:anchor></w:drawing>`;
const SHAPE = floating("<wps:wsp><a:prstGeom/></wps:wsp>");
const LETTERED = floating(`<wps:wsp><a:prstGeom/></wps:wsp><wps:wsp>${WORDS}</wps:wsp>`);

/**
 * Only "w" gets its real namespace. The others are bound to their own prefix, which is enough to
 * keep the XML well-formed: a prefix without any binding would not be.
 */
const NAMES = ["w", "wp", "wps", "a", "v", "o", "mc"]
  .map(
    (name) =>
      `xmlns:${name}="${name === "w" ? "http://schemas.openxmlformats.org/wordprocessingml/2006/main" : name}"`,
  )
  .join(" ");

const FRAMES: Readonly<Record<string, string>> = {
  "[": "<w:tbl><w:tr><w:tc>",
  "/": "</w:tc><w:tc>",
  "//": "</w:tc></w:tr><w:tr><w:tc>",
  "]": "</w:tc></w:tr></w:tbl>",
  "(": "<w:p><w:r><w:pict><v:textbox><w:txbxContent>",
  ")": "</w:txbxContent></v:textbox></w:pict></w:r></w:p>",
};

/** "@" is the figure. "[" begins a table, "/" its next cell, "//" its next row, and "(" a text box. */
async function desk(paper: string, figure: string) {
  const cwd = scratchFolder();
  const lines = paper.split("|").map((line) => {
    const frame = FRAMES[line];
    if (frame) return frame;
    // The group in the pattern keeps each "@" among the parts. Empty parts make no run, so an
    // empty line, as in "a||b", becomes a paragraph without words.
    const runs = line.split(/(@)/).map((part) => (part === "@" ? figure : part && `<w:t>${part}</w:t>`));
    return `<w:p>${runs.map((run) => run && `<w:r>${run}</w:r>`).join("")}</w:p>`;
  });
  const made = new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file(
      "_rels/.rels",
      '<Relationships><Relationship Id="a" Type="officeDocument" Target="word/document.xml"/></Relationships>',
    )
    .file("word/document.xml", `<w:document ${NAMES}><w:body>${lines.join("")}</w:body></w:document>`);
  writeFileSync(path.join(cwd, "a.docx"), await made.generateAsync({ type: "uint8array" }));
  return async (changes: Record<string, string>, files = "a.docx b.docx", ...options: string[]) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    const [from = "", to = ""] = files.split(" ");
    const { stdout } = await runCommand(replaceText, { cwd, args: [from, "c.json", to, ...options] });
    const answer = JSON.parse(stdout);
    // A refused change is answered without a look at the target, which may not be there or may
    // come from an earlier call.
    if (!answer.ok) return { text: "", answer };
    const file = await JSZip.loadAsync(readFileSync(path.join(cwd, to)));
    const xml = (await file.file("word/document.xml")?.async("string")) ?? "";
    // Drawings are replaced first, as their text boxes hold paragraphs and words of their own that
    // would else mix with those of the page. The bar is set only where one paragraph directly
    // follows another, so the borders of cells and tables leave no trace in the text.
    const text = xml
      .replace(/<w:(drawing|pict|object)>.*?<\/w:\1>/gs, "@")
      .replace(/<\/w:p>(?=<w:p[ >])/g, "|")
      .replace(/<[^>]+>/g, "");
    return { text, answer };
  };
}

const GONE = { "2. Slope?": "", "A. Up": "" };

/** Its answer is what `change` has named of the pictures that stay, each of which goes by the phrase that is named with it. */
async function leftBy(change: Awaited<ReturnType<typeof desk>>, changes: Record<string, string>) {
  const { text, answer } = await change(changes);
  expect(text).toContain("@");
  expect(answer).not.toHaveProperty("figuresTakenOut");
  for (const { takenOutBy } of answer.figuresLeft ?? []) {
    // Each phrase is tried on b.docx and its result goes to c.docx, so the next phrase still finds
    // all the pictures that stayed.
    const next = await change(takenOutBy, "b.docx c.docx");
    expect(next.answer.figuresTakenOut).toHaveLength(1);
    expect(next.answer).not.toHaveProperty("figuresLeft");
  }
  return answer.figuresLeft;
}

// The figure hangs in the line of question 2, and that line goes together with its only answer.
// The next line left is "3. Speed?", no part of the question, so nothing ties the figure to what
// stays.
test.each([
  ["a picture", floating("<a:blip/>"), "[Picture]"],
  ["a shape", SHAPE, "[Picture]"],
  ["shapes with letters", LETTERED, "[Picture]"],
  ["a text box", floating(`<wps:wsp><a:prstGeom/>${WORDS}</wps:wsp>`), "[Text box] F"],
  ["a drawing of an older program", "<w:pict><v:group><v:line/></v:group></w:pict>", "[Picture]"],
  ["an object of another program", "<w:object><o:OLEObject/></w:object>", "[Picture]"],
])("%s in the line of a question goes with it, and is named", async (_, figure, name) => {
  const change = await desk("1. Sum?|A. One|2. Slope?@|A. Up|3. Speed?@|A. None|End", figure);
  const left = "1. Sum?|A. One|3. Speed?@|A. None|End";
  const figuresTakenOut = [{ gone: [name], after: "A. One", before: "3. Speed?" }];
  const { text, answer } = await change(GONE);
  expect(text).toBe(left);
  expect(answer).toMatchObject({ figuresTakenOut: [{ ...figuresTakenOut[0], before: expect.any(String) }] });
  for (const left of ["leftInOldPlace", "figuresLeft"]) expect(answer).not.toHaveProperty(left);
  // Tracked, the figure is only marked as removed. Accepting the changes must lead to the same
  // text as the plain run.
  await change(GONE, "a.docx t.docx", "--track", "Ann");
  expect((await change({}, "t.docx c.docx", "--accept", "Ann")).text).toBe(left);
});

// Each case breaks another condition for taking the figure along. Beside "A. Up" it floats at the
// last line that goes, so it may belong to "3. Speed?". With "4. Which slope?" a new paragraph
// comes in, and then no text counts as gone. In the last case the line is not emptied: "2. Slope?"
// becomes "2. Speed?", its letters differ from before, and its words are those that left with
// question 3, so the figure now stands beside another's text.
test.each([
  ["beside its last answer, perhaps drawn up from the next one", "2. Slope?|A. Up@", GONE],
  ["below it, perhaps that of the next one", "2. Slope?|A. Up|@", GONE],
  ["beside a question whose last answer stays", "2. Slope?@|A. Up|B. Down", GONE],
  [
    "beside one that may come in again in other words",
    "2. Slope?@|A. Up",
    { ...GONE, End: "4. Which slope?\nA. Up\nEnd" },
  ],
  ["above it", "@|2. Slope?|A. Up", GONE],
  ["beside one that gets the words of the next", "2. Slope?@", { "2. Slope?": "2. Speed?", "3. Speed?": "" }],
])("a figure %s stays, and is named with the phrase that takes it out", async (_, question, changes) => {
  const change = await desk(`1. Sum?|A. One|${question}|3. Speed?|A. None|End`, SHAPE);
  expect(await leftBy(change, changes)).toHaveLength(1);
});

const IN_LINE = "<w:drawing><wp:inline><a:blip/></wp:inline></w:drawing>";

test.each([
  ["beside it", "[|Read.|/|1. Sum?@|2. Slope?@|A. Up|3. Speed?@|]", SHAPE],
  ["between its lines", "[|1. Sum?|@|A. One|2. Slope?|@|A. Up|3. Speed?|]", IN_LINE],
])("a question in a cell takes the figure %s along", async (_, paper, figure) => {
  const change = await desk(`Test|${paper}|End`, figure);
  const [shown = ""] = /2. Slope.*Up/.exec(paper) ?? [];
  // The same question is taken out twice: once by its lines alone, and once by one phrase that
  // also names the picture where it stands.
  const whole = shown.replaceAll("|", "\n").replace("@", "[Picture]");
  for (const changes of [GONE, { [whole]: "" }]) {
    const { text, answer } = await change(changes);
    expect(text).not.toMatch(/Slope|Up/);
    // Splitting gives one piece more than there are figures. The first paper has three, so its
    // four pieces must become three: just one figure has gone.
    expect(text.split("@")).toHaveLength(paper.split("@").length - 1);
    expect(answer.figuresTakenOut).toMatchObject([{ gone: ["[Picture]"] }]);
    expect(answer).not.toHaveProperty("figuresLeft");
  }
});

// A paragraph without words looks for them in its own cell or text box, then in its row, then in
// its column. In "the cell above" the row holds just pictures, so the column decides: "2. Slope?"
// stands below the second one. In the nested table the inner row is found first, and "Read." in
// the outer one plays no part.
test.each([
  ["the cell beside", "[|1. Sum?|/|@|//|2. Slope?|/|@|//|3. Speed?|/|@|]", "[Picture 2]"],
  ["the cell above", "[|@|/|@|//|1. Sum?|/|2. Slope?|]", "[Picture 2]"],
  ["a table within a cell", "[|Read.|/|[|1. Sum?|/|@|//|2. Slope?|/|@|]|]", "[Picture 2]"],
  ["the same text box", "(|Look here.|2. Slope?|@|Call us.|)", "[Picture 1]"],
])("a figure in %s stays without its question, and is named alone", async (_, paper, name) => {
  const left = await leftBy(await desk(`Test|${paper}|End`, IN_LINE), { "2. Slope?": "" });
  expect(left).toMatchObject([{ takenOutBy: { [name]: "" } }]);
});

test("a picture stays where a phrase keeps it, goes where that leaves it out, and is named both times", async () => {
  for (const paper of ["1. Sum?|2. Slope?@|3. Speed?", "[|1. Sum?|2. Slope?@|3. Speed?|]"]) {
    const change = await desk(paper, SHAPE);
    // The phrase may keep the picture by its mark in the new wording, or a second entry may name
    // it as itself. Either overrules the rule that would take it out with "2. Slope?".
    const asked: Record<string, string>[] = [
      { "2. Slope?[Picture]": "[Picture]" },
      { "[Picture 1]": "[Picture 1]", "2. Slope?": "" },
    ];
    for (const changes of asked) expect(await leftBy(change, changes)).toHaveLength(1);
    // Once the mark is missing from the wording the picture goes, even where a new text takes the
    // place of the old one.
    for (const fresh of ["", "2. Speed?"]) {
      const { text, answer } = await change({ "2. Slope?[Picture]": fresh });
      expect(text).not.toContain("@");
      expect(answer.figuresTakenOut).toMatchObject([{ gone: ["[Picture]"] }]);
    }
  }
});

// A figure in a line belongs to that line, so the loss of the line below, such as "End" under "3.
// Speed?", does not concern it. Nor does a new wording, as long as it is not that of another line
// that has left.
test("no picture is named that stands beside its text still", async () => {
  const change = await desk("1. Sum?@|A. One|B. Two|2. Slope?@|Answer: up.|3. Speed?@|End", SHAPE);
  const harmless = ["A. One", "B. Two", "Answer: up.", "End"].map((line) => ({ [line]: "" }));
  const reworded = { "1. Sum?": "1. What sum?", "2. Slope?": "2. Slope in 2026?" };
  for (const changes of [...harmless, reworded])
    expect((await change(changes)).answer).not.toHaveProperty("figuresLeft");
  // The first line becomes "Sales in 2026", which is just what the second one said before. Without
  // its digits it still reads "Salesin", so it counts as the same line with another year.
  const years = await desk("Sales in 2025@|Sales in 2026@", SHAPE);
  const { answer } = await years({ 2025: "2026", 2026: "2027" });
  expect(answer).not.toHaveProperty("figuresLeft");
});

test.each([
  "2．（4分）斜率是多少？",
  "2、(2026·江西)斜率是多少？",
  "2．“神舟”的速度？",
  "2．2026年的速度？",
  "2．5 kg的物体多重？",
  "2.(4 points) Slope?",
  "٢.(٤ نقاط) ما الميل؟",
])("the figure of %s goes with it, whatever stands right behind its number", async (question) => {
  // The neighbours take the mark and the kind of digits from the question itself, so that all
  // three are numbered alike: "．" for the first, and "." with Arabic digits for the last.
  const sign = /\P{N}/u.exec(question)?.[0];
  const [above, below] = question.startsWith("2") ? ["1", "3"] : ["١", "٣"];
  const others = [`${above}${sign}力？`, "A. One", `${below}${sign}功？`, "A. None"];
  const change = await desk(
    [...others.slice(0, 2), `${question}@`, "A. Up", ...others.slice(2)].join("|"),
    SHAPE,
  );
  const { text, answer } = await change({ [question]: "", "A. Up": "" });
  expect(text).toBe(others.join("|"));
  expect(answer.figuresTakenOut).toMatchObject([{ gone: ["[Picture]"] }]);
});

const BEGINNINGS = [
  "例2．",
  "例2　",
  "变式1．",
  "【典例2】（2025·江城）",
  "2（12分）",
  "第2题（4分）",
  "（4分）2．",
  "★2．（4分）",
  "Exercise B – ",
  "تمرين: ",
];

// All three questions of a paper begin with the same sign, so only their words tell them apart.
test.each(BEGINNINGS)(
  "a figure goes or is told to have stayed where %s begins the lines that go",
  async (sign) => {
    const gone = { [`${sign}Slope?`]: "", "A. Up": "" };
    const paper = (lines: string) => `Test|${sign}Sum?|A. One|${lines}|${sign}Speed?|A. None`;
    // Within the lines that go, in one of them or between two, the figure goes along. At their
    // edge, as in the loop below, it could as well belong to the neighbour, so it stays and is
    // named.
    for (const lines of [`${sign}Slope?@|A. Up`, `${sign}Slope?|@|A. Up`]) {
      const { text, answer } = await (await desk(paper(lines), SHAPE))(gone);
      expect(text).not.toContain("@");
      expect(answer.figuresTakenOut).toMatchObject([{ gone: ["[Picture]"] }]);
      expect(answer).not.toHaveProperty("leftInOldPlace");
    }
    for (const lines of [`${sign}Slope?|A. Up|@`, `@|${sign}Slope?|A. Up`])
      expect(await leftBy(await desk(paper(lines), SHAPE), gone)).toHaveLength(1);
  },
);

// What is left claims the figure here. "（1）" and "1." are first parts, and the line above ends
// with a full stop, so it is a text that they belong to and no heading. Where the question itself
// goes, "A. Fast" or "（1）How fast?" stays below as its part. "Ann Lee" has neither a number nor
// the form of a sentence, so it may be just a name beside a signature.
test.each([
  [
    "the question that its part belongs to",
    "例2．The ball rolls down.|（1）How fast?@|（2）How far?",
    "（1）How fast?",
  ],
  ["the parts of its question", "例2．The ball rolls down.@|A. Fast|B. Slow", "例2．The ball rolls down."],
  [
    "a text for several questions",
    "Look at the map.|1. Where?@|A. Here|2. When?|A. Now",
    "1. Where?|A. Here",
  ],
  ["a letter whose signature it is", "Kind regards||Ann Lee@", "Ann Lee"],
  [
    "parts whose first line has gone",
    "2. A ball rolls down.@|（1）How fast?|（2）How far?",
    "2. A ball rolls down.",
  ],
])("a figure is left to %s, and named", async (_, paper, gone) => {
  const change = await desk(`Test|${paper}`, SHAPE);
  const changes = Object.fromEntries(gone.split("|").map((line) => [line, ""]));
  expect(await leftBy(change, changes)).toHaveLength(1);
});

// The same paper with two kinds of picture: a sentence is enough to take along what floats, but
// not what stands in the line, since there the words may be its caption.
test("what floats beside a text goes with it, and a picture stays without its caption", async () => {
  const paper = "Sales|They rose.||@The shops sold more.|As shown, they did.";
  const gone = { "The shops sold more.": "" };
  expect((await (await desk(paper, SHAPE))(gone)).answer).toHaveProperty("figuresTakenOut");
  expect(await leftBy(await desk(paper, IN_LINE), gone)).toHaveLength(1);
});

// Only a first part ties a question to the text above it. Question 3 follows "（2）", but is itself
// no part, and "4. Why?" below is none either.
test("the figure of a question below the parts of another goes with it", async () => {
  const above = "1. Sum?|A. One|2. A ball rolls down.|（1）Find its speed.|（2）Find its way.";
  const change = await desk(`${above}|3. How far does it fly?@|4. Why?`, SHAPE);
  const { text } = await change({ "3. How far does it fly?": "" });
  expect(text).toBe(`${above}|4. Why?`);
});

// The words of the box count as a line of the phrase. Question 3 has a box that says the same, and
// it must stay.
test("a question is named whole with the text box beside it, whose words others have too", async () => {
  const box = floating(`<wps:wsp><a:prstGeom/>${WORDS.replace("F", "Figure 2")}</wps:wsp>`);
  const change = await desk("1. Sum?|A. One|2. Slope?@|A. Up|3. Speed?@|A. None|End", box);
  const { text } = await change({ "2. Slope?\nFigure 2\nA. Up": "" });
  expect(text).toBe("1. Sum?|A. One|3. Speed?@|A. None|End");
});

test("a figure is named as the text shows it, and its letters are no other words", async () => {
  const paper = "1. Sum?|A. F|2. Slope?@|A. Up|3. Speed?@|A. None|End";
  const change = await desk(paper, LETTERED);
  const mark = "[Picture: drawn rect]";
  const [slope, speed] = [`2. Slope?${mark}\nF\nA. Up`, `3. Speed?${mark}\nF\nA. None`];
  const left = "1. Sum?|A. F|3. Speed?@|A. None|End";
  expect((await change({ [slope]: "" })).text).toBe(left);
  // The letter may also be named by a phrase of its own. "A. F" must keep its F all the same.
  expect((await change({ [`2. Slope?${mark}`]: "", F: "", "A. Up": "" })).text).toBe(left);
  // Two questions trade places, each with its figure, as either phrase is the wording of the
  // other.
  expect((await change({ [slope]: speed, [speed]: slope })).text).toBe(
    "1. Sum?|A. F|3. Speed?@|A. None|2. Slope?@|A. Up|End",
  );
  // Here the question is taken out at one place and comes in again before "End". Its figure has to
  // move with it, neither lost nor doubled.
  const moving = await desk(paper, SHAPE);
  const line = `2. Slope?${mark}`;
  expect((await moving({ [line]: "", "A. Up": "", End: `${line}\nA. Up\nEnd` })).text).toBe(
    "1. Sum?|A. F|3. Speed?@|A. None|2. Slope?@|A. Up|End",
  );
});
