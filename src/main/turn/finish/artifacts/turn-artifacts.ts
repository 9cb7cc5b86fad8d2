import { createHash } from "node:crypto";
import { readdirSync, readFileSync, type Stats, statSync } from "node:fs";
import path from "node:path";
import { isPathIn, KEPT_PRIVATE_NAME } from "../../../../shared/engine-plugins/index.ts";
import { FILM_PIECES_FOLDER } from "../../../../shared/generated-media/index.ts";
import type { TurnArtifact } from "../../../../shared/records/index.ts";
import { isFileWritingTool, writtenPaths } from "../../../../shared/turn/index.ts";
import { distinct, fieldsOf, parseJson, textOf } from "../../../../shared/values/index.ts";
import {
  isFolderOrInside,
  isPlainRecord,
  namesIn,
  readJsonFile,
  realPathOf,
  repositoriesIn,
  type UserRepository,
  WORK_FOLDER,
  withoutPercentCodes,
} from "../../../base/index.ts";
import { userHome } from "../../../config/index.ts";
import { findSavedFromMail, SAVE_TOOL, toolResultText } from "../../../evidence/index.ts";
import { extensionOf, findPrivatePlaces } from "../../../files/index.ts";
import { learnedSkillsInboxDir } from "../../../memory/index.ts";
import { engineTempFolder } from "../../../runtime/index.ts";
import { resolveToolSemantics } from "../../../tools/index.ts";
import { printsAnything } from "../../../workspace/index.ts";
import type { WorkspaceServices } from "../../model/index.ts";
import { type ArtifactKind, fileKindOf, plainFileKindOf } from "./file-kinds.ts";
import { filesNamedWhole, namesFileIn } from "./named-files.ts";
import { collectPathLikeStrings, resolveCandidatePath } from "./path-scan.ts";

/** Records come from stored turns of earlier versions, too, so nothing of them is taken on trust. */
export interface FinishedTurn {
  readonly sessionId?: string;
  readonly assistantText?: string;
  readonly fileChanges?: readonly unknown[];
  /** Nobody has looked yet what its commands have changed. */
  readonly isUncompared?: boolean;
  readonly tools?: readonly unknown[];
  readonly workspacePath?: string;
  readonly startedAt?: number;
  /** Files that the turn was to check: they are its own even if it left them as they were. */
  readonly expectedArtifactPaths?: readonly string[];
}

type Source = "inherited_delivery" | "file_change" | "tool_write" | "tool_output" | "assistant_text";

interface CandidateRules {
  /** The file must have changed since: an older one was only mentioned. */
  readonly since?: number;
  readonly insideWorkspace?: boolean;
  readonly allowSupportFiles?: boolean;
  /** Also a file that is mostly a means to an end. */
  readonly anyKind?: boolean;
}

/** File systems keep times less exactly than clocks. */
const MTIME_TOLERANCE_MS = 2000;

/** An unpacked archive or a renamed collection is no list of results: then only the files count that are named. */
const MOST_CHANGED_FILES = 30;
const PRODUCES_FILES = /^bash$|write|edit|generate|render|export/;

const NEVER_ARTIFACT_BASENAMES: ReadonlySet<string> = new Set(["agents.md", "agent.md", "claude.md"]);
const SUPPORT_FILES = /\/resources\/skills(?:-catalog|-registry)?\/|\/\.(?:codex|agents)\/skills\//;

const KIND_ORDER: Readonly<Record<ArtifactKind, number>> = { image: 0, video: 1, audio: 1, file: 2 };

/**
 * The files that a finished turn produced: what it wrote, and what its tools and its answer name, as long as that
 * exists and is as new as the turn.
 */
export function buildTurnArtifacts(
  turn: FinishedTurn,
  registerArtifactPath: WorkspaceServices["registerArtifactPath"],
): TurnArtifact[] {
  return new ArtifactSearch(turn, registerArtifactPath).run();
}

