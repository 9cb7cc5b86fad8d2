/*
 * Runs the commands on a presentation in a scratch folder and checks that slides can be copied,
 * moved, removed, added, reworded and given other pictures or notes. `ownDeck` lets
 * makePresentation build the deck, edits its XML by hand and returns `change`, which runs one
 * command and gives back its answer along with the slides that `readSlides` finds. Since
 * `readSlides` has expectations of its own, a call of `change` also checks links, ids, sections
 * and notes masters. Without other arguments the command works on own.pptx itself, so later calls
 * of the same `change` build on earlier ones.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { fillTemplate } from "../templates/fill-template.ts";
import { replaceText } from "../templates/replace-text.ts";
import { makePresentation } from "./make-presentation.ts";

/**
 * The drawing inside stays the same, so two pictures differ only by their edge, and that is enough
 * to tell old.svg (90) from new.svg (50).
 */
const square = (edge: number) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${edge}" height="${edge}"><rect width="9" height="9"/></svg>`;
/**
 * Each slide serves a case: the first has no picture, the second has one and notes, the third a
 * chart, and the fourth two pictures, so that it is unclear which one is meant. The tests count on
 * these places and words.
 */
const SLIDES = [
  { title: "Contents", bullets: ["To the end"] },
  { title: "Question 1", bullets: ["How fast?", "A. 5 m", "B. 6 m"], image: "old.svg", notes: "Answer: A" },
  {
    title: "Results",
    chart: { type: "column", labels: ["May"], series: [{ name: "Class 7", values: [3] }] },
  },
  { title: "The end", bullets: ["Thanks"], image: ["old.svg", "new.svg"] },
];
/** Of a slide. PowerPoint calls a file damaged that has a higher one. */
const HIGHEST_ID = 2 ** 31 - 1;
/**
 * Read one after the other, the ids of both sections must give the order of the slide list: 256,
 * 257, 258, HIGHEST_ID. `readSlides` compares the two after a change, so a slide that is copied,
 * moved or removed has to be so in its section too.
 */
const SECTIONS = `<p:extLst><p:ext uri="{521415D9-36F7-43E2-AB2F-B90AF26B5E84}"><p14:sectionLst xmlns:p14="http://schemas.microsoft.com/office/powerpoint/2010/main">${[
  ["Start", [256, 257]],
  ["Rest", [258, HIGHEST_ID]],
]
  .map(
    ([name, ids]) =>
      `<p14:section name="${name}" id="{}"><p14:sldIdLst>${(ids as number[]).map((id) => `<p14:sldId id="${id}"/>`).join("")}</p14:sldIdLst></p14:section>`,
  )
  .join("")}</p14:sectionLst></p:ext></p:extLst>`;

/** The user's own presentation: with sections, a link from its first slide to its last, and a comment on the second. */
async function ownDeck({ hasNotes = true } = {}) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const files = {
    "old.svg": square(90),
    "new.svg": square(50),
    "d.json": JSON.stringify({ slides: SLIDES }),
  };
  for (const [name, content] of Object.entries(files)) writeFileSync(at(name), content);
  await runCommand(makePresentation, { cwd, args: ["d.json", "own.pptx"] });
  const deck = await JSZip.loadAsync(readFileSync(at("own.pptx")));
  // A string replaces only its first match, and one that isn't found changes nothing without a
  // word. The part is read and then written whole, so two edits of one part have to be awaited in
  // turn, or the later would undo the earlier.
  const edit = async (name: string, from: string | RegExp, to: string) =>
    deck.file(name, ((await deck.file(name)?.async("string")) ?? "").replace(from, to));
  // The id is the same in each part, so a part can get only one such link. Targets are relative to
  // the folder of the slides.
  const linkTo = (part: string, type: string, target: string) =>
    edit(
      `ppt/slides/_rels/${part}.xml.rels`,
      "</Relationships>",
      `<Relationship Id="rId90" Type="http://x/relationships/${type}" Target="${target}"/></Relationships>`,
    );
  // With the highest id already taken, a new slide can't simply get the highest plus one:
  // `readSlides` would find it above the limit.
  await edit("ppt/presentation.xml", '<p:sldId id="259"', `<p:sldId id="${HIGHEST_ID}"`);
  await edit("ppt/presentation.xml", "</p:presentation>", `${SECTIONS}</p:presentation>`);
  await linkTo("slide1", "slide", "slide4.xml");
  // The link belongs inside the properties of the run, so it goes before their closing tag. Its
  // rId90 is the one that `linkTo` has just added to the first slide.
  const jump = '<a:hlinkClick r:id="rId90" action="ppaction://hlinksldjump"/></a:rPr><a:t>To the end';
  await edit("ppt/slides/slide1.xml", "</a:rPr><a:t>To the end", jump);
  await linkTo("slide2", "comments", "../comments/comment1.xml");
  // Without notes, the links to pages and master go from all parts, and the list of masters in
  // presentation.xml has to go as well, since it would name a link that is no longer there.
  for (const { name } of hasNotes ? [] : deck.file(/^ppt\/.*\.rels$/))
    await edit(name, /<Relationship [^>]*\/notes(?:Slide|Master)"[^>]*>/g, "");
  if (!hasNotes) await edit("ppt/presentation.xml", /<p:notesMasterIdLst>.*<\/p:notesMasterIdLst>/s, "");
  deck.file("ppt/comments/comment1.xml", '<p:cmLst xmlns:p="http://x/main"/>');
  writeFileSync(at("own.pptx"), await deck.generateAsync({ type: "uint8array" }));

  return {
    // Writes the changes to c.json, runs the command and reads the file that the answer names as
    // output. Where it names none, own.pptx is read, which is how the tests of refusals see that
    // the slides are still as they were.
    async change(changes: object, command = makePresentation, args = ["own.pptx", "c.json"]) {
      writeFileSync(at("c.json"), JSON.stringify(changes));
      const { stdout } = await runCommand(command, { cwd, args });
      const answer = JSON.parse(stdout);
      return { answer, slides: await readSlides(readFileSync(answer.output ?? at("own.pptx"))) };
    },
  };
}

