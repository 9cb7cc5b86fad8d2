import { fieldsOf, type LooseRecord, listOf } from "../../../shared/values/index.ts";
import { Vocabulary } from "../../words/index.ts";
import BUILT_IN from "./registry.json" with { type: "json" };

const TASK_INTELLIGENCE_SCHEMA_VERSION = 1;
const TASK_INTELLIGENCE_MAX_LIST_ITEMS = 256;
const TASK_INTELLIGENCE_MAX_STRING_LENGTH = 500;
const TASK_INTELLIGENCE_MAX_PROFILES = 64;
const TASK_INTELLIGENCE_MAX_CATEGORIES = 64;

/** The categories of work on software. */
export const SOFTWARE_CATEGORIES = [
  "agent_quality",
  "architecture_audit",
  "bugfix",
  "code",
  "config",
  "release",
  "runtime",
  "server",
  "ui",
];

type Texts = readonly string[];

/** One weak term alone says nothing; two of them match. */
export type Category = { readonly terms: Texts; readonly weakTerms: Texts };
/** A kind of project, known by any one of its marker files. */
type WorkspaceProfile = { readonly id: string; readonly markerFiles: Texts };

/** The classifier's keywords: the built-in ones, and what the service's configuration adds. */
export interface TaskIntelligenceRegistry {
  /** An attachment with one of these makes the request code work. */
  readonly fileExtensions: Texts;
  readonly priority: Texts;
  readonly activatingCategories: Texts;
  /** What the service has added to the words of work on software. Unlike ours, none is an everyday word. */
  readonly softwareTerms: Vocabulary;
  /** In the order in which they are tried. */
  readonly categories: ReadonlyMap<string, Category>;
  readonly workspaceSignals: readonly WorkspaceProfile[];
  readonly workspaceProfiles: readonly WorkspaceProfile[];
  readonly verificationStrategies: ReadonlyMap<string, Texts>;
  readonly lowInformationContinuation: { readonly terms: Texts; readonly genericObjects: Texts };
  readonly checklists: { readonly base: Texts; readonly byCategory: ReadonlyMap<string, Texts> };
  /** Empty without an accepted remote block. */
  readonly remoteVersion: string;
}

function arrayOfStrings(value: unknown): string[] {
  return listOf(value)
    .slice(0, TASK_INTELLIGENCE_MAX_LIST_ITEMS)
    .map((entry) =>
      String(entry || "")
        .trim()
        .slice(0, TASK_INTELLIGENCE_MAX_STRING_LENGTH),
    )
    .filter(Boolean);
}

/** The bounded union of lists, of which any may be something else. */
export function uniqueStrings(...lists: unknown[]): string[] {
  return [...new Set(lists.flatMap(arrayOfStrings))].slice(0, TASK_INTELLIGENCE_MAX_LIST_ITEMS);
}

function mergeByKey<Merged>(
  base: LooseRecord,
  remote: unknown,
  merge: (base: unknown, remote: unknown) => Merged,
): [string, Merged][] {
  const added = fieldsOf(remote);
  return Object.keys({ ...base, ...added }).map((key) => [key, merge(base[key], added[key])]);
}

function mergeCategory(base: unknown, remote: unknown): Category {
  const sides = [fieldsOf(base), fieldsOf(remote)];
  return {
    terms: uniqueStrings(...sides.map(({ terms }) => terms)),
    weakTerms: uniqueStrings(...sides.map(({ weakTerms }) => weakTerms)),
  };
}

function mergeWorkspaceProfiles(base: readonly WorkspaceProfile[], remote: unknown): WorkspaceProfile[] {
  const profiles = new Map(base.map((profile) => [profile.id, profile]));
  for (const added of listOf(remote).slice(0, TASK_INTELLIGENCE_MAX_PROFILES).map(fieldsOf)) {
    if (!added.id) continue;
    const id = String(added.id);
    const known = profiles.get(id);
    const markerFiles = uniqueStrings(known?.markerFiles, added.markerFiles);
    profiles.set(id, { id, markerFiles });
  }
  return [...profiles.values()];
}

function replaceUnlessEmpty(base: Texts, remote: unknown): Texts {
  const replacement = arrayOfStrings(remote);
  return replacement.length ? replacement : base;
}

/** A remote block only adds, except to the two lists that put categories in order and switch them on. */
export function mergeTaskIntelligenceRegistry(remoteBlock?: unknown): TaskIntelligenceRegistry {
  const block = fieldsOf(remoteBlock);
  const isAccepted =
    block.enabled !== false && Number(block.schemaVersion || 1) === TASK_INTELLIGENCE_SCHEMA_VERSION;
  const remote = isAccepted ? block : {};
  const continuation = fieldsOf(remote.lowInformationContinuation);
  const checklists = fieldsOf(remote.checklists);
  return {
    fileExtensions: uniqueStrings(BUILT_IN.fileExtensions, remote.fileExtensions),
    priority: replaceUnlessEmpty(BUILT_IN.priority, remote.priority),
    activatingCategories: replaceUnlessEmpty(BUILT_IN.activatingCategories, remote.activatingCategories),
    softwareTerms: new Vocabulary(
      SOFTWARE_CATEGORIES.flatMap((id) => arrayOfStrings(fieldsOf(fieldsOf(remote.categories)[id]).terms)),
    ),
    categories: new Map(
      mergeByKey(BUILT_IN.categories, remote.categories, mergeCategory).slice(
        0,
        TASK_INTELLIGENCE_MAX_CATEGORIES,
      ),
    ),
    workspaceSignals: mergeWorkspaceProfiles(BUILT_IN.workspaceSignals, remote.workspaceSignals),
    workspaceProfiles: mergeWorkspaceProfiles(BUILT_IN.workspaceProfiles, remote.workspaceProfiles),
    verificationStrategies: new Map(
      mergeByKey(BUILT_IN.verificationStrategies, remote.verificationStrategies, uniqueStrings),
    ),
    lowInformationContinuation: {
      terms: uniqueStrings(BUILT_IN.lowInformationContinuation.terms, continuation.terms),
      genericObjects: uniqueStrings(
        BUILT_IN.lowInformationContinuation.genericObjects,
        continuation.genericObjects,
      ),
    },
    checklists: {
      base: uniqueStrings(BUILT_IN.checklists.base, checklists.base),
      byCategory: new Map(mergeByKey(BUILT_IN.checklists.byCategory, checklists.byCategory, uniqueStrings)),
    },
    remoteVersion: String(remote.version || remote.configVersion || ""),
  };
}

/** Answers the registry of this moment. It is the same object until the block changes, so its terms stay compiled. */
export function createRegistryLoader(readRemoteBlock: () => unknown): () => TaskIntelligenceRegistry {
  let latest: { block: unknown; registry: TaskIntelligenceRegistry } | undefined;
  return () => {
    const block = readRemoteBlock();
    if (!latest || latest.block !== block) latest = { block, registry: mergeTaskIntelligenceRegistry(block) };
    return latest.registry;
  };
}
