/*
 * Checks what keeps a turn open, or lets it end, once the engine has answered: files named but
 * missing, open to-do items, an empty last step and required tools without a success. Path
 * detection, the to-do prompt and the mapping of answers are called directly, the former on real
 * files in a folder of this test file. The rest plays a turn: a scripted view speaks as the
 * engine, `view.prompts` collects what the runner sends it, and `nextEnd` gives the turn's final
 * payload. A follow-up goes out asynchronously, so a test waits for the number of prompts to grow
 * before it scripts the next answer.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { describe, expect, it } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { detectIncompleteDeliverable } from "./deliverable-gate.ts";
import { toOpencodeAnswers } from "./replies.ts";
import { makeRunner, type ScriptedView } from "./runner-fixture.ts";
import { buildTodoContinuationPrompt, nativeTodoSnapshot } from "./todos.ts";
import type { RunnerDonePayload } from "./types.ts";

const folder = folderForFile();
const file = (name: string, content = "") => {
  writeFileSync(path.join(folder, name), content);
  return path.join(folder, name);
};

// No workspace is given here, so a path counts only if its folder exists on this computer. That is
// why /images/logo.png passes, and /gone.pdf has no folder part to look for. A path alone between
// single backticks is still a name, while a command or a fenced block around it is code.
describe("deliverables that an answer names", () => {
  // Written while the cases are collected, because the table needs the paths at that moment.
  const empty = file("empty.pdf");
  const full = file("full.docx", "text");
  it.each([
    [`It is at ${empty}.`, { path: empty, reason: "is empty" }],
    [`See "${full}" and (${folder}/gone.csv).`, { path: `${folder}/gone.csv`, reason: "does not exist" }],
    [`${folder}/gone.pdf.bak`, { path: `${folder}/gone.pdf.bak`, reason: "does not exist" }],
    [`It is at \`${folder}/gone.pdf\`.`, { path: `${folder}/gone.pdf`, reason: "does not exist" }],
    [`\`\`\`py\nopen("${folder}/gone.csv")\n\`\`\` reads it, as \`cat ${folder}/gone.csv\` does.`, null],
    ['Put <img src="/images/logo.png"> there, and link to /reports/2026.pdf or /2026.pdf', null],
    [`Done: ${full}`, null],
    [`已保存到 ${file("报告.docx", "x")}和摘要.pdf。`, null],
    [`已保存到 ${folder}/没有.docx、摘要.pdf。`, { path: `${folder}/没有.docx`, reason: "does not exist" }],
    [`Done: [it](${file("two words.csv", "x").replace(" ", "%20")})`, null],
    ["https://host/gone.pdf, ~/gone.pdf, C:/gone.pdf and notes/gone.pdf", null],
    [`${Array.from({ length: 12 }, (_, index) => file(`${index}.png`, "x")).join(" ")} /gone.pdf`, null],
    ["", null],
  ])("%s", (answer, missing) => expect(detectIncompleteDeliverable(answer)).toEqual(missing));

  it("are there where any reading of the text names what is there", () => {
    const workspace = path.join(folder, "Field data");
    mkdirSync(path.join(workspace, "合同"), { recursive: true });
    const at = (name: string) => path.join(workspace, name);
    // Names whose end the text alone can't tell. For "Plan.pdf (1).pdf" the first match stops at
    // "Plan.pdf", which isn't there; the longer reading of the same line is, so nothing is
    // missing.
    const there = [
      "abstract for website.txt",
      "figure 1.png",
      "说明.txt",
      "图.png",
      "old.pdf.bak",
      "Plan.pdf (1).pdf",
    ];
    for (const name of [...there, "الملخص النهائي.txt"]) writeFileSync(at(name), "x");
    // Never written, so it is the one path of its sentence that must be reported.
    const gone = at("figure 2.png");
    // A case without a second element expects undefined, which is what a null result gives for its
    // path.
    for (const [answer, missing] of [
      [`Both are ready: ${at("abstract for website.txt")} and ${at("figure 1.png")}.`],
      [`Both are ready: ${at("abstract for website.txt")} and ${gone}.`, gone],
      [`Both are ready: ${at("abstract for website.txt")} and figure 1.png.`],
      [`已保存到 ${at("说明.txt")}和${at("图.png")}。`],
      [`文件在 ${workspace}/，请打开图.png。`],
      [`文件在 ${at("合同")}里面的图.png`],
      [`已保存到 ${at("报告.pdf")}。`, at("报告.pdf")],
      [`الملفان جاهزان: ${at("الملخص النهائي.txt")} و${at("figure 1.png")}`],
      [`The old one is ${at("old.pdf.bak")}, the new one ${at("Plan.pdf (1).pdf")}.`],
      [`Look into ${workspace}/ and open figure 1.png`],
    ])
      expect([answer, detectIncompleteDeliverable(answer)?.path]).toEqual([answer, missing]);
  });

  it("are looked for where a folder or their own name has blanks, and end where another place does", () => {
    const workspace = path.join(folder, "My work");
    mkdirSync(path.join(workspace, "Fair 2027"), { recursive: true });
    const at = (name: string) => path.join(workspace, name);
    const [there, gone, calendar] = [at("the order.pdf"), at("gone.pdf"), at("Fair 2027/Crew calendar.ics")];
    writeFileSync(there, "x");
    // Only "tmp" passes for taken away by a command, so "removed …/tmp and left order.pdf" has one
    // reading that explains the absence. The workspace makes a file count even when its folder was
    // never made, as with "New folder/Crew calendar.ics"; /srv/new lies outside and is ignored.
    const missingIn = (answer: string) =>
      detectIncompleteDeliverable(answer, (place) => place === at("tmp"), workspace)?.path;
    for (const [answer, missing] of [
      [`${there}, ${gone}`, gone],
      [`\`${gone}\` and \`${calendar}\``, gone],
      [`The calendar is ready: ${calendar}`, calendar],
      [`It is in \`${calendar}\`.`, calendar],
      [`It is ready: ${at("New folder/Crew calendar.ics")}`, at("New folder/Crew calendar.ics")],
      ["On the server it is /srv/new/Crew.ics", undefined],
      [`[It](<${there}>)`, undefined],
      [`Look into ${at("Fair 2027")} and open order.pdf`, undefined],
      [`I have removed ${at("tmp")} and left order.pdf`, undefined],
      [`There is no ${at("plan")}. Take order.pdf`, undefined],
    ])
      expect([answer, missingIn(answer ?? "")]).toEqual([answer, missing]);
  });
});

describe("the engine's to-do list", () => {
  it("is told in a continuation prompt by its open items", () => {
    const open = Array.from({ length: 14 }, (_, index) => ({
      content: `Step  ${index}`,
      status: "In-Progress",
    }));
    // The item of blanks is dropped, so 1 done and 14 open ones make 15. A title serves where
    // there is no content, and "In-Progress" is brought to the spelling in_progress.
    const snapshot = nativeTodoSnapshot([{ title: "First", status: "Done" }, { content: "  " }, ...open]);
    expect(snapshot).toMatchObject({ total: 15, completed: 1 });
    const lines = buildTodoContinuationPrompt(snapshot, 2).split("\n");
    expect(lines.slice(1, 2)).toEqual([expect.stringMatching(/^Progress: 1\/15 completed\. /)]);
    expect(lines.slice(4, 7)).toEqual([
      "Continuation attempt: 2/3.",
      "Unfinished todo items:",
      "1. [in_progress] Step 0",
    ]);
    // Of the 14 open items 12 are listed, which leaves 2.
    expect(lines.at(-1)).toBe("...and 2 more");
  });

  it("sends the engine on three times while it stays the same, and costs the turn none of its answers", async () => {
    const { begin, nextEnd } = makeRunner();
    const view = await begin("Do it all");
    const todos = (status: string) =>
      view.engineSays("todo.updated", { todos: [{ content: "Last", status }] });
    todos("pending");
    view.answer("Part 1");
    await expect.poll(() => view.prompts.length).toBe(2);
    // The changed status makes this another list, so the count of follow-ups starts anew: prompt 2
    // belonged to the old state, and prompts 3, 4 and 5 are the three for this one.
    todos("in_progress");
    for (const sent of [3, 4, 5]) {
      view.answer(`Part ${sent}`);
      await expect.poll(() => view.prompts.length).toBe(sent);
    }
    // The three follow-ups for the unchanged list are used up, so this answer ends the turn
    // although the item is still open.
    view.answer("Part 6");
    const { stalled, output } = (await nextEnd()) as RunnerDonePayload;
    expect([stalled, output]).toEqual([undefined, "Part 1\n\nPart 3\n\nPart 4\n\nPart 5\n\nPart 6"]);
  });

  it("sends nobody on who is about to be stopped", async () => {
    const { runner, begin, nextEnd } = makeRunner();
    const view = await begin("Do it all");
    view.engineSays("todo.updated", { todos: [{ content: "Last", status: "pending" }] });
    view.answer("Part 1");
    expect(runner.finishWithoutDelay()).toBe(true);
    // The turn itself is still open when this becomes false: its end comes from the interrupt
    // below. The pending item would otherwise have brought a second prompt.
    await expect.poll(() => runner.finishWithoutDelay()).toBe(false);
    runner.interrupt();
    expect(await nextEnd()).toMatchObject({ interruptedByUser: true, output: "Part 1" });
    expect(view.prompts).toHaveLength(1);
  });
});

// A pending item sends nobody on in plan mode, and a cancelled one no longer counts as open, so
// the first answer is the end of the turn in both cases.
it.each([
  ["in plan mode, where nothing can be done", "plan", "pending", "I would write /gone/report.pdf"],
  ["when the agent dropped what is left", "ask", "cancelled", "You refused it, so I left it."],
])("an answer with open items stands %s", async (_, permissionMode, status, answer) => {
  const { begin, nextEnd } = makeRunner({ permissionMode });
  const view = await begin("Tidy up");
  view.engineSays("todo.updated", { todos: [{ content: "Report", status }] });
  view.answer(answer);
  expect(await nextEnd()).toMatchObject({ code: 0, output: answer });
  expect(view.prompts).toHaveLength(1);
});

describe("a model that says nothing after its last step", () => {
  // One message with some text and a completed tool call. The tool's name and the length of the
  // text decide whether an empty answer after it is accepted.
  const step = (view: ScriptedView, tool: string, text = "Let me look.") =>
    view.message("assistant", [
      { type: "text", text },
      { type: "tool", tool, callID: "call_1", state: { status: "completed", input: {}, output: "ok" } },
    ]);

  it("is asked once to go on from there, whatever it has changed", async () => {
    const { begin, nextEnd } = makeRunner();
    const view = await begin("Tidy up");
    step(view, "write");
    view.answer("");
    await expect.poll(() => view.prompts.length).toBe(2);
    expect(view.prompts[1]).toMatch(/^Your last step was empty\. .* your whole answer/);
    view.answer("All is in order.");
    // The follow-up asks for the whole answer, so "Let me look." from the earlier step isn't part
    // of the output.
    expect(await nextEnd()).toMatchObject({ code: 0, output: "All is in order." });
  });

  // The second text has over 500 characters and stands as the answer, unlike the short "Let me
  // look." before a write. In both cases the earlier words become the output in place of the empty
  // ones.
  it.each([
    ["has only ticked off its list", "todowrite", "Let me look."],
    ["has answered before that step", "tovix_remember", `All is in order. ${"It is so. ".repeat(50)}`.trim()],
  ])("is left alone where it %s", async (_, tool, words) => {
    const { begin, nextEnd } = makeRunner();
    const view = await begin("Tidy up");
    step(view, tool, words);
    view.answer("");
    expect(await nextEnd()).toMatchObject({ output: words });
    expect(view.prompts).toHaveLength(1);
  });
});

describe("a missing deliverable", () => {
  it("is asked for once", async () => {
    const { begin, nextEnd } = makeRunner();
    const view = await begin("Write it");
    const gone = path.join(folder, "report.pdf");
    view.answer(`It is at ${gone}`);
    await expect.poll(() => view.prompts.length).toBe(2);
    expect(view.prompts[1]).toContain(`the deliverable "${gone}" but it does not exist.`);
    view.answer("I could not make it.");
    // Here the first answer stays in the output, and the correction follows it after a blank line.
    expect(await nextEnd()).toMatchObject({ code: 0, output: `It is at ${gone}\n\nI could not make it.` });
  });

  // No scan.pdf is ever written to the folder, so only the command can explain its absence. Moving
  // .tovix-work/scan.pdf takes away another file, and "rm sca" shares just the beginning of the
  // name, as whole path parts are compared.
  it.each([
    ["rm scan.pdf", false],
    ["mv scan.pdf archive/", false],
    ["mv .tovix-work/scan.pdf .", true],
    ["mv notes.txt . && rm sca", true],
  ])("after `%s` is asked for: %s", async (command, isAsked) => {
    const { begin, nextEnd } = makeRunner();
    const view = await begin("Sort the scans");
    // The workdir is the folder that the answer names, so the relative scan.pdf of the command
    // means the same place.
    const state = { status: "completed", input: { command, workdir: folder }, output: "" };
    view.message("assistant", [{ type: "tool", tool: "bash", callID: "call_1", state }]);
    view.answer(`I have sorted ${path.join(folder, "scan.pdf")}`);
    // A turn that was asked stays open until the engine answers again, so without this second
    // answer `nextEnd` would have nothing to wait for.
    if (isAsked) {
      await expect.poll(() => view.prompts.length).toBe(2);
      view.answer("I could not make it.");
    }
    await nextEnd();
    expect(view.prompts).toHaveLength(isAsked ? 2 : 1);
  });
});

describe("a required tool", () => {
  const REQUIRED = { text: "Create Ada", requiredSuccessfulTools: ["tovix_character_draft", "other"] };
  // The engine's name for the tool has a prefix, while the requirement and the receipt use the
  // name without it.
  const call = (view: ScriptedView, output: string) =>
    view.message("assistant", [
      {
        type: "tool",
        tool: "tovix_tb_tovix_character_draft",
        callID: "call_1",
        state: { status: "completed", input: { action: "create" }, output },
      },
    ]);
  const start = async (changes = {}) => {
    const made = makeRunner();
    made.runner.sendUserMessage({ ...REQUIRED, ...changes });
    // The view exists only after the runner has started its engine, hence the optional access
    // while polling.
    await expect.poll(() => made.views[0]?.prompts.length).toBe(1);
    return { ...made, view: made.views[0] as ScriptedView };
  };

  it.each([
    ["leaves its receipt with the turn's end", {}],
    ["leaves it also in a turn that did not require it", { requiredSuccessfulTools: [] }],
  ])("%s", async (_, changes) => {
    const { view, nextEnd } = await start(changes);
    const saved = { ok: true, entityId: "ada", revisionId: "r1", revisionNumber: 1 };
    // The receipt lies two layers deep, as JSON in the text of a content part, and must come out
    // as the plain object.
    call(view, JSON.stringify([{ type: "text", text: JSON.stringify({ result: saved }) }]));
    view.answer("Saved.");
    expect(await nextEnd()).toMatchObject({
      code: 0,
      requiredToolResults: [{ name: "tovix_character_draft", callId: "call_1", result: saved }],
    });
  });

  it("is asked for again in the turn's role, in which a steer is answered too", async () => {
    const characterContext = { status: "compiled" };
    const { view, runner } = await start({ characterContext });
    await runner.steer("And make her tall");
    view.answer("Saved.");
    // The three prompts are the user's message, the steer and the correction for the missing call;
    // each must carry the same character context.
    await expect.poll(() => view.prompts.length).toBe(3);
    const sent = view.sendPrompt.mock.calls.map(([prompt]) => prompt.characterContext);
    expect(sent).toEqual([characterContext, characterContext, characterContext]);
  });

  it("that never succeeds fails the turn after two corrections", async () => {
    const { view, nextEnd } = await start();
    // An ok alone doesn't make the call a success: with this receipt, whose revision number is 0,
    // the turn is still corrected.
    call(view, JSON.stringify({ ok: true, entityId: "ada", revisionId: "r1", revisionNumber: 0 }));
    for (const sent of [2, 3]) {
      view.answer("Saved.");
      await expect.poll(() => view.prompts.length).toBe(sent);
    }
    expect(view.prompts[2]).toMatch(
      /must call tovix_character_draft natively .* Correction attempt: 2\/2\.$/,
    );
    // Prompts 2 and 3 were the two corrections, so a third answer without a success fails the
    // turn.
    view.answer("Saved.");
    expect(await nextEnd()).toMatchObject({ code: 1, failureCode: "CHARACTER_DRAFT_PERSISTENCE_FAILED" });
  });
});

it("answers go to the questions by header, text or place, and free text to what is left", () => {
  const questions = ["Colour", "Size", "Place"].map((header) => ({
    ...{ header, question: `${header}?`, options: [], multiSelect: false, allowCustom: true },
  }));
  // The header "Colour" wins over the text "Colour?". An empty string still answers Size, with
  // nothing chosen, so the free text "home" goes to Place.
  const answers = { Colour: ["red", "blue"], "Colour?": "green", "Size?": "" };
  expect(toOpencodeAnswers({ answers, response: "home" }, questions)).toEqual([
    ["red", "blue"],
    [],
    ["home"],
  ]);
  // A list is matched by position, and the third question, which has no entry, gets an empty
  // answer.
  expect(toOpencodeAnswers({ answers: ["red", ["s", "m"]] }, questions)).toEqual([["red"], ["s", "m"], []]);
});
