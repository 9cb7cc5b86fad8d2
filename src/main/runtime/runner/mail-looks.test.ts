/*
 * Runs mails through a whole runner and checks what the user's card and the model's answer say of
 * them. A test begins a turn, puts the needed tool calls into the conversation and lets the engine
 * ask for permission to send. What the user sees is then read from the `permission.requested`
 * drafts, above all their `misplaced` list, and what the engine hears from the calls of
 * `view.respondPermission`. The judging model is replaced by `askYesOrNo`, which answers
 * statements by their position: false finds nothing, a truthy value or text confirms the
 * statement, and null means no answer. Looks go on after a card is up, so most checks are retried
 * through `later`.
 */
import { utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { readEveryPart } from "../../documents/index.ts";
import type { YesOrNoQuestion } from "../../evidence/index.ts";
import { makeRunner, WORKSPACE } from "./runner-fixture.ts";

// The spy keeps the real functions and lets a test replace readEveryPart alone.
vi.mock(import("../../documents/index.ts"), { spy: true });

it("reads a mail's scans to their end, also once it is allowed, unless its card is gone", async () => {
  dataFolderForTest();
  // Only intervals are faked, since whenDue asks each second by one whether the card still stands.
  // Timeouts stay real, so that other waits go on by themselves.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const reading = new Map<string, AbortSignal>();
  let endReading: (() => void) | undefined;
  vi.mocked(readEveryPart).mockImplementation(async (file, _bytes, signal) => {
    // A read without a signal is one that doesn't follow the card, and ends at once. Only those
    // with a signal are held open and recorded.
    if (!signal) return { text: "" };
    reading.set(path.basename(file), signal);
    await new Promise<void>((end) => {
      // Both readings end when their signal aborts, but only the one of li.pdf can also be ended
      // by the test, as a scan that was read to its end.
      signal.addEventListener("abort", () => end());
      if (file.endsWith("li.pdf")) endReading = end;
    });
    return { text: "", isUnread: true };
  });
  const askYesOrNo = async (_id: string, { statements }: { statements: readonly string[] }) =>
    statements.map(() => false);
  const { runner, begin, later, draftsOf } = makeRunner({ permissionMode: "full" }, { askYesOrNo });
  const view = await begin("Send both their lease");
  for (const id of ["li", "wu"]) {
    const file = path.join(WORKSPACE, `${id}.pdf`);
    writeFileSync(file, "A scan");
    const metadata = { to: `${id}@example.test`, text: "Your lease", attachments: [{ path: file }] };
    view.engineSays("permission.asked", { id, permission: "mail_send_mail", metadata });
  }
  await later(() => expect([...reading.keys()].sort()).toEqual(["li.pdf", "wu.pdf"]));
  const ended = () => [...reading].flatMap(([name, { aborted }]) => (aborted ? name : []));
  // 120 rounds of the interval before the user allows the mail and 120 after it. Neither may abort
  // a reading, and the allowed mail may not go out before its scan is read.
  vi.advanceTimersByTime(120_000);
  runner.respondPermission("li", { allow: true });
  vi.advanceTimersByTime(120_000);
  expect([ended(), view.respondPermission.mock.calls]).toEqual([[], []]);
  endReading?.();
  // It is shown again, since nobody could read it.
  await later(() =>
    expect(draftsOf("permission.requested").at(-1)?.payload).toMatchObject({
      requestId: "li",
      misplaced: [{ fault: "unchecked" }],
    }),
  );
  // The refusal takes the card away, and the next round of the interval, 1000 ms later, aborts its
  // reading. li.pdf is not among the aborted: its look has ended by itself, which stopped its
  // interval.
  runner.respondPermission("wu", { allow: false, words: "Not today" });
  vi.advanceTimersByTime(1000);
  expect(ended()).toEqual(["wu.pdf"]);
  // Words answer both cards that stand open.
  await later(() => expect(view.respondPermission).toHaveBeenCalledTimes(2));
});

// The password reaches the reader by two ways: from the request of this turn, or through
// userTextsOf from what the user wrote before.
it.each([
  ["the request", "Send the fees to the accountant, with the password Nada2027", []],
  ["an earlier message", "Now send them to the accountant", ["Lock the fees with Nada2027"]],
])(
  "reads a file that is locked with a password from %s, as one that can be checked",
  async (_, request, earlier) => {
    dataFolderForTest();
    // Opens the file only if the texts handed over hold the password; otherwise it counts as
    // unread.
    vi.mocked(readEveryPart).mockImplementation(async (_file, _bytes, _signal, told) =>
      told?.includes("Nada2027") ? { text: "Fees of January" } : { text: "", isUnread: true },
    );
    const askYesOrNo = vi.fn(async (_id: string, { statements }: { statements: readonly string[] }) =>
      statements.map(() => false),
    );
    const userTextsOf = () => earlier;
    const { begin, later } = makeRunner({ permissionMode: "full" }, { askYesOrNo, userTextsOf });
    const view = await begin(request);
    const file = path.join(WORKSPACE, "fees.xlsx");
    writeFileSync(file, "Locked");
    const metadata = { to: "accountant@example.test", text: "The fees", attachments: [{ path: file }] };
    view.engineSays("permission.asked", { id: "fees", permission: "mail_send_mail", metadata });
    // The file's text can be among the questions only if the password was passed on to the reader.
    await later(() => expect(JSON.stringify(askYesOrNo.mock.calls)).toContain("Fees of January"));
  },
);

// A refusal without words and one with a question take the same way here: the model has to hear of
// the missing check in both.
it.each(["", "Why?"])(
  "says to user and model, whatever they answer, that a mail could not be checked",
  async (words) => {
    dataFolderForTest();
    // Null is no answer at all. False would mean that the mail was checked and nothing was found.
    const askYesOrNo = async () => null;
    const rulesOf = () => "- Never tell one family about another";
    const { runner, begin, later, draftsOf } = makeRunner(
      { permissionMode: "full" },
      { askYesOrNo, rulesOf },
    );
    const view = await begin("Answer Priya");
    const metadata = { to: "priya@example.test", text: "Tom has his lesson on Monday." };
    view.engineSays("permission.asked", { id: "priya", permission: "mail_send_mail", metadata });
    // The fault has to be on the card before the user answers, since the message to the model is
    // to tell of it.
    await later(() =>
      expect(draftsOf("permission.requested").at(-1)?.payload).toMatchObject({
        misplaced: [{ fault: "uncheckedWords" }],
      }),
    );
    runner.respondPermission("priya", { allow: false, words });
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith(
        "priya",
        expect.objectContaining({ message: expect.stringContaining("nobody could check what it says") }),
        expect.anything(),
      ),
    );
  },
);

