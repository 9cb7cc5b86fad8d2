/*
 * Runs both maintenance commands on a small resource tree that is written before each test, with
 * the network replaced by a stub. The merge, the validation and the transaction are also called
 * directly. Most checks compare the command's report with what is on disk afterwards, because a
 * run without --apply and a refused sync must both leave the tree as it was.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { maintain } from "./index.ts";
import { mergeExternalEntries, validateCandidate } from "./sync-policy.ts";
import { applyCatalogTransaction } from "./transaction.ts";

const OWN = { id: "tovix-pdf", category: "office" };
const REGISTRY = { schemaVersion: 1, categories: [{ id: "office" }], skills: [OWN] };
/**
 * The prefix and the single name in `includeOnly` give the id acme-memo. The ref is forty times
 * the letter a, which has the form of a full commit id.
 */
const SOURCE = {
  ...{ prefix: "acme", allowedIdPrefixes: ["acme-"], repo: "acme/skills", path: "all", ref: "a".repeat(40) },
  ...{ category: "office", categoryLabel: "Office", publisher: "Acme", includeOnly: ["memo"] },
};
let root: string;
const at = (name: string) => path.join(root, name);
const read = (name: string) => readFileSync(at(name), "utf8");

function put(name: string, text = ""): void {
  mkdirSync(path.dirname(at(name)), { recursive: true });
  writeFileSync(at(name), text);
}

/** Runs the command against a code host on which every folder holds this one guide. */
function sync(guide: string, source: object, ...flags: string[]) {
  // The fields of `source` are spread last, so a test overrides just those it names.
  const sources = { categories: [], remoteIndexes: [], sources: [{ ...SOURCE, ...source }] };
  put("resources/skills-registry/catalog-sources.json", JSON.stringify(sources));
  const listing = [{ name: "SKILL.md", type: "file", download_url: "https://localhost/guide" }];
  // Requests are told apart by address: one with /contents/ gets the folder's listing, any other
  // gets the guide's text.
  vi.stubGlobal("fetch", async (url: unknown) =>
    String(url).includes("/contents/") ? Response.json(listing) : new Response(guide),
  );
  return maintain(root, ["catalogue", ...flags]);
}

beforeEach(() => {
  vi.stubEnv("TOVIX_APP_VERSION", "1.0.0");
  root = folderForTest();
  put("resources/skills-registry/registry.json", JSON.stringify(REGISTRY));
  put("resources/skills-catalog/tovix-pdf/SKILL.md", "ours");
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
});

it("takes in an outside skill only when asked to, and follows its changes", async () => {
  const guide = "resources/skills-catalog/acme-memo/SKILL.md";
  // The registry does not know acme-memo yet, so without --add it is skipped before anything is
  // downloaded.
  expect(await sync("one", {}, "--apply")).toMatchObject({ added: [] });
  expect(await sync("one", {}, "--add")).toMatchObject({ added: ["acme-memo"] });
  // The report has just named the skill as added, yet without --apply its folder must not appear.
  expect(existsSync(at(guide))).toBe(false);
  await sync("one", {}, "--add", "--apply");
  expect(await sync("one", {})).toMatchObject({ added: [], changed: [] });
  // The new text alters the content revision, so the entry counts as changed, while the entry's
  // own revision stays equal. That puts the id in both lists.
  expect(await sync("two", {}, "--apply")).toMatchObject({
    changed: ["acme-memo"],
    filesOnly: ["acme-memo"],
  });
  expect(read(guide)).toBe("two");
  const { skills } = JSON.parse(read("resources/skills-registry/registry.json"));
  expect(skills).toMatchObject([OWN, { id: "acme-memo", sourceKind: "bundled-vendor" }]);
});

it.each([
  [{ prefix: "other" }, "outside its allowed namespace: other-memo"],
  [{ includeOnly: ["memo", "memo"] }, "Duplicate external skill id: acme-memo"],
  [{ includeOnly: ["x/../../.."] }, "Invalid skill id"],
  [{ category: "games" }, "acme-memo uses undeclared category games"],
  [{ ref: "main" }, "a full commit id"],
  [{ prefix: "tovix", allowedIdPrefixes: ["tovix-"], includeOnly: ["pdf"] }, "first-party skill changed"],
])("refuses the source %j and changes nothing", async (source, reason) => {
  // The rows fail at different stages: the branch name while the sources are parsed, the malformed
  // id before its download, the foreign namespace and the repeated name in the merge, the category
  // and the first-party skill in the validation.
  await expect(sync("theirs", source, "--add", "--apply")).rejects.toThrow(reason);
  // During a sync the staged copy lies beside the catalogue, so this exact list also proves that
  // it was cleared away after the failure.
  expect(readdirSync(at("resources"))).toEqual(["skills-catalog", "skills-registry"]);
  expect(read("resources/skills-catalog/tovix-pdf/SKILL.md")).toBe("ours");
  expect(JSON.parse(read("resources/skills-registry/registry.json"))).toEqual(REGISTRY);
});

it("keeps an entry's kind of source, and reports every flaw of a candidate", () => {
  const current = { skills: [{ id: "acme-a", sourceKind: "tovix" }] };
  const claiming = [{ id: "acme-a", sourceKind: "other" }];
  // The registered kind wins over the claimed one: it stays tovix although the entry says other.
  expect(mergeExternalEntries(current, claiming, { allowedIdPrefixes: ["acme-"] })).toEqual(current);
  // Both entries have the empty id, so they count as duplicates of each other, and each is
  // reported for its lack of an id as well.
  expect(validateCandidate({ ...REGISTRY, skills: [{}, {}] }, REGISTRY).errors).toEqual([
    "duplicate skill ids",
    "skill without id",
    "skill without id",
    "required first-party skill removed: tovix-pdf",
  ]);
});

it("puts the former catalogue back when the registry cannot be written", () => {
  put("staged/new/SKILL.md");
  // A regular file stands where the registry's folder would have to be, which makes the write
  // fail.
  put("file");
  const folders = { catalogDir: at("resources/skills-catalog"), stagedCatalogDir: at("staged") };
  expect(() =>
    applyCatalogTransaction({ ...folders, registryPath: at("file/r.json"), registry: {} }),
  ).toThrow();
  expect(readdirSync(folders.catalogDir)).toEqual(["tovix-pdf"]);
});

it("lists litter, removes it on request, and spares the root's own packages", async () => {
  // The litter name inside the root's own node_modules shows that this folder is not even entered.
  for (const name of ["node_modules/._a", "a/node_modules/b", "a/.DS_Store", "a/kept"]) put(`src/${name}`);
  const src = { dirs: [at("src/a/node_modules")], files: [at("src/a/.DS_Store")] };
  expect(await maintain(root, ["junk"])).toMatchObject({ src });
  // One place does not exist and one is a file that is not litter. Both answer zero counts instead
  // of throwing.
  expect(await maintain(root, ["junk", "--apply", "src", "gone", "src/a/kept"])).toEqual({
    src: { dirs: 1, files: 1 },
    gone: { dirs: 0, files: 0 },
    "src/a/kept": { dirs: 0, files: 0 },
  });
  expect([readdirSync(at("src/a")), readdirSync(at("src/node_modules"))]).toEqual([["kept"], ["._a"]]);
});
