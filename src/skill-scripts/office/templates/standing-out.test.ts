import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import PptxGenJS from "pptxgenjs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { rejectAll } from "../testing/rejected.ts";
import { replaceText } from "./replace-text.ts";

const RED = '<w:b/><w:color w:val="C80000"/>';
const run = (text: string, look = "") =>
  `<w:r><w:rPr>${look}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
const oldLink = (text: string) =>
  `${mark("begin")}<w:r><w:instrText> HYPERLINK "https://a.example" </w:instrText></w:r>${mark("separate")}${run(text)}${mark("end")}`;

/** The German leaflet of a medicine, whose first words are red, or a link. */
const LEAFLET = [
  run("Nie", RED) + run(" mehr als zwei Tabletten nehmen."),
  `<w:hyperlink w:anchor="more">${run("Unsere Seite")}</w:hyperlink>${run(" nennt den Wirkstoff ")}${run("Hedera helix", "<w:i/>")}${run(".")}`,
  oldLink("Der Notarzt") + run(" kommt auch nachts, rufen Sie ") + run("sofort", RED) + run(" an."),
  run("Vor Licht schützen."),
];

async function desk() {
  const cwd = scratchFolder();
  const spaces =
    'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"';
  const body = LEAFLET.map((line) => `<w:p>${line}</w:p>`).join("");
  const zip = new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", `<w:document ${spaces}><w:body>${body}</w:body></w:document>`);
  writeFileSync(path.join(cwd, "a.docx"), await zip.generateAsync({ type: "uint8array" }));
  return {
    at: (name: string) => path.join(cwd, name),
    async change(line: string, changes?: Record<string, string>) {
      if (changes) writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
      return JSON.parse((await runCommand(replaceText, { cwd, args: line.split(" ") })).stdout);
    },
  };
}

/** With red words as !words!, those in italics as *words* and links in brackets. */
async function shown(file: string): Promise<string[]> {
  const zip = await JSZip.loadAsync(readFileSync(file));
  const [name = ""] = Object.keys(zip.files).filter((one) => /document\.xml$|slide1\.xml$/.test(one));
  const xml = (await zip.file(name)?.async("string")) ?? "";
  return (xml.match(/<(\w):p>.*?<\/\1:p>/gs) ?? []).map((paragraph) =>
    paragraph
      .replace(/<w:del .*?<\/w:del>|<w:instrText.*?<\/w:instrText>/gs, "")
      .replace(/<(\w):r>((?:(?!<\/\1:r>).)*)<\/\1:r>/gs, (_, _prefix, inside: string) => {
        const words = /<\w:t(?: [^>]*)?>([^<]*)/.exec(inside)?.[1];
        if (!words) return "";
        const sign = inside.includes("C80000") ? "!" : /<w:i\/>/.test(inside) ? "*" : "";
        return inside.includes("hlinkClick") ? `[${words}]` : sign + words + sign;
      })
      .replace(/<w:hyperlink [^>]*[^/]>(.*?)<\/w:hyperlink>/gs, (_, words) => (words ? `[${words}]` : ""))
      .replace(/<[^>]+>/g, ""),
  );
}

const PLAIN = {
  "Nie mehr als zwei Tabletten nehmen.": "Take two tablets at most.",
  "Unsere Seite nennt den Wirkstoff Hedera helix.": "Hedera helix is the agent, says our page.",
  "Der Notarzt kommt auch nachts, rufen Sie sofort an.": "Call at once, the ambulance comes at night too.",
};

test("a translated sentence tells which links and looks it has lost, and which were forgotten", async () => {
  const { change, at } = await desk();
  const words = [
    "<1>Nie</1> mehr",
    "<2>Unsere Seite</2> nennt",
    "<4>Der Notarzt</4> kommt",
    "Sie <1>sofort</1> an.",
  ];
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
  const rest = await change("b.docx c.json d.docx --language en-GB", { "Vor Licht": "From light" });
  expect(rest.notTranslated).toEqual(["… schützen."]);
  await change("d.docx c.json e.docx --language en-GB", { "From light schützen.": "Keep from light." });
  const mended = await change("e.docx c.json f.docx --language en-GB", { "Keep from": "Protect from" });
  expect(mended).not.toHaveProperty("notTranslated");
});

test("marked words of a new sentence take the looks and links of the old ones, in any order", async () => {
  const { change, at } = await desk();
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
  await rejectAll(at("b.docx"), at("r.docx"));
  expect(await shown(at("r.docx"))).toEqual([
    "!Nie! mehr als zwei Tabletten nehmen.",
    "[Unsere Seite] nennt den Wirkstoff *Hedera helix*.",
    "[Der Notarzt] kommt auch nachts, rufen Sie !sofort! an.",
    "Vor Licht schützen.",
  ]);
  expect(await change("a.docx c.json n.docx", { "Vor Licht": "<9>Light</9>" })).toMatchObject({
    error: "NO_SUCH_LOOK",
    marked: expect.arrayContaining(["<1>Nie</1> mehr"]),
  });
});

test("on a slide too, where most of the words are a link", async () => {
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
  expect(await change("a.pptx c.json b.pptx", { [german]: "Note: our page has more." })).toMatchObject({
    looksLost: { words: ["<1>Hinweis:</1> auf", "auf <2>unserer neuen Internetseite</2> steht"] },
  });
  expect(await shown(at("b.pptx"))).toEqual(["Note: our page has more."]);
  await change("a.pptx c.json b.pptx", { [german]: "<1>Note:</1> <2>our page</2> has more." });
  expect(await shown(at("b.pptx"))).toEqual(["!Note:! [our page] has more."]);
});
