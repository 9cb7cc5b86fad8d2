/*
 * Checks which character a conversation speaks with, against a real database and through both the
 * repository and the turn snapshot. The user's binding is the base; a preview, a character asked
 * for by one turn or a scheduled task can take its place for a while, and a new choice by the user
 * ends a preview or a task's turn to speak. Writes carry the binding version they expect, so the
 * order of calls within a test decides the numbers it compares. The last tests cover copying a
 * binding to another conversation and the notices made from its events.
 */
import { describe, expect, it } from "vitest";
import { buildTaskPrompt } from "../../../shared/conversation/index.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import {
  type AdmissionInput,
  BindingRows,
  BlobStore,
  currentConversationSnapshot,
  emptyPreview,
  fallbackSnapshot,
  MessageStore,
  SessionPreviewRows,
  TurnInputStore,
} from "../../store/index.ts";
import { testConversation } from "../testing/conversation.ts";
import { bindingProjections, normalizeConversationConfig } from "./index.ts";

/**
 * The scope is the same for all, so two of these collide whatever their ids are.
 */
const book = (worldBookRevisionId: string) => ({ scope: "chat", worldBookRevisionId });
/**
 * Matches the thrown error by its code and the given properties, and leaves its message open.
 */
const failsWith = (code: string, more = {}) => expect.objectContaining({ code, ...more });

it.each<[string, unknown]>([
  ["an unknown key", { mode: "native" }],
  ["two books for one scope", { books: [book("a"), book("b")] }],
  ["five books", { books: Array(5).fill(book("a")) }],
  ["an id of 513 bytes", { personaRevisionId: "x".repeat(513) }],
  ["a control character in the scene's id", { characterRevisionId: "r", sceneId: "a\n" }],
])("a configuration with %s is refused", (_, config) => {
  // With a string, toThrow searches the error's message, so the code has to stand in the message
  // itself.
  expect(() => normalizeConversationConfig(config)).toThrow("conversation_config_invalid");
});

