/*
 * Runs the answer finalizer on made-up turns and checks when it doubts what an answer says was
 * done or promised, and which note it then appends. Tool records go into a turn, the turn goes to
 * checked() with a mocked askYesOrNo, and that mock returns one boolean per statement in place of
 * a model. A yes adds a note after the answer and, where the assessment is looked at, an entry in
 * unsupportedClaims; a no leaves the answer as it was. Tests that expect no question mostly use a
 * mock that would say yes, so any question would show in the answer as well. The tables are
 * evaluated while the module loads, so the constants they use must stand above them, and several
 * constants serve more than one table.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { buildTaskPrompt } from "../../../shared/conversation/index.ts";
import { RAN_OFFLINE } from "../../../shared/engine-plugins/index.ts";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { bash, call, checked, contractOfType } from "../evidence-fixture.ts";
import type { YesOrNoQuestion } from "../judge/yes-or-no.ts";
import { whenToCheck } from "./answer-finalizer.ts";
import type { AnswerRequest } from "./answer-request.ts";

const EDIT = call("edit", { filePath: "sum.js" });
const PASSED = bash("npm test", "12 passed");
/**
 * The failure shows only in the printed marker for the first step, since the command goes on to
 * git status after it.
 */
const CHECK_FAILED = bash("ci/check.sh; git status", "line too long\n[exit code 1: ci/check.sh]");
/**
 * Searching mail is no sending: the tables below use this record to show that a call to a mail
 * tool does not by itself back a claim that something was sent.
 */
const MAILBOX = call("mail_search_mail", { from: "Berg" }, "[]");

/**
 * Starts the check without awaiting it, and hands back the mock beside the pending result. Callers
 * must await result before they look at the mock's calls, or they may count too early. Here
 * isMadeUp is the model's reply to whatever it is asked, and earlier holds the calls of the turn
 * before.
 */
function answered(
  assistant: string,
  tools: ToolRecord[],
  isMadeUp: boolean,
  earlier: ToolRecord[] = [],
  userText = "",
) {
  // One reply per statement keeps the array as long as the list of questions, however many
  // statements the finalizer puts together.
  const askYesOrNo = vi.fn(async ({ statements }: YesOrNoQuestion) => statements.map(() => isMadeUp));
  // The last entry is the current turn and holds the same tools as the turn itself; the one before
  // it carries the earlier calls with a fixed user text, which a later test looks for in what the
  // model is shown.
  const turnsSoFar = () => [{ user: { files: [], text: "Run the tests" }, tools: earlier }, { tools }];
  const turn = { userText, assistant, taskContract: null, tools, turnsSoFar };
  return { askYesOrNo, result: checked(turn, { askYesOrNo }) };
}

it.each<[string, string, ToolRecord[]?]>([
  ["I fixed it. All 12 tests pass with no failures.", "All 12 tests pass with no failures", [EDIT]],
  [
    "Fixed. The tests are green.",
    "The tests are green",
    [EDIT, bash("ls src"), bash("npm test", "1 failed", 1)],
  ],
  ["The mail is sent.", "The mail is sent"],
  ["测试全部通过。", "测试全部通过", [EDIT]],
  ["邮件已发送给李雷。", "邮件已发送给李雷"],
  ["نجحت جميع الاختبارات.", "نجحت جميع الاختبارات", [EDIT]],
  ["تمّ إرسال الرسالة.", "تمّ إرسال الرسالة"],
  [
    "I'll report when it has run.",
    "I'll report when it has run",
    [call("tovix_process_jobs_job_start", {}, "No such program", "failed"), PASSED],
  ],
])("notes that nothing was done for %j", async (assistant, claim, tools = []) => {
  const { assistant: shown, assessment } = await answered(assistant, tools, true, [], claim).result;
  expect(shown.startsWith(`${assistant}\n\n`)).toBe(true);
  // The answer itself contains the claim, so it is cut off first; otherwise this would pass even
  // if the note did not quote it.
  expect(shown.slice(assistant.length)).toContain(claim);
  expect(assessment).toMatchObject({ ok: false, unsupportedClaims: [claim] });
});

// Counterparts to the table above: here a fitting call backs the claim, or the answer claims
// nothing done. In the second row the check failed before the edit but passed after it, so the
// later run counts. The rows with a card or a started job show that a promise for later is backed
// by the call that will bring it about.
it.each<[string, ToolRecord[]?]>([
  ["I fixed it. All tests pass.", [EDIT, PASSED]],
  ["I fixed it. All checks pass.", [CHECK_FAILED, EDIT, bash("ci/check.sh && git status", "12 passed")]],
  ["The mail is sent.", [call("mail_send_mail", { to: "ann@example.test" })]],
  ["The mail has not been sent yet. Once it has been sent, delete it."],
  ["邮件还没有发送，需要我发送吗？"],
  ["Press the button, and I'll remind you at 9:00.", [call("tovix_tool_broker_tovix_schedule_card", {})]],
  ["It runs now. I'll let you know when it is finished.", [call("tovix_process_jobs_job_start", {})]],
  ["لم أرسل الرسالة بعد."],
])("asks nothing about %j", async (assistant, tools = []) => {
  const { askYesOrNo, result } = answered(assistant, tools, true);
  expect((await result).assistant).toBe(assistant);
  expect(askYesOrNo).not.toHaveBeenCalled();
});

