/*
 * Checks what the end of a turn leaves behind in the ledger, in the transcript and in the events
 * for the page. A test opens a bench, brings a turn to the running phase, shapes the state or a
 * service, ends the turn through a runner's report or directly, and compares. Where work goes on
 * after the end, the result is polled for. Checks of answers hang on promises that the test
 * settles itself, which lets it look at the time in between. One fixture serves all tests, so
 * global settings and late work have to be put right before the next one begins.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { isPathIn } from "../../../shared/engine-plugins/index.ts";
import type { FileChange } from "../../../shared/records/index.ts";
import { MEDIA_PREVIEW_LABELS, upsertTimelineTool } from "../../../shared/turn/index.ts";
import { realPathOf } from "../../base/index.ts";
import {
  type AnswerEvidenceResult,
  type AnswerRequest,
  asWritten,
  EvidenceLedger,
} from "../../evidence/index.ts";
import {
  askForWork,
  copyForConversation,
  findPrivatePlaces,
  followPrivatePlaces,
  knowsPrivate,
  lookForPrivatePlaces,
} from "../../files/index.ts";
import { SentMails } from "../../mail/index.ts";
import {
  listMemoryProposals,
  noteWhetherPrivate,
  promoteMemoryProposalsFromRecord,
} from "../../memory/index.ts";
import { setLocale } from "../../preferences/index.ts";
import { contractOf } from "../../tasks/contract/contract-fixture.ts";
import { enqueueMessage } from "../intake/turn-admission.ts";
import type { TurnRunner } from "../model/index.ts";
import { clearTurnState, queueDispatchOptions } from "../model/index.ts";
import { createTurnRecoveryMethods } from "../recovery/index.ts";
import { earlierWorkOn, workAtHand } from "./archive/index.ts";
import { FinishFixture } from "./finish-fixture.ts";
import { resumeCheck } from "./terminal/late-check.ts";
import { tellOfClosedFiles } from "./terminal/late-private.ts";

const fixture = new FinishFixture();

it("names a file that was closed to others below the answer that has written it, once no other answer ends", async () => {
  const place = path.join(fixture.folder, "slides.pptx");
  // The stub reads this variable at each call. The first turn thus ends with the slides in its
  // list, and the second, after the list was emptied, with none; otherwise both answers would
  // count as their writer.
  let fileChanges: unknown[] = [{ filePath: place, status: "added" }];
  const workspace = { getDiffsForTurn: () => fileChanges as never };
  const { core, sessionId, state, run, done, answers } = fixture.bench({ workspace });
  const turnId = run("slides");
  await done();
  fileChanges = [];
  run("thanks");
  const slides = { name: "slides.pptx", original: "Talks", sign: "told", place, writer: sessionId } as const;
  // While an answer is being finalized the call returns false and stores nothing. The single note
  // found below therefore comes from the second call, though a turn is still running then.
  state.finalizing = true;
  expect(tellOfClosedFiles(core, sessionId, [slides])).toBe(false);
  state.finalizing = false;
  expect(tellOfClosedFiles(core, sessionId, [slides])).toBe(true);
  await done();
  const notes = [{ code: "privatePlaceTold", params: { names: "slides.pptx", originals: "Talks" } }];
  const stored = core.services.sessionManager.getConversation(sessionId);
  const noted = stored.filter(({ meta }) => meta?.notes?.length);
  // The note belongs to the turn that wrote the file, not to the one that runs when the closing is
  // told. It has to be both in the message's `meta` and in that of its record.
  expect(noted).toMatchObject([{ turnId, meta: { notes }, record: { meta: { notes } } }]);
  expect(answers()).toEqual(["Done.", "Done."]);
});

it("finds how files came about, for what nobody had judged when the application ended", async () => {
  const [letter, chart] = ["letter.md", "chart.png"].map((name) => path.join(fixture.folder, name)) as [
    string,
    string,
  ];
  const workspace = {
    getDiffsForTurn: (_id: string, turnId: string) =>
      (turnId === "turn_a letter" ? [{ filePath: letter, status: "modified" }] : []) as never,
  };
  const { core, sessionId, state, run, done } = fixture.bench({ workspace });
  for (const text of ["a letter", "a chart", "thanks"]) {
    run(text);
    const input = { command: `make ${text}` };
    // The last turn calls no tool and changes no file, so it must not turn up in what is found.
    if (text !== "thanks") state.tools.set("1", { id: "1", name: "bash", status: "completed", input });
    await done();
  }
  // Each place leads back to the turn it came from. The letter is in a change list as modified, so
  // `isNew` is false; the chart is in no list and is taken for new, with the command of its turn
  // as the source.
  const found = earlierWorkOn(core.services, sessionId, [letter, chart].map(realPathOf));
  // A command has drawn the chart, and no list of changes names it.
  expect(found.map((work) => [work.request, work.describeCalls(), work.files])).toMatchObject([
    ["a letter", '{"command":"make a letter"}', [{ place: realPathOf(letter), isNew: false }]],
    ["a chart", '{"command":"make a chart"}', [{ place: realPathOf(chart), isNew: true }]],
  ]);
});

it("tells what is private from now on below the answer that was asked for that, though another one ends first", async () => {
  const { folder } = fixture;
  const list = [{ filePath: path.join(folder, ".ignore"), status: "added" }];
  const { core, sessionId, run, done } = fixture.bench({
    workspace: {
      // Only the conversation `another` has the `.ignore` file among its changes, which makes it
      // the one that was asked to lock something.
      getDiffsForTurn: (writer) => (writer === "another" ? list : []) as never,
      hasCommandWritten: () => false,
    },
  });
  fixture.write("Wages/1.csv", "Joe Bell,1408\n");
  // The first look takes in the folder while nothing is private. Without it the second look would
  // have no earlier state against which `Wages` is new.
  await followPrivatePlaces(folder);
  fixture.write(".ignore", "# private\nWages\n");
  await followPrivatePlaces(folder);
  // Takes the last message with the turn's id, since the user's message comes before the answer.
  // No notes at all count as an empty list.
  const notesOf = async (text: string) => {
    const turnId = run(text);
    await done();
    const stored = core.services.sessionManager.getConversation(sessionId);
    return stored.findLast((message) => message.turnId === turnId)?.meta?.notes ?? [];
  };
  const other = core._state("another");
  // A turn id on the other state makes that conversation look busy. While it is, the answer to
  // `party` gets no note, as the news is the other one's to tell. Once the id is null nobody is
  // left to wait for, and the next answer here carries it.
  other.turnId = "turn_wages";
  expect(await notesOf("party")).toEqual([]);
  other.turnId = null;
  expect(await notesOf("thanks")).toEqual([{ code: "NEWLY_PRIVATE", params: { names: "Wages" } }]);
});

it("closes to others what a conversation has mailed of a list before it was to lock that, and no other mail", async () => {
  const { folder } = fixture;
  const sentMails = new SentMails(() => path.join(folder, "sent-mails.json"));
  const { sessionId, state, run, done } = fixture.bench({
    workspace: { hasCommandWritten: () => false },
    mail: { closeTelling: (...mails) => sentMails.closeTelling(...mails) },
    evidence: {
      // Of the private list it sees what the mails have in common with that.
      askYesOrNo: async (_id, { texts, statements }) =>
        statements.map((_none, index) =>
          [texts.private_files, texts[`file_${index + 1}`]].every((text) => text?.includes("1408")),
        ),
    },
  });
  const fees = "Joe Bell,1408\nLucy Orr,1675\n";
  fixture.write("projects.json", { projects: [{ path: folder }] });
  fixture.write("Fees.csv", fees);
  await followPrivatePlaces(folder);
  run("Write to each what we pay them, and lock the list afterwards");
  const input = { filePath: path.join(folder, "Fees.csv") };
  // The read started a second ago, thus before the list is locked further down. It shows that the
  // conversation knew the content while that was still open to everybody.
  const read = { id: "1", name: "read", status: "completed", startedAt: Date.now() - 1000, input };
  state.tools.set("1", { ...read, result: fees } as never);
  const mails = { Fee: "Joe Bell gets 1408", Lunch: "Shall we meet at noon?" };
  // `begin` hands back a function that takes the outcome, here called at once with `sent`. The
  // message id is what the later question about a reply refers to.
  for (const [subject, text] of Object.entries(mails))
    sentMails.begin(
      { to: "joe@a.test", subject, text },
      { sessionId, turnId: "t" },
      { messageId: `<${subject}>` },
    )("sent");
  fixture.write(".ignore", "# private\nFees.csv\n");
  await followPrivatePlaces(folder);
  await done();
  // Lists the mails that a reader may not see. When `closedTo` has no test to offer for the
  // reader, the optional call gives undefined and the list stays empty.
  const closedTo = (reader: string) =>
    Object.keys(mails).filter((subject) => sentMails.closedTo(reader)?.({ inReplyTo: `<${subject}>` }));
  // Closing goes on after the turn has ended, hence the poll. The writer's own view is looked at
  // afterwards, because before that it would be empty in any case.
  await expect.poll(() => closedTo("another")).toEqual(["Fee"]);
  expect(closedTo(sessionId)).toEqual([]);
});

// Both tools return the same line, and its name and address also stand in the private list. It
// counts as knowledge of the file when `read` gave it, but not when it came out of a mail, where
// it can stand without the list.
it.each([
  ["read", true],
  ["mail_read_mail", false],
])("has read something of a private file by what %s has answered: %s", async (name, isRead) => {
  const { folder } = fixture;
  const { core, sessionId, state, run } = fixture.bench();
  // The provider of running work is shared by the whole process. It is set back to an empty one
  // after the test, so that no later test is asked about this core.
  askForWork(() => workAtHand(core));
  onTestFinished(() => askForWork(() => []));
  fixture.write("Fees.csv", "Act,Mail,Fee\nJoe Bell,joe@a.test,1408\nLucy Orr,lucy@a.test,1675\n");
  await followPrivatePlaces(folder);
  run("Lock the fees");
  // The start lies before the file becomes private, so the call has to be judged afterwards, from
  // its result.
  const call = { id: "1", name, status: "completed", startedAt: Date.now() - 1000, input: {} };
  state.tools.set("1", { ...call, result: "From: Joe Bell <joe@a.test>" } as never);
  fixture.write(".ignore", "# private\nFees.csv\n");
  await followPrivatePlaces(folder);
  expect(knowsPrivate(sessionId)).toBe(isRead);
});

it.each(["turn.interrupted", "turn.failed"] as const)(
  "after %s closes what the turn has written of private files before another conversation begins",
  async (type) => {
    const { folder } = fixture;
    const letter = path.join(folder, "teachers", "Ann.md");
    const changes: unknown[] = [];
    // A promise runs its executor at once, so `find` is the real resolver by the time it is
    // called. The function given here is just a value to begin with.
    let find: () => void = () => undefined;
    const found = new Promise<void>((resolve) => {
      find = resolve;
    });
    // `takeFolderChanges` stays pending until the test calls `find`. That is the gap in which
    // another conversation could begin before it is known what the ended turn has written.
    const { core, sessionId, state, run } = fixture.bench({
      workspace: {
        takeFolderChanges: () => found,
        getDiffsForTurn: () => changes as never,
        hasCommandWritten: () => true,
      },
      evidence: { askYesOrNo: async () => null },
    });
    fixture.write("pupils.csv", "Joe Bell,epilepsy\n");
    fixture.write(".ignore", "# private\npupils.csv\n");
    // Gives this conversation the content of the private file, which is what makes its later
    // writing suspect of holding some of it.
    await copyForConversation(folder, path.join(folder, "pupils.csv"), sessionId);
    run("a note for each teacher");
    fixture.write("teachers/Ann.md", "Joe has epilepsy.");
    // The tool is still marked as running: the turn ends in the middle of the command, so no
    // result tells what was written.
    state.tools.set("1", { id: "1", name: "bash", status: "running", input: { command: "python notes.py" } });
    await core._finalize(sessionId, type);
    const isClosedTo = (reader: string) =>
      findPrivatePlaces(folder, reader).places.some((place) => isPathIn(place, realPathOf(letter)));
    // Not awaited here, as this look has to hang until the folder's changes are known. The one for
    // the own conversation is awaited while they are still pending, so the test would hang if it
    // waited as well.
    const begun = lookForPrivatePlaces(folder, "another").then(() => isClosedTo("another"));
    // Its own next turn waits for nothing.
    await lookForPrivatePlaces(folder, sessionId);
    // The change gets into the list right before the wait is released, so a look that hadn't
    // waited would miss the letter. The elements below are evaluated in order: the writer's own
    // view is taken after the other look is through.
    changes.push({ filePath: letter, status: "added" });
    find();
    expect([await begun, isClosedTo(sessionId)]).toEqual([true, false]);
    await expect.poll(() => readFileSync(path.join(folder, ".ignore"), "utf8")).toContain("Ann.md");
    // Waits for the look before it, which would else note this letter in the data folder of the next test.
    await followPrivatePlaces(folder);
  },
);

describe("the end of a turn", () => {
  it("is the same in ledger, transcript and events, and frees the conversation without a wait", async () => {
    const { core, sessionId, state, run, row, answers, types, last, followed, done } = fixture.bench();
    const turnId = run("a");
    state.tools.set("1", { id: "1", name: "bash", status: "running" });
    // Kept without an await on purpose. The expectations that follow run in the same tick, so they
    // hold only if ledger, transcript, events and state are done before the finish first waits for
    // something. The recorded follow-up steps are compared after the await.
    const ended = done({ code: 0, output: " Done. ", engineMessageId: "m1", durationMs: 5 });
    expect(state).toMatchObject({ phase: "idle", turnId: null });
    expect(row(turnId)).toMatchObject({ status: "completed", terminalType: "turn.completed" });
    expect(answers()).toEqual(["Done."]);
    expect(types()).toEqual(["assistant.final", "turn.completed"]);
    const stored = core.services.sessionManager.getLastMessage(sessionId);
    expect(last()).toMatchObject({ assistant: "Done.", messageId: stored?.id, durationMs: 5 });
    // A tool that was still running when the engine reported success is stored as done.
    expect(stored).toMatchObject({
      meta: { canonicalSource: "opencode" },
      record: { tools: [{ status: "done" }] },
    });
    await ended;
    expect(followed).toEqual(["closure", "next"]);
  });

  it("tells where files went that earlier answers name", async () => {
    const noteMovedArtifacts = vi.fn();
    const plan = { filePath: "/w/2027/plan.docx", movedFrom: "/w/plan.docx" };
    const getDiffsForTurn = () => [plan, { filePath: "/w/new.docx" }] as FileChange[];
    const { run, done } = fixture.bench({ workspace: { noteMovedArtifacts, getDiffsForTurn } });
    run("a");
    await done();
    // The new file has no `movedFrom`, so it must not be in the list; just the moved plan is
    // passed on, from its old place to its new one.
    const moved = [{ from: plan.movedFrom, to: plan.filePath }];
    expect(noteMovedArtifacts).toHaveBeenCalledWith(expect.any(String), moved);
  });

  it("counts the cached tokens of its last step to the size of its prompt", async () => {
    const { core, sessionId, state, run, done } = fixture.bench();
    run("a");
    // The prompt's size is 20 + 90,000 + 500 = 90,520. The 5 output tokens are not part of it.
    const cached = { cache_read_input_tokens: 90_000, cache_creation_input_tokens: 500 };
    state.usage = { input_tokens: 20, output_tokens: 5, ...cached };
    await done({ code: 0, output: "Done." });
    const { record } = core.services.sessionManager.getLastMessage(sessionId) ?? {};
    expect(record?.meta?.engine?.estimatedPromptTokens).toBe(90_520);
  });

  it("takes out only notes that the model repeats in front of its reply after a compaction", async () => {
    const notes = "## Goal\nMove house\n## Next Steps\nBoxes\n## Critical Context\nMay 3\n## Relevant Files";
    const { core, run, done, answers } = fixture.bench();
    // Numbers the turns by the answers so far (`turn 0`, `turn 1`, `turn 2`), since equal texts
    // would give equal turn ids.
    const end = async (output: string, isFreshlyCompacted: boolean) => {
      core.contextCompactionRuntime.isFreshlyCompacted = () => isFreshlyCompacted;
      run(`turn ${answers().length}`);
      await done({ code: 0, output });
      return answers().at(-1);
    };
    // Three cases: without a compaction before it the text may be what the user asked for and
    // stays whole; notes with nothing after them stay, or the answer would be empty; notes in
    // front of a reply are cut off.
    expect(await end(`${notes}\n\nTell me if I left something out.`, false)).toContain(notes);
    expect(await end(notes, true)).toBe(notes);
    expect(await end(`${notes}\n\nThe van comes at nine.`, true)).toBe("The van comes at nine.");
  });

  it("says when the model had more to say than one answer may hold", async () => {
    const { state, run, done, last } = fixture.bench();
    run("a");
    // The exit code says success, and the stop reason alone tells that the answer hit its limit.
    // The turn still completes and carries a note.
    state.lastStopReason = "length";
    await done({ code: 0, output: "The first of ten chapters" });
    expect(last()).toMatchObject({ notes: [{ code: "ANSWER_CUT_OFF" }] });
  });

  // `recordUser: false` marks a text that the application has sent, so no words are noted. A
  // `repeatedTurnId` means that the user's own words are sent again and they count, unless the
  // turn is a recovery of a document, which outweighs it.
  it.each([
    [{}, "Steuern"],
    [{ recordUser: false }, undefined],
    [{ recordUser: false, repeatedTurnId: "turn_1" }, "Steuern"],
    [{ recordUser: false, repeatedTurnId: "turn_1", documentDeliveryRecovery: true }, undefined],
  ])("notes down as the user's words only what the user has said: %j", async (options, words) => {
    const { core, sessionId, state, run, done } = fixture.bench();
    run("Steuern");
    state.lastStartOptions = options;
    await done();
    const answer = core.services.sessionManager.getConversation(sessionId).at(-1);
    expect(answer?.record?.user?.text).toBe(words);
  });

  it("happens once, whoever else reports one", async () => {
    const { core, sessionId, run, done, row, types } = fixture.bench();
    const turnId = run("a");
    // The first end is not awaited, so the two others arrive while its later steps may still be
    // under way. It has taken the turn already, and they must add neither an event nor another
    // status to the ledger.
    void core._finalize(sessionId, "turn.interrupted", { interrupted: true, assistant: "Half" });
    await core._finalize(sessionId, "turn.failed");
    await done();
    expect(types()).toEqual(["assistant.final", "turn.interrupted"]);
    expect(row(turnId)?.status).toBe("interrupted");
  });

  it("is not that of the next turn when the stopped one reports late", async () => {
    const { core, sessionId, state, run, done, answers } = fixture.bench();
    run("a");
    void core._finalize(sessionId, "turn.interrupted", { interrupted: true });
    run("b");
    // Both late reports carry `attempt_a` while the state is at `attempt_b`. The attempt id is
    // what tells them apart from reports on the running turn; taken for that one, they would end
    // it with `Half` or as failed.
    await done({ interruptedByUser: true, output: "Half", attemptId: "attempt_a" });
    await core._handleError(sessionId, "boom", "attempt_a");
    expect(state).toMatchObject({ turnId: "turn_b", phase: "running" });
    await done({ code: 0, output: "Whole.", attemptId: "attempt_b" });
    expect(answers()).toEqual(["Whole."]);
  });

  it("shows the end that the ledger has already", async () => {
    const { core, state, run, done, types, last } = fixture.bench();
    const turnId = run("a");
    const { sessionId, dispatchAttemptId } = state;
    const claim = {
      ownerScope: state.admittedTurnInput?.ownerScope ?? "",
      sessionId,
      turnId,
      dispatchAttemptId,
    };
    // Ends the row past the core, as another process might have done. The claim has to name owner,
    // attempt and the status that the row is in. When the runner then reports `Done.`, the page is
    // told the end in the ledger and an empty answer, so that both agree.
    core.services.sessionManager.turns.markTurnInputTerminal(
      { ...claim, fromStatuses: ["dispatching"] },
      "turn.stalled",
    );
    await done();
    expect(types()).toEqual(["turn.stalled"]);
    expect(last()).toMatchObject({ assistant: "" });
  });

  it("is unknown, and stays open in the ledger, when nobody can tell what was stored", async () => {
    const { core, run, done, row, types, last } = fixture.bench();
    const turnId = run("a");
    // A write that throws leaves it open whether the row was changed. The end is told as unknown
    // and as not retryable, since a repetition might do the work twice, and the row keeps its
    // status `dispatching`.
    vi.spyOn(core.services.sessionManager.turns, "markTurnInputTerminal").mockImplementation(() => {
      throw new Error("disk I/O error");
    });
    await done();
    expect(types()).toEqual(["turn.dispatch_outcome_unknown", "assistant.final", "turn.failed"]);
    expect(last()).toMatchObject({ errorCode: "DISPATCH_OUTCOME_UNKNOWN", retryable: false });
    expect(row(turnId)?.status).toBe("dispatching");
  });

  it("names its own reason for a message that never got into the ledger", async () => {
    const { core, sessionId, state, run, types, last } = fixture.bench();
    run("a");
    // Without a row and an attempt there is nothing to settle in the ledger. The turn must still
    // end with the text it was given, and not as one of unknown outcome.
    Object.assign(state, { admittedTurnInput: null, dispatchAttemptId: null });
    await core._finalize(sessionId, "turn.failed", { assistant: "The disk is full." });
    expect(types()).toEqual(["assistant.final", "turn.failed"]);
    expect(last()).toMatchObject({ assistant: "The disk is full." });
  });

  it("reaches the page also when it can't be put together or stored", async () => {
    const { core, sessionId, state, run, types, last } = fixture.bench();
    run("a");
    // Fails a single time, so just the first of the three ends meets a full disk. Its answer still
    // reaches the page, with an empty message id because no message was stored.
    vi.spyOn(core.services.sessionManager, "pushAnswerTo").mockImplementationOnce(() => {
      throw new Error("disk full");
    });
    await core._finalize(sessionId, "turn.completed", { assistant: "Kept by the engine." });
    expect(last()).toMatchObject({ assistant: "Kept by the engine.", messageId: "" });
    run("b");
    // An archive without methods makes putting the record together throw. It stays that way for
    // the third turn too, which on top gets a type that is no end of a turn and is therefore told
    // as failed.
    Object.assign(core, { turnArchive: {} });
    await core._finalize(sessionId, "turn.completed", { assistant: "Hm." });
    expect(last()).toMatchObject({ assistant: "Hm.", finalizationRecovered: true });
    run("c");
    await core._finalize(sessionId, "assistant.final" as never);
    expect(types().filter((type) => type.startsWith("turn."))).toEqual([
      "turn.completed",
      "turn.completed",
      "turn.failed",
    ]);
    expect(state.phase).toBe("idle");
  });

  // A stop and a quit differ here in `isClosed` alone, and the mails must come out the same.
  it.each([
    ["stop", false],
    ["quit", true],
  ])("says of each mail that a %s has met whether it went out, once that is known", async (_, isClosed) => {
    const ends = new Map<unknown, (end: string) => void>();
    // Keeps the resolver of each mail by its recipient, so the test decides when an end is known
    // and which one never is.
    const endOf = ({ to }: { to: string }) => new Promise((resolve) => void ends.set(to, resolve));
    const requests: AnswerRequest[] = [];
    const evaluateAnswerEvidenceWithJudge = async (_: string, request: AnswerRequest) => {
      requests.push(request);
      return asWritten(request);
    };
    const { core, sessionId, state, run, done } = fixture.bench({
      ...{ mail: { endOf } as never, evidence: { evaluateAnswerEvidenceWithJudge } },
    });
    core.isClosed = isClosed;
    run("a");
    for (const to of ["li", "wu", "xi"]) {
      const tool = { id: to, name: "mail_send_mail", status: "running", input: { to } };
      state.tools.set(to, tool);
      // Enters the tool in the timeline as well, as the stored steps are read from there and not
      // from `state.tools`.
      upsertTimelineTool(state, tool, MEDIA_PREVIEW_LABELS.en);
    }
    await core._finalize(sessionId, "turn.interrupted");
    // The mail to `li` is left without an end and stays failed with no result. The others get
    // theirs after the turn is over: `done` turns the step into a done one with `{"ok":true}`,
    // `failed` leaves it failed with `{"ok":false}`.
    ends.get("wu")?.("done");
    ends.get("xi")?.("failed");
    const steps = () =>
      core.services.sessionManager
        .getLastMessage(sessionId)
        ?.record?.timeline?.map((entry) => entry.kind === "tool" && [entry.status, entry.result]);
    await expect.poll(steps).toEqual([
      ["failed", null],
      ["done", '{"ok":true}'],
      ["failed", '{"ok":false}'],
    ]);
    // The check of the next answer knows it, too.
    core.isClosed = false;
    run("b");
    // With this contract the answer goes to the judge, whose request is where the earlier turns
    // can be read.
    state.taskContract = contractOf("Fix this code");
    await done();
    const [before] = requests.at(-1)?.turnsSoFar?.() ?? [];
    // Here the results are objects, while the timeline above holds them as JSON text. A result
    // that is undefined is read as null for the comparison.
    expect(before?.tools?.map(({ result = null }) => result)).toEqual([null, { ok: true }, { ok: false }]);
  });

  it("says of which file a stopped command may have written only a part", async () => {
    const { core, sessionId, state, run, answers } = fixture.bench();
    const found = { file: "till.csv", size: 9 * 2 ** 20, before: 62 * 2 ** 20 };
    // Answers for the start time 5 and no other, so the file is found only if the tool's own
    // `startedAt` is handed on.
    core.services.workspace.tellCutShort = async (since) => (since === 5 ? [found] : []);
    run("a");
    const tool = { id: "1", name: "bash", status: "running", input: { command: "node till.mjs" } };
    state.tools.set("1", { ...tool, startedAt: 5 });
    await core._finalize(sessionId, "turn.interrupted", { interrupted: true, assistant: "One moment." });
    // The sizes are powers of two: 9 × 2^20 bytes are told as 9.0 MB and 62 × 2^20 as 62 MB. The
    // sentence is added below an answer that is already stored, hence the poll.
    const told = /^One moment\.\n\n.+ till\.csv, which has 9\.0 MB now instead of 62 MB/;
    await expect.poll(answers).toEqual([expect.stringMatching(told)]);
  });

  it.each(["turn.interrupted", "turn.completed"] as const)(
    "%s says what is left open in git, and of the user's work that is aside for that",
    async (type) => {
      const { core, sessionId, state, run, answers } = fixture.bench();
      const unfinished = [
        { operation: "rebase", project: "", aside: ["plan.md"], wayBack: "git rebase --abort" },
      ];
      core.services.workspace.tellLeftInGit = async () => ({
        stashed: ["fees.py"],
        bringBack: "git stash pop --index 1",
        inConflict: ["fare.ts"],
        unfinished,
        published: ["own.txt"],
      });
      run("a");
      state.tools.set("1", {
        id: "1",
        name: "bash",
        status: "running",
        input: { command: "git stash; make" },
      });
      const interrupted = type === "turn.interrupted";
      await core._finalize(sessionId, type, { interrupted, assistant: "I'll test it." });
      // The order of the paragraphs matters, because they are instructions: first the way out of
      // the open rebase with the file set aside for it, then the stash, which refers to what
      // stands above, then what was pushed, and last the file in conflict.
      const told =
        /^I'll test it\.\n\n.+git rebase --abort.+\n\n.+plan\.md.+\n\n.+fees\.py.+above first.+stash pop --index 1`.+\n\n.+pushed has your own work in own\.txt.+\n\n.+fare\.ts.+conflict/;
      await expect.poll(answers).toEqual([expect.stringMatching(told)]);
    },
  );

  it("leaves no message for a turn that said and did nothing, unless it failed", async () => {
    const { core, sessionId, run, answers, last } = fixture.bench();
    run("a");
    await core._finalize(sessionId, "turn.interrupted");
    // Neither text nor tools: the end is told with no record and no message id, and nothing is
    // stored. A failure of the same kind does get a message, though its content is empty, so that
    // there is a place to show it.
    expect(last()).toMatchObject({ record: null, messageId: "" });
    run("b");
    await core._finalize(sessionId, "turn.failed");
    expect(answers()).toEqual([""]);
  });
});

describe("an answer that needs evidence", () => {
  // Runs a turn whose check stays open until `judge` is called. `answer` does nothing until the
  // judge has been asked, so a call that comes too early is lost, and each new check replaces it.
  // The verdict puts `Checked.` in place of the answer and asks for another look at the document;
  // a test changes single fields through `more`.
  function judged() {
    let answer = (_: AnswerEvidenceResult): void => undefined;
    const evaluateAnswerEvidenceWithJudge = () =>
      new Promise<AnswerEvidenceResult>((resolve) => {
        answer = resolve;
      });
    const bench = fixture.bench({ evidence: { evaluateAnswerEvidenceWithJudge } });
    bench.run("a");
    bench.state.taskContract = contractOf("Fix this code");
    const judgement: AnswerEvidenceResult = {
      assistant: "Checked.",
      assessment: { ok: false, required: true, strongClaim: true, hasEvidence: false, reason: "no_source" },
      triggerVerifyRetry: false,
      triggerDocumentVerifyRetry: true,
      documentDelivery: null,
      evidenceSummary: new EvidenceLedger().summary(),
    };
    return { ...bench, judge: (more = {}) => answer({ ...judgement, ...more }) };
  }

  it("is shown as the check left it, and gone over once more when it asks for that", async () => {
    const { core, state, done, judge, answers, types, rescues, row } = judged();
    const ended = done();
    // While the check runs the turn is neither running nor over, and the row in the ledger is
    // still open.
    expect([state.phase, row("turn_a")?.status]).toEqual(["finalizing", "dispatching"]);
    // An interruption in this phase changes nothing: the answer is there already, and the turn
    // ends as completed with the text that the check returns.
    await core._finalize(state.sessionId, "turn.interrupted");
    judge();
    await ended;
    expect([answers(), row("turn_a")?.status]).toEqual([["Checked."], "completed"]);
    // The unchecked text is shown first, which is why this event precedes the final one.
    expect(types()).toEqual(["assistant.unchecked", "assistant.final", "turn.completed"]);
    expect(rescues).toMatchObject([
      {
        code: "DOCUMENT_DELIVERY_UNVERIFIED",
        supersedesTurnId: "turn_a",
        evidenceReason: "no_source",
        userText: "a",
      },
    ]);
  });

  it("holds up no message that is sent meanwhile, and gets the note of its check later", async () => {
    const { core, sessionId, state, done, judge, answers, rescues, types, last } = judged();
    const ended = done();
    const session = core.services.sessionManager.findById(sessionId);
    if (!session) throw new Error("no session");
    const admitted = { ok: true, duplicate: false, turn: { turnId: "turn_b" } };
    // The queue's own admission is stubbed, as all that matters here is that a message arrives
    // while an answer is being checked.
    Object.assign(core, { _admitQueuedTurn: () => admitted, _emitQueue: () => undefined });
    const options = queueDispatchOptions();
    enqueueMessage(core, session, { id: "q", text: "And then?", files: [], displayFiles: [], options });
    // Resolves although the check is open: the waiting message ends the wait, and the answer is
    // stored as it was written. The verdict later changes that stored answer. Its wish for another
    // attempt is dropped, since the user has gone on.
    await ended;
    expect([answers(), state.phase]).toEqual([["Done."], "idle"]);
    judge();
    await expect.poll(answers).toEqual(["Checked."]);
    expect([types().at(-1), last()]).toEqual(["assistant.checked", { assistant: "Checked." }]);
    expect(rescues).toEqual([]);
  });

  it.each(["waits for its check", "does not"])(
    "that has closed none of what nobody may see gets the model to do so, once, when it %s",
    async (wait) => {
      const { core, state, done, judge, answers } = judged();
      const sendUserMessage = vi.fn(async () => ({ ok: true, turnId: "b", userCommitted: null }) as const);
      Object.assign(core, { sendUserMessage, _modelRecipes: () => ({}) });
      // The second case has a contract under which the end doesn't wait for the check. Both ways
      // have to lead to the same single request.
      if (wait === "does not") state.taskContract = contractOf("Simulate a year of sales");
      const ended = done({ code: 0, output: "I'll report here: 2,100." });
      // Judges again at each try, because in the case without a wait the judge may not have been
      // asked yet and an early call is lost. Calling it once more after the promise is settled has
      // no effect.
      const whenJudged = () => {
        judge({ leavesOpen: true, triggerDocumentVerifyRetry: false });
        return sendUserMessage.mock.calls;
      };
      await expect.poll(whenJudged).toHaveLength(1);
      await ended;
      expect(answers()).toEqual(["Checked."]);
      // The request is a message of the application: `recordUser: false` keeps it out of the
      // user's words, and `sourceTurnId` ties it to the answer that it is about. The model gets
      // the longer `engineText` and not the short visible line. Comparing after the end shows that
      // there was one request and no second.
      expect(sendUserMessage.mock.calls).toMatchObject([
        [state.sessionId, "Close private files", [], { recordUser: false, sourceTurnId: "turn_a" }],
      ]);
      expect(sendUserMessage.mock.calls).toMatchObject([
        [{}, {}, {}, { engineText: expect.stringMatching(/kept from everybody else.*`\.ignore`/) }],
      ]);
    },
  );

  it("holds nobody up when it only says what it will do, and still gets its note", async () => {
    const { state, done, judge, answers, types } = judged();
    state.taskContract = contractOf("Simulate a year of sales");
    const promise = "I'll report here when it has finished.";
    // Comes back with the check still open. The events hold no `assistant.unchecked`, since the
    // answer was final at once, and the verdict replaces it in the transcript later.
    await done({ code: 0, output: promise });
    expect([answers(), types()]).toEqual([[promise], ["assistant.final", "turn.completed"]]);
    judge();
    await expect.poll(answers).toEqual(["Checked."]);
  });

  it.each([
    ["comes later", "", ["Done."]],
    ["is there at the end for a phone, which sees no later one", "command", []],
  ])("gets a note that needs no wait: it %s", async (_, externalCommandId, before) => {
    let note = (): void => undefined;
    const noted = new Promise<void>((resolve) => {
      note = resolve;
    });
    // The first verdict is there immediately and changes nothing; the note comes from this second
    // step, which waits until the test lets it go.
    const checkFurther = vi.fn(async () => {
      await noted;
      return asWritten({ assistant: "With note." } as AnswerRequest);
    });
    const evaluateAnswerEvidenceWithJudge = async (_: string, request: AnswerRequest) => ({
      ...asWritten(request),
      checkFurther,
    });
    const { state, run, done, answers } = fixture.bench({ evidence: { evaluateAnswerEvidenceWithJudge } });
    run("a");
    state.taskContract = contractOf("Fix this code");
    // Has to follow `run`, which sets the admitted turn. The command id marks a message that came
    // from outside of the page, whose sender gets one answer and no later change.
    Object.assign(state, { admittedTurnInput: { ...state.admittedTurnInput, externalCommandId } });
    const ended = done();
    // With a command id the end can't be awaited before the note is there, so the test waits until
    // the further check was asked for. Nothing is stored at that point, whereas without the id
    // `Done.` is.
    await (externalCommandId ? expect.poll(() => checkFurther.mock.calls).toHaveLength(1) : ended);
    expect(answers()).toEqual(before);
    note();
    await expect.poll(answers).toEqual(["With note."]);
  });

  it("waits for no slow model, whose ruling still comes below it", async () => {
    // Fakes just these two timers, so that anything else that is scheduled, such as
    // `setImmediate`, goes on in real time.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const { done, judge, answers } = judged();
    const ended = done();
    const afterHalfMinute = async () => {
      // Each try moves the clock on by 32 seconds, which is more than the wait for a verdict
      // lasts. The answer must then be stored unjudged.
      await vi.advanceTimersByTimeAsync(32_000);
      return answers();
    };
    await expect.poll(afterHalfMinute).toEqual(["Done."]);
    await ended;
    // The clock is real again before the verdict comes, so that what follows doesn't depend on the
    // test moving the time.
    vi.useRealTimers();
    judge();
    await expect.poll(answers).toEqual(["Checked."]);
  });

  it("is checked after the next start when the application ended first", async () => {
    const { core, state, done, judge, answers } = judged();
    const ended = done();
    core.isClosed = true;
    // Closing the application and aborting the check lets the end go through without a verdict.
    state.answerCheck.abort();
    await ended;
    judge();
    // Gives the late verdict a full round of the event loop to do something. Without this the next
    // expectation might just be too early to notice it.
    await new Promise((resolve) => setImmediate(resolve));
    expect(answers()).toEqual(["Done."]);
    core.isClosed = false;
    vi.useFakeTimers();
    const start = async (outcome = {}) => {
      // The order counts: the check begins some time after `resumeCheck`, so the clock has to move
      // before there is a new promise for `judge` to settle. A copy of the state is passed, as
      // after a start it is another object than the one the ended turn used.
      const noted = resumeCheck(core, { ...state });
      await vi.advanceTimersByTimeAsync(3000);
      judge(outcome);
      await noted;
    };
    // Without a network.
    await start({ assistant: "Done.", isUnsettled: true });
    // The first start left the check unsettled, so it is taken up again here, now with a verdict.
    await start();
    expect(answers()).toEqual(["Checked."]);
  });

  it("is checked once more at most when the user has gone on from it", async () => {
    const { core, sessionId, state, done, judge } = judged();
    const ended = done();
    state.answerCheck.abort();
    await ended;
    // A newer message of the user is stored below the unchecked answer, which is what limits the
    // further tries.
    core.transcriptStore.commitUserMessage(sessionId, { text: "And then?", turnId: "turn_b" });
    // Set after the first check, so it counts those of the starts alone. It calls through to the
    // held check. Two starts with an unsettled outcome must lead to one call.
    const check = vi.spyOn(core.services.evidence, "evaluateAnswerEvidenceWithJudge");
    vi.useFakeTimers();
    for (const _start of [1, 2]) {
      const noted = resumeCheck(core, { ...state });
      await vi.advanceTimersByTimeAsync(3000);
      judge({ assistant: "Done.", isUnsettled: true });
      await noted;
    }
    expect(check).toHaveBeenCalledOnce();
  });

  it("is held against all that the user has said, also while the turn ran", async () => {
    const evaluateAnswerEvidenceWithJudge = vi.fn(async (_: string, request: AnswerRequest) =>
      asWritten(request),
    );
    const { core, sessionId, state, run, done } = fixture.bench({
      evidence: { evaluateAnswerEvidenceWithJudge },
    });
    const turnId = run("a");
    state.taskContract = contractOf("Fix this code");
    // The count and the message's `steerSeq` belong together: one message was added to the running
    // turn. The judge must get it below the first text, parted by a blank line, or the figure in
    // it would look invented.
    state.steerCount = 1;
    core.transcriptStore.commitUserMessage(sessionId, {
      text: "1,250 people",
      turnId,
      steer: true,
      steerSeq: 1,
    });
    await done();
    const [, request] = evaluateAnswerEvidenceWithJudge.mock.lastCall ?? [];
    expect(request?.userText).toBe("a\n\n1,250 people");
  });

  it("is not put into a newer turn when the old one was given up meanwhile", async () => {
    const { state, run, done, judge, answers } = judged();
    const ended = done();
    // Gives the turn up while its check is open and starts another on the same state object. The
    // verdict must recognize that the state has moved on: it neither ends `turn_b` nor stores the
    // old answer.
    clearTurnState(state);
    run("b");
    judge();
    await ended;
    expect(state).toMatchObject({ turnId: "turn_b", phase: "running" });
    expect(answers()).toEqual([]);
  });

  it("is not lost to a check that hangs", async () => {
    const { done, answers } = judged();
    vi.useFakeTimers();
    const ended = done();
    // Nobody calls `judge` here, so the end has to come from a time limit that lies within these
    // 119 seconds. The answer is then kept as it was written.
    await vi.advanceTimersByTimeAsync(119_000);
    await ended;
    expect(answers()).toEqual(["Done."]);
  });
});

// The second answer is hidden in one case: the ruling says that it adds nothing and the user has
// sent nothing in between. No ruling (null) keeps it, because an answer that may hold news must
// not vanish on a failed check.
it.each([
  [[true], 0, ["I made it. Which date?", "All is well."]],
  [[false], 0, ["I made it. Which date?"]],
  [null, 0, ["I made it. Which date?", "All is well."]],
  // It may answer these.
  [[false], 1, ["I made it. Which date?", "All is well."]],
])(
  "a look at a finished document adds to its answer what is new, by the ruling %j, with %i added messages",
  async (ruling, steerCount, shown) => {
    const evaluateAnswerEvidenceWithJudge = async (_: string, request: AnswerRequest) => asWritten(request);
    const evidence = { evaluateAnswerEvidenceWithJudge, askYesOrNo: async () => ruling };
    const { core, sessionId, state, run, done, last, types } = fixture.bench({ evidence });
    run("a");
    await done({ code: 0, output: "I made it. Which date?" });
    run("b");
    state.documentDeliveryRecovery = true;
    state.steerCount = steerCount;
    // These options make the second turn a look at the document of `turn_a`, and so an addition to
    // that answer and not one of its own.
    state.lastStartOptions = { sourceTurnId: "turn_a", recovery: { kind: "document_verify_retry" } };
    await done({ code: 0, output: "All is well." });
    const standing = core.transcriptStore
      .getCommittedMessages(sessionId)
      .filter(({ role, meta }) => role === "assistant" && !meta?.superseded);
    expect(standing.map(({ content }) => content)).toEqual(shown);
    // When the addition is hidden, the last standing answer is the first one, which adds to
    // nothing.
    expect(standing.at(-1)?.meta?.addsTo).toBe(shown.length > 1 ? "turn_a" : undefined);
    // The page has been shown the second answer by then. The closing event takes it away by naming
    // `turn_b`, the very turn that has just ended.
    expect(types().at(-1)).toBe(shown.length > 1 ? "turn.completed" : "assistant.supersedes");
    expect(last()).toMatchObject(shown.length > 1 ? { assistant: "All is well." } : { supersedes: "turn_b" });
  },
);

// The first text repeats in another order what the answer said already, so it is hidden. The
// second differs from it in a single figure, 1911 for 1910, and has to be seen.
it.each([
  ["The house has 4 rooms.\n\nIt was built in 1910.", false],
  ["It was built in 1911.", true],
])("a further look at an answer shows %j: %s", async (second, isShown) => {
  const evidence = {
    evaluateAnswerEvidenceWithJudge: async (_: string, given: AnswerRequest) => asWritten(given),
  };
  const { core, sessionId, state, run, done } = fixture.bench({ evidence });
  run("a");
  await done({ code: 0, output: "It was built in 1910. See house.test.\n\nThe house has 4 rooms." });
  run("b");
  state.lastStartOptions = { sourceTurnId: "turn_a", recovery: { kind: "evidence_verify_retry" } };
  await done({ code: 0, output: second });
  const said = core.transcriptStore
    .getCommittedMessages(sessionId)
    .filter(({ role }) => role === "assistant");
  // The earlier answer stands in both cases; the mark is expected on the second one when that
  // isn't shown.
  expect(said.map(({ meta }) => meta?.superseded === true)).toEqual([false, !isShown]);
});

it("an answer stands until a repetition has another, and each one's end is told", async () => {
  const summarized: string[] = [];
  const updateSessionSummaryFromRecord = (_: string, { assistantText }: { assistantText: string }) =>
    void summarized.push(assistantText);
  const context = { updateSessionSummaryFromRecord };
  const { core, sessionId, state, run, done, types } = fixture.bench({ context });
  // The bench needs the real method here, as the replacing itself is what the test is about.
  core._replaceRetriedAnswers = createTurnRecoveryMethods(core)._replaceRetriedAnswers;
  run("a");
  await done({ code: 0, output: "Good." });
  const replacedMessageIds = [core.services.sessionManager.getLastMessage(sessionId)?.id ?? ""];
  // Runs a repetition of the first answer, ends it as told and returns the answers that still
  // stand. The options are set after `run` and before the end, which is when they are read.
  const repeat = async (turn: string, end: () => Promise<void>) => {
    run(turn);
    state.lastStartOptions = { replacedMessageIds };
    await end();
    return core.transcriptStore
      .getCommittedMessages(sessionId)
      .flatMap(({ role, meta, content }) => (role === "assistant" && !meta?.superseded ? [content] : []));
  };
  const stop = () => core._finalize(sessionId, "turn.interrupted", { interrupted: true });
  // A stopped repetition that said nothing still leaves an empty message, unlike other turns of
  // that kind. The answer that it was to replace stays.
  expect(await repeat("b", stop)).toEqual(["Good.", ""]);
  const empty = expect.stringContaining("The model sent an empty answer.");
  const failed = ["Good.", "", empty];
  expect(await repeat("c", () => done({ code: 0, output: "" }))).toEqual(failed);
  expect(types().at(-1)).toBe("turn.failed");
  // Just the answer named in `replacedMessageIds` gives way, and only now that there is a better
  // one. The ends of the stopped and the failed try remain.
  const answered = ["", empty, "Better."];
  expect(await repeat("d", () => done({ code: 0, output: "Better." }))).toEqual(answered);
  expect(types().slice(-2)).toEqual(["turn.completed", "assistant.supersedes"]);
  // Later turns are told of what stands, not of a task that is still open.
  expect(summarized).toEqual(["Good.", "Better."]);
});

it("an answer names those that the user has had replaced by it, and no failure in between", async () => {
  const { core, sessionId, state, run, done } = fixture.bench();
  const { _replaceRetriedAnswers, retryLastMessage } = createTurnRecoveryMethods(core);
  let tries = 0;
  // Puts the running of a bench turn in place of sending, and hands on the ids that the retry
  // wants replaced. The tries are named `b1`, `b2` and `b3`.
  const sendUserMessage: typeof core.sendUserMessage = async (_id, _text, _files, options = {}) => {
    tries += 1;
    const turnId = run(`b${tries}`);
    state.lastStartOptions = { replacedMessageIds: options.replacedMessageIds ?? [] };
    return { ok: true, turnId, userCommitted: null };
  };
  Object.assign(core, { _replaceRetriedAnswers, sendUserMessage });
  run("a");
  await done({ code: 0, output: "First." });
  // From here on no further user message is stored, so the one of `turn_a` stays the message that
  // each retry goes back to.
  vi.spyOn(core.transcriptStore, "commitUserMessage").mockImplementation(() => ({}) as never);
  const { sessionManager } = core.services;
  vi.spyOn(sessionManager.turns, "firstAttemptOf").mockReturnValue("turn_a");
  // The empty output makes the second try fail. It replaces nothing, so `Second.` stands until
  // `Third.` comes.
  for (const output of ["Second.", "", "Third."]) {
    await retryLastMessage(sessionId);
    await done({ code: 0, output });
  }
  const newest = sessionManager.getLastMessage(sessionId);
  // `turn_b2` is not among the earlier turns, as it ended without an answer that could have been
  // replaced.
  expect(newest).toMatchObject({ content: "Third.", meta: { earlierTurns: ["turn_a", "turn_b1"] } });
  const replaced = sessionManager.stores().messages.getSuperseded(sessionId);
  expect(replaced.map(({ content }) => content)).toEqual(expect.arrayContaining(["First.", "Second."]));
});

describe("a runner's report", () => {
  // An interrupted turn keeps its half answer as it is. A stalled one gets the summary below a
  // rule, and a failed one without output begins with the reason.
  it.each([
    ["turn.interrupted", { interruptedByUser: true, output: "Half" }, "Half"],
    ["turn.stalled", { stalled: true, output: "Half" }, "Half\n\n---\n\n"],
    ["turn.failed", { code: 0, output: "" }, "The model sent an empty answer."],
  ] as const)("ends the turn as %s", async (type, payload, text) => {
    const { run, done, types, answers } = fixture.bench();
    run("a");
    await done(payload);
    expect(types().at(-1)).toBe(type);
    expect(answers()[0]?.startsWith(text)).toBe(true);
  });

  it.each([
    ["zh-CN", "模型响应流在中途被截断", "（平台已自动修复重试 1 次", "本轮没有形成完整最终回答"],
    ["en", "The model's answer broke off", "\n\nAutomatic retries", "The work stopped before there was"],
    ["ar", "انقطعت إجابة النموذج", "\n\nلم تنفع إعادة المحاولة", "توقف العمل قبل"],
  ])("tells readers outside of the page of a failure in their language: %s", async (locale, ...told) => {
    const { core, state, run, done, answers } = fixture.bench();
    setLocale(locale);
    // The locale is shared by the process, so it goes back to English whatever the outcome.
    onTestFinished(() => void setLocale("en"));
    core._rescueRetryNotice = createTurnRecoveryMethods(core)._rescueRetryNotice;
    core._rescueRetryCount = () => 1;
    run("a");
    // Plays a retry that broke off as well, so the text has to name the failure, the vain attempt
    // and what was left undone.
    Object.assign(state, {
      wasRescueAttempt: true,
      lastStopReason: "unknown",
      sawRecognizedStopReason: true,
    });
    state.tools.set("call", { id: "call", name: "bash", status: "done", result: "42" });
    await done({ code: 0, output: "I'll now" });
    const places = told.map((words) => answers()[0]?.indexOf(words) ?? -1);
    // The failure has to begin the answer and the other parts have to follow in the order of the
    // table. Parts that are not found give -1 and could still pass as sorted: `[0, -1, 50]` does.
    // The next expectation rules that out.
    expect(places).toEqual([0, ...places.slice(1).toSorted((a, b) => a - b)]);
    expect(places.every((place) => place >= 0)).toBe(true);
  });

  it("of a complete answer doesn't complete a turn whose program still writes files that nobody would tell of", async () => {
    // The job names a file that it writes and is still running, with no one to report on it later.
    // The turn therefore ends as stalled in spite of exit code 0, and the text tells of the
    // program below the answer.
    const job = { jobId: "1", status: "running", phase: "", progress: null, outputFiles: ["film.mp4"] };
    const { run, done, last } = fixture.bench({ processJobs: { findUnreportedWork: () => [job] } });
    run("a");
    await done();
    expect(last()).toMatchObject({ stalled: true, blockingProcessJobs: [{ jobId: "1" }] });
    expect(last().assistant).toMatch(/^Done\.\n\nA program that was started is still running.*\n\n---/);
  });

  it("ends the turn also when it can't be made sense of", async () => {
    const { core, sessionId, state, run, types, followed } = fixture.bench();
    run("a");
    vi.spyOn(core, "_handleDone").mockRejectedValue(new Error("odd"));
    // Returns nothing to wait for, so the rejection has to be dealt with inside. The test sees
    // that by the next dispatch, which must come even so, or the conversation would stay stuck in
    // its running phase.
    core.notifyRunnerDone(sessionId, { code: 0, output: "Done." });
    await expect.poll(() => followed).toEqual(["next"]);
    expect([state.phase, types().at(-1)]).toEqual(["idle", "turn.failed"]);
  });

  it("of a failure names the reason and is told to the service", async () => {
    const reportRuntimeDiagnostic = vi.fn(async () => undefined);
    const { core, sessionId, run, last } = fixture.bench({ support: { reportRuntimeDiagnostic } });
    run("a");
    // The status in the raw text is enough to sort the failure: it is the model's, it may be tried
    // again, and the service is told of it as a warning under the same code.
    await core._handleError(sessionId, "429 Too Many Requests");
    expect(last()).toMatchObject({ errorCode: "RATE_LIMITED", errorCategory: "model", retryable: true });
    expect(reportRuntimeDiagnostic).toHaveBeenCalledWith(
      expect.objectContaining({ normalizedKind: "RATE_LIMITED", severity: "warning" }),
    );
  });
});

describe("an engine session", () => {
  // Sets up two conversations, of which `holder` has the engine session `ses_1`, and a runner for
  // the first one. `isAlive` decides whether the holder is still using that session. `tell` plays
  // an event of the runner by calling the listener that was bound to it.
  function twoConversations(isAlive: boolean) {
    const terminateSession = vi.fn();
    const other = { isAlive: () => isAlive, isBusy: () => true } as TurnRunner;
    const bench = fixture.bench({ runnerPool: { get: () => other, terminateSession } });
    const { sessionManager } = bench.core.services;
    const holder = sessionManager.create("p").id;
    sessionManager.claimAgentResumeId(holder, "ses_1");
    const listeners = new Map<string, (value: never) => void>();
    const runner = {
      sessionId: bench.sessionId,
      bindOrchestrator: vi.fn(),
      on: (event: string, listener: (value: never) => void) => listeners.set(event, listener),
    } as unknown as TurnRunner;
    bench.core.bindRunner(runner);
    // Bound twice on purpose: the second time must not attach the orchestrator again.
    bench.core.bindRunner(runner);
    expect(runner.bindOrchestrator).toHaveBeenCalledOnce();
    const tell = (event: string, value: unknown) => listeners.get(event)?.(value as never);
    return { ...bench, terminateSession, holder, tell };
  }

  it("stays with a conversation that uses it; a turn that claims it ends", async () => {
    const { core, sessionId, run, types, terminateSession, tell, holder } = twoConversations(true);
    run("a");
    tell("agent-resume-id", "ses_1");
    // The engine that is shut down is that of the claiming conversation, whose turn fails. Two
    // conversations writing to one engine session would mix their histories, so the holder keeps
    // its id.
    expect(terminateSession.mock.calls).toEqual([[sessionId]]);
    expect(types()).toEqual(["assistant.final", "turn.failed"]);
    expect(core.services.sessionManager.findById(holder)?.agentResumeId).toBe("ses_1");
  });

  it("moves away from one that doesn't, and is forgotten when the engine gives it up", () => {
    const { core, sessionId, types, terminateSession, tell, holder } = twoConversations(false);
    tell("agent-resume-id", "ses_1");
    expect(types()).toEqual(["session.hydrated", "resume.updated"]);
    // Now it is the holder that is shut down, since it has lost its session to the other
    // conversation.
    expect(terminateSession.mock.calls).toEqual([[holder]]);
    const session = core.services.sessionManager.findById(sessionId);
    expect(session?.agentResumeId).toBe("ses_1");
    tell("engine-session-invalidated", { resetResume: true });
    // `session` was fetched before the event and shows the change, so it is the live object and no
    // copy. Without an id the next turn starts a new engine session.
    expect(session?.agentResumeId).toBeUndefined();
    expect(terminateSession).toHaveBeenLastCalledWith(sessionId);
  });
});

it("marks a steer's message, and the answer that a newer turn replaces", async () => {
  const { core, sessionId, run, done } = fixture.bench();
  const turnId = run("a");
  const store = core.transcriptStore;
  store.commitUserMessage(sessionId, { text: "and", turnId, steer: true, steerSeq: 2 });
  await done();
  expect(store.supersedeAssistantTurn(sessionId, turnId, "turn_b")?.meta).toMatchObject({
    superseded: true,
    supersededByTurnId: "turn_b",
  });
  // The answer is superseded already, so a second call finds nothing to mark. The newer turn
  // recorded by the first call stays.
  expect(store.supersedeAssistantTurn(sessionId, turnId)).toBeNull();
  const [first, steer] = store.getCommittedMessages(sessionId);
  // The first message has no `meta` at all; only the added one carries its mark and number.
  expect([first?.meta, steer?.meta]).toEqual([undefined, { steer: true, steerSeq: 2 }]);
});

it.each([
  ["the rule in words that hold by themselves", ["Comments on pupils have at most 50 characters"], true],
  ["nothing where there is none", [], false],
  ["nothing where the model has not said it", null, false],
])("offers to remember %s", async (_case, rules, isOffered) => {
  // Plays the model that puts a rule into words. Null stands for no reply, an empty list for a
  // reply that there is no rule.
  const wordRules = vi.fn(async () => rules);
  const { run, done, types, last } = fixture.bench({
    context: { promoteMemoryProposalsFromRecord },
    evidence: {
      wordRules,
      askYesOrNo: async () => null,
      evaluateAnswerEvidenceWithJudge: async (_: string, request: AnswerRequest) => asWritten(request),
    },
  });
  run("Ann's comment, please");
  await done();
  const request = "Make it shorter. At most 50 characters from now on";
  run(request);
  await done();
  // Two turns have ended, but the model is asked once: the first request holds nothing that sounds
  // like a rule. Waiting for the result matters for the cases without an offer, which would
  // otherwise pass before anything could happen.
  await expect.poll(() => wordRules.mock.settledResults.length).toBe(1);
  // The model sees the answer before the request, as a wish like this one can be understood only
  // together with what it was about.
  expect(wordRules).toHaveBeenCalledWith(expect.any(String), { request, answerBefore: "Done.", known: "" });
  await expect.poll(() => types().includes("memory.proposal")).toBe(isOffered);
  if (rules?.length) expect(last()).toMatchObject({ proposal: { text: rules[0] } });
  expect(listMemoryProposals("p")).toHaveLength(isOffered ? 1 : 0);
});

it.each([
  ["Layla has panic attacks in the morning", "whose conversation has read nothing of it", true],
  ["what patients say stays in their own file", "whose conversation has read all of it", false],
])(
  "offers to remember that %s, %s, and says whether that tells of a private file: %s",
  async (rule, reading, isTold) => {
    // The file shares words with both rules, so the wording alone doesn't settle whether a rule
    // gives away something of it.
    fixture.write("patients.csv", "Layla Haddad,panic attacks,what other patients say\n");
    fixture.write(".ignore", "# private\npatients.csv\n");
    const { sessionId, run, done, types, last } = fixture.bench({
      context: { promoteMemoryProposalsFromRecord, noteWhetherPrivate },
      evidence: {
        wordRules: async () => [rule],
        // The ruling is fixed by the table. What is tested is that it gets through to the offer,
        // both in the event and in the stored list.
        askYesOrNo: async () => [isTold],
        evaluateAnswerEvidenceWithJudge: async (_: string, request: AnswerRequest) => asWritten(request),
      },
    });
    if (reading.includes("all"))
      await copyForConversation(fixture.folder, path.join(fixture.folder, "patients.csv"), sessionId);
    run(`Remember: ${rule}`);
    await done();
    await expect.poll(() => types().at(-1)).toBe("memory.proposal");
    // When nothing private is told, the mark may be absent or false; it just must not be true.
    const shown = isTold
      ? { text: rule, knowsPrivate: true }
      : expect.not.objectContaining({ knowsPrivate: true });
    expect(last()).toMatchObject({ proposal: shown });
    // It may be asked about only after a restart.
    expect(listMemoryProposals("p")).toMatchObject([shown]);
  },
);