/** In their order. Fails where a part names one that isn't there, which PowerPoint calls damaged. */
async function readSlides(content: Uint8Array) {
  const deck = await JSZip.loadAsync(content);
  const read = async (name: string) => (await deck.file(name)?.async("string")) ?? "";
  // The links of ppt/slides/slide1.xml stand in ppt/slides/_rels/slide1.xml.rels. A part without
  // such a file has no links and gives an empty list.
  const linksOf = async (part: string) => {
    const links = await read(
      path.posix.join(path.posix.dirname(part), "_rels", `${path.posix.basename(part)}.rels`),
    );
    return [...links.matchAll(/<Relationship [^>]*>/g)].map(([link]) => {
      const attributeOf = (name: string) => new RegExp(` ${name}="([^"]*)"`).exec(link)?.[1] ?? "";
      // Resolved from the root, "../media/a.png" on a slide becomes ppt/media/a.png, the form in
      // which the zip names its entries. A web address would count as a missing part here, so the
      // deck of these tests must have none.
      const target = path.posix.resolve("/", path.posix.dirname(part), attributeOf("Target")).slice(1);
      return { id: attributeOf("Id"), type: attributeOf("Type").replace(/.*\//, ""), target };
    });
  };
  const xml = await read("ppt/presentation.xml");
  const parts = deck.file(/^ppt\/.*\.xml$/).map(({ name }) => name);
  for (const part of parts) {
    const links = await linksOf(part);
    expect(links.filter(({ target }) => !deck.file(target))).toEqual([]);
    // The other direction: an id used in the XML, for a link or a picture, must be among the links
    // of that same part.
    const named = [...(await read(part)).matchAll(/ r:(?:id|embed)="([^"]+)"/g)].map(([, id]) => id);
    expect(named.filter((id) => !links.some((link) => link.id === id))).toEqual([]);
  }
  // The blank after `sldId` keeps out the list element `sldIdLst`, and the one before `id=` keeps
  // `r:id` from being taken for the number.
  const listed = [...xml.matchAll(/<p:sldId [^>]*>/g)].map(([one]) => ({
    id: / id="(\d+)"/.exec(one)?.[1],
    link: /r:id="([^"]+)"/.exec(one)?.[1],
  }));
  expect(listed.filter(({ id }) => Number(id) > HIGHEST_ID)).toEqual([]);
  // Each slide stands in one section, and both have one order.
  expect([...xml.matchAll(/<p14:sldId id="(\d+)"/g)].map(([, id]) => id)).toEqual(listed.map(({ id }) => id));
  const links = await linksOf("ppt/presentation.xml");
  const mastersIn = (some: typeof links) =>
    some.filter(({ type }) => type === "notesMaster").map(({ target }) => target);
  const ofNotes = await Promise.all(parts.filter((one) => one.includes("/notesSlides/")).map(linksOf));
  // The notes pages together must lead to just the master that the presentation links. If there
  // are no pages, it may link none.
  expect([...new Set(ofNotes.flatMap(mastersIn))]).toEqual(mastersIn(links));
  // The master is listed exactly when at least one notes page exists.
  expect(xml.includes("<p:notesMasterId ")).toBe(ofNotes.length > 0);
  return Promise.all(
    listed.map(async ({ link }) => {
      // From the list to the slide the way leads over the relationship id, since the name of a
      // part says nothing about its place.
      const part = links.find(({ id }) => id === link)?.target ?? "";
      const own = await linksOf(part);
      // Words are gathered by paragraph with the tags cut out. Fields such as the slide number go
      // with their content, and empty paragraphs are dropped. A slide without a notes page gives
      // an empty list, just like one whose page is empty.
      const [texts, notes] = await Promise.all(
        [part, own.find(({ type }) => type === "notesSlide")?.target ?? ""].map(async (name) =>
          [...(await read(name)).matchAll(/<a:p>.*?<\/a:p>/gs)]
            .map(([one]) => one.replace(/<a:fld.*?<\/a:fld>|<[^>]+>/gs, "").trim())
            .filter(Boolean),
        ),
      );
      // Takes the first link of a kind, so of the two pictures on the last slide only one is seen.
      // Undefined means that the slide has none.
      const targetOf = (kind: string) => own.find(({ type }) => type === kind)?.target;
      return {
        texts,
        notes,
        chart: targetOf("chart"),
        image: targetOf("image"),
        comments: targetOf("comments"),
      };
    }),
  );
}

