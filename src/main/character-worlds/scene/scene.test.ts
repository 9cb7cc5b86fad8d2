/*
 * Exercises scenes, the choice of a speaker, fact extraction and scene memory against the
 * repository that `testConversation` sets up. The speaker table feeds a stored scene with
 * overridden settings into `pickSpeaker`, so the strategy in each result shows which branch
 * decided. The memory tests write through `appendTurnMemory` or `rememberAnswer` and read back
 * what is still active, mostly as plain texts. Order matters within a test, since later steps
 * build on rows that earlier ones left behind.
 */
import { describe, expect, it } from "vitest";
import type { GroupScene } from "../../../shared/channels/index.ts";
import { MessageStore, OlderMemory } from "../../store/index.ts";
import { MIGRATIONS } from "../../store/schema/migrations.ts";
import { testConversation } from "../testing/conversation.ts";
import { extractSceneFacts } from "./fact-extraction.ts";
import { pickSemanticSpeaker, pickSpeaker } from "./speaker-pick.ts";

describe("a scene", () => {
  it("can be filled once, and keeps its participants and its speaker from then on", () => {
    const { repository, at, create } = testConversation();
    const [ada, bo] = [create("Ada"), create("Bo")];
    const save = (ids?: string[], activeSpeakerRevisionId: string | null = null) =>
      repository.scenes.upsertScene(at, {
        ...(ids && { participantCharacterRevisionIds: ids }),
        activeSpeakerRevisionId,
      });
    save();
    // The refused save must leave the scene unfilled, or the valid list on the next line would
    // meet `scene_participants_immutable` instead.
    expect(() => save([ada, create("Cy", {}, "bob")])).toThrow("scene_participant_invalid");
    // Blank and repeated ids are dropped rather than refused: four entries become two
    // participants, in the order of first appearance.
    save([ada, "", ada, bo], bo);
    expect(() => save([bo, ada])).toThrow("scene_participants_immutable");
    expect(() => save(undefined, create("Cy"))).toThrow("scene_active_speaker_invalid");
    // Passes a null speaker and no participants over a filled scene; the expectation below shows
    // that neither clears what is stored.
    save();
    expect(repository.scenes.getShownScene(at)).toMatchObject({
      participants: [{ name: "Ada" }, { name: "Bo" }],
      activeSpeakerRevisionId: bo,
      replyStrategy: "manual",
    });
    expect(repository.scenes.getScene({ ...at, ownerScope: "bob" })).toBeNull();
  });

  it("of an earlier version, whose table lacks columns, is read after the upgrade", () => {
    const { db, repository, at } = testConversation();
    const scene = repository.scenes.createScene(at, {});
    // Puts the table back into its state at version 25, so that the migration list, cut after its
    // 26th entry, has the column to add again.
    db.exec("ALTER TABLE group_scenes DROP COLUMN scenario_override; PRAGMA user_version = 25");
    db.migrate(MIGRATIONS.slice(0, 26));
    expect(repository.scenes.getScene(at)).toEqual(scene);
  });

  it("keeps other answers to a turn, unless they had side effects", () => {
    const { repository, at } = testConversation();
    const variant = { turnId: "t", variantId: "v", text: "" };
    const kept = repository.scenes.createResponseVariant(at, variant);
    // The variant id is the same as before, so the error code matters: it shows that the side
    // effect was the ground for refusal, not the repeat.
    expect(() => repository.scenes.createResponseVariant(at, { ...variant, sideEffecting: true })).toThrow(
      "variant_side_effecting",
    );
    expect(repository.scenes.getResponseVariants(at, "t")).toEqual([kept]);
  });

  // Row one skips "An", because a letter follows it in "ann", and finds "Ann (2)" whatever its
  // case. In row two the underscore after the bracket spoils that match. In row three b is named
  // but is already the active speaker, so the pick falls through to chance.
  it.each<[string, Partial<GroupScene>, string]>([
    ["Hello ann (2)!", {}, "b natural"],
    ["Ann (2)_x and Anna", {}, "c natural_probability"],
    ["Ann (2)'s turn", { activeSpeakerRevisionId: "b" }, "c natural_probability"],
    ["Ann (2)", { mutedCharacterRevisionIds: ["b", "c"] }, "a natural_fallback"],
    ["", { mutedCharacterRevisionIds: ["a", "b", "c"] }, "null empty"],
    ["", { replyStrategy: "pooled", lastSpeakerRevisionIds: ["a"] }, "b pooled"],
    ["", { replyStrategy: "manual" }, "a manual_fallback"],
  ])("picks its speaker for %j with %j", (latestCanonicalText, settings, expected) => {
    const { repository, at } = testConversation();
    // "gone" has no roster entry and is filtered out first, which makes "a" the fallback and
    // leaves nobody once a, b and c are muted.
    const participantCharacterRevisionIds = ["gone", "a", "b", "c"];
    const scene = { ...repository.scenes.createScene(at, {}), participantCharacterRevisionIds, ...settings };
    // The drawn fraction lies from 0 up to but not including 1, so talkativeness 0 or -1 cannot
    // win and 1 cannot lose. That keeps the rows free of luck without a seed. The empty name of c
    // makes its id the word to look for.
    const roster = [
      { id: "a", name: "An", talkativeness: 0 },
      { id: "b", name: "Ann (2)", talkativeness: -1 },
      { id: "c", name: "", talkativeness: 1 },
    ];
    const { characterRevisionId, strategy } = pickSpeaker({ scene, roster, latestCanonicalText });
    expect(`${characterRevisionId} ${strategy}`).toBe(expected);
  });
});