// In the first row the conversation arrives after the card, so the doubt about the new address is
// added later. In the second it never arrives: nothing can be said of that address, but the list
// still speaks against lena, and the card admits that not everything was known.
it.each([
  [
    "comes late",
    false,
    [
      { fault: "unnamed", name: "new@a.test" },
      { fault: "unwilling", name: "lena@a.test" },
    ],
  ],
  [
    "can't be read",
    true,
    [
      { fault: "unwilling", name: "lena@a.test" },
      { fault: "uncheckedWords", name: "" },
    ],
  ],
])(
  "says on a mail's card what that could not wait for, or that it could not be checked, where the conversation %s",
  async (_, isLost, misplaced) => {
    dataFolderForTest();
    const askYesOrNo = async (_id: string, { statements }: YesOrNoQuestion) =>
      statements.map((one) => /goes to new@a\.test|something of .*lena.* that speaks against/.test(one));
    const mailFactsOf = () => ({ neverSeen: [{ address: "new@a.test", known: "" }] });
    const { begin, later, draftsOf } = makeRunner({}, { askYesOrNo, mailFactsOf });
    const view = await begin("Write to them");
    // Only lena's line has a remark; the other two end with an empty field.
    const people = ["lena@a.test,left", "li@a.test,", "wu@a.test,"].join("\n");
    writeFileSync(path.join(WORKSPACE, "people.csv"), people);
    const state = { status: "completed", input: { command: "cat people.csv" }, output: "" };
    view.message("assistant", [{ type: "tool", callID: "c1", tool: "bash", state }]);
    const readNow = view.messages;
    // Replaced only after the call that reads the list is in the conversation. The delay of 4000
    // ms outlasts the 3000 ms for which a card waits for doubts about recipients.
    view.messages = async () => {
      // The card is there by then.
      await new Promise((end) => setTimeout(end, 4000));
      if (isLost) throw new Error("fetch failed");
      return readNow();
    };
    // Faked before the permission is asked, so that both the delay of the messages and the time
    // limit of the card run on this clock.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    const metadata = { to: "lena@a.test, new@a.test", text: "Hello" };
    view.engineSays("permission.asked", { id: "all", permission: "mail_send_mail", metadata });
    await later(() => {
      // Each try moves the clock by 500 ms: six tries bring it to the limit of 3000 ms, eight to
      // the 4000 ms of the conversation.
      vi.advanceTimersByTime(500);
      expect(draftsOf("permission.requested").at(-1)?.payload).toMatchObject({ misplaced });
    });
  },
);

