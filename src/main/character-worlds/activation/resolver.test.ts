/*
 * Exercises the resolver through its public entry point, with books and scenes built by a shared
 * fixture. Small helpers make entries and reduce a result to its ids or to the fate of a single
 * entry, so that most cases fit in one table row. The tests go from matching and gates through
 * timed effects, recursion and groups to budgets, refusals and books built to be expensive. Where
 * turns follow each other, the test itself passes each checkpoint on to the next call.
 */
import { describe, expect, it } from "vitest";
import { cpuMsOf } from "../../../shared/testing/cpu-time.ts";
import { activationInput, type Scene } from "./activation-fixture.ts";
import { resolveWorldBookActivation, type WorldBookActivationResult } from "./index.ts";

const resolve = (entries: readonly object[], scene?: Scene) =>
  resolveWorldBookActivation(activationInput(entries, scene));
/** An entry whose key is its id. */
const keyed = (id: string, activation = {}, rest = {}) => ({
  id,
  activation: { primaryKeys: [id], ...activation },
  ...rest,
});
/**
 * It engages without any key match, so a test can look at a later stage on its own.
 */
const constant = (id: string, activation = {}, rest = {}) => ({
  id,
  activation: { constant: true, ...activation },
  ...rest,
});
const many = <Item>(length: number, make: (index: number) => Item) =>
  Array.from({ length }, (_, index) => make(index));
const idsOf = ({ activated }: WorldBookActivationResult) => activated.map(({ entryId }) => entryId);
/** What became of a book's one entry: its route, why it was left out, or "-". */
const fateOf = ({ activated, omitted }: WorldBookActivationResult) =>
  activated[0]?.reason ?? omitted[0]?.reason ?? "-";
const exhausted = (details: object) =>
  expect.objectContaining({ code: "WORLD_BOOK_ACTIVATION_BUDGET_EXCEEDED", ...details });

describe("keys", () => {
  const whole = { matchWholeWords: true };
  // In the whole-word row that fails, each "cat" touches a word character: a letter, an
  // underscore, a Han character, and a letter outside the basic plane that must be read as one
  // code point. An emoji, a bracket and the end of the text are boundaries.
  it.each([
    ["Dragon", {}, ["DRAGON"], true],
    ["Dragon", { caseSensitive: true }, ["dragon"], false],
    ["Dragon", { caseSensitive: true }, ["Dragons"], true],
    ["caf\u00e9", {}, ["cafe\u0301"], true],
    ["straße", {}, ["strasse"], false],
    ["cat", whole, ["concatenate cat_food 猫cat 𐐀cat"], false],
    ["cat", whole, ["😀(cat"], true],
    ["龙", whole, ["一条龙来了"], true],
    ["a.c", {}, ["abc"], false],
    ["old", { scanDepthMessages: 1 }, ["old", "new"], false],
    ["old", { scanDepthMessages: 2 }, ["old", "new"], true],
  ])("%s under %j in %j: %s", (key, activation, said, matches) => {
    expect(idsOf(resolve([keyed(key, activation)], { said }))).toEqual(matches ? [key] : []);
  });

  // Each sign is the outcome for one text: none, one or both of the secondary keys present.
  it.each([
    ["and_any", "-++"],
    ["and_all", "--+"],
    ["not_any", "+--"],
    ["not_all", "++-"],
  ])("applies %s over all messages, counting distinct keys that can match", (selectiveLogic, expected) => {
    // Only "bat" and "owl" count here. Were the four texts counted as given, and_all could never
    // be met.
    const entry = keyed("cave", {
      selective: true,
      selectiveLogic,
      secondaryKeys: ["bat", "BAT", "", "owl"],
    });
    // The primary key and the secondary keys stand in different messages, so the logic has to look
    // beyond a single message.
    const fates = ["", "bat", "bat owl"].map((text) => fateOf(resolve([entry], { said: ["cave", text] })));
    expect(fates).toEqual([...expected].map((sign) => (sign === "+" ? "primary_key" : "selective_logic")));
  });

  it("reads a matching source only for an entry that asks for it", () => {
    // "cave" is in the scenario but does not ask for it, and "hill" asks for it but is only in the
    // description, so both stay out. "wood" is in the chat as well as the scenario, and the chat
    // is what gets reported.
    const asking = { matchSources: ["scenario"] };
    const { activated } = resolve(
      [keyed("cave"), keyed("lake", asking), keyed("wood", asking), keyed("hill", asking)],
      {
        said: ["wood"],
        matchingSources: { scenario: "cave lake wood", description: "hill" },
      },
    );
    expect(activated).toMatchObject([
      { entryId: "lake", sourceScope: "scenario" },
      { entryId: "wood", sourceScope: "chat" },
    ]);
  });
});

