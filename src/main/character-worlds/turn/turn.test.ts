/*
 * Runs whole turns through `CharacterWorldsRuntime` on a test conversation and checks the text,
 * the reasons and the snapshot that come back. A test usually creates a card, binds it and calls
 * `start`; where memory or timers matter it then calls `advanceOnCompleted`, since starting a turn
 * stores neither. Some tests write rows directly or make a read fail, to reach states that the
 * helpers do not offer.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { fieldsOf, recordsOf } from "../../../shared/values/index.ts";
import type { TurnBinding } from "../../store/index.ts";
import type { CharacterWorldsPolicyDecision } from "../limits/index.ts";
import { testConversation } from "../testing/conversation.ts";
import { type CharacterTurnRequest, CharacterWorldsRuntime } from "./index.ts";

/**
 * Gives each test its own conversation and runtime. The default policy lets characters in; pass
 * another to test a refusal.
 */
function setUp(policy: CharacterWorldsPolicyDecision = { enabled: true, compatibilityProfile: "any" }) {
  const conversation = testConversation();
  const runtime = new CharacterWorldsRuntime(
    conversation.repository,
    () => policy,
    () => "en",
  );
  // `more` is spread last, so a test can replace any default, even the owner. The default snapshot
  // is taken anew on each call and so follows the latest `bind`.
  const start = (more: Partial<CharacterTurnRequest> = {}) =>
    runtime.compileTurnContext({
      ...conversation.at,
      ...{ turnId: "t", snapshot: conversation.admitted(), rawText: "Hi", engineText: "Hi" },
      ...more,
    });
  return { ...conversation, start };
}

/**
 * Finds one block's fields in the JSON that closes the compiled text. Parsing runs from the first
 * `{"` to the end, so text after the JSON, or no text at all, makes the test fail with a parse
 * error.
 */
function blockOf(text = "", wanted = ""): unknown {
  const { blocks } = fieldsOf(JSON.parse(text.slice(text.indexOf('{"'))));
  return recordsOf(blocks).find(({ type }) => type === wanted)?.fields;
}

it("speaks in character in plain talk with one of the user's own, and not in a task or in an official role", () => {
  const { repository, at, create, bind, start } = setUp();
  const profileOf = (taskContract: CharacterTurnRequest["taskContract"]) =>
    start({ taskContract }).context?.expressionProfile;
  bind(create("Innkeeper"));
  expect(profileOf(null)).toBe("immersive");
  // A contract that is there but not active counts as plain talk, just like null.
  expect(profileOf({ active: false, taskType: "general" })).toBe("immersive");
  expect(profileOf({ active: true, taskType: "bug_investigation" })).toBe("task_preserving");
  // The same inactive contract that gave "immersive" above gives "balanced" once the card's source
  // is official, so the source makes the difference.
  const official = { kind: "official", format: "tovix", container: "json" };
  const card = { ownerScope: at.ownerScope, canonical: { name: "Accountant" }, source: official };
  bind(repository.characters.create(card).revision.id);
  expect(profileOf({ active: false, taskType: "general" })).toBe("balanced");
});

it("tells a card the hour and how long the user was away", () => {
  // Months count from 0, so 4 is May. The time is local, and its 45 minutes are there to show that
  // the card is told the full hour only.
  vi.useFakeTimers({ now: new Date(2026, 4, 3, 17, 45) });
  onTestFinished(() => void vi.useRealTimers());
  const { db, at, create, bind, start } = setUp();
  bind(create("Ada", { description: "{{isodate}} {{isotime}}, away {{idle_duration}}" }));
  expect(start().context?.text).toContain("2026-05-03 17:00:00, away 0s");
  // Puts the user's last message 5.5 hours back. The expected "5h" shows that the duration is cut
  // down and not rounded up to 6.
  db.run(
    "INSERT INTO messages (session_id, seq, id, role, created_at) VALUES (?, 1, 'm', 'user', ?)",
    at.sessionId,
    Date.now() - 5.5 * 3_600_000,
  );
  expect(start().context?.text).toContain("17:00:00, away 5h");
});

