/*
 * Runs the channels for editing characters and for trying out drafts against a real character
 * library in a test folder, with the scheduler's tasks, the model and the turns replaced by small
 * fakes. `setUp` collects the handlers in a map, and its helpers call them by channel name as the
 * page would. Many requests carry a version or a base revision that must match the present one, so
 * the order of the calls within a test matters: each success moves the number that the next call
 * has to name.
 */
import { describe, expect, it } from "vitest";
import type { ListedTask } from "../../shared/channels/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";
import { openCharacterWorlds } from "../character-worlds/index.ts";
import { draftLibrary, OWNER } from "../character-worlds/testing/drafts.ts";
import { testFolder } from "../character-worlds/testing/library.ts";
import { findOutdatedTasks, type ReplacedText } from "../schedules/index.ts";
import { registerCharacterAuthoringChannels } from "./character-authoring.ts";
import { registerCharacterExperienceChannels } from "./character-experience.ts";

const refusal = (error: string) => ({ ok: false, error });

function setUp() {
  // One object that is changed in place. `readRollout` returns it at each call, so a test that
  // sets `enabled` to false is noticed by the library and the drafts that are already open.
  const rollout = { enabled: true };
  const readRollout = () => rollout;
  const drafts = draftLibrary(readRollout);
  const folders = { homeFolder: testFolder()(), scriptsDir: "" };
  const area = openCharacterWorlds({
    ...drafts,
    ...folders,
    resolveOwnerScope: () => OWNER,
    readRollout,
    getLocale: () => "en",
  });
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  /** What the scheduler has, and what the model answers about it. */
  const tasks: object[] = [];
  // An empty `answer` makes the model fail with HTTP_401. `asked` gathers each question together
  // with the session it was asked for.
  const model = { answer: "", asked: [] as unknown[] };
  const context = {
    // The real search for outdated tasks runs here; only its list of tasks and its model are
    // replaced.
    findOutdatedTasks: (sessionId: string, replaced: ReplacedText) =>
      findOutdatedTasks(
        {
          now: Date.now,
          listTasks: () => tasks as unknown as ListedTask[],
          async askModel({ user }) {
            model.asked.push({ sessionId, ...fieldsOf(JSON.parse(user)) });
            return model.answer ? { ok: true, texts: [model.answer] } : { ok: false, error: "HTTP_401" };
          },
        },
        replaced,
      ),
    shell: { channels: { handle: handlers.set.bind(handlers) } },
    characterWorlds: async () => area,
    characterDrafts: drafts.characterDrafts,
    sessions: {
      turns: {
        hasNeverHadCharacter: () => false,
        resolveTurnOwnerScope: () => ({ ok: true, error: null, ownerScope: OWNER }) as const,
      },
    },
  };
  // Both sets of channels go into one map, so a test can move from a receipt to the library
  // without a second setup.
  registerCharacterAuthoringChannels(context);
  registerCharacterExperienceChannels(context);
  const ask = async (channel: string, payload: object) => fieldsOf(await handlers.get(channel)?.(payload));
  const inSession = (name: string, payload = {}) =>
    ask(`character-worlds:${name}`, { sessionId: "s", ...payload });
  /** With a fresh token, as a click on the receipt's card. */
  const act = async (name: string, action: string, { receiptId }: { receiptId: string }, payload = {}) => {
    // `name` is the channel and `action` the kind of token. They are given separately so that a
    // test can present a token of the wrong kind.
    const { actions } = await inSession("receipt-actions", { receiptId });
    return inSession(name, { receiptId, actionToken: fieldsOf(actions)[action], ...payload });
  };
  // Read straight from the repository, so a check does not depend on what a channel says about the
  // binding.
  const bound = () =>
    area.repository.bindings.getBinding({ ownerScope: OWNER, sessionId: "s" }).characterRevisionId;
  return { ...drafts, rollout, tasks, model, ask, inSession, act, bound, area };
}

