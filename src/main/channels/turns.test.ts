/*
 * Exercises the send, steer and retry channels from the page's side, with mocked turns and a real
 * character draft library beside them. Each test opens its own context on the shared bench, asks
 * through a channel, and then checks both the answer and what the turns were given. The cases
 * centre on what is refused before a turn starts, which options accompany a message, and when an
 * adjustment handle or a retry is used up or allowed.
 */
import { expect, test, vi } from "vitest";
import { assistantMembers as members, type SendOptions, type SentFile } from "../../shared/channels/index.ts";
import { draftLibrary } from "../character-worlds/testing/drafts.ts";
import type { TurnInput } from "../store/index.ts";
import { ConversationBench } from "./conversations-fixture.ts";
import { registerSendChannels, type ScheduleDrafts } from "./turns.ts";

const bench = new ConversationBench();
const DRAFT_TOOL = ["tovix_character_draft"];

/**
 * Builds the context with a refresh that fails by default, so characters stay off in a test that
 * switches them off unless it replaces the mock.
 */
function open() {
  const opened = bench.open();
  // The library reads this object through a function, so a test can flip enabled after
  // registration and the next message sees it.
  const rollout = { enabled: true };
  const library = draftLibrary(() => rollout);
  const refreshRemoteConfigForSend = vi.fn(async () => ({ ok: false, error: "TIMEOUT" }) as const);
  const engine = { ...opened.context.engine, refreshRemoteConfigForSend };
  const scheduleDrafts: ScheduleDrafts = {
    // Stands in for the word check: a test decides whether a message looks like a schedule by
    // starting it with "Remind me".
    looksLikeScheduledTaskIntent: (text) => text.startsWith("Remind me"),
    parseDraftSmart: async () => ({ ok: false, error: "EMPTY" }),
  };
  registerSendChannels({ ...opened.context, ...library, engine, scheduleDrafts });
  const session = opened.sessions.create("p");
  // Options are the fourth argument of sendUserMessage, after session id, text and files. Before
  // the first call this is undefined.
  const lastOptions = () => (opened.turns.sendUserMessage.mock.lastCall as unknown[] | undefined)?.[3];
  const say = (text: string, options: SendOptions = {}) =>
    bench.ask(members.sendMessage, text, undefined, session.id, undefined, options);
  return { ...opened, ...library, session, rollout, refreshRemoteConfigForSend, say, lastOptions };
}

const send = (sessionId: string) =>
  bench.ask(members.sendMessage, "Remind me every day", undefined, sessionId);

test("a message goes to the turn of its conversation, and the answer names both", async () => {
  const { session, turns } = open();
  expect(await send(session.id)).toMatchObject({
    ok: true,
    turnId: "t",
    sessionId: session.id,
    projectId: "p",
  });
  expect(turns.sendUserMessage).toHaveBeenCalledOnce();
  // An empty id and an unknown one have different codes, and neither reaches the turns.
  expect(await send("")).toEqual({ ok: false, error: "SESSION_ID_REQUIRED" });
  expect(await send("unknown")).toEqual({ ok: false, error: "NO_SESSION" });
});

test("only a character that the user chose to make must be saved, also as a steer or with a time in its text", async () => {
  const { session, say, lastOptions } = open();
  const chosen: SendOptions = { characterAuthoringKind: "character" };
  const steer = (text: string, options: SendOptions = {}) =>
    bench.ask(members.steerMessage, text, undefined, session.id, undefined, options);
  // The words ask for a character, but no kind was chosen, so the message stays a steer.
  await steer("Design a character named Eve");
  expect(lastOptions()).toMatchObject({ mode: "steer" });
  await steer("A sailor", chosen);
  expect(lastOptions()).toMatchObject({ requiredSuccessfulTools: DRAFT_TOOL });
  // A required tool makes the handler leave the mode out, which gives the message a turn of its
  // own.
  expect(lastOptions()).not.toHaveProperty("mode");
  // The stub would take this opening for a schedule; the chosen character is considered first and
  // keeps mayAskForSchedule false.
  await say("Remind me every morning at 8, as she would", chosen);
  expect(lastOptions()).toMatchObject({ requiredSuccessfulTools: DRAFT_TOOL, mayAskForSchedule: false });
  // Both texts speak of a character without meaning one to be saved. With no kind chosen, the
  // words alone must not add a required tool.
  for (const text of ["Make a character that moves with the arrow keys", "创建一个角色，可以查看所有订单"]) {
    await say(text);
    expect(lastOptions(), text).toMatchObject({ engineText: null, requiredSuccessfulTools: [] });
  }
});

