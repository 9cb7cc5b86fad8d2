/*
 * Pins down what normalizing does with defaults, odd values, unknown keys and refusals, and how
 * decorator lines compile. The first group sends whole books through the normalizer, most often
 * with one entry, and checks either the stored shape or the code and details of the error. The
 * second calls the decorator compiler directly and compares the remaining text, the overridden
 * fields and the reason reported for each line.
 */
import { describe, expect, it } from "vitest";
import { stableJson } from "../plain-data/index.ts";
import { compileWorldBookDecorators, normalizeWorldBookCanonical } from "./index.ts";

const bookWith = (...entries: unknown[]) => ({ name: "Atlas", entries });
const entryOf = (entry: object) => normalizeWorldBookCanonical(bookWith(entry)).entries[0];
const nested = (levels: number): unknown => (levels === 0 ? 0 : [nested(levels - 1)]);

describe("normalizing a world book", () => {
  it("fills in the defaults", () => {
    // An empty `name` gives way to `displayName`, which then disappears, and the schema version of
    // the input is replaced.
    expect(
      normalizeWorldBookCanonical({ name: "", displayName: "Atlas", schemaVersion: 7, entries: null }),
    ).toEqual({
      schemaVersion: 1,
      name: "Atlas",
      entries: [],
      scanPolicy: {
        scanDepthMessages: 8,
        includeParticipantNames: true,
        tokenBudget: 0,
        recursive: true,
        maxRecursionSteps: 4,
        minActivations: 0,
        maxDepthMessages: 0,
      },
    });
    // No value here is converted: the number 7 is no id, 0 is no boolean, a lone text is no list,
    // and "NOT_ANY" fails because choices are compared with their case.
    expect(
      entryOf({
        id: 7,
        title: "  ",
        enabled: 0,
        activation: { primaryKeys: "cave", selectiveLogic: "NOT_ANY" },
      }),
    ).toMatchObject({
      id: "entry-0",
      enabled: true,
      activation: { primaryKeys: [], selectiveLogic: "and_any", probability: 100, greetingIndex: null },
      insertion: { position: "before_character", depth: 4, role: "system", order: 100, priority: null },
    });
    // Checked apart, since `toMatchObject` says nothing about a key that should be absent.
    expect(entryOf({ title: "  " })).not.toHaveProperty("title");
  });

  // Each value is tried as a probability, which keeps fractions up to 100, and as a priority and
  // order, which round down and reach 1,000,000. The last two rows hold values on which a plain
  // `Number` call would throw.
  it.each([
    ["50", 50, 50],
    [33.5, 33.5, 33],
    [-5, 0, 0],
    [2_000_000, 100, 1_000_000],
    ["", 0, 0],
    [[7], 7, 7],
    ["many", 100, null],
    [null, 100, null],
    [{ toString: 1, valueOf: 1 }, 100, null],
    [[Object.create(null)], 100, null],
  ])("reads the number %j", (value, probability, priority) => {
    expect(
      entryOf({ activation: { probability: value }, insertion: { priority: value, order: value } }),
    ).toMatchObject({
      activation: { probability },
      insertion: { priority, order: priority ?? 100 },
    });
  });

  it("keeps unknown keys, lets decorators win, and changes nothing the second time", () => {
    const book = normalizeWorldBookCanonical({
      ...bookWith({
        title: " Cave ",
        content: "@@depth 2\n@@foo\nBody",
        note: [1],
        insertion: { depth: 9, note: 2 },
        activation: { characterFilter: { names: ["a", "b"], characterNames: ["b", "c"] } },
      }),
      note: { a: 3 },
    });
    expect(book).toMatchObject({ note: { a: 3 } });
    expect(book.entries[0]).toMatchObject({
      title: "Cave",
      content: "@@foo\nBody",
      note: [1],
      insertion: { depth: 2, position: "at_depth", note: 2 },
      preservedDecorators: ["@@foo"],
    });
    // `characterNames` is read before the older `names`, so "b" keeps its first place and only "a"
    // is added.
    expect(book.entries[0]?.activation.characterFilter).toEqual({
      mode: "include",
      characterNames: ["b", "c", "a"],
      characterTags: [],
    });
    expect(stableJson(normalizeWorldBookCanonical(JSON.parse(stableJson(book))))).toBe(stableJson(book));
  });

  it("does not compile an entry that carries a record, and checks the record's values", () => {
    // A carried record still passes the readers: depth -3 is clamped to 0, and the unknown role
    // and position fall back to their defaults.
    const decorators = {
      directives: [1, { name: "x" }],
      applied: { insertion: { depth: -3, role: "root", position: [] } },
    };
    expect(entryOf({ content: "@@activate", decorators })).toMatchObject({
      content: "@@activate",
      activation: { forceState: "none" },
      insertion: { depth: 0, role: "system", position: "before_character" },
      decorators: { directives: [{ name: "x", kind: "unknown", applied: false }] },
    });
  });

  const cycle: unknown[] = [];
  cycle.push(cycle);
  // The getter fails the test when it runs, so the check must refuse the property without reading
  // it.
  const computed = Object.defineProperty({}, "x", { enumerable: true, get: () => expect.unreachable() });
  // In the row with "entry-1", the second entry has no id and takes "entry-1" from its place,
  // which collides with the explicit one.
  it.each([
    [[], { path: "" }, "must be a plain object"],
    [{ name: "A", entries: {} }, { path: "/entries" }, "must be an array"],
    [bookWith("text"), { path: "/entries/0" }, "must be plain objects"],
    [bookWith({ id: "entry-1" }, {}), { entryId: "entry-1" }, "must be unique"],
    [
      bookWith({ preservedExtensions: { constructor: 1 } }),
      { path: "/entries/0/preservedExtensions/constructor" },
      "dangerous key",
    ],
    [{ a: [Number.NaN] }, { path: "/a/0" }, "non-finite"],
    [{ a: cycle }, { path: "/a/0" }, "cycles"],
    [{ a: new Proxy({}, {}) }, { path: "/a" }, "Proxy"],
    [{ a: new Date() }, { path: "/a" }, "only plain objects"],
    [{ a: new Array(1) }, { path: "/a/0" }, "plain values"],
    [{ a: computed }, { path: "/a/x" }, "enumerable data values"],
  ])("refuses invalid data (%#)", (input, details, words) => {
    expect(() => normalizeWorldBookCanonical(input)).toThrow(
      expect.objectContaining({
        code: "WORLD_BOOK_DATA_INVALID",
        message: expect.stringContaining(words),
        ...details,
      }),
    );
  });

  // The count comes before the look at the items: 10,001 zeros exceed the entry limit before one
  // is refused as no object, and 1,025 numbers count as keys though none is text. Text is measured
  // in code points, so 1,025 emoji give 1,025 and not 2,050. The last row adds one line from the
  // content to 1,024 carried ones.
  it.each([
    ["entries", 10_001, { name: "A", entries: Array(10_001).fill(0) }],
    ["dataDepth", 33, { name: "A", extra: nested(32) }],
    ["dataNodes", 100_001, { name: "A", extra: Array(99_999).fill([]) }],
    ["activationKeys", 1025, bookWith({ activation: { primaryKeys: Array(1025).fill(1) } })],
    ["activationKeys", 1025, bookWith({ activation: { secondaryKeys: ["😀".repeat(1025)] } })],
    ["preservedDecorators", 1025, bookWith({ content: "@@foo", preservedDecorators: Array(1024).fill("") })],
  ])("names the limit %s", (limitKind, actual, input) => {
    expect(() => normalizeWorldBookCanonical(input)).toThrow(
      expect.objectContaining({ code: "WORLD_BOOK_LIMIT_EXCEEDED", limitKind, actual }),
    );
  });
});