describe("the editor", () => {
  it("edits a card larger than a new one may be, takes no source from the page, and refuses a stale save", async () => {
    const { ask, save } = setUp();
    const { entityId: characterId, revisionId: expectedBaseRevisionId } = save();
    // Used for two fields, so the card has about 1.8 million characters: too many for `create`,
    // accepted by `update-revision`.
    const long = "x".repeat(900_000);
    const canonical = { name: "Eve", description: long, scenario: long };
    expect(await ask("character:create", { canonical })).toEqual(refusal("INVALID_INPUT"));
    // The page claims an official source. The history below shows "edited", so the claim had no
    // effect.
    const edit = { characterId, expectedBaseRevisionId, canonical, source: { kind: "official" } };
    expect(await ask("character:update-revision", edit)).toMatchObject({ ok: true });
    // The same request again: its base was revision 1, but the first save has made revision 2 the
    // latest.
    expect(await ask("character:update-revision", edit)).toEqual(refusal("CHARACTER_REVISION_CONFLICT"));
    expect((await ask("character:history", { characterId })).revisions).toMatchObject([
      { revisionNumber: 2, sourceKind: "edited", parentRevisionId: expectedBaseRevisionId },
      { revisionNumber: 1, sourceKind: "agent_draft", createdAt: expect.stringMatching(/Z$/) },
    ]);
    expect((await ask("character:history", { characterId, limit: 1 })).revisions).toHaveLength(1);
    // A number sent as a string is refused, not converted.
    expect(await ask("character:history", { characterId, limit: "10" })).toEqual(refusal("INVALID_INPUT"));
  });

  it("only reads while the feature is off, and never writes a persona or a book", async () => {
    const { ask, save, rollout } = setUp();
    const { entityId: characterId, revisionId } = save();
    // Switched off after the save, so that there is a character left to read.
    rollout.enabled = false;
    expect(await ask("character:archive", { characterId })).toEqual(refusal("CHARACTER_WORLDS_UNAVAILABLE"));
    expect(await ask("character:get-revision", { revisionId })).toMatchObject({
      revision: { displayName: "Eve" },
    });
    // The id exists, but as a character's revision, so the persona channel does not find it.
    expect(await ask("persona:get-revision", { revisionId })).toEqual(refusal("PERSONA_REVISION_NOT_FOUND"));
    expect(await ask("world-book:create", { canonical: {} })).toEqual(refusal("FEATURE_DISABLED"));
  });
});

it("names what still has the old text after a change: conversations, and the tasks in which the model finds it", async () => {
  const { ask, save, tasks, model, area } = setUp();
  // Two lines, of which the edit changes the first. The model is later asked about "Pony lesson:
  // 320" alone, without the line that stayed the same.
  const description = "Pony lesson: 320\nShe is friendly.";
  const { entityId: characterId, revisionId } = save({ canonical: { name: "Desk", description } });
  const speaks = { mode: "character", characterRevisionId: revisionId } as const;
  // Bound to the old revision before the edit, which is why "fees" is the conversation named as
  // behind.
  area.repository.bindings.setBinding({ sessionId: "fees", ownerScope: OWNER }, 0, speaks);
  const edited = await ask("character:update-revision", {
    ...{ characterId, expectedBaseRevisionId: revisionId },
    canonical: { name: "Desk", description: description.replace("320", "340") },
  });
  const change = { revisionId: fieldsOf(edited.revision).id, sessionId: "s" };
  expect(await ask("character:conversations-behind", change)).toEqual({ ok: true, sessionIds: ["fees"] });

  const outdated = () => ask("character:outdated-tasks", change);
  // Without tasks there is nothing to compare, so the answer is an empty list and the model is not
  // asked.
  expect([await outdated(), model.asked]).toEqual([{ ok: true, tasks: [] }, []]);
  const task = (id: string, prompt: string, fields = {}) =>
    tasks.push({
      ...{ id, title: id, prompt, sessionId: "s", hasConversation: true },
      ...{ schedule: { type: "daily", hour: 9, minute: 0 }, ...fields },
    });
  // This task and the next contain the old words but are left out: one has no conversation, the
  // other was to run once at a time that has passed. The two after them contain 320 and remain as
  // candidates.
  task("gone", "Pony 320", { hasConversation: false });
  task("past", "Pony 320", { schedule: { type: "once", at: "2020-01-01T09:00:00Z" } });
  task("post", "Write that pony lessons cost 320");
  task("room", "Clean room 320");
  // The model's answer is still empty, so its call fails. That must be told apart from an empty
  // list, which would mean that no task is outdated.
  expect(await outdated()).toEqual(refusal("NOT_CHECKED"));
  // A quotation that the task does not have was made up.
  const found = [
    { task: 1, words: "pony lessons cost 320" },
    { task: 2, words: "lesson 320" },
    { task: 9, words: "320" },
  ];
  // The model is first asked about the change alone. When it says that no fact was replaced, the
  // search ends there, and no task's title has been sent, as the check for "room" shows.
  model.answer = JSON.stringify({ replacesFact: false });
  expect(await outdated()).toEqual({ ok: true, tasks: [] });
  expect(JSON.stringify(model.asked)).not.toContain("room");
  // One text serves as the answer to both questions. Tasks are numbered from 1 in the order sent:
  // the words for task 1 stand in the prompt of "post", "lesson 320" is not in "Clean room 320",
  // and there is no task 9. One entry remains of three.
  model.answer = JSON.stringify({ replacesFact: true, outdated: found });
  const words = "pony lessons cost 320";
  expect(await outdated()).toEqual({
    ok: true,
    tasks: [{ taskId: "post", sessionId: "s", title: "post", words }],
  });
  expect(model.asked.at(-1)).toMatchObject({
    ...{ sessionId: "s", replaced: "Pony lesson: 320", by: "Pony lesson: 340" },
    tasks: [{ title: "post" }, { title: "room" }],
  });
});