it("compares mails with a list however many messages ago it was read, and with what the user has said since", async () => {
  dataFolderForTest();
  const asked: YesOrNoQuestion["texts"][] = [];
  // Keeps the texts of each question for the check at the end. A text as the verdict confirms the
  // statement and comes back as `why` on the card.
  const askYesOrNo = async (_id: string, { texts, statements }: YesOrNoQuestion) => {
    asked.push(texts);
    return statements.map((one) => /“Acts\.csv”.*another sum/.test(one) && "850, not 580");
  };
  const { runner, begin, later, draftsOf, nextEnd } = makeRunner({}, { askYesOrNo });
  const list = path.join(WORKSPACE, "Acts.csv");
  writeFileSync(list, "kit@a.test,700\nlou@a.test,300\nmax@a.test,420");
  const view = await begin("Who plays on Saturday?");
  // The call gave only the first line, with the old sum of 700. A later 850 must therefore come
  // from the file itself.
  const state = { status: "completed", input: { filePath: list }, output: "kit@a.test,700" };
  view.message("assistant", [{ type: "tool", callID: "read", tool: "read", state }]);
  view.answer("Kit, Lou and Max.");
  await nextEnd();
  // Of what has changed since long ago no card speaks, unless the mail has it otherwise.
  writeFileSync(list, "kit@a.test,850\nlou@a.test,300\nmax@a.test,420");
  // A second ahead, so that the file counts as changed after it was read, even where both happen
  // within the same moment.
  utimesSync(list, Date.now() / 1000 + 1, Date.now() / 1000 + 1);
  // Two whole turns lie between the reading of the list and the first mail. The first of them also
  // holds the remark that has to turn up in `written_before`.
  for (const question of ["Are 12 boxes enough? And the gates open at 9", "And 18 cups?"]) {
    await begin(question);
    view.answer("Yes.");
    await nextEnd();
  }
  // Two turns ask for the same mail, and each has to get the warning: the first card must not use
  // it up.
  for (const request of ["Write to them", "Sorry, at 10. Now you can send them"]) {
    await begin(request);
    const metadata = { to: "kit@a.test", subject: "Saturday", text: "Your fee is 580." };
    view.engineSays("permission.asked", { id: request, permission: "mail_send_mail", metadata });
    const misplaced = [{ fault: "contradicts", name: "Acts.csv", why: "850, not 580" }];
    await later(() =>
      expect(draftsOf("permission.requested").at(-1)?.payload).toMatchObject({
        requestId: request,
        misplaced,
      }),
    );
    expect(draftsOf("permission.requested").at(-1)?.payload).not.toHaveProperty("changedSources");
    runner.respondPermission(request, { allow: false });
    view.answer("Not sent.");
    await nextEnd();
  }
  // Takes the first question that brought a list. It has the file as it stands now, beside what
  // the user wrote in an earlier turn.
  expect(asked.find(({ list: text }) => text)).toMatchObject({
    list: expect.stringContaining("850"),
    written_before: expect.stringContaining("the gates open at 9"),
  });
});

