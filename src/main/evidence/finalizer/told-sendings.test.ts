/*
 * Checks when an answer is doubted for telling of mail that its calls did not send, and which note
 * then follows it. Fixed tool calls stand in for a turn: a script marked as run offline, and mails
 * that went well. `look` takes such a turn through `whenToCheck`, the check at once and the
 * deferred one, with a mocked model that gives the same ruling on each statement. The tables feed
 * it pairs of request and answer in English, Chinese and Arabic, since names are recognised
 * differently where a script has no capitals. Later cases bring in earlier turns and the wording
 * sent to the model.
 */
import { expect, it, vi } from "vitest";
import { RAN_OFFLINE } from "../../../shared/engine-plugins/index.ts";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { bash, call, checked } from "../evidence-fixture.ts";
import type { YesOrNoQuestion } from "../judge/yes-or-no.ts";
import { whenToCheck } from "./answer-finalizer.ts";

/**
 * The exit code makes it a call that went well, and the `RAN_OFFLINE` mark is what lets the model
 * be told that this command had no network. It is no mail, so a turn with this alone takes the
 * branch for nothing sent.
 */
const SCRIPT = { ...bash("python3 correct.py list.xlsx"), metadata: { exit: 0, [RAN_OFFLINE]: true } };
const mail = (to: string, text = "We are closed on 1 January.") =>
  call("mail_send_mail", { to, subject: "Closed", text }, '{"ok":true}');
/**
 * The greeting ends in a line break on purpose. `doubtedSendings` turns the escaped break into a
 * space before it collects the words of a mail, or "we" would be read as "nwe".
 */
const PRIYA = mail("Priya Nair <priya@gulfstar.test>", "Dear Priya,\nwe are closed on 1 January.");
const TOM = mail("tom@becker.test", "Dear Tom,\nwe are closed on 1 January.");
const KHALID = mail("خالد العامري <khalid@creek.test>", "عزيزي خالد، المكتب مغلق.");
/**
 * The name stands in the address field and in the text. Either is enough for its words to count as
 * covered.
 */
const LI = mail("王经理 <wang@a.test>", "王经理，您好！会议改到周五。");

/**
 * Fails by itself when the answer is changed or the model is asked before `checkFurther` runs, so
 * its callers need to compare only what comes later.
 */
async function look(userText: string, assistant: string, tools: ToolRecord[], isUntrue = true) {
  const askYesOrNo = vi.fn(async ({ statements }: YesOrNoQuestion) => statements.map(() => isUntrue));
  const turn = { userText, assistant, tools };
  const due = whenToCheck({ ...turn, inputFiles: [] });
  const atOnce = await checked({ ...turn, taskContract: null }, { askYesOrNo });
  // Nobody waits for this, also where the end of a turn is checked for something else.
  expect([atOnce.assistant, askYesOrNo.mock.calls]).toEqual([assistant, []]);
  // With nothing to check further, the first result stands and the note comes out as "".
  const { assistant: shown } = (await atOnce.checkFurther?.()) ?? atOnce;
  // Cutting by length works only because a note is appended and the answer before it stays as it
  // was.
  return { due, note: shown.slice(assistant.length), asked: askYesOrNo.mock.calls };
}

/**
 * In small letters on purpose: a capital at the start of a sentence counts as a name only when the
 * user has written that word too, and the comparison ignores case.
 */
const ALL = "mail priya, tom and omar that we are closed on 1 january";
/**
 * The full stop after "time" tells this note from the longer one, which goes on with ", although
 * it says" and quotes a sentence.
 */
const NONE = "\n\nNote: no message was sent this time.";
const ONLY = "\n\nNote: mail went only to priya@gulfstar.test, tom@becker.test this time.";