describe("a draft's receipt", () => {
  it("works only in its own conversation, and with a token for that action", async () => {
    const { inSession, act, draftInTurn } = setUp();
    const eve = draftInTurn("s");
    const { receiptId } = draftInTurn("other");
    // `inSession` sends the session "s", so a receipt from "other" is not found, and leaving the
    // receipt out gets the same answer.
    expect(await inSession("receipt-actions", { receiptId })).toEqual(refusal("CHARACTER_RECEIPT_NOT_FOUND"));
    expect(await inSession("receipt-actions")).toEqual(refusal("CHARACTER_RECEIPT_NOT_FOUND"));
    // A token for "view" is real but does not open `adjust-target`. The next call shows the same
    // kind of token accepted by `receipt-view`.
    expect(await act("adjust-target", "view", eve)).toEqual(refusal("CHARACTER_ACTION_FORBIDDEN"));
    expect(await act("receipt-view", "view", eve)).toMatchObject({
      entityId: eve.entityId,
      revisionId: eve.revisionId,
    });
  });

  it("activates the previewed character and no other, together with the end of the preview or not at all", async () => {
    const { inSession, act, draftInTurn, bound } = setUp();
    const [eve, bob] = [draftInTurn("s"), draftInTurn("s", { name: "Bob" })];
    const start = () => act("preview-start", "preview", eve, { expectedPreviewVersion: 0 });
    expect(await start()).toEqual({ ok: true, previewVersion: 1 });
    // The first start moved the preview from version 0 to 1, so a second one that still expects 0
    // conflicts.
    expect(await start()).toEqual(refusal("CHARACTER_PREVIEW_CONFLICT"));

    const versions = { expectedPreviewVersion: 1, expectedBindingVersion: 0 };
    // Bob's receipt and token are valid, but the preview running is Eve's.
    expect(await act("preview-activate", "activate", bob, versions)).toEqual(
      refusal("CHARACTER_PREVIEW_NOT_FOUND"),
    );
    // The binding is still at version 0, so expecting 5 fails although the preview's version is
    // right.
    expect(
      await act("preview-activate", "activate", eve, { ...versions, expectedBindingVersion: 5 }),
    ).toMatchObject({
      error: "CHARACTER_BINDING_CONFLICT",
    });
    // The failed attempt has changed neither side: the preview is still at version 1 and nothing
    // is bound.
    const preview = fieldsOf((await inSession("preview-get")).preview);
    expect([preview.previewVersion, preview.character, bound()]).toEqual([1, true, null]);

    // The preview's answer brings along what its activation needs, so no token is fetched from the
    // receipt here.
    const used = await inSession("preview-activate", { ...fieldsOf(preview.activation), ...versions });
    // Both versions move in one call, the preview from 1 to 2 and the binding from 0 to 1.
    expect([used, bound()]).toEqual([{ ok: true, previewVersion: 2, bindingVersion: 1 }, eve.revisionId]);
    expect((await inSession("preview-get")).preview).toMatchObject({ character: false, activation: null });
  });

  it("gives way to a choice in the library", async () => {
    const { inSession, act, draftInTurn, save, bound } = setUp();
    // A preview is running at first, so that the choice below has something to end.
    await act("preview-start", "preview", draftInTurn("s"), { expectedPreviewVersion: 0 });
    const { revisionId } = save({ canonical: { name: "Bob" } });
    const choose = (more: object) =>
      inSession("library-activate", { kind: "character", revisionId, expectedBindingVersion: 0, ...more });
    expect(await choose({ kind: "persona" })).toEqual(refusal("FEATURE_DISABLED"));
    expect(await choose({ revisionId: "unknown" })).toEqual(refusal("CHARACTER_REVISION_NOT_FOUND"));
    // Still expects version 0 and succeeds, so the two refusals before it did not move the
    // binding.
    expect(await choose({})).toMatchObject({ binding: { characterRevisionId: revisionId } });
    expect((await inSession("preview-get")).preview).toMatchObject({ character: false });
    // The removal counts as a change as well and has to name version 1, which the choice produced.
    await choose({ action: "remove", expectedBindingVersion: 1 });
    expect(bound()).toBeNull();
  });
});
