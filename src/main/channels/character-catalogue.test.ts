/*
 * Drives the catalogue's channels through their handlers, on top of a real character area with
 * test stores, and checks the answers a page would get. The owner, the rollout and the locale sit
 * in one mutable record that the callbacks read at each call. A test can therefore switch user,
 * language or feature between two requests without building the area again. Each test calls setUp
 * for its own record and handlers.
 */
import { expect, test } from "vitest";
import { assistantMembers } from "../../shared/channels/index.ts";
import { fieldsOf, recordsOf } from "../../shared/values/index.ts";
import { openCharacterWorlds } from "../character-worlds/index.ts";
import { testFolder, testStores } from "../character-worlds/testing/library.ts";
import { registerCharacterCatalogueChannels } from "./character-catalogue.ts";

const officialId = "tovix-researcher";
const refusal = (error: string) => ({ ok: false, error });

function setUp() {
  // The cast widens the type, so that a test can later take the owner away with null.
  const world = { owner: "ann" as string | null, enabled: true, locale: "zh-CN" };
  const area = openCharacterWorlds({
    stores: testStores(),
    scriptsDir: "",
    homeFolder: testFolder()(),
    resolveOwnerScope: () => world.owner,
    readRollout: () => ({ enabled: world.enabled }),
    // Fixed on purpose of contrast with the channels' getLocale below: the Chinese names expected
    // later can only follow from world.locale.
    getLocale: () => "en",
  });
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  // Map.set takes a channel and a handler just as handle does; it must be bound, because it needs
  // the map as its receiver.
  registerCharacterCatalogueChannels({
    shell: { channels: { handle: handlers.set.bind(handlers) } },
    characterWorlds: async () => area,
    getLocale: () => world.locale,
    hasService: false,
  });
  const ask = async (channel: string, payload?: unknown) => fieldsOf(await handlers.get(channel)?.(payload));
  const install = async (id = officialId) => {
    // The id is renamed to match the repository's entityId. A refused installation would give the
    // text "undefined" here, not a missing value.
    const { characterId, revisionId, ...rest } = await ask("character:install-official", { officialId: id });
    return { entityId: String(characterId), revisionId: String(revisionId), ...rest };
  };
  const row = async (id = officialId) =>
    recordsOf((await ask("character:list-official")).characters).find((listed) => listed.id === id);
  return { world, characters: area.repository.characters, ask, install, row };
}

test("an installation is made once, and follows the language within one character", async () => {
  const { world, characters, install, row } = setUp();
  // With hasService false this character is still listed, but marked.
  expect(await row("tovix-cn-legal-counsel")).toMatchObject({ unavailable: "LEGAL_KB_NEEDS_SERVICE" });
  expect(await row()).not.toHaveProperty("unavailable");
  expect(await row()).toMatchObject({
    installedCharacterId: null,
    installedVersion: 0,
    updateAvailable: false,
  });
  // Both requests start before either has finished; equal answers show that the second did not
  // make another character.
  const [first, second] = await Promise.all([install(), install()]);
  expect(first).toMatchObject({ ok: true, displayName: "Tovix · 研究员", official: true, version: 2 });
  expect(second).toEqual(first);

  world.locale = "en";
  expect(await row()).toMatchObject({ installedLocale: "zh-CN", updateAvailable: true });
  const english = await install();
  expect(english).toMatchObject({ entityId: first.entityId, displayName: "Tovix · Researcher" });
  expect(await row()).toMatchObject({ currentRevisionId: english.revisionId, updateAvailable: false });
  world.locale = "zh-CN";
  // The whole answer is compared, revision id included, so going back to Chinese must lead to the
  // first revision and not to a third.
  expect(await install()).toEqual(first);
  expect(characters.list("ann")).toHaveLength(1);

  world.locale = "ar";
  await install("tovix-tutor");
  // The locale that was asked for is what gets recorded; otherwise the row would offer the same
  // update again after each installation.
  expect(await row("tovix-tutor")).toMatchObject({ installedLocale: "ar", updateAvailable: false });
  // Installations belong to an owner: Bob does not see Ann's.
  world.owner = "bob";
  expect(await row()).toMatchObject({ installedCharacterId: null });
});

test("a copy without a version is updated; an edited or archived one is the user's and stays", async () => {
  const { characters, install, row } = setUp();
  // No version is given in this source, which is why the row below reports 0 and offers an update.
  const source = { kind: "official", officialId, officialLocale: "zh-CN" };
  const { entity } = characters.create({ ownerScope: "ann", canonical: { name: "Old" }, source });
  expect(await row()).toMatchObject({ installedVersion: 0, updateAvailable: true });
  const { entityId, revisionId: baseRevisionId } = await install();
  expect(entityId).toBe(entity.id);

  // This revision is made without a source, and from then on the row no longer counts the
  // character as installed.
  characters.createRevision({ ownerScope: "ann", entityId, baseRevisionId, canonical: { name: "Mine" } });
  expect(await row()).toMatchObject({ installedCharacterId: null });
  // Installing again must leave the edited character alone, as its name shows on the next line.
  const again = await install();
  expect(characters.get("ann", entityId)?.displayName).toBe("Mine");
  characters.archive("ann", again.entityId);
  expect(await row()).toMatchObject({ installedCharacterId: null });
});

test("each refusal has its code", async () => {
  const { world, ask } = setUp();
  // Gives the codes in the order list, get, install, with "ok" where the answer holds no error.
  const errors = (id: unknown) =>
    Promise.all(
      ["list", "get", "install"].map(
        async (verb) => (await ask(`character:${verb}-official`, { officialId: id })).error ?? "ok",
      ),
    );
  // Reading trims the id, installing does not, and listing ignores it.
  expect(await errors(` ${officialId} `)).toEqual(["ok", "ok", "INVALID_INPUT"]);
  expect(await errors("tovix-nobody")).toEqual(["ok", "CHARACTER_NOT_FOUND", "INVALID_INPUT"]);
  expect(await errors(" ")).toEqual(["ok", "INVALID_INPUT", "INVALID_INPUT"]);
  world.owner = null;
  // Without an owner the list has its own code, which differs from that of the other two.
  expect(await errors(officialId)).toEqual([
    "CHARACTER_WORLDS_UNAVAILABLE",
    "INVALID_INPUT",
    "INVALID_INPUT",
  ]);
  // The switch is checked before the owner and the id, so all three answers agree.
  Object.assign(world, { owner: "ann", enabled: false });
  expect(await errors(officialId)).toEqual(Array(3).fill("CHARACTER_WORLDS_UNAVAILABLE"));
  // The feature is still off here, yet these answer FEATURE_DISABLED, since their handlers never
  // open the area. The channel is passed to expect as the message, to name the one that fails.
  for (const { channel } of Object.values(assistantMembers.characterWorlds))
    if (/^(persona|world-book):.*-official$/.test(channel))
      expect(await ask(channel), channel).toEqual(refusal("FEATURE_DISABLED"));
});