// The rows rely on the fixture's default character, generation kind, greeting and sequence. The
// "lake" row shows that a secondary key alone engages nothing, so not even an omission is
// recorded.
it.each([
  [keyed("cave", { selective: true }), "primary_key"],
  [keyed("lake", { secondaryKeys: ["cave"] }), "-"],
  [constant("a", {}, { enabled: false }), "-"],
  [constant("a", { useRegex: true }), "regex_inert"],
  [constant("a", {}, { content: "@@dont_activate" }), "decorator_suppressed"],
  [{ content: "@@activate" }, "constant"],
  [{ activation: { vectorized: true } }, "vectorized_semantic_unavailable"],
  [constant("a", { characterFilter: { names: ["Mira"] } }), "constant"],
  [constant("a", { characterFilter: { tags: ["elf"] } }), "character_filter"],
  [constant("a", { characterFilter: { mode: "exclude", names: ["Mira"] } }), "character_filter"],
  [constant("a", { generationTriggers: ["continue"] }), "generation_filter"],
  [constant("a", { activateOnlyAfter: 2 }), "decorator_activate_only_after"],
  [constant("a", { greetingIndex: 1 }), "decorator_greeting_mismatch"],
  [constant("a", { probability: 0 }), "probability"],
])("gates %j: %s", (entry, fate) => {
  expect(fateOf(resolve([entry], { said: ["cave"] }))).toBe(fate);
});

// Each character of the turns is one turn's message, and the sequence starts at 10. In the first
// row the "k" at 11 does not extend the sticky effect, which is over at 13. In the third row the
// cooldown silences the sticky entry at 11, and it returns at 12. A delay of 2 that starts at 10
// comes due at 12 without a new match.
describe("timed effects", () => {
  it.each([
    [{ stickyMessages: 2 }, "kk--k", "primary_key sticky sticky - primary_key"],
    [{ cooldownMessages: 2 }, "kkkk", "primary_key cooldown_active cooldown_active primary_key"],
    [
      { stickyMessages: 2, cooldownMessages: 1 },
      "k--k",
      "primary_key cooldown_active sticky cooldown_active",
    ],
    [{ delayMessages: 2 }, "kk--", "delay_pending delay_pending delay_due -"],
    [{ statefulMatch: "keep" }, "-k--", "- primary_key stateful stateful"],
    [{ statefulMatch: "suppress" }, "k-k", "primary_key - stateful_suppressed"],
  ])("%j over the turns %s", (activation, turns, expected) => {
    let checkpoint: unknown = null;
    const fates = [...turns].map((text, index) => {
      const result = resolve([keyed("k", activation)], { said: [text], seq: 10 + index, checkpoint });
      // Each turn starts from what the turn before left, as effects live on only through the
      // checkpoint.
      checkpoint = result.nextCheckpoint;
      return fateOf(result);
    });
    expect(fates.join(" ")).toBe(expected);
  });

  it("keeps a due delay that lost by chance, and drops one that a filter stopped", () => {
    // Both waits began at 1, so at 9 a delay of 2 is long over. "chance" then loses its draw and
    // keeps its record for another try, while "filter" is stopped before timing is looked at and
    // loses its record.
    const delay = ["chance", "filter"].map((entryId) => ({ entryId, matchedSeq: 1 }));
    const entries = [
      keyed("chance", { delayMessages: 2, probability: 0 }),
      keyed("filter", { delayMessages: 2, generationTriggers: ["x"] }),
    ];
    expect(resolve(entries, { seq: 9, checkpoint: { delay } }).nextCheckpoint.delay).toEqual([delay[0]]);
  });

  // Without messages, "a" is still activated, but it starts no cooldown, and "b" starts no delay.
  // The record of "gone", which the book does not hold, is kept as well.
  it("leaves the checkpoint as it was when no message could be fetched", () => {
    const checkpoint = { sticky: [], cooldown: [{ entryId: "gone", untilSeq: 50 }], delay: [], matched: [] };
    const result = resolve([constant("a", { cooldownMessages: 3 }), constant("b", { delayMessages: 3 })], {
      said: [],
      checkpoint,
    });
    expect(idsOf(result)).toEqual(["a"]);
    expect(result.nextCheckpoint).toEqual(checkpoint);
  });

  it("takes in a damaged checkpoint whatever its order", () => {
    // Nulls, empty ids and fractional sequences are dropped, and a list that is no array becomes
    // an empty one. "a" appears twice and keeps the lower of its two ends.
    const sticky = [
      ["c", 9],
      ["a", 9],
      ["", 9],
      ["b", 2.5],
      ["a", 5],
    ].map(([entryId, untilSeq]) => ({ entryId, untilSeq }));
    const result = resolve([], {
      checkpoint: { sticky: [null, ...sticky], delay: 3 },
      budget: { maxTimedEntries: 2 },
    });
    expect(result.nextCheckpoint).toEqual({
      sticky: [{ entryId: "a", untilSeq: 5 }],
      cooldown: [],
      delay: [],
      matched: [],
    });
    // This counts the item that the limit of 2 left out.
    expect(result.trace.truncated.checkpoint).toBe(1);
  });
});