it("takes from a model only eligible speakers and whole facts", async () => {
  expect(await pickSemanticSpeaker(["a", "b"], async () => ["x", "b"])).toBe("b");
  const fact = { kind: "scene_fact", text: "Rain" };
  expect(await extractSceneFacts("It rains.", async () => [null, { kind: 1, text: "" }, fact])).toEqual([
    fact,
  ]);
});

describe("scene memory", () => {
  function setUp() {
    const conversation = testConversation();
    const { sceneMemory } = conversation.repository;
    const scope = { ...conversation.at, characterRevisionId: "ada" };
    // The default kind comes before the spread, so an item can override it, as the unsound "order"
    // does.
    const append = (turnId: string, ...items: object[]) =>
      sceneMemory.appendTurnMemory(scope, {
        turnId,
        finalized: true,
        items: items.map((item) => ({ kind: "scene_fact", ...item })),
      });
    const texts = () => sceneMemory.listMemory(scope).map(({ text }) => text);
    return { ...conversation, sceneMemory, scope, append, texts };
  }

  it("skips repeats and unsound items, and brings a corrected item back with a rewind", () => {
    const { sceneMemory, scope, append, texts } = setUp();
    // One item for each rule: an unknown kind, sources that leave out the turn itself, and a text
    // one byte over the limit of 4096.
    const unsound = [
      { text: "x", kind: "order" },
      { text: "x", sourceTurnIds: ["t0"] },
      { text: "x".repeat(4097) },
    ];
    // Case and runs of spaces are levelled before hashing, so both rain texts share a hash. Only
    // the repeat counts as deduped; unsound items are gone before that count is taken.
    const { items, deduped } = append("t1", { text: "It rains" }, { text: " it  RAINS" }, ...unsound);
    expect([texts(), deduped]).toEqual([["It rains"], 1]);
    append("t2", { text: "It snows", supersedesId: items[0]?.id });
    expect(texts()).toEqual(["It snows"]);
    // The array is evaluated from left to right, so `texts()` reads after the rewind. The
    // checkpoint of t1 holds just the rain item; the snow item is invalidated, and with it the
    // correction that hid the rain.
    expect([sceneMemory.rewindTo(scope, "t1").invalidated, texts()]).toEqual([1, ["It rains"]]);
  });

  it("stays with a character that the user changes, and with no other", () => {
    const { at, create, revise, sceneMemory } = setUp();
    const ada = create("Ada");
    sceneMemory.rememberAnswer({ ...at, characterRevisionId: ada }, "t1", "I promise");
    sceneMemory.rememberAnswer({ ...at, characterRevisionId: create("Bo") }, "t2", "I don't");
    // Revising yields a new revision id, yet the promise stored under the old one is found through
    // it.
    const characterRevisionId = revise(ada, { name: "Ada", description: "Older now." });
    expect(sceneMemory.listMemory({ ...at, characterRevisionId })).toMatchObject([{ text: "I promise" }]);
  });

  it("holds the newest answers when not all of them fit", () => {
    const { sceneMemory, scope, texts } = setUp();
    for (let turn = 0; turn < 10; turn++)
      sceneMemory.rememberAnswer(scope, `t${turn}`, `${turn}`.repeat(600));
    // Each answer is cut to 512 characters and costs 528 bytes with its "- [scene_fact] " prefix
    // and line break. Seven cost 3696 of the 4096 bytes and an eighth would not fit, so turns 3 to
    // 9 remain, listed oldest first.
    expect(texts()).toEqual([..."3456789"].map((digit) => digit.repeat(512)));
  });

  it("goes with the turns that are rewound or retried, for every character, and with the conversation", () => {
    const { db, blobs, repository, at, sceneMemory, scope } = setUp();
    const messages = new MessageStore(db, blobs);
    for (const [turnId, characterRevisionId] of Object.entries({
      t1: "ada",
      t2: "ada",
      t3: "bo",
      t4: "ada",
    })) {
      messages.append("s", { role: "assistant", content: turnId, turnId });
      sceneMemory.rememberAnswer({ ...scope, characterRevisionId }, turnId, turnId);
    }
    // Reads across characters, unlike `texts()`, so that the loss of bo's t3 shows as well.
    const remembered = () => sceneMemory.listValid(at, 9).map(({ text }) => text);
    messages.removeLast("s", "assistant");
    expect(remembered()).toEqual(["t1", "t2", "t3"]);
    messages.deleteFromTurn("s", "t2");
    expect(remembered()).toEqual(["t1"]);

    repository.scenes.createScene(at, {});
    messages.deleteConversation("s");
    // Queries the table itself, since an item that was merely invalidated would also be missing
    // from `listValid`.
    expect([db.all("SELECT * FROM character_scene_memory"), repository.scenes.getScene(at)]).toEqual([
      [],
      null,
    ]);
    messages.close();
  });

  it("of early versions stays apart", () => {
    const { db, scope, texts } = setUp();
    const older = new OlderMemory(db);
    const first = older.recordTurnOutcome(scope, { outcome: "completed", text: "It rains" });
    // A failed outcome leaves nothing behind, and the snow supersedes the rain, so one text stays
    // active in the older store while the newer one sees none of it.
    older.recordTurnOutcome(scope, { outcome: "failed", text: "It hails" });
    older.appendMemory(scope, { kind: "scene_fact", text: "It snows", supersedesId: first?.id ?? null });
    expect([older.activeMemory(scope).map(({ text }) => text), texts()]).toEqual([["It snows"], []]);
  });
});