/**
 * The title is taken to be the first paragraph with words in it.
 */
const titlesOf = (slides: Awaited<ReturnType<typeof readSlides>>) => slides.map(({ texts }) => texts?.[0]);

test("a slide more looks like the one before it, with its own notes and figures, and tells what it still says like that", async () => {
  const { change } = await ownDeck();
  const { answer, slides } = await change([
    { copyOf: 2, changes: { "Question 1": "Question 2", "How fast?": "How far?\nThink first." } },
    { copyOf: 3, behind: 4 },
  ]);
  // Both numbers count the slides from before. The first copy goes right behind its model, as no
  // place is given, and "behind 4" still means The end, though that is fifth by now.
  expect(titlesOf(slides)).toEqual(["Contents", "Question 1", "Question 2", "Results", "The end", "Results"]);
  const [, old, copy, results, , more] = slides;
  expect(old).toMatchObject({ texts: ["Question 1", "How fast?", "A. 5 m", "B. 6 m"], notes: ["Answer: A"] });
  const texts = ["Question 2", "How far?", "Think first.", "A. 5 m", "B. 6 m"];
  // What was said of the old slide is about that one.
  expect(copy).toMatchObject({ texts, notes: ["Answer: A"], image: old?.image, comments: undefined });
  expect(old?.comments).toBeTruthy();
  // A chart needs a part of its own, or new figures on the copy would change the old slide too.
  // The picture above may be shared.
  expect([results?.chart, more?.chart]).toEqual([
    expect.any(String),
    expect.not.stringContaining(`${results?.chart}`),
  ]);
  // The reworded title and question are not told, only what the copy still has in common with its
  // model. A chart is always told, by its part.
  expect(answer).toMatchObject({
    slides: expect.arrayContaining(["3: Question 2"]),
    stillAsCopied: {
      "Slide 3": ["A. 5 m", "B. 6 m", "Answer: A", "[Picture]"],
      "Slide 6": ["Results", `[Chart] ${more?.chart}`],
    },
  });
});

test("slides change places or go, with what leads to them, and their numbers are those from before", async () => {
  const { change } = await ownDeck();
  // Place 3 counts even though slide 3 itself leaves it: slide 3 goes to the front, slide 1 stays,
  // slide 2 comes to where 3 was, and 4 is gone, which gives 3, 1, 2.
  const { answer, slides } = await change([{ move: 2, behind: 3 }, { move: 3, behind: 0 }, { remove: 4 }]);
  expect(titlesOf(slides)).toEqual(["Results", "Contents", "Question 1"]);
  expect(answer).toMatchObject({ linksTakenOut: ["To the end"] });
});

test("one slide gets another picture and wording, and is told where that needs more room than it has", async () => {
  const { change } = await ownDeck();
  // Slide 2 already stands behind slide 1, so this changes no order and only yields the state to
  // compare with.
  const before = await change([{ move: 2, behind: 1 }]);
  // Together with "A. 5 m" itself this makes 13 paragraphs out of one, while the empty text takes
  // "B. 6 m" out.
  const lines = Array.from({ length: 12 }, (_, index) => `Line ${index}`);
  const { answer, slides } = await change([
    { slide: 2, image: "new.svg", changes: { "A. 5 m": ["A. 5 m", ...lines].join("\n"), "B. 6 m": "" } },
  ]);
  expect(slides[1]?.image).not.toBe(before.slides[1]?.image);
  expect(slides[1]?.texts).toEqual(["Question 1", "How fast?", "A. 5 m", ...lines]);
  expect(answer.warnings).toEqual([expect.stringContaining("Slide 2")]);
  expect((await change([{ slide: 2, image: null }])).slides[1]?.image).toBeUndefined();
});

