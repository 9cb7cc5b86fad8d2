/* The standing index of a workspace, which follows its files one by one. Its sources have relative paths. */

import { existsSync, statSync } from "node:fs";
import path from "node:path";
import { firstUnits } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, isInsideFolder, realPathOf } from "../../base/index.ts";
import { escapeLocalPathText } from "../../engine-text/index.ts";
import { readPassedOver } from "../../files/index.ts";
import type { IndexMatch, SourceStamp } from "../../store/index.ts";
import { looksUnchanged } from "./freshness.ts";
import { type WorkspaceKnowledgeStore, withKnowledgeStore } from "./knowledge-store.ts";
import { autoChunkId, autoIndexId } from "./names.ts";
import { createSourceReader } from "./source-reader.ts";
import { candidateFiles } from "./walk.ts";

const log = getLogger("auto-index");

const MAX_CHANGES = 40;
const DEFAULT_RECONCILED_FILES = 800;
const MAX_HITS = 5;
const MAX_CONTEXT_CHARACTERS = 1200;
const HIT_EXCERPT_LENGTH = 180;
const HITS_HEADER =
  "Workspace index hits (RETRIEVAL, not proof — open the file to confirm before relying on it):";

export interface IngestRequest {
  readonly workspacePath: string;
  readonly changes: readonly { readonly filePath: string; readonly status: string }[];
}

/** One run over some of a workspace's files. A file that fails is counted as skipped. */
class AutoIndexRun {
  readonly counts = { indexed: 0, skipped: 0, evicted: 0 };
  readonly indexId: string;
  readonly base: string;
  readonly #store: WorkspaceKnowledgeStore;
  readonly #readSource = createSourceReader();

  constructor(store: WorkspaceKnowledgeStore) {
    this.#store = store;
    this.indexId = autoIndexId(store.workspace);
    this.base = store.workspace.workspacePath;
  }

  async index(filePath: string): Promise<void> {
    const source = await this.#readSource(filePath);
    const sourcePath = path.relative(this.base, filePath);
    try {
      if ("chunks" in source && source.chunks.length > 0) {
        const idOf = (place: number) => autoChunkId(this.indexId, sourcePath, place + 1);
        const chunks = source.chunks.map((chunk, place) => ({ ...chunk, chunkId: idOf(place), sourcePath }));
        this.#store.rows.replaceSource(this.indexId, sourcePath, chunks, source.stamp);
        this.counts.indexed += 1;
        return;
      }
    } catch (error) {
      log.warn("%s not indexed: %s", sourcePath, errorMessage(error));
    }
    this.counts.skipped += 1;
  }

  evict(sourcePaths: readonly string[]): void {
    this.counts.evicted += this.#store.rows.evictSources(sourcePaths);
  }

  async finish() {
    if (this.counts.indexed > 0) await this.#store.register(this.indexId, this.base);
    return { indexId: this.indexId, ...this.counts };
  }
}

/** Takes in what a turn has changed. */
export function autoIndexChangedFiles({ workspacePath, changes }: IngestRequest) {
  return withKnowledgeStore(workspacePath, async (store) => {
    const run = new AutoIndexRun(store);
    const handled = new Set<string>();
    for (const change of changes.slice(0, MAX_CHANGES)) {
      // A turn names files as the workspace was opened, which may be through a link; and a link may lead out of it.
      const filePath = realPathOf(path.resolve(run.base, change.filePath));
      if (handled.has(filePath)) continue;
      handled.add(filePath);
      const isGone = change.status.toLowerCase() === "deleted" || !existsSync(filePath);
      if (!isInsideFolder(run.base, filePath)) run.counts.skipped += 1;
      else if (isGone) run.evict([path.relative(run.base, filePath), filePath]);
      else await run.index(filePath);
    }
    return run.finish();
  });
}

/** Catches up with what has changed outside the turns. */
export function reconcileWorkspaceIndex(input: {
  readonly workspacePath: string;
  readonly maxFiles?: number;
}) {
  return withKnowledgeStore(input.workspacePath, async (store) => {
    const run = new AutoIndexRun(store);
    const unseen = store.rows.readSourceStamps(run.indexId);
    const { files, truncated } = await candidateFiles(run.base, input.maxFiles ?? DEFAULT_RECONCILED_FILES);
    for (const filePath of files) {
      const sourcePath = path.relative(run.base, filePath);
      if (isAsStamped(filePath, unseen.get(sourcePath))) run.counts.skipped += 1;
      else await run.index(filePath);
      unseen.delete(sourcePath);
    }
    // Files beyond a cut were not seen, and are not gone.
    if (!truncated) run.evict([...unseen.keys()]);
    return { ...(await run.finish()), scanned: files.length };
  });
}

function isAsStamped(filePath: string, stamp: SourceStamp | undefined): boolean {
  try {
    return stamp !== undefined && looksUnchanged(statSync(filePath), stamp);
  } catch {
    return false;
  }
}

/** Likely places for a request, as a text for the engine. Empty when there are none. */
export function retrieveWorkspaceContext(input: { readonly workspacePath: string; readonly query: string }) {
  return withKnowledgeStore(input.workspacePath, (store) => {
    const found = store.queryIndex({
      indexId: autoIndexId(store.workspace),
      query: input.query,
      limit: MAX_HITS,
    });
    const passedOver = readPassedOver(store.workspace.workspacePath);
    const matches = found.ok ? found.matches.filter(({ sourcePath }) => !passedOver.has(sourcePath)) : [];
    let text = HITS_HEADER;
    for (const line of matches.map(lineOfHit)) {
      if (text.length + 1 + line.length > MAX_CONTEXT_CHARACTERS) break;
      text += `\n${line}`;
    }
    return text === HITS_HEADER ? "" : text;
  });
}

function lineOfHit({ sourcePath, rangeType, rangeStart, rangeEnd, excerpt }: IndexMatch): string {
  const lines = rangeType === "lines" ? `:${rangeStart}-${rangeEnd}` : "";
  return `- ${escapeLocalPathText(sourcePath)}${lines} — ${firstUnits(excerpt, HIT_EXCERPT_LENGTH)}`;
}
