import { expect, test } from "vitest";
import { anArtifact } from "../../../shared/records/records-fixture.ts";
import { lostTurnNote } from "../../../shared/runtime-events/index.ts";
import { SENTENCES } from "../../../shared/texts/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { getRenderableTimeline, type LiveTurn, newLiveTurn, upsertTimelineTool } from "../model/index.ts";
import { endingAsText, endingOf } from "./ending.ts";
import {
  artifactSourceUrl,
  buildTurnViewModel,
  inferArtifactType,
  mergeTurnResultBlocks,
  turnResultBlockKey,
} from "./index.ts";

function turnOf({ said = [], told, type = "turn.completed", ...more }: TurnSketch): LiveTurn {
  const turn = newLiveTurn("t", 0);
  for (const [index, part] of said.entries())
    if (typeof part === "string")
      turn.timeline.push({ kind: "text", id: `text_${index}`, text: part, status: "done", ts: index });
    else upsertTimelineTool(turn, { id: `tool_${index}`, name: "write", ...part }, 0);
  if (told !== undefined) turn.final = { type, payload: { assistant: told }, ts: 0 };
  return Object.assign(turn, more);
}

interface TurnSketch extends Partial<LiveTurn> {
  /** Texts, and the inputs of tools between them. */
  said?: (string | { name?: string; input: LooseRecord })[];
  told?: string;
  type?: NonNullable<LiveTurn["final"]>["type"];
}

const read = { name: "read", input: { filePath: "/a" } };
const narrativeOf = (sketch: TurnSketch) => buildTurnViewModel(turnOf(sketch)).narrative;

test("the answer is what was said last, whole, with the note of a check below it", () => {
  const said = ["Let me see.", read, "The sum is 7."];
  const note = "Note: the file was created, but a check is open.";
  const texts = [
    { said },
    { said, told: "Let me see.\n\nThe sum is 7." },
    { said, told: `Let me see. The sum is 7.\n\n${note}` },
    { said, told: "The sum is 7.\n\nAnd more." },
    { said, told: "The sum is 7.\n\nNote: no source has “The sum is 7.”" },
    { said: [], assistantText: " Hm " },
    { said, told: "" },
  ].map((sketch) => narrativeOf(sketch).text);
  expect(texts).toEqual([
    "The sum is 7.",
    "The sum is 7.",
    `The sum is 7.\n\n${note}`,
    "The sum is 7.\n\nAnd more.",
    "The sum is 7.\n\nNote: no source has “The sum is 7.”",
    "Hm",
    "",
  ]);
});

test("an answer that repeats a file, or that goes on after a tick on the plan, stands whole", () => {
  const haiku = "An old silent pond\nA frog jumps into the pond";
  const write = { input: { filePath: "haiku.txt", content: haiku } };
  expect(narrativeOf({ said: [write, haiku], told: haiku })).toMatchObject({ text: haiku, visible: true });

  const plan = { name: "todowrite", input: { todos: [] } };
  const report = "All done. The total is 4,200 euros.";
  // The list keeps the place of its first call.
  const said = [plan, report, "All done."];
  const whole = `${report}\n\nAll done.`;
  expect([narrativeOf({ said, told: "All done." }).text, narrativeOf({ said }).text]).toEqual([whole, whole]);
  const growing = turnOf({ said });
  growing.timeline = growing.timeline.map((entry, index) =>
    index === 2 && entry.kind === "text" ? { ...entry, status: "streaming" } : entry,
  );
  expect(buildTurnViewModel(growing).narrative.text).toBe(report);

  // What it was asked to keep or to schedule waits for the user elsewhere.
  for (const name of ["tovix_tool_broker_tovix_remember", "tovix_tb_tovix_schedule_card"])
    expect(narrativeOf({ said: [read, report, { name, input: {} }, "All done."] }).text).toBe(whole);
});

test("every end but a separate result shows its words, and a failure keeps what was said before it", () => {
  for (const type of ["turn.failed", "turn.stalled", "turn.interrupted", "turn.dispatch_blocked"] as const)
    expect(narrativeOf({ told: "Why", type }).visible).toBe(true);
  const reported = turnOf({ told: "Result" });
  if (reported.final) reported.final.payload.resultFromCli = true;
  expect(buildTurnViewModel(reported).narrative.visible).toBe(false);
  const failed = turnOf({ said: ["Half an answ"], told: "The model is busy.", type: "turn.failed" });
  expect([buildTurnViewModel(failed).narrative.text, getRenderableTimeline(failed)]).toMatchObject([
    "The model is busy.",
    [{ text: "Half an answ" }],
  ]);
});