test("notes for the speaker come behind slides that have no page for them, and take the place of others, which are told", async () => {
  const bare = await ownDeck({ hasNotes: false });
  const { slides } = await bare.change([
    { slide: 1, notes: "Greet them.\nWait." },
    { slide: 4, notes: "ثم السؤال" },
  ]);
  expect(slides.map(({ notes }) => notes)).toEqual([["Greet them.", "Wait."], [], [], ["ثم السؤال"]]);

  const { change } = await ownDeck();
  const { answer, slides: changed } = await change([
    { copyOf: 2, notes: "Answer: B" },
    { slide: 2, notes: "Ask first.\nAnswer: A" },
  ]);
  // The copy is the third slide and loses its copied notes to "Answer: B". That isn't told, since
  // the same words were on slide 2 when it was copied; only what slide 2 itself loses is.
  expect(changed.map(({ notes }) => notes)).toEqual([[], ["Ask first.", "Answer: A"], ["Answer: B"], [], []]);
  expect(answer.notesReplaced).toEqual(["Slide 2: Answer: A"]);
});

test("a new slide with figures comes between the user's own, also into their file itself", async () => {
  const { change } = await ownDeck();
  const chart = { type: "pie", labels: ["May", "June"], series: [{ name: "Class 8", values: [3, 4] }] };
  const added = { behind: 3, slides: [{ title: "June is better", chart, notes: "Say why\nWait" }] };
  // Output and template are the same file, so the new slide is put into the user's own one.
  const args = ["c.json", "own.pptx", "--template", "own.pptx"];
  const { answer, slides } = await change(added, makePresentation, args);
  expect(answer).toMatchObject({ ok: true, slides: 1 });
  expect(titlesOf(slides)).toEqual(["Contents", "Question 1", "Results", "June is better", "The end"]);
  expect(slides[3]).toMatchObject({
    notes: ["Say why", "Wait"],
    chart: expect.not.stringMatching(`${slides[2]?.chart}`),
  });
  // The first call left five slides in the file, hence "has 5" and not 4.
  const tooFar = await change({ ...added, behind: 6 }, makePresentation, args);
  expect(tooFar.answer).toMatchObject({ error: "NO_SUCH_SLIDE", message: expect.stringContaining("has 5") });
});

// Each row has the error, the changes that lead to it and a piece of the message. In the last one
// the words do exist, but on slide 2, and a copy of slide 4 is searched alone.
test.each([
  ["NO_SUCH_SLIDE", [{ remove: 5 }], "4 slides"],
  ["NO_SLIDE_LEFT", [1, 2, 3, 4].map((remove) => ({ remove })), "no slide would be left"],
  ["NO_PICTURE", [{ copyOf: 1, image: "new.svg" }], "no picture"],
  ["PICTURE_NOT_CERTAIN", [{ copyOf: 4, image: "new.svg" }], '"picture": 2'],
  ["TEXT_NOT_FOUND", [{ copyOf: 4, changes: { "How fast?": "" } }], "Nothing was written"],
])("%s leaves the presentation as it is", async (error, changes, message) => {
  const { change } = await ownDeck();
  const { answer, slides } = await change(changes);
  expect(answer).toMatchObject({ ok: false, error, message: expect.stringContaining(message) });
  expect(titlesOf(slides)).toEqual(SLIDES.map(({ title }) => title));
});

test("a line that comes into a list or goes out of it is a point of its own, also where words are replaced and places filled", async () => {
  const { change } = await ownDeck();
  // `{{end}}` is put in here as a place for the second command, which fills it from own.pptx and
  // writes to another file.
  const changes = { "A. 5 m": "A. 5 m\nAA. 5.5 m", "B. 6 m": "", Thanks: "{{end}}" };
  const { slides } = await change(changes, replaceText);
  expect(slides[1]?.texts).toEqual(["Question 1", "How fast?", "A. 5 m", "AA. 5.5 m"]);
  const filled = await change({ end: "Thanks\nBye" }, fillTemplate, ["own.pptx", "c.json", "filled.pptx"]);
  expect(filled.slides[3]?.texts).toEqual(["The end", "Thanks", "Bye"]);
});
