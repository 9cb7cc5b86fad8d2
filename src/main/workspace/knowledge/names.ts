/* What workspaces, indexes and their files are called. */

import { realPathOf, sha256Hex } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import type { KnowledgeWorkspace } from "../../store/index.ts";

const MAX_ID_LENGTH = 160;

/** Of the file's bytes: a text that is not UTF-8 would never equal its decoded form. */
export const contentHash = (bytes: Uint8Array): string => `sha256:${sha256Hex(bytes)}`;

export function safeId(text: string): string {
  const cleaned = text.replace(/[^\w.-]+/g, "_").replace(/^_+|_+$/g, "");
  return cleaned.slice(0, MAX_ID_LENGTH) || "index";
}

/** All spellings of one folder give the same. */
export function locateWorkspace(folder: string): KnowledgeWorkspace {
  const workspacePath = realPathOf(folder);
  const workspaceKey = `ws_${sha256Hex(workspacePath).slice(0, 16)}`;
  const dbPath = userDataPath("knowledge", "workspaces", workspaceKey, "content.sqlite");
  return { workspacePath, workspaceKey, dbPath };
}

export const registryPath = (): string => userDataPath("knowledge", "index-registry.json");

export const fallbackIndexPath = (indexId: string): string =>
  userDataPath("file-intelligence-indexes", `${safeId(indexId)}.json`);

export const newIndexId = (root: string): string => `idx_${sha256Hex(`${root}${Date.now()}`).slice(0, 16)}`;

export const autoIndexId = ({ workspaceKey }: KnowledgeWorkspace): string => `auto_${workspaceKey}`;

/** With the path's digest, since cleaning leaves nothing of a name that is not written in Latin letters. */
export const autoChunkId = (indexId: string, relativePath: string, number: number): string =>
  `${indexId}:${safeId(relativePath)}-${sha256Hex(relativePath).slice(0, 12)}:${number}`;
