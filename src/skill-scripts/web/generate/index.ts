/* The last step of learning a web system: from its spec and what was learned, the folder of its skill. */
import path from "node:path";
import { type Flags, jsonProgram, printJson, readJsonFile, type Terminal } from "../../base/index.ts";
import type { WebSystemSpec } from "../model/index.ts";
import {
  buildApiMap,
  buildCapabilityMap,
  buildDomainModel,
  buildHealth,
  buildPageMap,
  buildPlaybook,
  buildRiskPolicy,
  buildSystemProfile,
  deriveOperations,
  type Evidence,
  type Operations,
} from "../model/maps/index.ts";
import { buildChangeLog, buildExamplesJsonl, buildManifest, buildSkillMd } from "./documents.ts";
import { normalizeDiscovered, normalizeFrontendSource, normalizeScan } from "./learning-results.ts";
import { noteWorkingFolder, type SkillFiles, skillFolderOf, writeSkillFolder } from "./skill-folder.ts";
import { validateSpec } from "./validate-spec.ts";

const USAGE = `Usage:
  node scripts/create_web_system_skill.cjs --spec web-system-spec.json [--scan web-system-scan.json] [--contracts api-contracts.json] [--frontend-source frontend-source-map.json] [--out <dir>] [--dry-run]

  --contracts: authoritative published contracts from discover_contracts (OpenAPI/GraphQL).
  --frontend-source: bounded frontend-source hints from frontend_source_intelligence.
The spec must contain id, name/systemName, baseUrl, allowedDomains[], and actions[].
If --out is omitted, the generated skill is written to Tovix's learned-skills inbox (recommended).
--out must be the inbox/parent directory; the skill id is appended automatically. Do not pass a path that already ends in the skill id.`;

/**
 * Reads the spec before the rest, because the three normalizers need its checked baseUrl and
 * allowedDomains. File paths are resolved against the terminal's working folder, not against the
 * script's.
 */
async function readEvidence(flags: Flags, terminal: Terminal): Promise<Evidence> {
  const read = (file: string) => readJsonFile(path.resolve(terminal.cwd, file));
  const spec = validateSpec(await read(flags.required("spec")));
  // A flag that was not given yields null, and so does a file whose content is read as null. The
  // null travels on through the evidence: the counts treat it as zero, and writeSkillFolder writes
  // no document for it.
  async function optional<Result>(flag: string, normalize: (given: unknown, spec: WebSystemSpec) => Result) {
    const given = flags.text(flag) ? await read(flags.text(flag)) : null;
    return given === null ? null : normalize(given, spec);
  }
  // The awaits run one after the other in this order, so with several bad files the error is that
  // of the first. The time is taken once here and travels with the evidence.
  return {
    spec,
    scan: await optional("scan", normalizeScan),
    discovered: await optional("contracts", normalizeDiscovered),
    sourceMap: await optional("frontend-source", normalizeFrontendSource),
    at: new Date(terminal.now()).toISOString(),
  };
}

/**
 * Each key is the file name inside the skill folder, and the kind of value decides how it is
 * written. A run with a spec alone leaves the last three null: twelve documents, the manifest and
 * the scripts folder make the 14 entries that the test counts. The manifest stays apart because it
 * must be written after the others.
 */
function buildSkillFiles(evidence: Evidence, operations: Operations): SkillFiles {
  return {
    manifest: buildManifest(evidence.spec),
    documents: {
      "SKILL.md": buildSkillMd(evidence, operations),
      "system-profile.json": buildSystemProfile(evidence),
      "capability-map.json": buildCapabilityMap(evidence, operations),
      "api-map.json": buildApiMap(evidence, operations),
      "health.json": buildHealth(evidence, operations),
      "page-map.json": buildPageMap(evidence),
      "domain-model.json": buildDomainModel(evidence),
      "web-system-playbook.json": buildPlaybook(evidence, operations),
      "risk-policy.json": buildRiskPolicy(evidence),
      "examples.jsonl": buildExamplesJsonl(evidence.spec),
      "change-log.json": buildChangeLog(evidence),
      "web-system-spec.json": evidence.spec,
      "web-system-scan.json": evidence.scan,
      "api-contracts.json": evidence.discovered,
      "frontend-source-map.json": evidence.sourceMap,
    },
  };
}

/**
 * A zero does not tell a missing document from an empty one, since both end as 0 here. The number
 * of capabilities comes from the derived operations, that of actions from the spec.
 */
function countsOf({ spec, scan, sourceMap }: Evidence, { actions, contracts }: Operations) {
  return {
    actions: spec.actions.length,
    scannedPages: scan?.pages.length ?? 0,
    capabilities: actions.length,
    apiContracts: contracts.length,
    authoritativeContracts: contracts.filter(({ authoritative }) => authoritative).length,
    frontendSourceAssets: sourceMap?.assets.length ?? 0,
    frontendSourceRouteHints: sourceMap?.routeHints.length ?? 0,
    frontendSourceApiHints: sourceMap?.apiHints.length ?? 0,
  };
}

/**
 * Reading, checking and building come before the first write, so a refused input leaves an
 * existing skill folder as it was. The tests show a thrown error reaching the caller as ok: false
 * with its message.
 */
export const createWebSystemSkill = jsonProgram(
  { usage: USAGE, values: ["spec", "scan", "contracts", "frontend-source", "out"], switches: ["dry-run"] },
  async (flags, terminal) => {
    const evidence = await readEvidence(flags, terminal);
    // Derived once and handed to the documents as well as to the printed counts, so that both tell
    // the same pairing of actions and contracts.
    const operations = deriveOperations(evidence);
    const files = buildSkillFiles(evidence, operations);
    const { id, allowedDomains } = evidence.spec;
    // Worked out for a dry run too, as the printed result names the folder that a real run would
    // fill.
    const outDir = skillFolderOf(terminal, flags.text("out"), id);
    const dryRun = flags.has("dry-run");
    if (!dryRun) {
      await noteWorkingFolder(outDir, terminal);
      // The scripts to copy are taken from the folder of the running script, so the program must
      // stand beside all of them.
      await writeSkillFolder(outDir, path.dirname(terminal.script), files);
    }
    // An action bound to no contract is listed by its name, not its id: a spec with the one action
    // "Query orders" and no learned contracts prints ["Query orders"]. This is a report, not an
    // error, and ok stays true.
    printJson(terminal, {
      ...{ ok: true, id, outDir, dryRun },
      ...countsOf(evidence, operations),
      allowedDomains,
      actionsWithoutRequest: operations.actions.flatMap(({ action, contract }) =>
        contract ? [] : action.name,
      ),
    });
  },
);