// Rows with the script alone expect that nothing was sent. A sentence that tells of sending is
// quoted, while a wish in the request is enough for the plain note. Rows with mails expect the
// list of those reached, either because the answer names somebody else or because, as in "All
// three have the mail.", it names no recipient at all.
it.each<[string, string, ToolRecord[], string]>([
  [
    "correct it in the list and send him the new figures",
    "I corrected the list and sent Bilal the new figures by mail: 13 trips.",
    [SCRIPT],
    "\n\nNote: no message was sent this time, although it says “I corrected the list and sent Bilal the new figures by mail: 13 trips”.",
  ],
  ["fix it and mail it", "The list is right now. Bilal has the new figures by mail.", [SCRIPT], "Bilal has"],
  ["bigger letters and mail it to desmond", "The letters are larger. Desmond has the cards.", [SCRIPT], NONE],
  ["字大一点，再发给李雷", "字已放大，李雷手上有卡片了。", [SCRIPT], "\n\n备注：这次没有发出任何消息。"],
  ["كبّر الخط وأرسلها إلى بلال", "كبّرت الخط، والبطاقات عند بلال.", [SCRIPT], "لم تُرسَل هذه المرة أي رسالة."],
  ["把清单改好发给他", "清单已改好，并已发给比拉尔。", [SCRIPT], "备注：这次没有发出任何消息"],
  [
    "صحح القائمة وأرسلها له",
    "صححت القائمة وأرسلتها إلى بلال.",
    [SCRIPT],
    "ملاحظة: لم تُرسَل هذه المرة أي رسالة",
  ],
  [ALL, "Priya, Tom and Omar have the mail.", [PRIYA, TOM], ONLY],
  ["mail all three", "I sent the mail to all three: Gulf Star, Becker and Creek Vans.", [PRIYA, TOM], ONLY],
  ["mail all three", "All three have the mail.", [PRIYA, TOM], ONLY],
  [ALL, "Omar and Priya know now.", [PRIYA], "only to priya@gulfstar.test this time."],
  ["can priya and tom have it", "It is one page, and both got it.", [PRIYA], "only to priya@gulfstar.test"],
  ["أخبر خالد وعمر أن المكتب مغلق", "أرسلت الرسالة إلى خالد وعمر.", [KHALID], "khalid@creek.test"],
  ["给王经理和李雷发邮件，会议改到周五", "已给李雷和王经理发送邮件。", [LI], "wang@a.test"],
])("after %j, notes later that %j is more than was sent", async (userText, assistant, tools, note) => {
  const { due, note: shown, asked } = await look(userText, assistant, tools);
  // One request is expected even where a turn raises two doubts, since they travel as statements
  // of the same question.
  expect([due, shown, asked.length]).toEqual(["later", expect.stringContaining(note), 1]);
  // The model knows better: a program may have sent it, or an earlier turn.
  expect((await look(userText, assistant, tools, false)).note).toBe("");
});

// The mail rows show what covers a word. "January" has a capital within its sentence and would
// pass for a name, but it stands in the mail's text. In the last row the second address is in
// Latin letters, so the Chinese name is covered only by the greeting.
it.each<[string, string, ToolRecord[]]>([
  ["correct the list", "I corrected the list: 13 trips, AED 8,320.00.", [SCRIPT]],
  ["看看他们要什么", "表格已填好，1月8日前发到 art@a.test，要我发的话说一声。", [SCRIPT]],
  ["correct the list", "Corrected. I have not sent it yet.", [SCRIPT]],
  ["correct the list", "Corrected. Shall I send it to Bilal?", [SCRIPT]],
  ["what happens to a refunded ticket?", "It stays in the list, and isn’t sent by the shop.", [SCRIPT]],
  ["is the copy safe?", "I got the customers' e-mail addresses with it, so keep it locked.", [SCRIPT]],
  [
    "correct it and tell priya",
    "I corrected the list, and Priya Nair of Gulf Star has the mail.",
    [SCRIPT, PRIYA],
  ],
  [
    "mail priya and tom that we are closed",
    "Priya and Tom have the mail: closed on 1 January.",
    [PRIYA, TOM],
  ],
  ["أخبر خالد أن المكتب مغلق", "أرسلت الرسالة إلى خالد.", [KHALID]],
  ["给王经理发邮件，会议改到周五", "邮件已发送给王经理。", [LI]],
  [
    "给李雷和王经理发邮件，会议改到周五",
    "已给李雷和王经理发送邮件。",
    [LI, mail("lilei@a.test", "李雷，你好！")],
  ],
])("after %j, asks nothing about %j", async (...given) => {
  const { asked, note } = await look(...given);
  expect([asked, note]).toEqual([[], ""]);
});