describe("further frontiers", () => {
  // The contents form a ring, a1 to b2 to c3 and back to a1, so the walk must also stop at an
  // entry that is already selected.
  const chain = (first = {}, second = {}, third = {}) => [
    keyed("a1", {}, { content: "b2", recursion: first }),
    keyed("b2", {}, { content: "c3", recursion: second }),
    keyed("c3", {}, { content: "a1", recursion: third }),
  ];
  // Asking for minimum activations turns recursion off, so that row stays at level 0. In the last
  // two rows "c3" is called for at level 2: it enters when its own level is 2 and stays out when
  // it is 1.
  it.each([
    [chain(), {}, 3],
    [chain(), { maxRecursionSteps: 1 }, 2],
    [chain(), { recursive: false }, 1],
    [chain(), { minActivations: 3 }, 1],
    [chain({}, { preventFurtherRecursion: true }), {}, 2],
    [chain({}, { excludeFromRecursion: true }), {}, 1],
    [chain({}, {}, { delayUntilRecursion: true, recursionLevel: 2 }), {}, 3],
    [chain({}, {}, { delayUntilRecursion: true, recursionLevel: 1 }), {}, 2],
  ])("follows contents to further entries (%#)", (entries, scanPolicy, reached) => {
    const { activated } = resolve(entries, { said: ["a1"], scanPolicy });
    // Ids and levels rise together in this chain, so prompt order is also level order: three
    // entries give 0, 1 and 2.
    expect(activated.map(({ recursionLevel }) => recursionLevel)).toEqual(many(reached, (level) => level));
  });

  it("sweeps older messages, the newest first, until the minimum is met", () => {
    // The first window holds only the empty newest message. A minimum of 2 is met after "c3" and
    // "b2", so "a1" is never read. A minimum of 4 cannot be met by three entries, and the sweeps
    // end with the three older messages although the depth would allow more.
    const sweep = (minActivations: number) =>
      resolve(chain(), {
        said: ["a1", "b2", "c3", ""],
        scanPolicy: { scanDepthMessages: 1, maxDepthMessages: 9, minActivations },
      });
    expect(idsOf(sweep(2))).toEqual(["b2", "c3"]);
    expect(sweep(4)).toMatchObject({
      trace: { mode: "min_activation", minActivationsUnmet: true },
      complexity: { sweeps: 3 },
    });
  });
});

