import { existsSync, readdirSync, rmSync } from "node:fs";
import path from "node:path";
import { OPEN_DATA } from "../../shared/data-folder/index.ts";
import type { ToolRecord } from "../../shared/records/index.ts";
import { fieldsOf, type LooseRecord, textOf } from "../../shared/values/index.ts";
import {
  errorCode,
  errorMessage,
  getLogger,
  isFolderOrInside,
  readJsonFile,
  realPathOf,
} from "../base/index.ts";
import { userDataPath } from "../config/index.ts";

const INBOX = OPEN_DATA.skillInbox;
const DRAFT_ID_RE = /^[a-z][a-z0-9-]{1,63}$/;
/** In JSON, where a backslash of a path is doubled. */
const NAMED_ENTRY = new RegExp(`${INBOX}[/\\\\]+([\\w.-]+)`, "g");

const log = getLogger("learned-skills");

/** Installs a draft for a workspace. Answers the skill's id, or null when it was not installed. */
type RegisterLearnedSkill = (
  folder: string,
  manifest: LooseRecord,
  owner: { readonly projectId: string },
) => string | null;

export interface SkillInboxNeighbours {
  readonly registerLearnedSkill: RegisterLearnedSkill;
  listWorkspaces(): readonly { readonly id: string; readonly path: string }[];
}

export interface DraftingTurn {
  readonly projectId: string;
  readonly tools: readonly ToolRecord[];
  /** Whether no other conversation has a turn, which might be writing into the inbox. */
  isOnlyTurn(): boolean;
}

/** Where the agent writes the skills that it makes. All conversations share it. */
export const learnedSkillsInboxDir = (): string => userDataPath(INBOX);

/** Installs the valid drafts of a completed turn, and answers the new skills. All others stay for a later turn. */
export function collectLearnedSkillDrafts(
  neighbours: SkillInboxNeighbours,
  turn: DraftingTurn,
): { readonly id: string; readonly name: string }[] {
  return entriesOf(turn, neighbours).flatMap((entry) => {
    try {
      const draft = findDraft(entry);
      const id =
        draft && neighbours.registerLearnedSkill(draft.folder, draft.manifest, { projectId: turn.projectId });
      if (!draft || !id) return [];
      for (const taken of [entry, originFileOf(entry)]) rmSync(taken, { recursive: true, force: true });
      return [{ id, name: textOf(draft.manifest.name).trim() }];
    } catch (error) {
      log.warn("%s stays in the inbox: %s", path.basename(entry), errorMessage(error));
      return [];
    }
  });
}

const originFileOf = (entry: string) => `${entry}.origin.json`;

/** A program that may outlive its turn notes the folder in which it ran. That is in the innermost workspace. */
function workspaceThatMade(entry: string, { listWorkspaces }: SkillInboxNeighbours): string | undefined {
  const read = readJsonFile(originFileOf(entry));
  const cwd = textOf(fieldsOf(read.state === "ok" ? read.value : null).cwd);
  if (!cwd) return undefined;
  const around = listWorkspaces()
    .map(({ id, path: folder }) => ({ id, folder: realPathOf(folder) }))
    .filter(({ folder }) => isFolderOrInside(folder, realPathOf(cwd)));
  return around.sort((one, other) => other.folder.length - one.folder.length)[0]?.id;
}

function entriesOf(
  { projectId, tools, isOnlyTurn }: DraftingTurn,
  neighbours: SkillInboxNeighbours,
): string[] {
  const entries = subfoldersOf(learnedSkillsInboxDir());
  if (entries.length === 0) return entries;
  // Inputs only: a result that lists the inbox names the drafts of others too.
  const calls = JSON.stringify(tools.map(({ input }) => input));
  const named = new Set(Array.from(calls.matchAll(NAMED_ENTRY), ([, name]) => name));
  return entries.filter((entry) => {
    const maker = workspaceThatMade(entry, neighbours);
    return maker ? maker === projectId : isOnlyTurn() || named.has(path.basename(entry));
  });
}

function subfoldersOf(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(folder, name));
  } catch (error) {
    if (errorCode(error) !== "ENOENT") log.warn("%s is not listed: %s", folder, errorMessage(error));
    return [];
  }
}

/** A generator that was given a path ending in the skill's id writes one level further down. */
function findDraft(entry: string): Draft | null {
  const own = readDraftManifest(entry);
  if (own) return own;
  const [only, second] = subfoldersOf(entry).flatMap((folder) => readDraftManifest(folder) ?? []);
  return second ? null : (only ?? null);
}

type Draft = { readonly folder: string; readonly manifest: LooseRecord };

function readDraftManifest(folder: string): Draft | null {
  const read = readJsonFile(path.join(folder, "skill.manifest.json"));
  const manifest = fieldsOf(read.state === "ok" ? read.value : null);
  const isNamed = DRAFT_ID_RE.test(textOf(manifest.id)) && textOf(manifest.name).trim() !== "";
  return isNamed && existsSync(path.join(folder, "SKILL.md")) ? { folder, manifest } : null;
}