/** More of them are a list of places, which would bury the answer under cards. */
const MOST_HANDED_OVER = 6;

/**
 * The files that an answer hands over without having made them, as when the user asks where one is. The model is told
 * to name those by their whole path and all others without it, so whichever it means, it says so.
 */
export function filesHandedOver(
  turn: FinishedTurn,
  made: readonly TurnArtifact[],
  registerArtifactPath: WorkspaceServices["registerArtifactPath"],
): TurnArtifact[] {
  return new ArtifactSearch(turn, registerArtifactPath).findHandedOver(made.map((file) => file.path));
}

class ArtifactSearch {
  readonly #turn: FinishedTurn;
  readonly #register: WorkspaceServices["registerArtifactPath"];
  readonly #workspacePath: string;
  readonly #repositoryOf: ReturnType<typeof repositoriesIn>;
  readonly #produced = new Set<string>();
  /** Those on the turn's list of changes. */
  readonly #changed = new Set<string>();
  /** Those among them that its own calls have brought, and no job that began before it. */
  readonly #ofCalls = new Set<string>();
  readonly #moved = new Set<string>();
  readonly #isFromMail: (file: string) => boolean;
  /** Changed texts of a project, such as its changelog: they are parts of the work on it, unless the answer hands them over. */
  readonly #ofProject = new Set<string>();
  readonly #onlyRead = new Set<string>();
  readonly #artifacts = new Map<string, TurnArtifact>();
  /** Each path is looked up once. Whether its file is new enough depends on who names it. */
  readonly #stats = new Map<string, Stats | null>();
  /** Their names, by folder. */
  readonly #filmPieces = new Map<string, ReadonlySet<string>>();

  constructor(turn: FinishedTurn, register: WorkspaceServices["registerArtifactPath"]) {
    this.#turn = turn;
    this.#register = register;
    this.#isFromMail = findSavedFromMail(turn.tools ?? []);
    this.#workspacePath = turn.workspacePath ? path.resolve(turn.workspacePath) : "";
    this.#repositoryOf = this.#workspacePath ? repositoriesIn(this.#workspacePath) : () => null;
  }