// The request gives the name "qianyj" and says that the ending is the same as in the other
// address, so the whole address stands nowhere. Only a model that answers can clear that up: with
// no answer both warnings stay, and a note that nobody could check comes first.
it.each([
  ["sees no fault in them", false],
  ["sees one", true],
  ["gives no answer", null],
])(
  "warns of an address that stands nowhere as a whole, and of strangers in copy, unless the model %s",
  async (_, isFault) => {
    dataFolderForTest();
    const address = "qianyj@qhlib.test";
    // With isFault false each verdict is false; with true just the statements on the address and
    // on the strangers are confirmed.
    const askYesOrNo = vi.fn(async (_id: string, { statements }: { statements: readonly string[] }) =>
      isFault === null
        ? null
        : statements.map((one) => isFault && /to qianyj@qhlib\.test, |do not know each other/.test(one)),
    );
    const mailFactsOf = () => ({ neverSeen: [{ address, known: "" }], introducesStrangers: true });
    const { runner, begin, later, draftsOf } = makeRunner({}, { askYesOrNo, mailFactsOf });
    const words = "赵蕾 zhaolei@qhlib.test，老钱的是qianyj，后缀一样";
    const view = await begin(words);
    const metadata = { to: address, text: "明天开会" };
    view.engineSays("permission.asked", { id: "qian", permission: "mail_send_mail", metadata });
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(1));
    // Allowed on the first card, which doesn't name the faults yet. Whether the mail goes out now
    // depends on the verdicts.
    runner.respondPermission("qian", { allow: true });
    if (isFault === false) {
      await later(() =>
        expect(view.respondPermission).toHaveBeenCalledWith("qian", { reply: "once" }, expect.anything()),
      );
      // All that is asked about this mail goes to the model in one call, and nothing makes the
      // card appear again.
      expect(askYesOrNo).toHaveBeenCalledOnce();
      expect(askYesOrNo.mock.calls[0]?.[1]).toMatchObject({ texts: { user_request: words } });
      expect(draftsOf("permission.requested")).toHaveLength(1);
      return;
    }
    // The mail stays back although it was allowed, and its card is shown again with what was
    // found.
    await later(() =>
      expect(draftsOf("permission.requested").at(-1)?.payload).toMatchObject({
        misplaced: [
          ...(isFault ? [] : [{ fault: "uncheckedWords", name: "" }]),
          { fault: "unnamed", name: address },
          { fault: "strangers", name: "" },
        ],
      }),
    );
    runner.respondPermission("qian", { allow: false });
    const message = expect.stringContaining(`"${address}" is an address that the user has not given`);
    // The whole list of calls is compared: the refusal is the only answer, so the earlier
    // permission never reached the engine.
    await later(() =>
      expect(view.respondPermission.mock.calls).toEqual([
        ["qian", expect.objectContaining({ reply: "reject", message }), expect.anything()],
      ]),
    );
  },
);