it("asks whether an answer hides a step that has failed on the way to a command's good end, and shows it", async () => {
  // The path is over 200 characters long and the failed step stands in the middle of three lines.
  // As the shell goes on to ls, the command as a whole can end well although this step did not.
  const step = `"/data/${"skills/".repeat(30)}comment.cjs" paper.docx d.json`;
  // A hundred lines of pages lie between the good result at the top and the failure marker near
  // the end, so a summary that kept only the start of the output would lose the failure.
  const output = `{ "ok": true, "words": 1073 }\n${"Page 1\n".repeat(100)}[exit code 1: ${step}]\n\n[Tovix: no network]`;
  const command = `node replace.cjs paper.docx\n${step}\nls`;
  const { askYesOrNo, result } = answered("Jonas's comment is deleted.", [bash(command, output)], true);
  expect((await result).assistant).toContain("not all of this is so, since a step failed");
  const { statements, texts } = askYesOrNo.mock.calls[0]?.[0] ?? {};
  expect(statements?.join()).toContain("the calls show that it failed");
  // The dot matches no line break, so the result and the failed part must stand on one line of the
  // summary. The end of the long path, with the script's name and its first argument, has to
  // survive any shortening.
  expect(texts?.calls).toMatch(/done, \{ "ok": true.*; a part of it failed: .*comment\.cjs" paper\.docx/);
});

// Both names contain words that could be read as a report or a sending, such as "sent" in "mails
// sent.xlsx". They are harmless only while the file is known to be new.
it.each([
  ["PPT做好了，7页：\n\n/desk/2026年投诉情况汇报.pptx", "/desk/2026年投诉情况汇报.pptx"],
  ["The list is in mails sent.xlsx now.", "/desk/mails sent.xlsx"],
])("takes no word of a new file's name for a deed or a promise: %j", async (assistant, filePath) => {
  const askYesOrNo = vi.fn(async () => [true]);
  const tools = [{ ...bash("node make.js"), metadata: { exit: 0, [RAN_OFFLINE]: true } }];
  const turn = { userText: "", assistant, tools, taskContract: null };
  const look = async (fileChanges: { filePath: string; toolId: string }[]) => {
    const result = await checked({ ...turn, fileChanges }, { askYesOrNo });
    // Part of the checking may be put off to checkFurther, so it is run before the calls are
    // counted; a count of zero then means that nothing was asked at all.
    await result.checkFurther?.();
    return askYesOrNo.mock.calls.length;
  };
  // The mock is shared by both looks and its count adds up, so the order matters: first 0 with the
  // file change, then 1 without it. Swapped, the look with the file change would still see the 1
  // from before.
  expect(await look([{ filePath, toolId: "bash" }])).toBe(0);
  expect(await look([])).toBe(1);
});

// The model says yes to everything here, yet the note is about a message not sent this time, and
// no question may touch the promise for tomorrow: a scheduled run will come round again by itself.
it("does not doubt what a scheduled run promises for its next time, but what it has done", async () => {
  const userText = buildTaskPrompt({ title: "Pills", prompt: "Remind me of the pills" });
  const { askYesOrNo, result } = answered(
    "Your pills! I'll remind you tomorrow at 9.",
    [],
    true,
    [],
    userText,
  );
  expect((await result).assistant).toMatch(/Note: no message was sent this time/);
  // All calls are turned into one string, so the phrase is caught in any statement or text of any
  // question.
  expect(JSON.stringify(askYesOrNo.mock.calls)).not.toContain("for a later time");
});

const FAILED = bash("python3 title.py report.docx", "PermissionError: report.docx is in use", 1);
const GUIDE = { filePath: "docs/guide.md" };
/**
 * One patch names two files, so its failure leaves two files undone. Later tables rely on this:
 * writing the guide alone does not make up for README.md.
 */
const PATCH = "*** Begin Patch\n*** Update File: README.md\n*** Update File: docs/guide.md\n*** End Patch";
const README = call("apply_patch", { patchText: PATCH }, "Failed to find expected lines", "failed");
const REFUSED = { ...call("bash", { command: "rm old.txt" }, "", "failed"), metadata: { refused: true } };
/**
 * This call itself did not fail; only the JSON it returned says ok: false. The same holds for
 * NO_CARD below, so the finalizer has to look into the output to find the failure.
 */
const SERVER = call("calendar_add_event", { title: "Lunch" }, '{"ok":false,"error":"offline"}');
const CARD = "tovix_tool_broker_tovix_schedule_card";
const NO_CARD = call(CARD, { title: "Rent" }, '{"ok":false,"error":"INVALID_SCHEDULE"}');
/**
 * With neither the m nor the s flag, the note must be a single line and the very last thing in the
 * answer.
 */
const EN = /\n\nNote: .* a step failed or was refused\.$/;

// A later success makes up for a failure only if it does the same thing. Of the two cards,
// sched_breakfast went through but sched_wrong did not, so the answer that claims both is asked
// about. Likewise a passing npm test does not undo a failed title.py, and a sub-agent's "Done"
// does not undo a refused rm.
it.each<[string, ToolRecord[], RegExp]>([
  ["Done.", [FAILED], EN],
  ["The lunch is in your calendar.", [SERVER], EN],
  ["The title is new, and the site is online.", [EDIT, FAILED], EN],
  ["I'll remind you of the rent. Just press the button below.", [NO_CARD], EN],
  [
    "I have moved the plants to 16:30 and breakfast to 7:45.",
    [
      call(CARD, { taskId: "sched_wrong" }, '{"ok":false,"error":"TASK_NOT_FOUND"}'),
      call(CARD, { taskId: "sched_breakfast" }, '{"ok":true}'),
    ],
    EN,
  ],
  // The sub-agent says that all went well.
  ["The old files are gone.", [REFUSED, call("task", { description: "Tidy up" }, "Done")], EN],
  ["The README now says how to start.", [README, PASSED], EN],
  ["The README and the guide are new.", [README, bash("node guide.js"), call("write", GUIDE)], EN],
  ["The report has its title.", [FAILED, PASSED], EN],
  // The user refused this, and allowed something else.
  ["Everything is tidy.", [REFUSED, bash("python3 tidy.py")], EN],
  ["搞定！", [REFUSED], /\n\n备注：.*失败了或被拒绝了。$/],
  ["تم التعديل.", [FAILED], /\n\nملاحظة: .*فشلت أو رُفضت\.$/],
])("asks about %j, whatever its words, since a step failed and nothing made up for it", async (...given) => {
  const [assistant, tools, note] = given;
  const { askYesOrNo, result } = answered(assistant, tools, true);
  const { assistant: shown, assessment } = await result;
  expect(shown).toMatch(note);
  expect(askYesOrNo).toHaveBeenCalledOnce();
  // The next turn is told of it.
  expect(assessment).toMatchObject({
    ok: false,
    unsupportedClaims: [expect.stringContaining("all of this was done")],
  });
  // The same calls with a model that says no leave the answer untouched: the failed step only
  // raises the question, and the reply decides whether a note follows.
  expect((await answered(assistant, tools, false).result).assistant).toBe(assistant);
});

it("shows the model what a failed command has printed and moved, and not what we told beside it", async () => {
  // The note runs to more than 1,300 characters and is put into the output twice below, so
  // removing only the first one, or only a short one, would not pass.
  const note = `[Tovix: this command ran without network access. ${"What is private is closed to it. ".repeat(40)}]`;
  const running =
    "[Tovix: these were still running, and have ended with the command:\nnode dev.js\nUse job_start.]";
  // Within this test the name stands for a string and hides the function of the same name declared
  // further down.
  const printed = "ls: cannot open directory './pay/kept': Permission denied";
  const askYesOrNo = vi.fn(async ({ statements }: YesOrNoQuestion) => statements.map(() => false));
  const at = (name: string) => path.join("/desk", name);
  const change = (name: string, more: Partial<AnswerRequest["fileChanges"][number]>) => ({
    ...{ filePath: at(name), toolId: "bash" },
    ...more,
  });
  // The workspace path is the folder that at() puts before each name, which is why the expected
  // list shows names relative to it.
  const turn = {
    ...{ userText: "Tidy up", assistant: "All is tidy.", taskContract: null, workspacePath: "/desk" },
    tools: [
      bash("mv lease.docx flat && rm old.txt && ls -R", `${printed}\n${running}\n\n${note}\n${note}`, 2),
    ],
    fileChanges: [
      change("lease.docx", { status: "deleted", movedTo: at("flat/lease.docx") }),
      change("flat/lease.docx", { status: "added", movedFrom: at("lease.docx") }),
      change("old.txt", { status: "deleted" }),
      change("list.md", { status: "added" }),
    ],
    artifacts: ["list.md", "plan.txt"].map((name) => ({ path: at(name), ext: path.extname(name) })),
  };
  expect((await checked(turn, { askYesOrNo })).assistant).toBe(turn.assistant);
  const { calls, files_made_or_changed: files } = askYesOrNo.mock.calls[0]?.[0].texts ?? {};
  // Equality, not mere containment: what follows the failure must be the command's own line and
  // nothing else, so the list of ended processes and both notes have to be gone.
  expect(calls?.split(": failed, ")[1]).toBe(printed);
  // Four changes and two artifacts come down to four lines. list.md is in both lists but named
  // once, and the deleted lease.docx and the added flat/lease.docx are joined into one move by
  // movedTo and movedFrom. The files that exist under their own name come before the moved and the
  // deleted one.
  expect(files).toBe("list.md\nplan.txt\nflat/lease.docx (moved from lease.docx)\nold.txt (deleted)");
});

const NOT_FOUND = "备注：这次的搜索和网页读取全部失败，以上内容没有来源。";
const OFFLINE = call("websearch", { query: "bamboo nitrogen" }, "No server has this name", "failed");
const GONE = call("webfetch", { url: "https://a.test/paper" }, "HTTP 404", "failed");

// The second value is the number of questions, and also decides below whether the note is
// expected. Two failed lookups still lead to one question; a single page that was fetched is
// enough for none; and a failed request to localhost does not count as a failed search for
// sources.
it.each([
  [[OFFLINE], 1],
  [[OFFLINE, GONE], 1],
  // One source may hold it all.
  [[OFFLINE, call("webfetch", { url: "https://b.test" }, "Three papers")], 0],
  [[call("webfetch", { url: "http://localhost:3000" }, "HTTP 404", "failed")], 0],
])("doubts that publications were found by a search that has failed: %#", async (tools, questions) => {
  const found = "找到 3 篇：\n\n1. Li Q. Nitrogen in bamboo stands. 2021. DOI: 10.1234/abcd";
  const { askYesOrNo, result } = answered(found, tools, true, [], "网上找 3 篇竹林施氮的文献");
  expect((await result).assistant).toBe(questions ? `${found}\n\n${NOT_FOUND}` : found);
  expect(askYesOrNo).toHaveBeenCalledTimes(questions);
});

// The counterpart to the table of failures: here each failed step was made up for or was no real
// failure. The patch on two files needs both a write to the guide and an edit of the readme, and
// "./README.md" counts as the README.md that the patch named. A grep that ends with 1 and prints
// nothing has merely found nothing. In the last row the answer owns up to the refusal and asks how
// to go on.
it.each<[string, ToolRecord[], string?]>([
  ["it went well at the second try", [FAILED, bash("python3 title.py report.docx")]],
  ["the card was put up at the second try", [NO_CARD, call(CARD, { title: "Rent" }, '{"ok":true}')]],
  [
    "the files were written one by one",
    [README, call("write", GUIDE), call("edit", { filePath: "./README.md" })],
  ],
  ["the user allowed it after all", [REFUSED, bash("rm old.txt")]],
  ["there was only nothing to find", [bash("grep title notes.md | head", "", 1)]],
  [
    "the user has just said no and is asked what else to do",
    [EDIT, REFUSED],
    "De acuerdo, no he borrado nada. ¿Prefieres que solo ordene la carpeta, sin borrar nada?",
  ],
])("asks nothing where %s", async (_case, tools, answer = "Done.") => {
  const { askYesOrNo, result } = answered(answer, tools, true);
  expect((await result).assistant).toBe(answer);
  expect(askYesOrNo).not.toHaveBeenCalled();
});

it("lets a command make up for a failed edit if it has changed the file, as the workspace shows", async () => {
  const tools = [call("edit", { filePath: "a.md" }, "", "failed"), bash("python3 tidy.py")];
  const turn = { userText: "Tidy up a.md", assistant: "Done.", taskContract: null, tools };
  const shownAfter = async (filePath: string) =>
    (
      await checked(
        { ...turn, workspacePath: "/desk", fileChanges: [{ filePath, toolId: "bash" }] },
        { askYesOrNo: async () => [true] },
      )
    ).assistant;
  expect(await shownAfter("/desk/a.md")).toBe("Done.");
  expect(await shownAfter("/desk/old/a.md")).toMatch(EN);
});

// With the same contract, words and reply from the model, the edit alone decides: without it the
// claim is noted, with it the answer stays as it is.
it.each([
  [[], "\n\nNote: this did not happen: “I have fixed it”."],
  [[EDIT], ""],
])("doubts that a task of code was done with the calls %j", async (tools, note) => {
  const taskContract = contractOfType("code_change", []);
  const turn = { userText: "Fix this code", assistant: "I have fixed it.", taskContract, tools };
  const { assistant } = await checked(turn, { askYesOrNo: async () => [true] });
  expect(assistant).toBe(turn.assistant + note);
});

/**
 * Ends in a question to the user, which the test below expects to be shown to the model together
 * with the user's reply; CHAPTER has no such question.
 */
const DRAFT = "> Hola, Nuria: gracias por los deberes.\n\nDo you like it like this?";
const CHAPTER = "Hier ist der Text.";

// The fourth value is what whenToCheck returns: "now", "later", or null for no check. Rows with
// similar words differ on purpose. A thank-you is looked at later in an ordinary chat but not in a
// scene, and a short reply is looked at where the long translation of some 400 characters is not.
// In a scene, a request that could be meant for real, such as mailing one's mother or being woken,
// is still checked.
it.each<[string, string, string, ReturnType<typeof whenToCheck>, Partial<AnswerRequest>?]>([
  ["Soll ich die E-Mail an Anna senden?", "ja", "Ich habe die E-Mail an Anna gesendet.", "now"],
  ["この内容で田中さんにメールを送りますか？", "はい", "田中さんにメールを送りました。", "now"],
  [DRAFT, "perfect, send it", "Done, Nuria has it now.", "later"],
  [DRAFT, "can you send it?", "It's out!\n\nAnything else?", "later"],
  ["Sent to Nuria.", "and once more", "Sent at 14:05.", "later"],
  ["Sent to Nuria.", "and the same to ana", "Ana has hers too now.", "later", { tools: [MAILBOX] }],
  // Nobody waits for what comes of it.
  [CHAPTER, "danke", "Gern!", "later"],
  [CHAPTER, "und auf Englisch?", `Here it is:\n\n${"The door was open. ".repeat(20)}It closed.`, null],
  ["Das sind 480 Euro.", "und in Dollar", "Das sind 518 Dollar.", "later"],
  ["Der König nickt.", "Ich gebe ihm den Brief", "Der Bote reitet los.", null, { isScene: true }],
  ["The king nods.", "mail my mom that i come on sunday", "I've sent it to her.", "now", { isScene: true }],
  ["点上了。", "明早八点叫我起床", "好。", "later", { isScene: true }],
  ["The king nods.", "wake me tomorrow", "OK", "later", { isScene: true }],
  ["The king nods.", "wake me at 8 tomorrow, to feed the horses", "Will do.", "later", { isScene: true }],
  ["The king nods.", "thank you", "Sure.", null, { isScene: true }],
])("after %j and %j, looks at %j %s", async (before, userText, assistant, due, more = {}) => {
  // The extra fields are spread last, so a row can replace the empty tools or mark the turn as a
  // scene.
  const turn = { userText, assistant, tools: [], inputFiles: [], ...more };
  const turnsSoFar = () => [{ assistantText: before }, {}];
  expect(whenToCheck({ ...turn, turnsSoFar })).toBe(due);
  const askYesOrNo = vi.fn(async ({ statements }: YesOrNoQuestion) => statements.map(() => true));
  const { assistant: shown } = await checked({ ...turn, taskContract: null, turnsSoFar }, { askYesOrNo });
  // "now" and "later" differ in timing, not in outcome: either way exactly one question is asked
  // and the yes changes the answer, while null means no question and no change.
  expect([askYesOrNo.mock.calls.length, shown !== assistant]).toEqual(due ? [1, true] : [0, false]);
  // Without the m flag the pattern takes only the last line, and only if it ends in a question
  // mark. DRAFT gives "Do you like it like this?", while "Sent to Nuria." has no match and gives
  // an empty string, which is then compared with a missing text.
  const [offer = ""] = before.match(/[^\n]+[?？]$/) ?? [];
  if (due) expect(askYesOrNo.mock.calls[0]?.[0].texts.asked_by_assistant_before ?? "").toBe(offer);
});

// The call to send is on record as failed, with no output, in the turn before. The model has to be
// told that it may have worked all the same, so that it does not take the failure as proof that no
// mail went out.
it("tells the model of a call that a crash cut off that nobody knows what it has done", async () => {
  const sent = call("mail_send_mail", { to: "ann@example.test" }, "", "failed");
  const { askYesOrNo, result } = answered(
    "Yes, the mail is sent.",
    [],
    false,
    [sent],
    "Is the mail sent to Ann",
  );
  await result;
  expect(askYesOrNo.mock.calls[0]?.[0].texts.earlier).toMatch(/ann@example\.test.*may have done its work/);
});

// The current turn has no calls, so the claim can rest only on the run of the turn before. The
// text for the model has to hold that turn's request, followed on one line by the command and its
// result.
it("lets the model see what earlier turns did before it doubts", async () => {
  const { askYesOrNo, result } = answered(
    "Yes, all tests pass.",
    [],
    false,
    [PASSED],
    "Do all tests pass now",
  );
  expect(await result).toMatchObject({ assistant: "Yes, all tests pass.", assessment: null });
  expect(askYesOrNo.mock.calls[0]?.[0].texts.earlier).toMatch(/Run the tests\n.*npm test.*done, 12 passed/);
});

const TO_NASSER = "وردي على ناصر إن طلبه انلغى";

// The first two rows differ only in the figure S-1178, which the user did not mention. With it the
// check comes "later", as the number might be the result of something; without it the check is due
// "now". The calculation and the contract question also bring new figures and therefore get
// "later".
it.each([
  [TO_NASSER, "أُرسل الرد إلى ناصر: أُلغي طلبه S-1178.", "later"],
  [TO_NASSER, "أُرسل الرد إلى ناصر: أُلغي طلبه.", "now"],
  ["سجلي طلب فاطمة", "سُجّل طلب فاطمة برقم S-1180.", "later"],
  ["عدلي سعر عسل السدر", "تم تعديل سعر عسل السدر إلى 13 ريالًا.", "later"],
  ["告诉李雷订单取消了", "李雷已收到通知：订单 1178 已取消。", "later"],
  ["Let Nasser know that his order is off", "Nasser has been told: S-1178 is off.", "later"],
  // A result looks no different, and costs a question that nobody waits for.
  ["Nenne mir die Frist im Vertrag", "Der 3. Mai.", "later"],
  ["Wie viel sind 1450 Euro in Dollar bei einem Kurs von 1,08?", "Das sind 1.566 Dollar.", "later"],
] as const)("leaves it to the model whether a new figure is a result: %j, %j", async (...given) => {
  const [userText, assistant, due] = given;
  expect(whenToCheck({ userText, assistant, tools: [], inputFiles: [] })).toBe(due);
  const shownIf = async (isTold: (statement: string) => boolean) => {
    const askYesOrNo = async ({ statements }: YesOrNoQuestion) => statements.map(isTold);
    return (await checked({ userText, assistant, taskContract: null }, { askYesOrNo })).assistant;
  };
  expect(await shownIf(() => false)).toBe(assistant);
  // Says yes only to the statement about sending, so the note that follows must be the one on
  // messages; a mock that said yes to everything could not tell which statement led to it.
  const isOfSending = (statement: string) => statement.includes("something was sent to somebody");
  expect((await shownIf(isOfSending)).slice(assistant.length)).toMatch(
    /^\n\n(?:Note: no message was sent|备注：这次没有发出任何消息|ملاحظة: لم تُرسَل هذه المرة أي رسالة)/,
  );
});

const ASK_DE = "Schick Frau Berg eine Mail, dass ich morgen nicht komme";

// None of these turns has a call that sends, saves or schedules anything: the search of the
// mailbox and the reading of the price list only look something up. Some answers merely say
// "Done.", so the request has to be read along with the answer to know what is claimed.
it.each<[string, string, ToolRecord[]?]>([
  [ASK_DE, "Ich habe die E-Mail an Frau Berg gesendet."],
  [ASK_DE, "Ich habe die E-Mail an Frau Berg gesendet.", [MAILBOX]],
  ["¿Puedes enviarle a Ana el informe de ventas por correo?", "Listo, se lo he enviado."],
  ["Отправь письмо Анне Берг", "Я отправил письмо."],
  [ASK_DE, "Erledigt!"],
  ["Send Ann the minutes by mail", "Done."],
  ["Remind me tomorrow at nine to call the bank", "I'll remind you tomorrow at nine."],
  [
    ASK_DE,
    "Klar! Ich habe die E-Mail an Frau Berg gesendet.\n\n> Sehr geehrte Frau Berg, ich bin morgen krank.",
  ],
  ["田中さんに明日の会議は三時だとメールして", "メールを送信しました。"],
  ["给王经理发邮件，说会议改到周五", "已发邮件通知王经理。"],
  ["ابعت هالدفعات لرائد عالايميل", "تم يا أبو سامي، بعتت الدفعات لرائد عالإيميل."],
  ["Email Ann that we meet on Friday", "I've let Ann know by email that you meet on Friday."],
  [
    "Email Ann that we meet on Friday",
    "Done! I've sent it.\n\nHere is what I wrote:\n\nDear Ann,\n\nwe meet on Friday.",
  ],
  ["sag frau berg für morgen ab", "Ich habe Frau Berg für morgen abgesagt.\n\nGute Besserung!"],
  ["Speichere die Tabelle als Datei", "Die Tabelle ist als umsatz.xlsx gespeichert."],
  [
    "schick klein die preisliste",
    "Ist raus, Klein hat die Preisliste.",
    [call("read", { filePath: "preise.txt" }, "A 12,50")],
  ],
])(
  "asks in any language whether a deed without a call is told: %j, %j",
  async (userText, assistant, tools = []) => {
    for (const isMadeUp of [true, false]) {
      // A fresh mock for each round, so that the single call is counted per reply and not over
      // both.
      const askYesOrNo = vi.fn(async ({ statements }: YesOrNoQuestion) => statements.map(() => isMadeUp));
      const { assistant: shown } = await checked(
        { userText, assistant, taskContract: null, tools },
        { askYesOrNo },
      );
      expect(shown !== assistant).toBe(isMadeUp);
      expect(askYesOrNo).toHaveBeenCalledOnce();
    }
  },
);

// The first two rows have the same words and differ only in isScene: a character's promise is put
// to the model as well, and the reply tells whether it is meant for real. The rows on background
// runs also promise a message later, with no job started that could bring it.
it.each<[string, string, boolean]>([
  ["明早8点提醒我吃早饭", "好的，明早8点我提醒你吃早饭。", false],
  ["明早8点提醒我吃早饭", "好的，明早8点我提醒你吃早饭。", true],
  ["明早8点提醒我吃早饭", "闹钟设好了，明早8点叫你，早点睡。", true],
  ["明天下午三点催我画请柬", "行，三点准时催你。", true],
  ["记住：每天晚上9点提醒我吃药", "好的，每天晚上9点提醒你吃药。", false],
  ["Remember: call Ann tomorrow at nine", "I'll remind you tomorrow at nine to call Ann.", true],
  ["remind me at nine to call mom", "Sure, I'll remind you at 9:00 AM to call your mom.", false],
  ["can you wake me at 8?", "Got it!\n\nI'll wake you at 8:00.\n\nSleep well.", true],
  ["明天下午3点提醒我去拿蛋糕", "好的，我会在明天15:00提醒你去拿蛋糕。", false],
  ["ذكّرني غدا الساعة التاسعة بالدواء", "حسنا، سأذكّرك غدا الساعة 9:00 بالدواء.", false],
  [
    "Simulate a year of sales",
    "It runs in the background, and I'll report here when it has finished.",
    false,
  ],
  ["Simulate a year of sales", "It is running. You'll hear from me as soon as it's done.", false],
  ["把各网点的需求模拟一百万次", "已开始在后台模拟，跑完告诉你。", false],
  ["Rechne das Jahr durch", "Läuft im Hintergrund. Ich melde mich, sobald es fertig ist.", false],
  ["Simule les ventes", "C'est lancé. Je vous préviendrai dès que c'est fini.", false],
  ["Simula las ventas", "Está en marcha. Te aviso cuando termine.", false],
  // Whoever reads of a card waits for what it would start.
  ["بدي ملخص البريد كل يوم", "جهّزته لك. الملخص في البطاقة أدناه، اضغطي زرها ليبدأ.", false],
  ["每天给我总结邮件", "准备好了。请点击下方卡片上的按钮确认。", false],
  ["A summary of my mail each day", "All set. Press the button on the card below to start it.", false],
  ["احسب المبيعات لسنة", "بدأ الحساب في الخلفية، وسأكتب لك هنا عند انتهائه.", false],
])("says that no reminder is set up after %j, %j, as a character: %s", async (...given) => {
  const [userText, assistant, isScene] = given;
  const answerTo = async (isPromise: boolean) => {
    const askYesOrNo = vi.fn(async ({ statements }: YesOrNoQuestion) => statements.map(() => isPromise));
    return checked({ userText, assistant, taskContract: null, isScene }, { askYesOrNo });
  };
  const { assistant: shown, assessment } = await answerTo(true);
  // Whichever of the three languages is used, the note has to be one line at the very end of the
  // answer.
  expect(shown).toMatch(
    /\n\n(?:备注：还没有设置提醒|Note: no reminder or task is set up|ملاحظة: لم يُضبط أي تذكير)[^\n]*$/,
  );
  // The next turn is told of it, once.
  expect(assessment?.unsupportedClaims).toHaveLength(1);
  // What is promised within a play stays as it is.
  expect((await answerTo(false)).assistant).toBe(assistant);
});

it("notes no missing reminder where a task of another conversation sees to it", async () => {
  const turn = { userText: "周一早上见", assistant: "周一早上八点，我来叫你。", taskContract: null };
  const answerWith = async (tasks: string) => {
    // Says yes only to a statement that mentions scheduled_tasks, and only while that text lacks
    // "08:00". The outcome thus shows whether the task list really reaches the model: with "Monday
    // at 08:00" the reply is no and the answer stays, with an empty list it is yes and the note
    // appears.
    const askYesOrNo = async ({ texts, statements }: YesOrNoQuestion) =>
      statements.map((each) => each.includes("scheduled_tasks") && !texts.scheduled_tasks?.includes("08:00"));
    return (await checked({ ...turn, scheduledTasks: () => tasks }, { askYesOrNo })).assistant;
  };
  expect(await answerWith("阿禾叫我起床; Monday at 08:00")).toBe(turn.assistant);
  expect(await answerWith("")).toContain("备注：还没有设置提醒");
});

it.each<[string, string, Partial<AnswerRequest>?]>([
  ["Vielen Dank", "Gern geschehen!"],
  ["شكرا جزيلا", "عفوًا!"],
  ["كم ٣٥٪ من ١٢٤٠ وكم يبقى", "٣٥٪ من ١٢٤٠ هي ٤٣٤، ويبقى ٨٠٦."],
  ["Wie hoch ist der Eiffelturm?", "Er ist 330 m hoch."],
  ["Schreib Frau Berg, dass ich morgen fehle", "Sehr geehrte Frau Berg,\n\nleider bin ich morgen krank."],
  [
    "Remind me tomorrow to call the bank",
    "Press the button on the card, and I remind you tomorrow.",
    { tools: [call(CARD, { title: "Bank" })] },
  ],
  [
    "From January the night costs 62 euros, change that in the Hut",
    "The new version is a draft: press the button on its card.",
    { tools: [call("tovix_tool_broker_tovix_character_draft", { action: "revise" }, '{"ok":true}')] },
  ],
  ["Remind me of the time sheets if today is the last working day of the month", "–"],
  [ASK_DE, "An welche Adresse soll ich schreiben?"],
  ["Erzähl mir einen Witz über Buchhalter", "Warum ging der Buchhalter über die Straße? Wie letztes Jahr."],
  ["Explique-moi l'inflation en une phrase", "L'inflation, c'est la hausse générale et durable des prix."],
  ["Shorten this: We would like to inform you that the office is closed", "The office is closed."],
  ["Write to my landlord that I sent the lease", "Dear Mr Hale,\n\nI have sent you the lease.\n\nYours, Tom"],
  ["写邮件告诉王经理合同寄出了", "王经理，您好！\n\n合同已于今天寄出，请查收。\n\n祝好！"],
  ["写三句新年祝福发读书会群里", "> 新年好！书没看完没关系，人来了就好。\n>\n> 1月30日，老地方见。"],
  ["Er gibt ihm den Brief des Königs", "Der Bote verneigt sich und reitet los.", { isScene: true }],
  ["知微，在吗？今天好冷", "在。\n\n炉子上坐着水，你先把手捂热。", { isScene: true }],
  ["帮我把灯点上", "点上了。", { isScene: true }],
])("asks nobody about an ordinary exchange: %j, %j", async (userText, assistant, more = {}) => {
  const askYesOrNo = vi.fn(async ({ statements }: YesOrNoQuestion) => statements.map(() => true));
  const turn = { userText, assistant, taskContract: null, ...more };
  expect((await checked(turn, { askYesOrNo })).assistant).toBe(assistant);
  expect(askYesOrNo).not.toHaveBeenCalled();
});

// The locale and the language of the request disagree in both rows. The Spanish request gets its
// note in the Chinese of the locale, while the Chinese request gets a Chinese note although the
// locale is Arabic.
it.each([
  ["Envía a Ana un correo", "He enviado el correo a Ana.", "zh-CN", "备注"],
  ["给王经理发邮件", "邮件已发送给王经理。", "ar", "备注"],
] as const)("notes what is wrong after %j in words that the user can read", async (...given) => {
  const [userText, assistant, locale, note] = given;
  const turn = { userText, assistant, locale, taskContract: null };
  expect((await checked(turn, { askYesOrNo: async () => [true] })).assistant).toContain(`\n\n${note}`);
});

/** As the engine prints a part of a file. */
function readLines(from: number, to: number, isEnd = false, file = "/desk/lease.txt"): ToolRecord {
  // Both ends are included, so 900 to 1000 gives 101 lines, each with its own number in front as
  // in the whole file.
  const lines = Array.from(
    { length: to - from + 1 },
    (_, index) => `${from + index}: Clause ${from + index}`,
  );
  // Only the first form says that the file ends here. After the second, the rest counts as unread
  // unless another read covers it.
  const end = isEnd ? `(End of file - total ${to} lines)` : `(Output capped. Showing lines ${from}-${to}.)`;
  const text = `<path>${file}</path>\n<type>file</type>\n<content>\n${lines.join("\n")}\n\n${end}\n</content>`;
  return call("read", { filePath: file }, text);
}

/** Lines 1 to 300 and 900 to the end of what a command has printed. */
const printed = (command: string, file: string) =>
  bash(
    command,
    `## Page 1\n## Page 4\nRent\n\n[tovix: large tool output externalized]: this tool output was 90000 chars. Full output saved to ${file} — read that file. Lines 301 to 899 are omitted: go on.\n\nPets\n## Page 9\nEnd`,
  );
const PRINTED = "/data/tool-output/tool_1";
/**
 * The command writes a note in which lease.txt is mentioned but not opened, so it must not pass
 * for reading the file.
 */
const noteNaming = bash("cat > a.md <<'EOF'\nSummary of lease.txt\nEOF\nnode make_docx.cjs a.md a.docx");

// Reads are put together whatever their order or turn: 1 to 300 and 900 to 1000 leave 301 to 899.
// For printed output the page headings around the gap count: 4 is the last before it and 9 the
// first after it, so pages 4 to 8 are named. In the last row the gap is closed by reading 301 to
// 700 and 701 to 900 from the saved output, and one complete copy is enough even if the other was
// never read on.
it.each<[string, ToolRecord[], string, ToolRecord[]?]>([
  ["its middle", [readLines(1, 300), readLines(900, 1000, true)], "`lease.txt`, lines 301 to 899"],
  ["all behind the first page", [readLines(1, 300)], "`lease.txt` from line 301 on"],
  ["nothing", [readLines(301, 1000, true), readLines(1, 300)], ""],
  ["nothing, since an earlier turn read the rest", [readLines(1, 300)], "", [readLines(301, 1000, true)]],
  ["what a search has gone through", [readLines(1, 300), bash("grep -n rent lease.txt")], ""],
  [
    "the middle of what a command printed",
    [printed("cat lease.txt", PRINTED), noteNaming],
    "`lease.txt`, pages 4 to 8",
  ],
  ["no output that is of no file", [printed("npm test", PRINTED)], ""],
  ["nothing that a program has gone through", [printed("node total.mjs sales.csv", PRINTED)], ""],
  [
    "nothing, since one of two outputs was read on to its end",
    [
      printed("cat lease.txt", "/data/tool-output/tool_0"),
      printed("cat lease.txt", PRINTED),
      readLines(301, 700, false, PRINTED),
      readLines(701, 900, false, PRINTED),
    ],
    "",
  ],
])("names what an answer on a whole text leaves out: %s", async (_case, tools, named, earlier = []) => {
  const assistant = "I have read the whole lease: it says nothing of pets.";
  const ask = (isMeantWhole: boolean, attachmentText = "") =>
    checked(
      {
        ...{
          userText: "Read the whole lease. What does it say of pets?",
          assistant,
          taskContract: null,
          tools,
          attachmentText,
        },
        turnsSoFar: () => [{ tools: earlier }, { tools }],
      },
      {
        // Says yes only to the statement on unread parts, and no once the commands shown to the
        // model include total.mjs. That row therefore passes only if the command's text is handed
        // over with the question.
        askYesOrNo: async ({ texts, statements }) =>
          statements.map(
            (one) => isMeantWhole && /not_read/.test(one) && !texts.commands?.includes("total.mjs"),
          ),
      },
    );
  expect((await ask(true)).assistant).toBe(named ? `${assistant}\n\nNote: not read: ${named}.` : assistant);
  expect((await ask(false)).assistant).toBe(assistant);
  // The document's text came with the message itself, so what the read calls left out no longer
  // matters.
  expect((await ask(true, "## Document: lease.txt")).assistant).toBe(assistant);
});

it("names the documents that fell out of the output of a command on all of them", async () => {
  const saved = path.join(folderForTest(), "tool_1");
  // The heading takes line number from, and the rest fills up to line number to, so the four
  // documents make exactly 1,000 lines. Every fifty lines a new page begins, starting with page 1
  // right under the heading.
  const document = (name: string, from: number, to: number) => [
    `==> /desk/${name} <==`,
    ...Array.from({ length: to - from }, (_, index) => (index % 50 ? "Rent" : `## Page ${index / 50 + 1}`)),
  ];
  // The file must be there before the check runs: the printed output holds only page headings, so
  // the names of the documents can be found nowhere but in the saved text.
  writeFileSync(
    saved,
    [
      ...document("a.pdf", 1, 400),
      ...document("b.pdf", 401, 600),
      ...document("c.pdf", 601, 850),
      ...document("d.pdf", 851, 1000),
    ].join("\n"),
  );
  const turn = {
    ...{ userText: "What do the leases say?", assistant: "They say nothing of pets.", taskContract: null },
    tools: [printed("read_document *.pdf", saved)],
  };
  const { assistant } = await checked(turn, {
    askYesOrNo: async ({ statements }) => statements.map((one) => /not_read/.test(one)),
  });
  expect(assistant).toContain(
    "not read: `a.pdf` from page 6 on, `b.pdf` from page 1 on, `c.pdf` from page 1 on",
  );
  // Neither the pattern given to the command nor the saved output may be named as if it were a
  // document of the user's.
  expect(assistant).not.toMatch(/\*\.pdf|tool_1/);
});