it("names the user in the card's language, and remembers completed turns alone", () => {
  const { create, bind, start } = setUp();
  // One card, two languages: the English description must get "User" and the Chinese scenario
  // "用户", although the runtime was given "en".
  bind(create("Ada", { description: "{{char}} helps {{user}}.", scenario: "{{user}}在码头等船。" }));
  start({ turnId: "t1" }).advanceOnCompleted?.("It rains.");
  // Started but never completed, so it must leave no trace in the memory that the third turn sees.
  start({ turnId: "t2" });
  const text = start({ turnId: "t3" }).context?.text;
  expect(text).toContain("Ada helps User.");
  expect(text).toContain("用户在码头等船。");
  expect(text).toContain('"memory":"- [scene_fact] It rains."');
  // The user has asked for another answer.
  const again = start({ turnId: "t4", isReplaced: (turnId) => turnId === "t1" });
  // Once the first turn counts as replaced, its line goes from the memory, although it was
  // completed and stored.
  expect(again.context?.text).not.toContain("It rains");
});

it("tells what the user has changed on the card since, and which answers are older than that", () => {
  const { create, revise, bind, start } = setUp();
  const lena = create("Lena", { description: "A single room is 70 €.", personality: "Warm" });
  bind(lena);
  const first = start({ turnId: "t1" });
  // Nothing has been revised yet, so the block must be absent.
  expect(first.context?.text).not.toContain("newer_version");
  first.advanceOnCompleted?.("That would be 70 €.");

  // Makes a new revision while the conversation stays bound to the old one. The second turn
  // therefore still holds the 70 € text and gets the change beside it.
  const next = revise(lena, { name: "Lena", description: "A single room is 80 €.", scenario: "Spring" });
  const behind = start({ turnId: "t2" }).context;
  expect(behind?.text).toMatch(/has changed this character's card.*A single room is 70 €/s);
  // Only fields that differ are listed. The name is the same and stays out; the personality was
  // dropped in the revision and shows as an empty string.
  const changed = { description: "A single room is 80 €.", personality: "", scenario: "Spring" };
  expect(blockOf(behind?.text, "newer_version")).toEqual(changed);
  // The role still names the bound revision, not the newer one that the text mentions.
  expect(behind?.activationContract?.conversationRole.revisionId).toBe(lena);

  // Binding the new revision ends the notice. From here on, the memory has to mark which answers
  // came before the change.
  bind(next);
  const moved = start({ turnId: "t3" });
  expect(moved.context?.text).not.toContain("newer_version");
  moved.advanceOnCompleted?.("It is 80 €.");
  // The first answer was given under the old card and the second under the new one, so the
  // dividing line stands between them.
  expect(blockOf(start({ turnId: "t4" }).context?.text, "scene_memory")).toEqual({
    memory: [
      "- [scene_fact] That would be 70 €.",
      "(The card has changed since the lines above. Where they differ, it holds as it stands now.)",
      "- [scene_fact] It is 80 €.",
    ].join("\n"),
  });
});

it("gives the start of a huge card with macros and CR LF, and unpacks it once for its owner alone", () => {
  const { repository, create, bind, start } = setUp();
  // One paragraph is 370 characters long, counting the four of its line breaks, so 2500 of them
  // make a description of 925,000.
  const paragraph = `{{char}} tells of storms. ${"The sea is grey. ".repeat(20)}\r\n\r\n`;
  bind(create("Ada", { description: paragraph.repeat(2500) }));
  // Counts the reads of the stored revision. Two turns with one read between them mean that the
  // second used what the first had unpacked.
  const unpacked = vi.spyOn(repository.characters.rows, "revision");
  for (const turnId of ["t1", "t2"])
    expect(start({ turnId }).context?.text).toContain("Ada tells of storms.");
  expect(unpacked).toHaveBeenCalledOnce();
  // Comes after the card has been unpacked for its owner. Another owner must still get the answer
  // for a revision that does not exist.
  expect(start({ ownerScope: "bob" }).policyReason).toBe("revision_missing");
});

it("says why a turn has no character, and then remembers nothing for it", () => {
  const off = setUp({ enabled: false, reason: "kill_switch" });
  off.bind(off.create("Ada"));
  // Compares the whole result, so it also shows that no `advanceOnCompleted` is handed out and the
  // caller has nothing to store with.
  expect(off.start()).toEqual({ context: null, policyReason: "kill_switch" });

  const { repository, create, bind, start } = setUp();
  bind(create("Ada"));
  expect(start({ ownerScope: null })).toEqual({ context: null, policyReason: "identity_missing" });
  expect(start({ ownerScope: "bob" })).toEqual({ context: null, policyReason: "revision_missing" });
  // A failing read must come back as a reason and not as an exception out of `start`.
  vi.spyOn(repository.characters.rows, "revision").mockImplementation(() => {
    throw new Error("disk I/O error");
  });
  expect(start()).toEqual({ context: null, policyReason: "activation_invalid" });
});

it("keeps the scene when the character moves on, and picks the speaker from the user's own words", () => {
  const { db, repository, at, create, revise, bind, start } = setUp();
  const [ada, cy, bo] = [create("Ada"), create("Cy"), create("Bo", { description: "Rows the boat." })];
  repository.scenes.createScene(at, { participantCharacterRevisionIds: [ada, cy, bo] });
  // Binds a revision that is not among the scene's participants, which still list the first one.
  // The scene must hold all the same.
  bind(revise(ada, { name: "Ada", description: "Older now." }));
  // The engine text names Cy first, while the user's own words name Bo alone. Picking Bo proves
  // which of the two was read.
  const { context, runtimeSnapshot } = start({
    rawText: "And you, Bo?",
    engineText: "Cy said so. And you, Bo?",
  });
  expect(runtimeSnapshot?.plannerDecision).toEqual({ speakers: [bo], strategy: "natural" });
  // The snapshot carries names but no card text, so Bo's description must not turn up in it.
  expect(JSON.stringify(runtimeSnapshot)).not.toContain("Rows the boat");
  expect(context?.text).toContain('"participants":"- Cy\\n- Bo: Rows the boat."');

  // Breaks the JSON of the stored scene. The turn must then go on with the fields of the card
  // alone.
  db.run("UPDATE group_scenes SET scene_state = '{'");
  expect(start().context?.activatedFields).toEqual(["name", "description"]);
});

it("tells where a card's own book stands, uses it only for a turn admitted in the first form, and moves its timers at the end", () => {
  const { repository, at, create, bind, admitted, start } = setUp();
  const hint = "This character's world book isn't shown here.";
  const entries = [{ content: "The lamp never goes out.", activation: { constant: true } }];
  const { ownerScope } = at;
  const bookId = repository.worldBooks.create({ ownerScope, canonical: { name: "Lore", entries } }).revision
    .id;
  const canonical = { name: "Ada", description: "Keeps the light." };
  const card = { ownerScope, canonical, characterBookRevisionId: bookId };
  const characterRevisionId = repository.characters.create(card).revision.id;
  const withEmptyBook = repository.worldBooks.create({
    ownerScope,
    canonical: { name: "Empty", entries: [] },
  });
  const plain = { ...card, characterBookRevisionId: withEmptyBook.revision.id };
  // Neither a card without a book nor one whose book has no entries may bring up the hint.
  for (const id of [create("Bo"), repository.characters.create(plain).revision.id]) {
    bind(id);
    expect(start().context?.text).not.toContain(hint);
  }
  bind(characterRevisionId);
  const { text = "" } = start().context ?? {};
  // The default snapshot does not use the card's own book, so its entry stays out and the hint
  // with the card's revision id stands in for it.
  expect(text).not.toContain("lamp");
  expect(text.slice(text.indexOf(hint))).toContain(`revisionId "${characterRevisionId}"`);

  // Written by hand, because only a snapshot with `schemaVersion` 1 takes the book from the card.
  const snapshot: TurnBinding = {
    ...{
      schemaVersion: 1,
      mode: "character",
      bindingVersion: admitted().bindingVersion,
      snapshotStatus: "ready",
    },
    ...{ characterRevisionId, personaRevisionId: null, compatibilityProfile: "tovix-character-worlds-v1" },
  };
  const stored = () => repository.worldBookCheckpoints.read({ ...at, worldBookRevisionId: bookId });
  // Both turns start before either is completed, so both hold 0 as the expected version.
  const [first, rival] = [start({ snapshot, turnId: "t1" }), start({ snapshot, turnId: "t2" })];
  // The entry is active already, yet starting has stored no checkpoint.
  expect([first.context?.text.includes("lamp"), stored()]).toEqual([true, null]);
  expect(first.context?.text).not.toContain(hint);
  first.advanceOnCompleted?.("");
  // The first turn has moved the version to 1, so this write, which still expects 0, must not
  // replace it.
  rival.advanceOnCompleted?.("");
  expect(stored()).toMatchObject({ turnId: "t1", version: 1 });
});
