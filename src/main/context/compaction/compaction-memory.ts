import { rmSync } from "node:fs";
import path from "node:path";
import { shorten } from "../../../shared/values/index.ts";
import { discard, writeFileAtomic } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import { looksLikeLeakedToolCallText } from "../../engine-text/index.ts";
import type { SessionMemorySummary } from "../summary/summary-record.ts";
import { readSessionSummary } from "../summary/summary-store.ts";

/** For all blocks of a file together. */
const DEFAULT_MAX_CHARS = 1500;
const FACT_CHARS = 400;
const GAP_CHARS = 180;
/** The engine asks for the state of a work. Of an evening in play that leaves neither names nor promises. */
const PLAY = "人物与称呼、关系、承诺、未了的线索、情节进展，以及此刻的场景";

/** The engine's plug-in `compaction-memory` reads this folder. Its files are named after engine sessions. */
export const compactionMemoryDir = (): string => userDataPath("opencode-compaction-memory");

function compactionMemoryFilePath(engineSessionId: string): string {
  return /^[\w-]+$/.test(engineSessionId) ? path.join(compactionMemoryDir(), `${engineSessionId}.json`) : "";
}

/** The most important first; none is taken after one that does not fit. */
function buildCompactionMemoryBlocks(summary: SessionMemorySummary): string[] {
  const result = shorten(summary.lastAssistantResult, FACT_CHARS);
  const gaps = summary.recentEvidenceGaps.slice(-3).flatMap(({ reason }) => shorten(reason, GAP_CHARS) || []);
  const facts = [
    ["角色扮演中须写入摘要：", summary.characterWorlds?.mode === "character" ? PLAY : ""],
    ["未完成/待办：", shorten(summary.pendingTask, FACT_CHARS)],
    ["最近用户意图：", shorten(summary.lastUserIntent, FACT_CHARS)],
    ["最近助手结论：", looksLikeLeakedToolCallText(result) ? "" : result],
    ["待补证据：", gaps.join("；")],
    ["近期文件：", summary.recentFiles.slice(-8).join(", ")],
  ];
  let length = 0;
  return facts
    .flatMap(([label, text]) => (text ? `${label}${text}` : []))
    .filter((block) => {
      length += block.length;
      return length <= DEFAULT_MAX_CHARS;
    });
}

/** Hands the engine what its next compaction of a conversation must keep. Throws when it cannot be written. */
export function writeCompactionMemoryFile(sessionId: string, engineSessionId: string): void {
  const file = compactionMemoryFilePath(engineSessionId);
  if (!file) return;
  const summary = readSessionSummary(sessionId);
  const blocks = summary ? buildCompactionMemoryBlocks(summary) : [];
  // An earlier file may tell of turns that the user has taken back. It goes first also when a new one follows: every
  // send waits for this write, and some file systems write a file out at once when it replaces another.
  rmSync(file, { force: true });
  if (blocks.length > 0)
    writeFileAtomic(file, JSON.stringify({ schemaVersion: 1, blocks }), { isExpendable: true });
}

/** They hold the words of their conversation. Never throws. */
export function removeCompactionMemoryFiles(engineSessionIds: readonly string[]): void {
  for (const file of engineSessionIds.map(compactionMemoryFilePath)) if (file) discard(file);
}