  run(): TurnArtifact[] {
    const { expectedArtifactPaths = [], fileChanges = [], tools = [], assistantText = "" } = this.#turn;
    const since = timeFloor(this.#turn.startedAt);
    for (const expected of expectedArtifactPaths) this.#addProduced("inherited_delivery", expected);
    const calls = new Set(tools.map((tool) => fieldsOf(tool).id));
    const isNamed = namesFileIn(assistantText);
    const isOtherState = findSwitched(since, this.#repositoryOf);
    for (const change of fileChanges) {
      if (!isPlainRecord(change) || typeof change.filePath !== "string") continue;
      const { filePath, movedFrom, userWork, status, toolId } = change;
      const location = resolveCandidatePath(filePath, this.#workspacePath);
      if (status === "modified") this.#noteOfProject(location);
      this.#produced.add(location);
      this.#changed.add(location);
      if (toolId && calls.has(toolId)) this.#ofCalls.add(location);
      if (movedFrom) this.#moved.add(location);
      if (fileChanges.length > MOST_CHANGED_FILES) continue;
      // Files that were renamed or sorted into folders would bury the answer below them, and the user's own are no results.
      if (!(movedFrom || userWork === "unclear" || isOtherState(location)) || isNamed(filePath))
        this.#addProduced("file_change", filePath);
    }
    for (const tool of tools) if (isPlainRecord(tool)) this.#addTool(tool, since);
    for (const mentioned of collectPathLikeStrings(assistantText, this.#workspacePath))
      for (const reading of [mentioned, withoutPercentCodes(mentioned) ?? ""])
        this.#add("assistant_text", reading, { since, insideWorkspace: true });
    for (const named of this.#namedIn(assistantText, since))
      this.#add("assistant_text", named, { since, insideWorkspace: true, anyKind: true });
    return this.#results();
  }

  findHandedOver(made: readonly string[]): TurnArtifact[] {
    const { assistantText = "" } = this.#turn;
    // What the user wants on the desktop is looked for there, not beside its copy in the workspace.
    const folders = this.#workspacePath ? [this.#workspacePath, userHome()] : [];
    const named = distinct(folders.flatMap((folder) => filesNamedWhole(assistantText, folder)));
    const others = named.filter((file) => !made.includes(file));
    const unnamed = this.#findSavedUnnamed();
    const shown = others.length > MOST_HANDED_OVER ? unnamed : [...others, ...unnamed];
    for (const file of shown) this.#add("assistant_text", file, { anyKind: true });
    return this.#results(unnamed);
  }

  /** What came with a mail and is private: the model was told no name that it could give the user. By its size the file is known. */
  #findSavedUnnamed(): string[] {
    return (this.#turn.tools ?? []).flatMap((tool) => {
      const { name, result } = fieldsOf(tool);
      const saved = fieldsOf(parseJson(toolResultText(result)));
      const place = textOf(saved.path);
      if (name !== SAVE_TOOL || path.basename(place) !== KEPT_PRIVATE_NAME) return [];
      const alike = filesOf(path.dirname(place)).filter((file) => fileStats(file)?.size === saved.size);
      return alike.length === 1 ? alike : [];
    });
  }

  /** `unnamed` are private ones that the user is shown all the same. */
  #results(unnamed: readonly string[] = []): TurnArtifact[] {
    const found = [...this.#artifacts.values()].filter((artifact) => this.#isResult(artifact));
    const { sessionId } = this.#turn;
    const { assistantText = "" } = this.#turn;
    const placeInAnswer = ({ fileName }: TurnArtifact) => {
      const place = assistantText.indexOf(fileName);
      return place < 0 ? assistantText.length : place;
    };
    const { places } = found.length > 0 ? findPrivatePlaces(this.#workspacePath, sessionId) : { places: [] };
    return found
      .filter(
        (artifact) =>
          unnamed.includes(artifact.path) ||
          // Whatever else has changed there, the user has done.
          this.#changed.has(artifact.path) ||
          !places.some((place) => isPathIn(place, realPathOf(artifact.path))),
      )
      .sort(
        (left, right) =>
          // Of many files the page shows only the first, and what the answer speaks of belongs to these.
          Number(isInAnswer(right)) - Number(isInAnswer(left)) ||
          KIND_ORDER[left.kind] - KIND_ORDER[right.kind] ||
          placeInAnswer(left) - placeInAnswer(right) ||
          left.relativePath.localeCompare(right.relativePath),
      );
  }

  /** The files that the answer names in whatever way: those that changed, and those that lie open in the workspace. */
  #namedIn(answer: string, since: number): string[] {
    // Without a beginning of the turn, every file that was ever spoken of would be one of its results.
    if (!since || !/\.\w/.test(answer)) return [];
    return distinct([...this.#changed, ...filesOf(this.#workspacePath)]).filter(namesFileIn(answer));
  }

  #isResult({ path: filePath, fileName, relativePath, source }: TurnArtifact): boolean {
    // A skill that the user keeps moves on from there, and one that they refuse is none.
    if (isFolderOrInside(learnedSkillsInboxDir(), filePath)) return false;
    // Drafts and rendered pages lie there. Only the answer can make one of them a result.
    const isScratch =
      relativePath.split(/[/\\]/).includes(WORK_FOLDER) ||
      engineTempFolder().some((folder) => isFolderOrInside(folder, filePath)) ||
      this.#filmPiecesBeside(filePath).has(fileName);
    if (isScratch) return isInAnswer({ source });
    if (this.#ofProject.has(filePath)) return false;
    if (this.#produced.has(filePath)) return true;
    return !this.#onlyRead.has(filePath) && !NEVER_ARTIFACT_BASENAMES.has(fileName.toLowerCase());
  }

  /** The film is the result, and not what it was cut from. */
  #filmPiecesBeside(file: string): ReadonlySet<string> {
    const folder = path.join(path.dirname(file), FILM_PIECES_FOLDER);
    const known = this.#filmPieces.get(folder);
    if (known) return known;
    const pieces = new Set(
      namesIn(folder).map((name) => {
        const record = readJsonFile(path.join(folder, name));
        return record.state === "ok" ? path.basename(textOf(fieldsOf(record.value).path)) : "";
      }),
    );
    this.#filmPieces.set(folder, pieces);
    return pieces;
  }

  #addTool(tool: Record<string, unknown>, turnSince: number): void {
    const { readOnly } = resolveToolSemantics(tool);
    const name = String(tool.name ?? "").toLowerCase();
    const writes = isFileWritingTool(name);
    // The file that it was to write may well exist, and is no result of this turn.
    if (writes && tool.status === "failed") return;
    for (const named of writtenPaths(tool.input)) {
      // What stands there again as git has it, as after a conflict, is no longer among the changes.
      if (writes && this.#turn.fileChanges)
        this.#noteOfProject(resolveCandidatePath(named, this.#workspacePath));
      if (writes) this.#addProduced("tool_write", named);
      else if (readOnly) this.#onlyRead.add(resolveCandidatePath(named, this.#workspacePath));
    }
    // What reading tools answer is full of paths that the turn had no part in.
    if (readOnly) return;
    const mentioned = collectPathLikeStrings(tool.result, this.#workspacePath);
    if (!writes && PRODUCES_FILES.test(name))
      collectPathLikeStrings(tool.input, this.#workspacePath, mentioned);
    const since = timeFloor(tool.startedAt) || turnSince;
    for (const candidate of mentioned)
      if (!(printsAnything(name) && this.#isKnown(candidate))) this.#add("tool_output", candidate, { since });
  }

  /**
   * A command also lists or reads what others have made, and of forty files prints the first. What it has made itself in the
   * workspace stands among the changes.
   */
  #isKnown(candidate: string): boolean {
    if (!(this.#turn.fileChanges && this.#workspacePath) || this.#turn.isUncompared) return false;
    return isFolderOrInside(this.#workspacePath, resolveCandidatePath(candidate, this.#workspacePath));
  }

  /** The turn answers for what it has written itself. What it has unpacked is older, and what it has saved from a mail is as it came. */
  #isOthers(filePath: string, { mtimeMs }: Stats): boolean {
    const isOlder = this.#ofCalls.has(filePath) && mtimeMs < timeFloor(this.#turn.startedAt);
    return isOlder || this.#moved.has(filePath) || this.#isFromMail(filePath);
  }

  /** Of a text in a repository. Those that the turn was to deliver or has made are known as its own by now. */
  #noteOfProject(location: string): void {
    const isText = fileKindOf(extensionOf(location))?.mimeType.startsWith("text/");
    if (isText && !this.#produced.has(location) && this.#repositoryOf(location))
      this.#ofProject.add(location);
  }

  #addProduced(source: Source, candidate: string): void {
    this.#produced.add(resolveCandidatePath(candidate, this.#workspacePath));
    this.#add(source, candidate, { allowSupportFiles: true });
  }

  #add(source: Source, candidate: string, rules: CandidateRules): void {
    const filePath = resolveCandidatePath(candidate, this.#workspacePath);
    if (!filePath) return;
    const known = this.#artifacts.get(filePath);
    const isOutside = this.#workspacePath && !isFolderOrInside(this.#workspacePath, filePath);
    if (rules.insideWorkspace && isOutside && !known) return;
    if (!rules.allowSupportFiles && SUPPORT_FILES.test(filePath.replaceAll("\\", "/"))) return;
    if (!known) {
      const artifact = this.#read(filePath, source, rules);
      if (artifact) this.#artifacts.set(filePath, artifact);
      return;
    }
    const sources = known.source.split(",");
    if (!sources.includes(source)) known.source = [...sources, source].join(",");
  }

  #read(filePath: string, source: Source, { since = 0, anyKind }: CandidateRules): TurnArtifact | null {
    const ext = extensionOf(filePath);
    const fileKind = fileKindOf(ext) ?? (anyKind ? plainFileKindOf(ext) : undefined);
    if (fileKind && !this.#stats.has(filePath)) this.#stats.set(filePath, fileStats(filePath));
    const stats = this.#stats.get(filePath);
    if (!fileKind || !stats || stats.mtimeMs < since) return null;
    const { kind, mimeType } = fileKind;
    const facts = { kind, mimeType, bytes: stats.size, updatedAt: Math.round(stats.mtimeMs) };
    const id = this.#registeredId(filePath, { kind, mimeType, source }) || artifactId(filePath);
    return {
      id,
      artifactId: id,
      path: filePath,
      relativePath: relativeTo(this.#workspacePath, filePath),
      fileName: path.basename(filePath),
      ext,
      ...facts,
      source,
      ...(this.#isOthers(filePath, stats) && { isMoved: true }),
    };
  }

  #registeredId(filePath: string, facts: Pick<TurnArtifact, "kind" | "mimeType" | "source">): string {
    if (!this.#workspacePath) return "";
    const registered = this.#register(filePath, { workspacePath: this.#workspacePath, ...facts });
    return registered.ok ? registered.artifactId : "";
  }
}

/** Tells of a file whether it lies in a repository that has brought another state of its files. */
function findSwitched(since: number, repositoryOf: (file: string) => UserRepository | null) {
  const known = new Map<UserRepository, boolean>();
  return (file: string): boolean => {
    const repository = since ? repositoryOf(file) : null;
    if (!repository) return false;
    const hasSwitched = known.get(repository) ?? hasGitSwitched(repository.store, since);
    known.set(repository, hasSwitched);
    return hasSwitched;
  };
}

/** Entries of git's log with the revisions before and after. The others tell of a commit, which changes no file. */
const GIT_MOVES = /^(\w+) (\w+) .*> (\d+) \S+\t(?!commit)/gm;

/** Whether git has brought another state of the files, which the repository had before. */
function hasGitSwitched(git: string, since: number): boolean {
  const isNew = (file: string) => (fileStats(path.join(git, file))?.mtimeMs ?? 0) >= since;
  if (!isNew("logs/HEAD")) return false;
  if (isNew("refs/stash")) return true;
  try {
    return [...readFileSync(path.join(git, "logs/HEAD"), "utf8").matchAll(GIT_MOVES)].some(
      // A new branch begins where the old one stands.
      ([, before, after, seconds]) => before !== after && 1000 * Number(seconds) >= since,
    );
  } catch {
    // It may belong to another user of the machine.
    return false;
  }
}

function timeFloor(startedAt: unknown): number {
  return typeof startedAt === "number" && startedAt > 0 ? startedAt - MTIME_TOLERANCE_MS : 0;
}

function fileStats(filePath: string): Stats | null {
  try {
    const stats = statSync(filePath);
    return stats.isFile() ? stats : null;
  } catch {
    // What looked like a path names nothing.
    return null;
  }
}

function filesOf(folder: string): string[] {
  if (!folder) return [];
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
      entry.isFile() ? [path.join(folder, entry.name)] : [],
    );
  } catch {
    // The workspace may be gone by now, and its files with it.
    return [];
  }
}

function relativeTo(workspacePath: string, filePath: string): string {
  if (!workspacePath || !isFolderOrInside(workspacePath, filePath)) return filePath;
  return path.relative(workspacePath, filePath).split(path.sep).join("/");
}

const isInAnswer = ({ source }: Pick<TurnArtifact, "source">): boolean => source.includes("assistant_text");

const artifactId = (filePath: string): string =>
  `artifact_${createHash("sha1").update(filePath).digest("hex").slice(0, 16)}`;