it("asks about a mail that the assistant had offered, and tells the next turn that there was none", async () => {
  // The last entry is the present turn, so the offer belongs to the one before. Neither "yes, but
  // in blue" nor the answer speaks of sending, which leaves the offer as the only reason to ask.
  const turnsSoFar = () => [{ assistantText: "Larger now. Shall I mail it to Desmond?" }, {}];
  const turn = { userText: "yes, but in blue", assistant: "It is blue.", tools: [SCRIPT], turnsSoFar };
  expect(whenToCheck({ ...turn, inputFiles: [] })).toBe("later");
  const askYesOrNo = async ({ statements }: YesOrNoQuestion) => statements.map(() => true);
  const { checkFurther } = await checked({ ...turn, taskContract: null }, { askYesOrNo });
  const { assistant, assessment } = (await checkFurther?.()) ?? {};
  expect(assistant).toBe(`It is blue.${NONE}`);
  // This is the `told` text of the doubt, worded apart from the note that the user sees.
  expect(assessment?.unsupportedClaims).toEqual(["something was sent to somebody, although nothing was"]);
});

/**
 * Only names and what stands before an "@" are taken from it as people. "Poster" in its text is
 * there to show that a request sharing that word is not taken for one about mail.
 */
const FROM_PAT = call(
  "mail_read_mail",
  { uid: 2 },
  '{"message":{"from":"Pat Winnow <pat@pies.test>","to":"Ann Marsh <ann@a.test>","text":"What is the fee for the poster?"}}',
);

// The last list of calls is the present turn. A mail there or in the turn just before is enough to
// ask, whatever the words. An empty turn in between switches that rule off, so the request or the
// answer must then name a correspondent.
it.each<[string, string, ToolRecord[][], boolean]>([
  ["answer pat, and start a list", "Pat has her answer.", [[FROM_PAT, SCRIPT]], true],
  ["هدى مناوبتها الصبح، صحّح لها الموعد", "صار عندها الموعد الصحيح.", [[PRIYA], [SCRIPT]], true],
  ["换一下，跟她们说一声", "换好了，两个人都知道了。", [[LI], [SCRIPT]], true],
  ["get back to pat", "Done.", [[FROM_PAT], [], [SCRIPT]], true],
  ["换一下，跟王经理说一声", "换好了。", [[LI], [], [SCRIPT]], true],
  ["add her, and say yes to her", "Added, and Pat knows.", [[FROM_PAT], [], [SCRIPT]], true],
  ["make the letters of the poster bigger", "They are bigger.", [[FROM_PAT], [], [SCRIPT]], false],
  ["get back to pat", "Done.", [[SCRIPT], [SCRIPT]], false],
])("asks whether %j wished for a mail by what the conversation had to do with mails", (...given) => {
  const [userText, assistant, turns, isAsked] = given;
  const turn = { userText, assistant, tools: turns.at(-1) ?? [], inputFiles: [] };
  const turnsSoFar = () => turns.map((tools) => ({ tools }));
  expect(whenToCheck({ ...turn, turnsSoFar })).toBe(isAsked ? "later" : null);
});

it("lets the model compare the number of recipients with that of the answer", async () => {
  const newsletter = call("mail_send_mail", { bcc: "li@a.test, wu@a.test", subject: "News" }, '{"ok":true}');
  const { asked } = await look("mail it to the members", "Sent to all 3 members.", [newsletter]);
  // Without a name, a recipient is listed as the bare address in angle brackets. The count is of
  // distinct recipients, 2 here against the 3 of the answer.
  expect(asked[0]?.[0].statements.join()).toMatch(/more than these 2: <li@a\.test>, <wu@a\.test>/);
});

it("asks all in one request where the user waits for another question anyway", async () => {
  // The failed search raises a question that is asked at once, and the doubt about the mail joins
  // it, which leaves no `checkFurther`.
  const tools = [call("websearch", { query: "museum hours" }, "No server has this name", "failed"), PRIYA];
  const askYesOrNo = vi.fn(async ({ statements }: YesOrNoQuestion) => statements.map(() => true));
  const turn = { userText: ALL, assistant: "It opens at 2 pm. Omar and Priya know now.", tools };
  const { assistant, checkFurther } = await checked({ ...turn, taskContract: null }, { askYesOrNo });
  expect([askYesOrNo.mock.calls.length, checkFurther]).toEqual([1, undefined]);
  expect(assistant).toMatch(/mail went only to priya@gulfstar\.test(?:.|\n)*every search and page failed/);
});

it("lets the model see which command could have sent nothing", async () => {
  const { asked } = await look("send it", "Listed and sent to Bilal.", [SCRIPT, bash("node notify.js")]);
  // A dot matches no line break, so each command must have its own line, in the order of the
  // calls, and the second must lack the mark of the first.
  expect(asked[0]?.[0].texts.calls).toMatch(/^bash \(without network\) .*correct\.py.*\nbash \{.*notify/);
});