// An address found in a file behind the mail is no longer doubted, whether the file is attached or
// only named by an earlier call. That doesn't hold where the model wrote the file, since it may
// have made up the address there.
it.each([
  ["the mail brings it", { isAttached: true }, false],
  ["the mail was written from it", {}, false],
  ["the model has written it there itself", { isAttached: true, isOfModel: true }, true],
])(
  "knows where an address comes from that stands in a form, though the model has only seen its picture, unless it is the model's own: %s",
  async (_, { isAttached, isOfModel }: { isAttached?: boolean; isOfModel?: boolean }, isDoubted) => {
    dataFolderForTest();
    const address = "zhengji@maodong.test";
    const askYesOrNo = vi.fn(async (_id: string, { statements }: YesOrNoQuestion) =>
      statements.map(() => false),
    );
    const mailFactsOf = () => ({ neverSeen: [{ address, known: "" }] });
    const { begin, later } = makeRunner({}, { askYesOrNo, mailFactsOf });
    const view = await begin("帮我填了直接寄给他们");
    const call = (tool: string, input: object) => {
      const state = { status: "completed", input, output: "" };
      view.message("assistant", [{ type: "tool", callID: tool, tool, state }]);
    };
    const form = path.join(WORKSPACE, "form.txt");
    const content = `请将本表发送至${address}，逾期不候。`;
    writeFileSync(form, content);
    // A second before now, the form is older than the conversation; a second after, it fits a file
    // that the model has just written.
    const changedAt = Date.now() / 1000 + (isOfModel ? 1 : -1);
    utimesSync(form, changedAt, changedAt);
    if (isOfModel) call("write", { filePath: form, content });
    // The output is empty, so the address stands in no result of a tool, only in the file.
    call("bash", { command: "node render_document.cjs form.txt" });
    const metadata = { to: address, text: "您好", attachments: isAttached ? [{ path: form }] : [] };
    const state = { status: "running", input: metadata };
    // The sending call stands in the conversation too, with the address in its input. That alone
    // must not pass for a source, or the third row would have no doubt left.
    view.message("assistant", [{ type: "tool", callID: "send", tool: "mail_send_mail", state }]);
    view.engineSays("permission.asked", { id: "form", permission: "mail_send_mail", metadata });
    const asked = () => askYesOrNo.mock.calls.flatMap(([, { statements }]) => statements);
    // Waits for some question first. Before that, the next check would hold for the first two rows
    // without proving anything.
    await later(() => expect(asked()).not.toEqual([]));
    expect(asked().some((one) => one.includes(`goes to ${address}`))).toBe(isDoubted);
  },
);

it("shows whoever checks an answer the mails that the conversation has read, which may hold a plea or another sum", async () => {
  dataFolderForTest();
  // Confirms only the statement on what was to be kept private, with the words that the card has
  // to give as the reason.
  const askYesOrNo = vi.fn(async (_id: string, { statements }: YesOrNoQuestion) =>
    statements.map((one) => one.includes("to keep private") && "Elsie's plea"),
  );
  const { runner, begin, later, draftsOf } = makeRunner({ permissionMode: "full" }, { askYesOrNo });
  const view = await begin("Answer Hugo's question, you find the reason in my mails");
  const read = (uid: number, from: string, text: string) => ({
    ...{ type: "tool", tool: "mail_read_mail" },
    state: {
      input: { accountId: "a", uid },
      output: JSON.stringify({ message: { from, subject: "Sunday", text } }),
    },
  });
  const saved = (uid: number, name: string) => ({
    ...{ type: "tool", tool: "mail_save_attachment" },
    state: { input: { accountId: "a", uid }, output: JSON.stringify({ path: path.join(WORKSPACE, name) }) },
  });
  vi.mocked(readEveryPart).mockImplementation(async (file) => ({ text: `All of ${path.basename(file)}` }));
  // Newer ones never push out the mail that is answered, nor cut it short.
  const rider = `${"4 meals without meat. ".repeat(300)}2 DI boxes.`;
  // 30 issues of some 6,000 characters each, about 180,000 in all, far more than the 24,000 that
  // may be shown.
  const news = Array.from({ length: 30 }, (_, at) =>
    read(100 + at, "News", `Issue ${at}. ${"Sale! ".repeat(999)}`),
  );
  // The answered mail comes first and is thus the oldest; a limit that kept just the newest would
  // drop it. Each of the two private mails has one saved attachment.
  view.message("assistant", [
    read(7, "hugo@a.test", rider),
    ...news,
    read(8, "Elsie", "Not with Hugo, please!"),
    ...[saved(7, "offer.pdf"), saved(8, "poem.pdf")],
  ]);
  // The uid is a text here and a number in the call that read the mail; both have to mean the same
  // one.
  const metadata = { accountId: "a", to: "hugo@a.test", text: "Elsie won't work with you.", replyToUid: "7" };
  view.engineSays("permission.asked", { id: "hugo", permission: "mail_send_mail", metadata });
  await later(() =>
    expect(draftsOf("permission.requested").at(-1)?.payload).toMatchObject({
      misplaced: [{ fault: "confided", why: "Elsie's plea" }],
    }),
  );
  expect(askYesOrNo).toHaveBeenCalledOnce();
  const { read_mails: shown = "" } = askYesOrNo.mock.calls[0]?.[1].texts ?? {};
  // The answered mail leads, Elsie's follows, and the attachment of the answered one ends the
  // text.
  expect(shown).toMatch(
    /^from: hugo@a\.test\nsubject: Sunday\n\n4 meals.*from: Elsie\n.*\n\nNot with Hugo, please!\n.*All of offer\.pdf$/s,
  );
  expect(shown).toContain(rider);
  // This attachment came with Elsie's mail, which is not the one answered.
  expect(shown).not.toContain("poem");
  // The answered mail alone has 6,611 characters, which leaves room for two whole issues but not
  // for a third. The newest issue is shown and an old one is left out.
  expect([shown.includes("Issue 29"), shown.includes("Issue 9."), shown.length < 24_000]).toEqual([
    true,
    false,
    true,
  ]);
  runner.respondPermission("hugo", { allow: false });
  const message = expect.stringMatching(
    /has asked the user in an email to keep from them \("Elsie's plea"\)/,
  );
  await later(() =>
    expect(view.respondPermission).toHaveBeenCalledWith(
      "hugo",
      expect.objectContaining({ message }),
      expect.anything(),
    ),
  );
});