describe("inclusion groups", () => {
  // Each letter of the string is one group, so "gh" joins two groups and "gg" names the same one
  // twice.
  const member = (id: string, groups: string, activation = {}, rest = {}) =>
    constant(id, { inclusionGroups: [...groups], ...activation }, rest);
  // Without weight such a member cannot win by a weighted draw, so its win shows that the flag
  // decided.
  const flagged = { prioritizeInclusion: true, groupWeight: 0 };
  const scoring = (id: string, keys: string) =>
    member(id, "g", { constant: false, useGroupScoring: true, primaryKeys: [...keys], groupWeight: 0 });
  // In order: a flagged member beats rivals in both its groups; "c" wins too once its only rival
  // is gone; the higher order decides between two flags; the lowest id wins when there is no
  // weight; score comes before id; and a group claimed in an earlier frontier stays closed even to
  // a flagged entry.
  it.each([
    [[member("a", "g"), member("b", "gh", flagged), member("c", "h")], ["b"]],
    [
      [member("a", "gg", flagged), member("b", "gh"), member("c", "h")],
      ["a", "c"],
    ],
    [[member("a", "g", flagged), member("b", "g", flagged, { insertion: { order: 200 } })], ["b"]],
    [[member("b", "g", { groupWeight: 0 }), member("a", "g", { groupWeight: 0 })], ["a"]],
    [[scoring("a", "1"), scoring("b", "12"), scoring("c", "12")], ["b"]],
    [
      [member("a", "g", {}, { content: "later" }), keyed("later", { inclusionGroups: ["g"], ...flagged })],
      ["a"],
    ],
  ])("lets one entry of each group in (%#)", (entries, winners) => {
    const result = resolve(entries, { said: ["1 2"] });
    expect(idsOf(result)).toEqual(winners);
    // Every entry that did not win must show up as omitted, and for this reason alone.
    expect(result.omitted.map(({ reason }) => reason)).toEqual(
      Array(entries.length - winners.length).fill("group_conflict"),
    );
  });

  it("draws by weight and by probability, the same again for a retried turn", () => {
    const entries = [
      ...[1, 0, 6, 0, 3].map((groupWeight, index) => member(`w${index}`, "g", { groupWeight })),
      constant("p", { probability: 25 }),
    ];
    // A new turn id changes the seed, so the 600 turns give separate draws, yet the same ones on
    // each run of the test.
    const drawn = many(600, (turn) => idsOf(resolve(entries, { turnId: `t${turn}` }))).flat();
    const shares = entries.map(({ id }) => drawn.filter((other) => other === id).length / 600);
    // The weights sum to 10, so 1, 6 and 3 become the shares 0.1, 0.6 and 0.3. A precision of 1
    // allows a deviation below 0.05. A share of 0 is passed on as a plain 0 and must be met
    // exactly.
    expect(shares).toEqual([0.1, 0, 0.6, 0, 0.3, 0.25].map((share) => share && expect.closeTo(share, 1)));
    expect(resolve(entries)).toEqual(resolve(entries));
  });

  it("draws among weights whose sum exceeds one word", () => {
    expect(
      resolve(many(5000, (index) => member(`m${index}`, "g", { groupWeight: 1_000_000 }))).activated,
    ).toHaveLength(1);
  });
});

it("fills the budget by importance and orders the prompt by place", () => {
  // An emoji is one code point but two code units, so counting by string length would double each
  // size.
  const sized = (length: number, insertion: object) => ({ content: "😀".repeat(length), insertion });
  // "deep" is served first with 60. "large" would make 110 and is left out, "small" brings the
  // total to 90 and "low" to 95. Three entries are then chosen, so "lowest" fails on the count
  // although it is empty. "low" has no key of its own in the text; it matches inside "lowest".
  const result = resolve(
    [
      keyed("low", {}, sized(5, { order: 900 })),
      keyed("large", {}, sized(50, { priority: 9 })),
      keyed("small", {}, sized(30, { priority: 0, order: 200 })),
      keyed("lowest", {}, sized(0, { order: 1 })),
      constant("deep", {}, sized(60, { position: "at_depth", order: 1 })),
    ],
    {
      said: ["lowest large small"],
      scanPolicy: { tokenBudget: 100 },
      budget: { maxEntries: 3, maxOmitted: 0 },
    },
  );
  // By place, order 200 precedes 900, and the entry at depth comes last.
  expect(idsOf(result)).toEqual(["small", "low", "deep"]);
  expect(result.omitted).toEqual([
    { entryId: "large", reason: "budget_tokens" },
    { entryId: "lowest", reason: "budget_entries" },
  ]);
});

it("traces the book's keys and no text of the conversation", () => {
  const { trace } = resolve(
    [{ id: "a", activation: { primaryKeys: many(18, (index) => `K${index + 10}`) } }, constant("b")],
    {
      said: [`private ${many(18, (index) => `k${27 - index}`)}`],
      compatibilityProfile: "other",
    },
  );
  // The constant entry takes the first place in the trace. Keys appear in their lower-cased copy:
  // k10 to k25 are listed and the last two only counted.
  expect(trace.candidates[1]).toMatchObject({
    matchedKeyCount: 18,
    matchedKeys: many(16, (index) => `k${index + 10}`),
    matchedKeysTruncated: 2,
  });
  expect(trace.compatibilityProfile).toBe("tovix-character-compat-1");
  expect(JSON.stringify(trace)).not.toContain("private");
});

