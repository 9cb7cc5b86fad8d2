/*
 * Runs the replace-text command end to end on small documents, slide decks and workbooks and
 * checks which words of the result stand out. Each test gets a scratch folder from `desk`, writes
 * its wordings to c.json through `change`, which returns the parsed answer, and reads the written
 * file back with `shown`, where looks have become signs that plain strings can be compared with.
 * Many tests repeat one change with and without `--track`, since both ways must end in the same
 * looks. Within a loop a.docx stays the source and b.docx is written over, so whatever follows a
 * loop sees the result of its last pass.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import PptxGenJS from "pptxgenjs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { rejectAll } from "../testing/rejected.ts";
import { replaceText } from "./replace-text.ts";

/**
 * `shown` knows this look by the colour value alone, so a run that kept only the bold would not
 * count as red.
 */
const RED = '<w:b/><w:color w:val="C80000"/>';
/**
 * The text goes into the XML as it is, so it must hold no `<` or `&`. Many texts begin or end with
 * a space, which `xml:space` keeps. Without a look the run still has an empty `w:rPr`.
 */
const run = (text: string, look = "") =>
  `<w:r><w:rPr>${look}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
/**
 * One of the three signs that divide a Word field into its instruction and its visible result.
 */
const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
/**
 * A link written as a field: no element surrounds its words, they merely stand between the
 * "separate" and "end" signs. The code under test has to recognise it as a link just like a
 * `w:hyperlink`.
 */
const oldLink = (text: string) =>
  `${mark("begin")}<w:r><w:instrText> HYPERLINK "https://a.example" </w:instrText></w:r>${mark("separate")}${run(text)}${mark("end")}`;

/** The German leaflet of a medicine, whose first words are red, or a link. */
const LEAFLET = [
  run("Nie", RED) + run(" mehr als zwei Tabletten nehmen."),
  `<w:hyperlink w:anchor="more">${run("Unsere Seite")}</w:hyperlink>${run(" nennt den Wirkstoff ")}${run("Hedera helix", "<w:i/>")}${run(".")}`,
  oldLink("Der Notarzt") + run(" kommt auch nachts, rufen Sie ") + run("sofort", RED) + run(" an."),
  run("Vor Licht schützen."),
];

/**
 * `shown` finds it by the word "superscript" and puts ^ on both sides.
 */
const RAISED = '<w:vertAlign w:val="superscript"/>';

/**
 * Each string becomes one paragraph, in order, so the index of a line here is its index in what
 * `shown` returns.
 */
async function desk(lines: readonly string[] = LEAFLET) {
  const cwd = scratchFolder();
  const spaces =
    'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"';
  const body = lines.map((line) => `<w:p>${line}</w:p>`).join("");
  // The package has no styles part, so what a run looks like is told by its own properties alone.
  const zip = new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", `<w:document ${spaces}><w:body>${body}</w:body></w:document>`);
  writeFileSync(path.join(cwd, "a.docx"), await zip.generateAsync({ type: "uint8array" }));
  return {
    at: (name: string) => path.join(cwd, name),
    // The line is split at its spaces, so no file name or option value may contain one. Without
    // `changes` no c.json is written, as for the call that merely lists the marked words. Refusals
    // are read from stdout too, so a test can compare their `error`.
    async change(line: string, changes?: Record<string, string>) {
      if (changes) writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
      return JSON.parse((await runCommand(replaceText, { cwd, args: line.split(" ") })).stdout);
    },
  };
}

/** With red words as !words!, those in italics as *words*, raised ones as ^words^ and links in brackets. */
async function shown(file: string, isWanted = /document\.xml$|slide1\.xml$/): Promise<string[]> {
  const zip = await JSZip.loadAsync(readFileSync(file));
  // The first entry that matches is taken. If none does, the name is empty, no XML is found and
  // the result is an empty list, not an error.
  const [name = ""] = Object.keys(zip.files).filter((one) => isWanted.test(one));
  const xml = (await zip.file(name)?.async("string")) ?? "";
  // The prefix is captured so that one pattern serves both `w:p` of documents and `a:p` of slides.
  // Only paragraphs whose opening tag has no attributes are matched.
  return (xml.match(/<(\w):p>.*?<\/\1:p>/gs) ?? []).map((paragraph) =>
    paragraph
      .replace(/<w:del .*?<\/w:del>|<w:instrText.*?<\/w:instrText>/gs, "")
      .replace(/<(\w):r>((?:(?!<\/\1:r>).)*)<\/\1:r>/gs, (_, _prefix, inside: string) => {
        // Only the first text element of a run is read, and a run without any, such as one that
        // holds a field sign, vanishes from the result.
        const words = /<\w:t(?: [^>]*)?>([^<]*)/.exec(inside)?.[1];
        if (!words) return "";
        // The first look found wins: a run that is both red and in italics would show as !red!
        // only.
        const signs = { C80000: "!", "<w:i/>": "*", superscript: "^" };
        const [, sign = ""] = Object.entries(signs).find(([look]) => inside.includes(look)) ?? [];
        // On a slide the link is a property of the run itself, so it is bracketed here, and the
        // brackets win over a sign. In a document the link surrounds its runs and gets its
        // brackets in the next step, where an empty one leaves nothing.
        return inside.includes("hlinkClick") ? `[${words}]` : sign + words + sign;
      })
      .replace(/<w:hyperlink [^>]*[^/]>(.*?)<\/w:hyperlink>/gs, (_, words) => (words ? `[${words}]` : ""))
      .replace(/<[^>]+>/g, ""),
  );
}

/**
 * The wordings carry no marks, and the fourth line of the leaflet is left out on purpose, so that
 * it must be reported as not translated.
 */
const PLAIN = {
  "Nie mehr als zwei Tabletten nehmen.": "Take two tablets at most.",
  "Unsere Seite nennt den Wirkstoff Hedera helix.": "Hedera helix is the agent, says our page.",
  "Der Notarzt kommt auch nachts, rufen Sie sofort an.": "Call at once, the ambulance comes at night too.",
};

test("a translated sentence tells which links and looks it has lost, and which were forgotten", async () => {
  const { change, at } = await desk();
  // Numbers go by first appearance: red is 1, the anchor link 2, the italics 3, the link made of a
  // field 4. The red "sofort" is 1 again, since a number belongs to a look and not to a place. The
  // italics are absent here because "Hedera helix" stays in the translation and so keeps its look.
  const words = [
    "<1>Nie</1> mehr",
    "<2>Unsere Seite</2> nennt",
    "<4>Der Notarzt</4> kommt",
    "Sie <1>sofort</1> an.",
  ];
  // Before any change every word that stands out is listed in the order of the text, so number 3
  // comes between 2 and 4.
  expect((await change("a.docx")).marked).toEqual([
    ...words.slice(0, 2),
    "Wirkstoff <3>Hedera helix</3>.",
    ...words.slice(2),
  ]);
  for (const option of ["", " --track Ann"]) {
    const answer = await change(`a.docx c.json b.docx --language en-GB${option}`, PLAIN);
    expect(answer).toMatchObject({ looksLost: { words }, notTranslated: ["Vor Licht schützen."] });
    // None is red or a link to its end because its first word was.
    expect(await shown(at("b.docx"))).toEqual([
      "Take two tablets at most.",
      "*Hedera helix* is the agent, says our page.",
      "Call at once, the ambulance comes at night too.",
      "Vor Licht schützen.",
    ]);
  }
  // The rest of a translation follows in a second run, which doesn't name the first part.
  await change("a.docx c.json b.docx --language en-GB", PLAIN);
  // c.json now holds this one phrase only. The sentences translated before must be known as done
  // from b.docx itself, and of the half translated line just the rest is named.
  const rest = await change("b.docx c.json d.docx --language en-GB", { "Vor Licht": "From light" });
  expect(rest.notTranslated).toEqual(["… schützen."]);
  await change("d.docx c.json e.docx --language en-GB", { "From light schützen.": "Keep from light." });
  // Mending a finished translation gives an answer without the property, not one with an empty
  // list.
  const mended = await change("e.docx c.json f.docx --language en-GB", { "Keep from": "Protect from" });
  expect(mended).not.toHaveProperty("notTranslated");
});

test("a new wording raises what it marks so, and a source that it names is one of the references to it", async () => {
  // The bookmark is what the field below refers to by name. The field shows a raised "[6]", and
  // that is the text by which a new wording can name the source.
  const place = `<w:bookmarkStart w:id="1" w:name="Ito"/>${run("It rained.")}<w:bookmarkEnd w:id="1"/>`;
  const source = `<w:fldSimple w:instr="REF Ito \\r \\h">${run("[6]", RAISED)}</w:fldSimple>`;
  const { change, at } = await desk([place + source, run("It snowed.")]);
  // A source may be named with or without `<sup>` and must come out raised just once. The 2 of
  // 10<sup>2</sup> refers to nothing and is raised only because it is marked.
  for (const named of ["[6]", "<sup>[6]</sup>"])
    for (const option of ["", " --track Ann"]) {
      await change(`a.docx c.json b.docx${option}`, {
        "It snowed.": `It snowed${named} 10<sup>2</sup> days.`,
      });
      expect(await shown(at("b.docx"))).toEqual(["It rained.^[6]^", "It snowed^[6]^ 10^2^ days."]);
      // `shown` can't tell a typed "[6]" from a field, so the instructions are counted: the old
      // reference and the new one make two.
      const made = (await JSZip.loadAsync(readFileSync(at("b.docx")))).file("word/document.xml");
      expect((await made?.async("string"))?.match(/REF Ito/g)).toHaveLength(2);
    }
});

test("marked words of a new sentence take the looks and links of the old ones, in any order", async () => {
  const { change, at } = await desk();
  // A phrase may carry its marks, as the first does, or not; both find the same words. "Hedera
  // helix" needs no mark, because words that stay keep their look.
  const changes = {
    "<1>Nie</1> mehr als zwei Tabletten nehmen.": "Take two tablets <1>at most</1>.",
    "Unsere Seite nennt den Wirkstoff Hedera helix.": "Hedera helix is the agent, says <2>our page</2>.",
    "Der Notarzt kommt auch nachts, rufen Sie sofort an.":
      "Call <1>at once</1>, <4>the ambulance</4> comes at night too.",
  };
  for (const option of ["", " --track Ann"]) {
    expect(await change(`a.docx c.json b.docx${option}`, changes)).not.toHaveProperty("looksLost");
    expect(await shown(at("b.docx"))).toEqual([
      "Take two tablets !at most!.",
      "*Hedera helix* is the agent, says [our page].",
      "Call !at once!, [the ambulance] comes at night too.",
      "Vor Licht schützen.",
    ]);
  }
  // The last pass of the loop was the tracked one, so b.docx still holds the old words. After the
  // refusal "Der Notarzt" shows brackets, which in a document come only from `w:hyperlink`: the
  // old field has become such an element, and that remains.
  await rejectAll(at("b.docx"), at("r.docx"));
  expect(await shown(at("r.docx"))).toEqual([
    "!Nie! mehr als zwei Tabletten nehmen.",
    "[Unsere Seite] nennt den Wirkstoff *Hedera helix*.",
    "[Der Notarzt] kommt auch nachts, rufen Sie !sofort! an.",
    "Vor Licht schützen.",
  ]);
  // The leaflet has four looks, so 9 names none. The change is refused, and the answer lists the
  // marks that do exist.
  expect(await change("a.docx c.json n.docx", { "Vor Licht": "<9>Light</9>" })).toMatchObject({
    error: "NO_SUCH_LOOK",
    marked: expect.arrayContaining(["<1>Nie</1> mehr"]),
  });
});

test("on a slide too, where most of the words are a link", async () => {
  // Only the folder and `change` are needed here; the deck is written beside the a.docx that
  // `desk` makes.
  const { change, at } = await desk();
  const deck = new PptxGenJS();
  const look = { bold: true, color: "C80000" };
  deck
    .addSlide()
    .addText(
      [
        { text: "Hinweis: ", options: look },
        { text: "auf " },
        { text: "unserer neuen Internetseite", options: { hyperlink: { url: "https://a.example" } } },
        { text: " steht mehr." },
      ],
      { x: 1, y: 1, w: 8, h: 2 },
    );
  writeFileSync(at("a.pptx"), (await deck.write({ outputType: "nodebuffer" })) as Buffer);
  const german = "Hinweis: auf unserer neuen Internetseite steht mehr.";
  // The link has 27 characters, the plain words 4 + 12 = 16. If links were counted, the link would
  // be the usual look and the plain words would stand out. Letters of links are left aside, so the
  // link is number 2 and is reported when it is lost.
  expect(await change("a.pptx c.json b.pptx", { [german]: "Note: our page has more." })).toMatchObject({
    looksLost: { words: ["auf <2>unserer neuen Internetseite</2> steht"] },
  });
  // The new first word takes the whole red run, with the space at its end. With marks, as below,
  // red ends at the colon.
  expect(await shown(at("b.pptx"))).toEqual(["!Note: !our page has more."]);
  await change("a.pptx c.json b.pptx", { [german]: "<1>Note:</1> <2>our page</2> has more." });
  expect(await shown(at("b.pptx"))).toEqual(["!Note:! [our page] has more."]);
});

test("a change that others decide on strikes out no marked word that stays", async () => {
  const { change, at } = await desk();
  await change("a.docx c.json b.docx --track Ann", {
    "Nie mehr als zwei Tabletten nehmen.": "<1>Nie</1> mehr als drei Tabletten nehmen.",
    "Der Notarzt kommt auch nachts, rufen Sie sofort an.":
      "<4>Der Notarzt</4> kommt auch nachts, also rufen Sie <1>sofort</1> an.",
    "Vor Licht schützen.": "Vor <1>Licht</1> schützen.",
  });
  const zip = await JSZip.loadAsync(readFileSync(at("b.docx")));
  const xml = (await zip.file("word/document.xml")?.async("string")) ?? "";
  // Takes the text of each tracked deletion or insertion without its tags. "Licht" is in both
  // lists because its new look is recorded as taking the word out and putting it in again, while
  // "Nie", "Der Notarzt" and "sofort" may be in neither.
  const textsOf = (name: string) =>
    Array.from(xml.matchAll(new RegExp(`<w:${name} .*?</w:${name}>`, "gs")), ([one]) =>
      one.replace(/<[^>]+>/g, "").trim(),
    );
  // The last word gets another look.
  expect([textsOf("del"), textsOf("ins")]).toEqual([
    ["zwei", "Licht"],
    ["drei", "also", "Licht"],
  ]);
});

test("new words beside a marked one are plain, also in the place of a red one", async () => {
  const { change, at } = await desk();
  for (const option of ["", " --track Ann"]) {
    // "Bitte" comes where the red run began and would take its look. Since the wording marks
    // "nie", its other new words get the usual look instead.
    await change(`a.docx c.json b.docx${option}`, {
      "Nie mehr als zwei Tabletten nehmen.": "Bitte <1>nie</1> mehr als zwei Tabletten nehmen.",
    });
    expect((await shown(at("b.docx")))[0]).toBe("Bitte !nie! mehr als zwei Tabletten nehmen.");
  }
});

test("a new word looks like the one that it replaces, and the words behind that as before", async () => {
  // Parts at odd places are red: of "Due on ", "12 May", " (Monday)." it is the date.
  const red = (...parts: string[]) => parts.map((text, index) => run(text, index % 2 ? RED : "")).join("");
  const { change, at } = await desk([
    red("A fee of ", "€ 500", " (five hundred euro), net."),
    red("Due on ", "12 May", " (Monday)."),
    red("费用为", "500元", "（五百元整）。"),
    red("Bring ", "two old", " small lamps along."),
  ]);
  // Each phrase reaches over the end of the red words, so one replacement has to be divided
  // between two looks.
  const changes = {
    "€ 500 (five hundred euro)": "€ 1,250 (one thousand two hundred and fifty euro)",
    "12 May (Monday)": "14 June (Tuesday)",
    "500元（五百元整）": "600元（六百元整）",
    // Which of these words stand for the red ones is not certain.
    "old small lamps": "big new chairs",
  };
  for (const option of ["", " --track Ann"]) {
    await change(`a.docx c.json b.docx${option}`, changes);
    // Red words may be spread over several runs, which show as "!€ !!1,250!". Dropping "!!" joins
    // them. In the last line "two " was not in the phrase and stays red, while all that replaced
    // "old small lamps" is plain.
    expect((await shown(at("b.docx"))).map((line) => line.replaceAll("!!", ""))).toEqual([
      "A fee of !€ 1,250! (one thousand two hundred and fifty euro), net.",
      "Due on !14 June! (Tuesday).",
      "费用为!600元!（六百元整）。",
      "Bring !two !big new chairs along.",
    ]);
  }
});

/**
 * The old figure 28.7% comes back at the end of the new text as that of the quarter before.
 * Looking for the red words by their text alone would colour it there and leave 32.9% plain.
 */
const LATE = "28.7% of our buses were late. That is 1.9 points less than in the 2nd quarter (30.6%).";
const LATE_NOW = "32.9% of our buses were late. That is 4.2 points more than in the 3rd quarter (28.7%).";

// The same update is written as one phrase, as one with a mark, and as two short phrases that
// leave the words between them alone. All three must give the same result.
test.each<Record<string, string>>([
  { [LATE]: LATE_NOW },
  { [LATE]: LATE_NOW.replace("32.9%", "<1>32.9%</1>") },
  {
    "28.7% of": "32.9% of",
    "1.9 points less than in the 2nd quarter (30.6%)": "4.2 points more than in the 3rd quarter (28.7%)",
  },
])("in an updated report the new figure stands out, and not the old one behind it: %j", async (changes) => {
  // "28.7%" has five characters, so `slice(5)` is the rest of the sentence, in the usual look.
  const { change, at } = await desk([run("28.7%", RED) + run(LATE.slice(5))]);
  for (const option of ["", " --track Ann"]) {
    const answer = await change(`a.docx c.json b.docx${option}`, changes);
    expect(await shown(at("b.docx"))).toEqual([`!32.9%!${LATE_NOW.slice(5)}`]);
    expect(answer).not.toHaveProperty("looksLost");
  }
});

test("what was taken out on purpose makes no other word of its look a lost one", async () => {
  const option = run("[OPTION B] ", RED) + run("The tenant may keep ") + run("[PET]", RED) + run(".");
  const { change, at } = await desk([option]);
  // Of two red stretches one remains, which would look like a loss of "[PET]". A phrase with an
  // empty wording was taken out on purpose and is not counted, so it is one before and one after.
  const answer = await change("a.docx c.json b.docx", { "[OPTION B] ": "", "[PET]": "one dog" });
  expect(await shown(at("b.docx"))).toEqual(["The tenant may keep !one dog!."]);
  expect(answer).not.toHaveProperty("looksLost");
});

/** Of "m^2^" the 2 is raised, and words in asterisks are in italics. */
const parsed = (text: string) =>
  text
    .split(/(\^.+?\^|\*.+?\*)/)
    .filter(Boolean)
    .map((part) => {
      // The split keeps what it captures: "25 m^2^." gives "25 m", "^2^" and ".". The first
      // character chooses the look, and the signs are cut off. Other parts have no look and fall
      // back to the plain run.
      const look = { "^": RAISED, "*": "<w:i/>" }[part.charAt(0)];
      return run(look ? part.slice(1, -1) : part, look);
    })
    .join("");

const NOTE = "*Note:* the meeting is on Monday in room 4.";
/**
 * The heading is replaced by another one, and the two names behind it change places as well.
 */
const TO_MAKE_UP = "*يحتجن موعدًا:* بدرية (الإنعاش)، سلمى (المضخة، كانت في إجازة).";

// Asterisks show where italics are expected; the command gets both texts without them. A third
// entry is the stretch that must be reported as lost, and a row without one expects no `looksLost`
// at all.
test.each([
  [NOTE, "*Change:* on Tuesday the meeting is in room 7."],
  [TO_MAKE_UP, "*مواعيد تعويضية:* سلمى (المضخة) الاثنين 15/2، بدرية (الإنعاش) الأربعاء 17/2."],
  ["Pay *500 euro* net.", "Pay *600 euro*, due in May, net."],
  // Which of the new words stand for those in italics is not certain.
  [NOTE, "The meeting is on Monday in room 4.", "<1>Note:</1> the"],
  ["The *seller* pays.", "The buyer and his wife pay.", "The <1>seller</1> pays."],
])("new words are plain where nothing tells that they stand out: %s", async (old, fresh, lost?: string) => {
  const { change, at } = await desk([parsed(old)]);
  const [phrase, wording] = [old, fresh].map((text) => text.replaceAll("*", "")) as [string, string];
  for (const option of ["", " --track Ann"]) {
    const answer = await change(`a.docx c.json b.docx${option}`, { [phrase]: wording });
    expect((await shown(at("b.docx"))).map((line) => line.replaceAll("**", ""))).toEqual([fresh]);
    expect(answer.looksLost?.words).toEqual(lost && [lost]);
  }
});

test("a title stands out, not the shorter name behind it, where two lines change places", async () => {
  // In the first line the title has 21 characters and the rest 20, so counted by itself the title
  // would be the usual look. Over the whole file it is 21 + 14 = 35 in italics against 20 + 26 =
  // 46 plain, which is why documents are counted as a whole.
  const { change, at } = await desk([
    parsed("*Follow the container:* Grace Lin, Meridian"),
    parsed("*Title follows:* Chloe Martin, Atelier Mer"),
  ]);
  for (const option of ["", " --track Ann"]) {
    await change(`a.docx c.json b.docx${option}`, {
      "Follow the container: Grace Lin, Meridian": "<1>Title follows:</1> Chloe Martin, Atelier Mer",
      "Title follows: Chloe Martin, Atelier Mer": "<1>Follow the container:</1> Grace Lin, Meridian",
    });
    expect((await shown(at("b.docx"))).map((line) => line.replaceAll("**", ""))).toEqual([
      "*Title follows:* Chloe Martin, Atelier Mer",
      "*Follow the container:* Grace Lin, Meridian",
    ]);
  }
});

test("many words in the place of a few that stand out are named", async () => {
  const { change } = await desk([parsed("The meeting is on *Monday* at noon.")]);
  const looksOfMoreWords = async (wording: string) =>
    (await change("a.docx c.json b.docx", { "Monday at": wording })).looksOfMoreWords?.words;
  expect(await looksOfMoreWords("Tuesday at")).toBeUndefined();
  // Five words stand where one did, more than three times as many, so they are named. One word for
  // one is no news.
  expect(await looksOfMoreWords("Tuesday with Ann and Bo at")).toEqual([
    "on <1>Tuesday with Ann and Bo</1> at",
  ]);
});

test("words lose a look that the same wording marks elsewhere, or no longer, and keep others", async () => {
  const { change, at } = await desk([run("Note: on Monday", RED) + parsed(" we read *Hamlet* in room 4.")]);
  const words = "Note: on Monday we read Hamlet";
  // In the first row only "Note:" is marked, so "on Monday" turns plain. In the second the phrase
  // has the mark and the wording has none, so all of it does. "Hamlet" has another look, which no
  // mark names, and keeps it in both.
  const changes = [
    [words, "<1>Note:</1> on Monday we read Hamlet", "!Note:! on Monday we read *Hamlet* in room 4."],
    ["<1>Note: on Monday</1> we", "Note: on Monday we", "Note: on Monday we read *Hamlet* in room 4."],
  ] as const;
  for (const option of ["", " --track Ann"])
    for (const [phrase, wording, seen] of changes) {
      const answer = await change(`a.docx c.json b.docx${option}`, { [phrase]: wording });
      expect(answer).toMatchObject({ ok: true, replaced: { phrases: 1 } });
      expect(await shown(at("b.docx"))).toEqual([seen]);
    }
  // "Hamlet" is in italics already and the words are the same, so nothing would differ. That is
  // refused with advice, not reported as done.
  expect(
    await change("a.docx c.json n.docx", { [words]: words.replace("Hamlet", "*Hamlet*") }),
  ).toMatchObject({
    error: "NOTHING_CHANGED",
    message: expect.stringContaining("mark only those that keep it"),
  });
});

// The raised 2 is only a part of the word "m2". It is found again in "m2" and in "m²", whereas "sq
// m" has no 2 left, and so the loss is named.
test.each([
  ["The flat has 25 m2.", "The flat has 25 m^2^.", undefined],
  ["The flat has 25 m².", "The flat has 25 m^2^.", undefined],
  ["The flat has 25 sq m.", "The flat has 25 sq m.", { words: ["25 m<1>2</1>."] }],
])("a raised letter stays so, or is named: %s", async (english, seen, looksLost) => {
  const { change, at } = await desk([run("Die Wohnung hat 25 m") + run("2", RAISED) + run(".")]);
  const answer = await change("a.docx c.json b.docx", { "Die Wohnung hat 25 m2.": english });
  expect(await shown(at("b.docx"))).toEqual([seen]);
  if (looksLost) expect(answer).toMatchObject({ looksLost });
  else expect(answer).not.toHaveProperty("looksLost");
});

// A raised figure is looked for together with the letters it belongs to: "m2" in a new wording
// gets it back, but the 2 of "Table 2" or "2 years" must stay flat.
test.each([
  ["BMI above 30 kg/m^2^ really had more (OR 1.2).", "BMI above 30 kg/m^2^ had more (OR 1.2)."],
  ["We really saw 2 people in 25 m^2^.", "We saw 2 people in 25 m^2^."],
  ["It was strongly linked.^1,2^ CO^2^ was not.", "It was linked.^1,2^ CO^2^ was not."],
  ["The limit is 30 kg/m^2^.", "The limit is in Table 2."],
  ["Bread was dear in town.^2^ Later came peace.", "Bread was dear in town. 2 years later came peace."],
  ["It shortens sleep^1^ in 25 m^2^.", "It shortens rest^1^ in 25 m^2^."],
  [
    "Bread was dear in town.^1^ The mills burned for weeks.^2^",
    "The mills burned for weeks.^2^ Bread was dear in town.^1^",
  ],
  ["A collar has 0.56 m^2^.", "A collar has 0.56 m^2^, the plot 3 m^2^ or 4 kg/m^2^."],
  ["Peace in *la plaza* and *Hamlet*.", "*Hamlet* and *la plaza* had peace, says *Hamlet*."],
])("what stays in a sentence keeps its look, and gives it to nothing else: %s", async (old, fresh) => {
  const { change, at } = await desk([parsed(old)]);
  const [phrase, wording] = [old, fresh].map((text) => text.replace(/[\^*]/g, "")) as [string, string];
  for (const option of ["", " --track Ann"]) {
    await change(`a.docx c.json b.docx${option}`, { [phrase]: wording });
    // Tracked changes are settled in b.docx itself, with no wording of its own, before the looks
    // are compared.
    if (option) await change("b.docx c.json b.docx --final", {});
    // One run ends where another begins that looks the same.
    expect((await shown(at("b.docx"))).map((line) => line.replace(/\^\^|\*\*/g, ""))).toEqual([fresh]);
  }
});

test("a unit that is new to its sentence looks as in most of the file, but for what stood there flat", async () => {
  // The file has "m2" five times, three of them raised. Since 5 is less than 2 × 3, raised counts
  // as the custom of the file. The fourth line has no "m2" yet and follows it; the last already
  // has a flat one, so its new one stays flat too.
  const lines = [
    "The plot has 4 m^2^.",
    "A list: 4 m2.",
    "Each has 5 m^2^ of 9 m^2^.",
    "It is small.",
    "Here 6 m2 is typed.",
  ];
  const { change, at } = await desk(lines.map(parsed));
  await change("a.docx c.json b.docx", { "It is": "Its 3 m2 are", "is typed": "and 7 m2 are typed" });
  expect(await shown(at("b.docx"))).toEqual([
    ...lines.slice(0, 3),
    "Its 3 m^2^ are small.",
    "Here 6 m2 and 7 m2 are typed.",
  ]);
});

test("a word takes its look and link from another slide, and keeps its own size", async () => {
  const { change, at } = await desk();
  const deck = new PptxGenJS();
  const place = { x: 1, y: 1, w: 8, h: 2 };
  const link = { hyperlink: { url: "https://a.example" } };
  // The red word and the link exist on the first slide only, in 40 points, while the second slide
  // has 18.
  const first = [
    { text: "Nie", options: { color: "C80000", fontSize: 40 } },
    { text: " ohne Helm, siehe ", options: { fontSize: 40 } },
    { text: "Regeln", options: link },
  ];
  deck.addSlide().addText(first, place);
  deck.addSlide().addText("Bremsen prüfen", { ...place, fontSize: 18 });
  writeFileSync(at("a.pptx"), (await deck.write({ outputType: "nodebuffer" })) as Buffer);
  await change("a.pptx c.json b.pptx", { "Bremsen prüfen": "Check <1>always</1>, see <2>rules</2>" });
  expect(await shown(at("b.pptx"), /slide2\.xml$/)).toEqual(["Check !always!, see [rules]"]);
  const zip = await JSZip.loadAsync(readFileSync(at("b.pptx")));
  const slide = (await zip.file("ppt/slides/slide2.xml")?.async("string")) ?? "";
  // Sizes are written in hundredths of a point, so this is the 40 of the first slide, which must
  // not come along with the colour.
  expect(slide).not.toContain('sz="4000"');
  // A link is an id that is looked up in the slide's own list of relationships. Copying the id
  // alone would not do: the second slide needs an entry of its own with the same target.
  const [, id] = /hlinkClick [^>]*r:id="(\w+)"/.exec(slide) ?? [];
  const links = await zip.file("ppt/slides/_rels/slide2.xml.rels")?.async("string");
  expect(links).toMatch(new RegExp(`Id="${id}"[^>]*Target="https://a.example"`));
});

test("in the cells of a workbook too, whose own font is a look", async () => {
  const { change, at } = await desk();
  const red = { color: { argb: "FFC80000" }, size: 11, name: "Calibri" };
  const book = new ExcelJS.Workbook();
  const sheet = book.addWorksheet("Preise");
  // The first part has no font and so shows the cell's own, bold and in 14 points. "netto" has one
  // and therefore stands out as number 1, which leaves 2 for the red word of the next cell.
  sheet.getCell("A1").value = {
    richText: [{ text: "Unsere Preise " }, { font: { size: 11 }, text: "netto" }],
  };
  sheet.getCell("A1").font = { bold: true, size: 14, name: "Arial" };
  sheet.getCell("A2").value = {
    richText: [{ text: "Kopie reicht " }, { font: red, text: "nicht" }, { text: " aus" }],
  };
  sheet.getCell("A3").value = "Bitte anrufen";
  sheet.getCell("A3").font = { size: 14, name: "Arial" };
  await book.xlsx.writeFile(at("a.xlsx"));
  expect((await change("a.xlsx")).marked).toEqual(["Preise <1>netto</1>", "reicht <2>nicht</2> aus"]);
  const copy = "Kopie reicht nicht aus";
  expect(await change("a.xlsx c.json b.xlsx", { [copy]: "A copy won't do" })).toMatchObject({
    looksLost: { words: ["reicht <2>nicht</2> aus"] },
  });
  await change("a.xlsx c.json b.xlsx", {
    [copy]: "A copy is <2>not</2> enough",
    "Bitte anrufen": "Please <2>call</2>",
  });
  const made = await new ExcelJS.Workbook().xlsx.readFile(at("b.xlsx"));
  // The values of a column start at index 1, so two are skipped to reach the second row.
  const [, , second, third] = made.worksheets[0]?.getColumn(1).values ?? [];
  expect(second).toEqual({
    richText: [{ text: "A copy is " }, { font: red, text: "not" }, { text: " enough" }],
  });
  // The colour comes from the red word in A2, but size and font name are those of A3.
  expect(third).toEqual({
    richText: [
      { text: "Please " },
      { font: expect.objectContaining({ ...red, size: 14, name: "Arial" }), text: "call" },
    ],
  });
});

test("a link that has lost all but its year is named", async () => {
  const { change } = await desk([
    `${run("Siehe ")}<w:hyperlink w:anchor="law">${run("Verordnung über Rauchmelder von 2024")}</w:hyperlink>${run(".")}`,
  ]);
  // "2024" is in both texts, so 4 of the link's 36 characters would still be a link. Less than
  // half of the old words and a mere number, it counts as a leftover and not as the link kept.
  const answer = await change("a.docx c.json b.docx", {
    "Siehe Verordnung über Rauchmelder von 2024.": "See the smoke alarm act of 2024.",
  });
  expect(answer).toMatchObject({
    looksLost: { words: ["Siehe <1>Verordnung über Rauchmelder von 2024</1>."] },
  });
});

test("a name in italics that is shortened there has lost nothing beside other words in italics", async () => {
  const { change, at } = await desk([
    parsed("Cover of *Zostera marina* fell (*p* = 0.01) where *Sarpa salpa* grazed."),
  ]);
  // There are three stretches in italics before and after, so the shorter name is taken for the
  // old one and not for a loss.
  const answer = await change("a.docx c.json b.docx", { "Zostera marina fell": "Z. marina fell" });
  expect(await shown(at("b.docx"))).toEqual([
    "Cover of *Z. marina* fell (*p* = 0.01) where *Sarpa salpa* grazed.",
  ]);
  expect(answer).not.toHaveProperty("looksLost");
});

test("what stands behind a shorter title is not in italics, and marks take them off again", async () => {
  // A run without any `w:rPr` must count as plain, just like one whose `w:rPr` is empty.
  const bare = (text: string) => run(text).replace("<w:rPr></w:rPr>", "");
  const title = (text: string) => run(text, "<w:i/>");
  const source = bare("G. Amsler, ") + title("Chronik von Hallbruck") + bare(", p.91");
  // The last line is there for its plain letters. The sources have 25 plain characters against 33
  // in italics, which would make italics the usual look; with its 43 it is 68 against 33.
  const { change, at } = await desk([
    source,
    bare("Amsler, ") + title("Bericht, 24."),
    run("They say the road was never safe in winter."),
  ]);
  const marked = { "G. Amsler, Chronik von Hallbruck, p.91": "Amsler, *Chronik*, 91." };
  for (const wording of ["Amsler, *Bericht*, 24.", "Amsler, <1>Bericht</1>, 24."])
    for (const option of ["", " --track Ann"]) {
      const answer = await change(`a.docx c.json b.docx${option}`, {
        ...marked,
        "Amsler, Bericht, 24.": wording,
      });
      expect(answer).not.toHaveProperty("looksLost");
      await change("b.docx c.json c.docx --final", {});
      expect(await shown(at("c.docx"))).toEqual([
        "Amsler, *Chronik*, 91.",
        "Amsler, *Bericht*, 24.",
        expect.any(String),
      ]);
      // Here the words are the same and only the end of the italics moves. That must count as a
      // change even when it is the only one.
      expect(
        await change(`a.docx c.json b.docx${option}`, { "Amsler, Bericht, 24.": wording }),
      ).toMatchObject({ ok: true });
    }
  // A part of a title that is written anew leaves the rest of it in italics.
  await change("a.docx c.json b.docx", { "Hallbruck, p.91": "*Halbruck*, p.91" });
  // The doubled asterisks are kept in this comparison: one run in italics ends there and the new
  // one begins.
  expect((await shown(at("b.docx")))[0]).toBe("G. Amsler, *Chronik von **Halbruck*, p.91");
});

test("a line that moves has the italics of its new wording, and refused ones go with their change", async () => {
  const { change, at } = await desk([
    run("Favre. Sel."),
    run("Steiner. Salt and Power."),
    run("A Summer in Chur, 1824."),
  ]);
  // The second line is emptied and comes back in the wording of the first, whose line break makes
  // it a paragraph. No line has italics before, so all of them come from the asterisks.
  const changes = {
    "Steiner. Salt and Power.": "",
    "Favre. Sel.": "Steiner. *Salt and Power*.\nFavre. *Sel*.",
    "A Summer in Chur, 1824.": "*Summer*, 62.",
  };
  for (const option of ["", " --track Ann"]) {
    await change(`a.docx c.json b.docx${option}`, changes);
    // A paragraph that was emptied may still be there and show as an empty string, which is left
    // out.
    expect((await shown(at("b.docx"))).filter(Boolean)).toEqual([
      "Steiner. *Salt and Power*.",
      "Favre. *Sel*.",
      "*Summer*, 62.",
    ]);
  }
  // b.docx comes from the tracked pass. Refusing it has to remove the italics with the words, so
  // that the result shows the same as the source.
  await change("b.docx c.json c.docx --reject Ann", {});
  expect(await shown(at("c.docx"))).toEqual(await shown(at("a.docx")));
});