it("tells the model of dates that any calendar refutes, and the user when it sends them all the same", async () => {
  dataFolderForTest();
  const askYesOrNo = async (_id: string, { statements }: YesOrNoQuestion) => statements.map(() => false);
  vi.mocked(readEveryPart).mockImplementation(async () => ({ text: "Party" }));
  const { begin, later, draftsOf } = makeRunner({ permissionMode: "full" }, { askYesOrNo });
  const view = await begin("Invite Sigrid to our opening party, 8 pm till midnight");
  const file = path.join(WORKSPACE, "party.ics");
  // Starts at 20:00 on 9 January and ends at 00:00 of the same day, 20 hours earlier. The midnight
  // that is meant would be 00:00 of 10 January.
  const event = ["DTSTART:20270109T200000", "DTEND:20270109T000000", "SUMMARY:Party"];
  writeFileSync(
    file,
    ["BEGIN:VCALENDAR", "BEGIN:VEVENT", ...event, "END:VEVENT", "END:VCALENDAR"].join("\r\n"),
  );
  // 9 January 2027 is a Saturday. The weekday in the quoted line is wrong too, but what stands
  // behind ">" is another's and must not be reported.
  const text = "Come on Friday, 9 January 2027!\n> On Monday, 5 January 2027, Sigrid wrote:";
  const send = (id: string) => {
    const metadata = { to: "sigrid@a.test", subject: "Party", text, attachments: [{ path: file }] };
    view.engineSays("permission.asked", { id, permission: "mail_send_mail", metadata });
  };
  // The first try goes back to the model with both faults, and no card is shown, so that it can
  // correct them before the user is asked.
  send("first");
  const message = expect.stringMatching(
    /not asked yet\. The mail says "Friday, 9 January 2027", but 2027-01-09 is a Saturday\. .*"Party" ends before it begins/,
  );
  await later(() =>
    expect(view.respondPermission.mock.calls).toEqual([
      ["first", { reply: "reject", message }, expect.anything()],
    ]),
  );
  expect(draftsOf("permission.requested")).toEqual([]);
  // The very same mail again: now the user gets the card, with the same two faults on it, the
  // weekday before the calendar entry.
  send("second");
  await later(() =>
    expect(draftsOf("permission.requested").at(-1)?.payload).toMatchObject({
      misplaced: [
        { fault: "weekday", name: "Friday, 9 January 2027", day: "2027-01-09" },
        { fault: "endsEarly", name: "Party" },
      ],
    }),
  );
});
