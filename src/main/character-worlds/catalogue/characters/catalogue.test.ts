/*
 * Holds the catalogue of official characters to its data: order, choice of language, lookup by id
 * and ownership of the answers. It also checks the wording of each role in three languages,
 * because the profiles are joined from fragments and a stray full stop would show up doubled. The
 * last test compiles each role's card in each locale and looks for the role's limit in the text.
 */
import { describe, expect, test } from "vitest";
import { compileCharacterContext } from "../../compile/index.ts";
import { testConversation } from "../../testing/conversation.ts";
import { getOfficialCharacter, getOfficialCharacterDetail, listOfficialCharacters } from "./catalogue.ts";
import CATEGORIES from "./categories.json" with { type: "json" };
import GENERAL_ROLES from "./general-roles.json" with { type: "json" };
import INDUSTRY_ROLES from "./industry-roles.json" with { type: "json" };

/**
 * The raw rows, with languages under `zh`, `en` and `ar`, against which the built entries are
 * compared.
 */
const ROLES = [...GENERAL_ROLES, ...INDUSTRY_ROLES];
const LOCALES = ["zh-CN", "en", "ar"] as const;

/**
 * Throws with the id in place of returning null, so the tests can read fields directly and a
 * missing role is named.
 */
function entryOf(id: string, locale: string) {
  const entry = getOfficialCharacter(id, locale);
  if (!entry) throw new Error(`${id} is missing`);
  return entry;
}

test("the list is in editorial order, and each role answers in the language that it has", () => {
  const list = listOfficialCharacters("ar-SA");
  const orders = list.map(({ editorialOrder }) => editorialOrder);
  // `toSorted` returns a copy, so the order as delivered is compared with the sorted one.
  expect(orders).toEqual(orders.toSorted((left, right) => left - right));
  // The set of ids shows a lost role as well as a doubled id. This number and that of the featured
  // roles change with the data files.
  expect(new Set(list.map(({ id }) => id)).size).toBe(68);
  expect(list.filter(({ featured }) => featured)).toHaveLength(12);
  expect(list.every(({ locale }) => locale === "ar")).toBe(true);
  // No tag and an empty tag both mean Chinese, `ZH-tw` matches despite its case and region, and
  // French, which has no copy, falls to English.
  const asked = [undefined, "", "ZH-tw", "fr-FR"];
  expect(asked.map((tag) => listOfficialCharacters(tag)[0]?.locale)).toEqual([
    "zh-CN",
    "zh-CN",
    "zh-CN",
    "en",
  ]);
});

test("only the exact id finds a role, and the caller owns the answer", () => {
  for (const id of ["TOVIX-RESEARCHER", " tovix-researcher", "persona-project-lead", null])
    expect(getOfficialCharacterDetail(id)).toBeNull();
  // Shortens one answer on purpose. The next call must still deliver three steps, which shows that
  // callers do not share arrays.
  entryOf("tovix-researcher", "en").workflow.pop();
  const { workflow, tags, canonical } = entryOf("tovix-researcher", "en");
  expect(workflow).toHaveLength(3);
  // The `official:` tag belongs to the card alone; the tags of the entry itself stay as written.
  expect(canonical.tags).toEqual([...tags, "official:tovix-researcher"]);
  expect(getOfficialCharacterDetail("tovix-researcher")).not.toHaveProperty("canonical");
});

describe("the texts", () => {
  // English texts must be printable ASCII throughout. Chinese and Arabic ones need just one
  // character of their script, so Latin terms may stand among them.
  test.each([
    ["zh", /^Tovix · \S/, "。", /\p{Script=Han}/u],
    ["en", /^Tovix · \S/, ".", /^[ -~]+$/],
    ["ar", /^توفيكس · \S/, ".", /\p{Script=Arabic}/u],
  ] as const)("in %s are each role's own, and end as the joins expect", (language, prefix, stop, script) => {
    const copies = ROLES.map((role) => role[language]);
    for (const { name, tagline, summary, use, input, output, method, boundary, tags } of copies) {
      expect(name).toMatch(prefix);
      expect(tags, name).toHaveLength(3);
      for (const text of [tagline, summary, use, input, output, method, boundary]) {
        expect(text).toMatch(script);
        // Only the summary and the boundary are whole sentences. The other texts must come without
        // a stop, since the profile adds one where it joins them.
        expect(text.endsWith(stop), text).toBe(text === summary || text === boundary);
      }
    }
    for (const field of [
      "name",
      "tagline",
      "summary",
      "use",
      "input",
      "output",
      "method",
      "boundary",
    ] as const)
      expect(new Set(copies.map((copy) => copy[field])).size, field).toBe(copies.length);
  });

  test("are joined with the stops of their language", () => {
    // Equality works both ways: no role has an unknown category, and no category is without a
    // role.
    expect(new Set(ROLES.map(({ categoryId }) => categoryId))).toEqual(new Set(Object.keys(CATEGORIES)));
    // Stops, gaps and the word for the user are written out here, so a change in the shared copy
    // makes the test fail.
    for (const [locale, stop, gap, user] of [
      ["zh-CN", "。", "", "用户"],
      ["en", ".", " ", "User"],
      ["ar", ".", " ", "المستخدم"],
    ] as const) {
      const tutor = entryOf("tovix-tutor", locale);
      const [confirm, method] = tutor.workflow;
      // `requiredInputs[1]` is the text of the category. `suitableFor` is an array of one, which a
      // template string renders as its single item. The expected dialogue holds for a role without
      // an example of its own.
      expect(tutor.canonical).toMatchObject({
        firstMessage: `${tutor.requiredInputs[1]}${stop}${gap}${tutor.summary}`,
        exampleDialogue: `${user}: ${tutor.suitableFor}\n${tutor.name}: ${confirm}${stop}${gap}${method}${stop}`,
        creatorNotes: expect.stringContaining(`${method}${stop}`),
      });
    }
  });

  test("reach the model whole, with the role's own limit, and only the legal counsel's name a tool", () => {
    const { create, bind, admitted } = testConversation();
    const id = create("Any");
    bind(id);
    const snapshot = admitted();
    // One snapshot serves every compilation, and only the card changes. Empty `warnings` and
    // `omitted` show that nothing was left out.
    for (const role of ROLES)
      for (const locale of LOCALES) {
        const { canonical } = entryOf(role.id, locale);
        const context = compileCharacterContext({ snapshot, revision: { id, canonical } });
        expect(context, role.id).toMatchObject({ status: "compiled", warnings: [], omitted: [] });
        expect(context.text.includes("tovix_legal_search")).toBe(role.id === "tovix-cn-legal-counsel");
        const { boundary } = role[locale === "zh-CN" ? "zh" : locale];
        // The context holds the text in JSON escaping, so the boundary is escaped likewise and
        // loses its outer quotes before the search.
        expect(context.text, role.id).toContain(JSON.stringify(boundary).slice(1, -1));
      }
  });
});