describe("a binding", () => {
  it("keeps the card alone, and raises its version with every write", () => {
    const { repository, at, create, snapshot } = testConversation();
    const { bindings } = repository;
    const ada = create("Ada");
    expect(snapshot()).toBeNull();
    // Stored first to show two things: this write does not raise the version, as 0 is still
    // accepted below, and the next configuration removes the book.
    bindings.setBookBindings(at, [{ ...book("old"), mergeStrategy: "odd" }]);
    const pins = { characterRevisionId: ada, greetingIndex: 2, sceneId: "inn" };
    // The persona and the books are there to be dropped. Two books of one scope, which the
    // normalizing above refuses, cause no error here.
    const next = { ...pins, personaRevisionId: "me", books: [book("a"), book("a")] };
    bindings.setConversationConfig(at, { expectedBindingVersion: 0, next, compatibilityProfile: "own" });
    const kept = { ...pins, bindingVersion: 1, personaRevisionId: null, compatibilityProfile: "own" };
    expect(bindings.getConversationConfig(at)).toMatchObject({ ...kept, books: [] });
    expect(snapshot()).toMatchObject({ ...kept, schemaVersion: 2, worldBookBindings: [] });
    expect(bindings.getBookBindings(at)).toEqual([]);

    // Names neither profile nor scene. The profile "own" stays, while the scene "inn" is reset to
    // null.
    bindings.setBinding(at, 1, { mode: "character", characterRevisionId: ada });
    expect(snapshot()).toMatchObject({ bindingVersion: 2, compatibilityProfile: "own", sceneId: null });
    // Two events exist by now. A limit of -3 still yields one, and it is the older, so events are
    // read from the oldest on. toMatchObject also compares the length of the array.
    expect(bindings.getBindingEvents(at, { limit: -3 })).toMatchObject([
      { bindingVersion: 1, previousBinding: { bindingVersion: 0, mode: "native", updatedAt: null } },
    ]);
  });

  it("is left as it was by a write that is stale, too large or another owner's", () => {
    const { repository, at, create, bind, snapshot } = testConversation();
    const { bindings } = repository;
    const current = bind(create("Ada"));
    const choose = (version: number, characterRevisionId: string, compatibilityProfile = "") =>
      bindings.setBinding(at, version, { mode: "character", characterRevisionId, compatibilityProfile });
    const bob = { ...at, ownerScope: "bob" };
    // Only this call has a stale version. The next two pass the current 1, so that they are
    // refused for the card or the size and not for the version. The conflict carries the current
    // binding, from which the caller can go on.
    expect(() => choose(0, create("Bo"))).toThrow(failsWith("CHARACTER_BINDING_CONFLICT", { current }));
    expect(() => choose(1, create("Bo", {}, "bob"))).toThrow(failsWith("CHARACTER_REVISION_NOT_FOUND"));
    expect(() => choose(1, create("Bo"), "x".repeat(65_536))).toThrow(
      failsWith("CHARACTER_BINDING_TOO_LARGE"),
    );
    expect(() => bindings.setBinding(bob, 0, { mode: "native" })).toThrow(
      failsWith("CHARACTER_BINDING_OWNER_MISMATCH"),
    );
    expect([bindings.getBinding(at), bindings.getBindingEvents(at).length]).toEqual([current, 1]);
    // Reading as another owner throws nothing: it gives version 0 and the fallback snapshot, not
    // Ann's character.
    expect([bindings.getBinding(bob).bindingVersion, snapshot("bob")]).toEqual([0, fallbackSnapshot()]);
  });

  // The second value is an SQL expression that goes into the UPDATE as it stands, hence the quotes
  // within quotes.
  it.each([
    ["cannot be read", "'{'"],
    ["names another version", "json_set(binding_json, '$.bindingVersion', 7)"],
    ["names an unsound scene", "json_set(binding_json, '$.sceneId', char(10))"],
  ])("whose envelope %s gives no turn a character, until the user chooses again", (_, json) => {
    const { db, repository, at, create, bind, snapshot } = testConversation();
    const shown = () => repository.bindings.getSpeakingBinding(at);
    const ada = create("Ada");
    bind(ada);
    db.run(`UPDATE character_session_bindings SET binding_json = ${json}`);
    // toBe compares identity, so fallbackSnapshot must return the same object on every call.
    expect(snapshot()).toBe(fallbackSnapshot());
    // Mode and version are still known although the envelope is unusable; only the revision is
    // withheld.
    expect(shown()).toMatchObject({ mode: "character", characterRevisionId: null, bindingVersion: 1 });
    // The broken envelope must not block this write, or the user could never get out of that
    // state.
    bind(ada);
    expect([snapshot()?.characterRevisionId, shown().characterRevisionId]).toEqual([ada, ada]);
  });

  it("gives way to a preview, and the preview to the user's next choice", () => {
    const { db, repository, at, create, bind, snapshot } = testConversation();
    const [ada, revisionId] = [create("Ada"), create("Draft")];
    const entityId = repository.characters.rows.head("ann", revisionId)?.entity_id ?? "";
    const preview = (character: { entityId: string; revisionId: string }) =>
      new SessionPreviewRows(db).write(at, { ...emptyPreview(3), character });
    preview({ entityId, revisionId });
    // Nothing has been bound yet, but the snapshot of a preview has binding version 1 all the
    // same.
    expect(snapshot()).toMatchObject({
      characterRevisionId: revisionId,
      bindingVersion: 1,
      previewVersion: 3,
    });
    bind(ada);
    expect(snapshot()).toMatchObject({ characterRevisionId: ada, previewVersion: 0 });
    // The revision exists but belongs to a different entity than the preview names, so the preview
    // is passed over and Ada stays.
    preview({ entityId: "another", revisionId });
    expect(snapshot()?.characterRevisionId).toBe(ada);
    preview({ entityId, revisionId });
    // Choosing nobody ends the preview too, and does not bring back Ada, who was bound before it.
    bind(null);
    expect(snapshot()).toBe(fallbackSnapshot());
  });

  it("gives way for one turn to a character that the turn asks for, in its newest revision, also to an archived one", () => {
    const { db, repository, at, create, revise, bind } = testConversation();
    const [toni, bianca] = [create("Toni"), create("Bianca")];
    const revised = revise(bianca, { name: "Bianca II" });
    const id = repository.characters.rows.head("ann", bianca)?.entity_id ?? "";
    // The last argument is the entity, not a revision, which is why the newest revision can be
    // found from it.
    const asked = () => currentConversationSnapshot(db, at.sessionId, at.ownerScope, id)?.characterRevisionId;
    expect(asked()).toBe(revised);
    bind(toni);
    expect(asked()).toBe(revised);
    // The conversation keeps its revision until the user takes the newer one.
    bind(bianca);
    expect(asked()).toBe(bianca);
    // Binds somebody else again, as otherwise the answer would come from Bianca's own binding and
    // prove nothing about archived ones.
    bind(toni);
    db.run("UPDATE character_entities SET archived_at = 1 WHERE id = ?", id);
    expect(asked()).toBe(revised);
  });

  it("gives way to a scheduled task's character for the reply that it wants, and for its request when that is made again", () => {
    const { db, repository, at, create, bind } = testConversation();
    const [toni, bianca] = [create("Toni"), create("Bianca")];
    const ofTask = repository.characters.rows.head("ann", bianca)?.entity_id;
    const ledger = new TurnInputStore(db, { currentSnapshot: currentConversationSnapshot });
    const messages = new MessageStore(db, new BlobStore(folderForTest()));
    // Plays one whole turn: admits the input, appends the assistant's message, and returns the
    // character that the turn was given. Without wantsReply the message has no such key at all,
    // which is not the same as false. A turn id that begins with "broken" gets a failed message.
    const answer = (turnId: string, wantsReply?: boolean, more: Partial<AdmissionInput> = {}) => {
      const { metadata } = ledger.admitTurnInput(at.sessionId, { turnId, ...more }, at);
      const meta = wantsReply === undefined ? {} : { wantsReply };
      const content = more.userText ?? "So!";
      const failed = turnId.startsWith("broken") || undefined;
      messages.append(at.sessionId, { role: "assistant", turnId, content, meta, ...(failed && { failed }) });
      return metadata.characterWorlds?.characterRevisionId ?? null;
    };
    const shown = () => repository.bindings.getSpeakingBinding(at).characterRevisionId;
    const byTask = { characterId: ofTask };
    // Where the user has never chosen anybody and has ended a trial, has chosen somebody, and nobody again.
    new SessionPreviewRows(db).write(at, emptyPreview(2));
    // Undefined leaves the binding untouched and null chooses nobody; both expect null as the
    // user's own character. The round is part of the turn ids to keep the turns of one session
    // apart.
    for (const [round, chosen] of [undefined, toni, null].entries()) {
      if (chosen !== undefined) bind(chosen);
      const own = chosen ?? null;
      expect([answer(`lesson ${round}`, true, byTask), shown()]).toEqual([bianca, bianca]);
      // Meanwhile another task has had nothing to tell.
      answer(`price ${round}`, undefined, { characterId: "", userText: "–" });
      // The elements are evaluated in order. "reply" still goes to Bianca because the lesson
      // wanted an answer, and "thanks" because "reply" wanted one. "thanks" wants none, so by the
      // time shown() runs the user's own choice is back.
      expect([answer(`reply ${round}`, true), answer(`thanks ${round}`, false), shown()]).toEqual([
        ...[bianca, bianca],
        own,
      ]);
      // The task's turn to speak is over, yet repeating "thanks" must give the character that
      // "thanks" had, not the present one.
      expect(answer(`again ${round}`, false, { repeatedTurnId: `thanks ${round}` })).toBe(bianca);
      expect(answer(`letter ${round}`)).toBe(own);

      // Before the model has said whether it wants a reply.
      const reminder = buildTaskPrompt({ title: "Pill", prompt: "Take the pill", reminds: true });
      // A reminder without a wantsReply leaves the user's choice in place, whereas the riddle
      // below, equally undecided but with an ordinary text, hands over to Bianca.
      answer(`pill ${round}`, undefined, { ...byTask, userText: reminder });
      expect(shown()).toBe(own);
      // A failed message hands nothing over, though it differs from the riddle in nothing else.
      answer(`broken ${round}`, undefined, byTask);
      expect(shown()).toBe(own);
      answer(`riddle ${round}`, undefined, byTask);
      expect(shown()).toBe(bianca);
    }
    bind(toni);
    // "riddle 2" was Bianca's and still open. The choice made after it wins, even when that very
    // turn is repeated.
    expect([shown(), answer("other", undefined, { repeatedTurnId: "riddle 2" })]).toEqual([toni, toni]);
  });

  it("goes with a conversation that continues this one, and is changed there alone", () => {
    const { db, repository, at, create, bind, snapshot } = testConversation();
    const [ada, bo] = [create("Ada"), create("Bo")];
    bind(ada);
    // The second binding brings the version to 2, so the write to the fork below succeeds only if
    // the version was copied along.
    bind(bo);
    const fork = { ...at, sessionId: "fork" };
    new BindingRows(db).copy(at, fork.sessionId);
    expect(currentConversationSnapshot(db, fork.sessionId, at.ownerScope)).toEqual(snapshot());
    repository.bindings.setBinding(fork, 2, { mode: "character", characterRevisionId: ada });
    // The fork begins with no events of its own: versions 1 and 2 stay with the first
    // conversation, and only its own change is listed.
    expect(repository.bindings.getBindingEvents(fork)).toMatchObject([{ bindingVersion: 3 }]);
    expect(snapshot()?.characterRevisionId).toBe(bo);
  });

  it("tells of each change of speaker and of a newer revision", () => {
    const { repository, at, create, revise, bind } = testConversation();
    const shown = bindingProjections(repository.characters.rows);
    const ada = create("Ada");
    const outdated = bind(ada);
    const currentRevisionId = revise(ada, { name: "Ada II" });
    expect(shown.resolveBindingUpdates("ann", outdated)).toEqual({ character: { currentRevisionId } });
    expect(shown.resolveBindingUpdates("ann", bind(currentRevisionId))).toBeNull();
    bind(create("Bo"));
    bind(null);
    const notices = shown.projectBindingSwitchNotices("ann", repository.bindings.getBindingEvents(at));
    // Version 2 is missing because it only moved Ada to her newer revision, which is no change of
    // speaker. The first notice says "Ada" and not "Ada II", so the name comes from the revision
    // bound at that time. For nobody the name is empty, which leaves the space at the end.
    expect(
      notices.map((notice) => `${notice.bindingVersion} ${notice.mode} ${notice.characterName}`),
    ).toEqual(["1 character Ada", "3 character Bo", "4 native "]);
  });
});