test("a turn that was stopped at a step has no answer, and says that it is not finished", () => {
  const plan = "I'll add the totals.";
  const stopped = turnOf({ said: [plan, read], told: plan, type: "turn.interrupted" });
  const { narrative } = buildTurnViewModel(stopped);
  const ending = [{ sentence: SENTENCES.en["code.STOPPED_AT_WORK"] }];
  expect([narrative.text, narrative.ending]).toMatchObject(["", ending]);
  expect(getRenderableTimeline(stopped)).toMatchObject([{ text: plan }, { name: "read" }]);
  expect(endingAsText(stopped)).toBe(SENTENCES.en["code.STOPPED_AT_WORK"]);
  const warning = "That mail is a fraud.";
  for (const name of ["mail_send_mail", "question"]) {
    const card = { name, input: {} };
    const beside = turnOf({ said: [read, warning, card, card], told: warning, type: "turn.interrupted" });
    expect(buildTurnViewModel(beside).narrative).toMatchObject({ text: warning, ending });
    expect(getRenderableTimeline(beside)).toHaveLength(3);
  }
  // What was said last is still the answer, as far as it came.
  expect(
    narrativeOf({ said: [read, "Half an answ"], told: "Half an answ", type: "turn.interrupted" }),
  ).toMatchObject({
    text: "Half an answ",
    ending: [],
  });
});

test("our own words are told by their code, in whatever language they were stored", () => {
  for (const [code, type] of [
    ["DISPATCH_BLOCKED", "turn.dispatch_blocked"],
    ["UNASKED_BLOCKED", "turn.dispatch_blocked"],
    ["WORK_BROKEN_OFF", "turn.dispatch_outcome_unknown"],
  ] as const)
    for (const locale of ["zh-CN", "en", "ar"] as const) {
      const told = `Half an answer\n\n${lostTurnNote(code, locale).text}`;
      const { answer, lines } = endingOf(turnOf({ told, type }));
      expect([answer?.trim(), lines]).toMatchObject([
        "Half an answer",
        [{ sentence: SENTENCES.en[`code.${code}`] }],
      ]);
    }
});

test("after a quit the user is told to check their mails only while one of them is in doubt", () => {
  const text = "Not every mail is confirmed.";
  const linesWith = (...ends: object[]) => {
    const mail = { name: "mail_send_mail", input: {} };
    const turn = turnOf({ said: ends.map(() => mail), told: `Half\n\n${text}`, type: "turn.interrupted" });
    if (turn.final) turn.final.payload.notes = [{ code: "MAIL_CUT_OFF", text }];
    turn.timeline = turn.timeline.map((entry, index) => Object.assign(entry, ends[index]));
    const { answer, lines } = endingOf(turn);
    return [answer?.trim(), lines.map(({ sentence }) => sentence)];
  };
  const sent = { status: "done", result: '{"ok":true}' };
  const notSent = { status: "stopped", result: null };
  const inDoubt = { status: "failed", result: null };
  expect(linesWith(sent, notSent)).toEqual(["Half", []]);
  expect(linesWith(sent, inDoubt)).toEqual(["Half", [SENTENCES.en["code.MAIL_CUT_OFF"]]]);
});