test("the engine gets the user's own words, and beside them only what they chose", async () => {
  const { say, lastOptions } = open();

  await say("See https://a.test", { characterAuthoringKind: "character" });
  // The s flag lets the dot cross line breaks. The closing $ holds the user's text, unaltered, to
  // the very end, after the instructions and a blank line.
  expect(lastOptions()).toMatchObject({
    engineText: expect.stringMatching(/action=create.*WORKFLOW\]\n\nSee https:\/\/a\.test$/s),
  });
  await say("Study the prices at https://a.test");
  expect(lastOptions()).toMatchObject({ engineText: null });
  // A kind other than the offered one is refused by name of the feature, and is not sent as an
  // ordinary message.
  expect(await say("A sailor", { characterAuthoringKind: "persona" })).toMatchObject({
    error: "FEATURE_DISABLED",
  });
});

test("while characters are off, chosen authoring is refused, unless a refresh switches them on", async () => {
  const { say, rollout, turns, lastOptions, refreshRemoteConfigForSend: refresh } = open();
  rollout.enabled = false;
  expect(await say("A sailor", { characterAuthoringKind: "character" })).toMatchObject({
    error: "CHARACTER_WORLDS_UNAVAILABLE",
    reason: "remote_disabled",
    refreshError: "TIMEOUT",
  });
  expect(turns.sendUserMessage).not.toHaveBeenCalled();
  // This refresh reports a failure and yet switches the rollout on. The message must go out, which
  // shows that the state after the refresh counts and not the refresh's own answer.
  refresh.mockImplementation(async () => {
    rollout.enabled = true;
    return { ok: false, error: "TIMEOUT" };
  });
  await say("A sailor", { characterAuthoringKind: "character" });
  expect(lastOptions()).toMatchObject({ requiredSuccessfulTools: DRAFT_TOOL });
});

test("in plan mode, where nothing is saved, chosen authoring is refused unpaid", async () => {
  const { say, session, sessions, turns } = open();
  sessions.setPermissionMode(session.id, "plan");
  // The mode is stored on the session, so the request itself says nothing of it and the routing
  // has to look there.
  expect(await say("A sailor", { characterAuthoringKind: "character" })).toMatchObject({
    error: "CHARACTER_AUTHORING_IN_PLAN_MODE",
  });
  expect(turns.sendUserMessage).not.toHaveBeenCalled();
});

test("an adjustment's handle outlives refusals, is spent by the admission, and a retry revises again", async () => {
  const { say, session, sessions, turns, rollout, lastOptions, characterDrafts, draftInTurn } = open();
  // The handle is issued for a receipt of an earlier draft, and the same handle is used for all
  // the sends below.
  const { receiptId, at } = draftInTurn(session.id);
  const adjust = {
    characterWorldsAdjustmentHandle: characterDrafts.actions.issue(at, receiptId, "authoring"),
  };
  rollout.enabled = false;
  // First refusal: the routing stops the message, so the turns are not called.
  expect(await say("Warmer", adjust)).toMatchObject({ ok: false });
  rollout.enabled = true;
  // Second refusal: the turns answer with neither a turnId nor outcomeUnknown, so no turn came of
  // it and the handle is kept.
  turns.sendUserMessage.mockResolvedValueOnce({ ok: false, error: "NO_API_KEY" });
  expect(await say("Warmer", adjust)).toMatchObject({ ok: false });

  // Admitted at last. The engine text names the receipt, which proves the handle still worked
  // after two refusals.
  await say("Warmer", adjust);
  expect(lastOptions()).toMatchObject({
    engineText: expect.stringContaining(`targetReceiptId=${receiptId}.`),
  });
  // The same handle is now spent, so the message goes out as plain words with no engine text.
  await say("Warmer", adjust);
  expect(lastOptions()).toMatchObject({ engineText: null });

  // A retry needs a stored question with an answer after it, or it is refused before the authoring
  // is considered.
  sessions.pushMessageTo(session.id, "user", "Warmer");
  sessions.pushMessageTo(session.id, "assistant", "Not saved");
  turns.isLastRequestAuthoring.mockReturnValue(true);
  await bench.ask(members.retryLastMessage, session.id);
  // Exactly one argument: the authoring request is repeated without freshly routed options, since
  // its handle can no longer supply them.
  expect(turns.retryLastMessage.mock.calls).toEqual([[session.id]]);
});