describe("decorator lines", () => {
  const atDepth = (depth: number) => ({ depth, reverseDepth: false, position: "at_depth" });
  // Eight unknown lines in one fallback chain; a ninth, even a known one, is refused for the depth
  // of the chain.
  const eightUnknown = `@@x${"\n@@@x".repeat(7)}`;
  // A row holds the source, the text that remains (null when it is unchanged), the overridden
  // fields and one reason for each reported line, null where the line applied. Of two activation
  // switches the later wins, but of `activate_count` and `activate_after` the earlier does. After
  // 64 lines nothing more is reported, and a leading space keeps a line from being a decorator.
  it.each([
    ["@@activate\r\nText", "Text", { forceState: "activate" }, [null]],
    ["@@dont_activate\n@@activate\n\nText", "\nText", { forceState: "activate" }, ["duplicate_name", null]],
    ["@@depth\t0010 ", "", atDepth(10), [null]],
    ["@@position after_desc\n@@depth 3", "", { position: "after_character" }, [null, "shadowed_by_position"]],
    ["@@reverse_depth 2\n@@depth 5", "", atDepth(5), ["shadowed_by_depth", null]],
    [
      "@@activate_count 3\n@@activate_after 4\n@@role user",
      "",
      { activateOnlyAfter: 3, role: "user" },
      [null, "duplicate_name", null],
    ],
    [
      "@@foo\n@@@depth 2\n@@@depth 3\n@@foo\n",
      "@@foo\n",
      atDepth(2),
      ["fallback_superseded", null, "fallback_superseded", "unknown_decorator"],
    ],
    ["@@depth 10001\n@@activate yes\n@@position personality", null, {}, Array(3).fill("invalid_value")],
    [`@@depth ${"0".repeat(257)}`, null, {}, ["invalid_value"]],
    ["@@ depth 4\n@@Activate\n@@constructor", null, {}, Array(3).fill("unknown_decorator")],
    [
      `${eightUnknown}\n@@@activate`,
      null,
      {},
      [...Array(8).fill("unknown_decorator"), "chain_depth_exceeded"],
    ],
    [`${"@@x\n".repeat(64)}@@activate`, null, {}, Array(64).fill("unknown_decorator")],
    [" @@activate", null, {}, []],
  ])("compiles case %#", (source, content, fields, reasons) => {
    const compiled = compileWorldBookDecorators(source);
    expect(compiled.content).toBe(content ?? source);
    // Exact equality also shows that no other field was overridden.
    expect({ ...compiled.applied.activation, ...compiled.applied.insertion }).toEqual(fields);
    expect(compiled.reports.map(({ reason }) => reason)).toEqual(reasons);
  });
});