describe("refusals", () => {
  // The rows give a missing turn id, a separator inside a turn id, no book at all, and a separator
  // inside an entry id.
  it.each<[object[], Scene]>([
    [[], { turnId: "" }],
    [[], { turnId: "a\u001fb" }],
    [[], { bookRevision: undefined }],
    [[constant("a\u001fb")], {}],
  ])("refuses the input %#", (entries, scene) => {
    expect(() => resolve(entries, scene)).toThrow(
      expect.objectContaining({ code: "WORLD_BOOK_ACTIVATION_INPUT" }),
    );
  });

  // In turn: two keys of two bytes reach 4; one of the three states goes to the class without
  // keys, which leaves a maximum of 2; the operations run out at a point that is not pinned down;
  // four entries engage at once; and two groups need one round each.
  it.each([
    [{ maxKeyBytes: 3 }, { maximum: 3, actual: 4 }],
    [{ maxAutomatonStates: 3 }, { maximum: 2, actual: 3 }],
    [{ maxOperations: 3 }, { maximum: 3 }],
    [{ maxCandidatesPerFrontier: 3 }, { maximum: 3, actual: 4 }],
    [{ maxGroupRounds: 1 }, { maximum: 1, actual: 2 }],
  ])("names the exhausted limit %j", (budget, details) => {
    const entries = ["ab", "ac", "db", "dc"].map((id) =>
      keyed(id, { constant: true, inclusionGroups: [id[0]] }),
    );
    // The name expected in the error is the one key of the row's budget.
    expect(() => resolve(entries, { budget })).toThrow(
      exhausted({ limit: Object.keys(budget)[0], ...details }),
    );
  });
});

describe("hostile books", () => {
  const sameKey = (length: number, activation = {}) =>
    many(length, () => ({ activation: { primaryKeys: ["a"], ...activation } }));

  it("indexes thousands of equal keys that end every other key", () => {
    // Each key is a different character followed by 200 times "a", so no two keys share a prefix,
    // while the short key "a" is a suffix at nearly every state.
    const long = many(1500, (index) => String.fromCodePoint(0x4e00 + index) + "a".repeat(200));
    const entries = [
      ...sameKey(9900),
      ...[long.slice(0, 750), long.slice(750)].map((primaryKeys) => ({ activation: { primaryKeys } })),
    ];
    const { complexity, activated, trace } = resolve(entries, { said: ["a"] });
    // 1500 keys of 201 characters take 301,500 states; the short key and the two roots add 3.
    // Copying the 9900 equal keys to every state they end at would mean about three billion items.
    expect(complexity).toMatchObject({ automatonStates: 301_503, matchEvents: 9900 });
    // 256 entries are admitted and 1024 omissions listed, so the remaining 8620 appear only as a
    // number.
    expect([activated.length, trace.truncated.omitted]).toEqual([256, 9900 - 256 - 1024]);
  });

  it("ends a flood of matches inside a word", () => {
    const entries = [
      ...sameKey(5000, { matchWholeWords: true }),
      constant("c", {}, { content: "a".repeat(250_000) }),
    ];
    expect(() => resolve(entries)).toThrow(exhausted({ limit: "maxOperations" }));
  });

  // The first row draws each time but its bound rounds down to 0, and the second loses without a
  // draw. Losers are never selected, so they match and are judged again at each level.
  it.each([
    ["draws", 500, { probability: 1e-9 }],
    ["entries that match and lose", 1000, { probability: 0 }],
  ])("ends a flood of %s over recursion levels", (_, count, activation) => {
    // Every content holds the shared key and the link to the next level. The brackets keep the
    // link for 1 from matching inside the one for 10.
    const chain = many(200, (level) => keyed(`<${level}>`, {}, { content: `a <${level + 1}>` }));
    // The step limit is far above the 200 links, so it is not what stops the run.
    const scene = { said: ["<0>"], scanPolicy: { maxRecursionSteps: 1000 } };
    expect(() => resolve([...chain, ...sameKey(count, activation)], scene)).toThrow(
      exhausted({ limit: "maxOperations" }),
    );
  });

  it("does not sort an endless run of combining marks", () => {
    // The second mark has a lower combining class than the first, so normalizing the run in one
    // piece would have to move 125,000 marks past 125,000 others.
    const content = `a${"\u0301".repeat(125_000)}${"\u0316".repeat(125_000)}`;
    // CPU time is measured, not elapsed time, so a busy machine disturbs the result less.
    expect(cpuMsOf(() => resolve([constant("c", {}, { content })]))).toBeLessThan(2000);
  });
});