test("media are shown once, and their markup only in code, as it was written", () => {
  const image = (path: string) =>
    `<generated_media type="image"><file path="${path}" bytes="5"/></generated_media>`;
  const code = `\`\`\`xml\n${image("/w/example.png")}\n\`\`\`\n\nUse \`<file path="x">\`.`;
  const turn = turnOf({ told: `Here:\n\n${image("/w/a.png")}\n\nand <file> tags.\n\n${code}` });
  turn.tools.set("1", { id: "1", result: { content: `${image("/w/a.png")}\n${image("/w/b.png")}` } });
  turn.tools.set("2", { id: "2", result: image("/w/b.png") });
  const { narrative, artifacts } = buildTurnViewModel(turn);
  expect(narrative.text).toBe(`Here:\n\nand &lt;file&gt; tags.\n\n${code}`);
  expect(artifacts.hoistedMediaGroups).toMatchObject([
    { type: "file", files: [{ path: "/w/a.png", type: "image" }, { path: "/w/b.png" }] },
  ]);
  const previewing = { ...turnOf({ told: "![a](</w/a.png>) `![b](/w/b.png)`" }), tools: turn.tools };
  expect(buildTurnViewModel(previewing).artifacts.hoistedMediaGroups).toMatchObject([
    { files: [{ path: "/w/b.png" }] },
  ]);
  const [picture, film] = ["/My Work/Käthe (1)/rose.png", "/My Work/film.mp4"];
  const made = turnOf({
    told: `![Rose](${picture})\n\nSaved to: ${picture}`,
    artifacts: [picture, film, "/My Work/bill.pdf"].map((path) => anArtifact({ path })),
  });
  const videos = `<generated_media type="video"><file path="${film}" bytes="5"/></generated_media>`;
  made.tools.set("1", { id: "1", result: image(picture) + videos });
  const below = buildTurnViewModel(made).artifacts;
  expect(below.visibleResultBlocks.map(({ path }) => path)).toEqual(["/My Work/bill.pdf"]);
  expect(below.hoistedMediaGroups).toMatchObject([{ files: [{ path: film }] }]);
  // A cover that was made from the generated picture.
  const cover = turnOf({
    told: "![Cover](covers/ep43.png)",
    artifacts: ["/w/a.png", "/w/b.png", "/w/notes.pdf"].map((path) => anArtifact({ path })),
  });
  const finished = buildTurnViewModel({ ...cover, tools: turn.tools }).artifacts;
  expect(finished.hoistedMediaGroups).toEqual([]);
  expect(finished.visibleResultBlocks.map(({ path }) => path)).toEqual(["/w/notes.pdf"]);
  const plain = "  a\n\n\n\nb  ";
  expect(narrativeOf({ said: [], told: `x${plain}x` }).text).toBe(`x${plain}x`);
});

test("a file of the turn stands once, and pictures of the answer are not repeated below it", () => {
  const turn = turnOf({
    resultBlocks: [
      { type: "artifact", path: "/w/a.png", bytes: 0 },
      { type: "table", id: "rows" },
      { type: "artifact", artifactType: "image", source: "content_block", data: "QQ==" },
    ],
    artifacts: [{ id: "1", path: "/w/a.png", bytes: 9 }, { path: "/w/b.PDF" }, { id: "no path" }].map(
      anArtifact,
    ),
  });
  const shown = () => buildTurnViewModel(turn).artifacts.visibleResultBlocks;
  expect(shown()).toMatchObject([
    { path: "/w/a.png", bytes: 9 },
    { id: "rows" },
    { path: "/w/b.PDF", artifactType: "pdf" },
  ]);
  turn.contentBlocks = [{ blockType: "image", mediaType: "image/webp", data: "QQ==", ts: 0 }];
  expect(buildTurnViewModel(turn).narrative).toMatchObject({
    visible: true,
    showText: false,
    inlineImages: [{ src: "data:image/webp;base64,QQ==", alt: "" }],
  });
  expect(shown()).toMatchObject([{ id: "rows" }, { path: "/w/b.PDF" }]);
});

test("blocks are told apart, typed and addressed by their fields", () => {
  expect(turnResultBlockKey({ type: "markdown", text: "abc" })).toBe(":markdown:::::3:3772q3");
  const types = [
    { type: "artifact", path: "/a/b.PNG" },
    { type: "artifact", artifactType: "chart" },
    { mimeType: "text/plain" },
    { ext: "mp3" },
    { type: "constructor", mimeType: "constructor" },
  ].map(inferArtifactType);
  expect(types).toEqual(["image", "chart", "file", "audio", "file"]);
  expect(mergeTurnResultBlocks([{ type: "", id: "no type" }], [])).toEqual([]);
  const addresses = [{ path: "out/x.png" }, { path: "C:\\dir\\x.png" }, { data: "file:///a%20b.png" }, {}];
  expect(addresses.map((fields) => artifactSourceUrl({ type: "artifact", ...fields }))).toEqual([
    "out/x.png",
    "app-file://media/C%3A%5Cdir%5Cx.png",
    "app-file://media/%2Fa%20b.png",
    "",
  ]);
});

test("the cards that wait stand in their order", () => {
  const turn = newLiveTurn("t", 0);
  turn.questions.set("c", { requestId: "c", questions: [] } as never);
  turn.permissions.set("a", { requestId: "a" } as never);
  turn.hooks.set("d", { requestId: "d", hookName: "x" });
  expect(buildTurnViewModel(turn).prompts).toMatchObject({
    entries: [{ requestId: "a" }, { requestId: "c" }, { requestId: "d" }],
    visible: true,
  });
});