test("only a message that may ask for a schedule is marked for the question", async () => {
  const { say, lastOptions } = open();
  await say("Remind me every day");
  expect(lastOptions()).toMatchObject({ mayAskForSchedule: true });
  await say("Write the weekly report");
  expect(lastOptions()).toMatchObject({ mayAskForSchedule: false });
});

test("a message is sent only while its files are there, as a copy or where they came from", async () => {
  const { session, turns } = open();
  const send = (file: Partial<SentFile>) => {
    // Nothing is written at this path, so by default the copy is missing.
    const sent = {
      id: "f",
      name: "gone.txt",
      path: bench.path("copy.txt"),
      type: "txt",
      size: 1,
      isImage: false,
    };
    return bench.ask(members.sendMessage, "Read this", [{ ...sent, ...file }], session.id);
  };
  expect(await send({})).toMatchObject({ error: "FILES_UNAVAILABLE", params: { detail: "gone.txt" } });
  expect(turns.sendUserMessage).not.toHaveBeenCalled();
  // The copy is still missing, but the source path exists, and one of the two is enough. The
  // folder serves here because only existence is tested.
  expect(await send({ sourcePath: bench.folder })).toMatchObject({ ok: true });
});

test("only an answered message whose files are still there is repeated", async () => {
  const { session, sessions, turns } = open();
  const retry = () => bench.ask(members.retryLastMessage, session.id);
  expect(await retry()).toEqual({ ok: false, error: "NO_USER_MESSAGE" });
  const files = [
    { name: "here", path: bench.folder },
    { name: "gone.txt", path: bench.path("gone.txt") },
  ];
  sessions.pushMessageTo(session.id, "user", "Read these", files);
  // One file is already gone, but the missing answer is found first, so that is the refusal given.
  expect(await retry()).toEqual({ ok: false, error: "NOTHING_TO_RETRY" });
  sessions.pushMessageTo(session.id, "assistant", "Done");
  // Only the missing file is named; "here" points to the bench's folder, which exists.
  const detail = "Attachments no longer available: gone.txt";
  expect(await retry()).toEqual({
    ok: false,
    error: "FILES_UNAVAILABLE",
    params: { detail: "gone.txt" },
    detail,
  });
  bench.write("gone.txt", "back");
  expect(await retry()).toMatchObject({ ok: true });
  // Once in all: the three refusals before it did not reach the turns.
  expect(turns.retryLastMessage).toHaveBeenCalledOnce();
  // A turn that was stopped before its first word has stored no answer.
  const turnId = "stopped";
  const admission = { turnId, delivery: "direct", userText: "Go on" } as const;
  // Records the turn as admitted but not finished, and keeps the scope and status that the claim
  // below has to match.
  const { ownerScope, status } = sessions.turns.admitTurnInput(session.id, admission) as TurnInput;
  sessions.pushMessageTo(session.id, "user", "Go on", null, { turnId });
  // The last message is the user's and its turn has no terminal type yet, so it still counts as
  // unanswered.
  expect(await retry()).toEqual({ ok: false, error: "NOTHING_TO_RETRY" });
  const claim = { ownerScope: `${ownerScope}`, sessionId: session.id, turnId, fromStatuses: [status] };
  // Ending the turn stores no assistant message. The retry below is allowed on the strength of the
  // terminal type alone.
  expect(sessions.turns.markTurnInputTerminal(claim, "turn.interrupted")).toMatchObject({ ok: true });
  expect(await retry()).toMatchObject({ ok: true });
});
