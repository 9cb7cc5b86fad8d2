import { existsSync } from "node:fs";
import { backupOf, isPlainRecord, readJsonFile } from "../base/index.ts";
import { deletedSessionsPath, sessionsConfigPath, sessionsIndexPath } from "../config/index.ts";

export type JsonRecord = Record<string, unknown>;

/** The list of conversations as a file holds it: the index, or the older file where there is no index yet. */
export function sessionStorePath(): string {
  return existsSync(sessionsIndexPath()) ? sessionsIndexPath() : sessionsConfigPath();
}

/**
 * Whether a list of today's is gone or has lost its `member`, and has a backup. Its manager restores it after the
 * migration: whatever was written in its place first would count as sound, and push the backup out.
 */
export function waitsForBackup(file: string, member: "sessions" | "projects"): boolean {
  return existsSync(backupOf(file)) && readRecord(file)?.[member] === undefined;
}

/** Nothing for a file that is missing, damaged or holds no record: then there is nothing to bring forward. */
export function readRecord(file: string): JsonRecord | undefined {
  const read = readJsonFile(file);
  return read.state === "ok" && isPlainRecord(read.value) ? read.value : undefined;
}

/** Conversations that the user has deleted: nothing that is left of one may bring it back. */
export function deletedSessionIds(): Set<string> {
  const sessions = readRecord(deletedSessionsPath())?.sessions;
  return new Set(isPlainRecord(sessions) ? Object.keys(sessions) : []);
}

export function timeOf(session: JsonRecord): number {
  const time = Date.parse(String(session.updatedAt || session.createdAt));
  return Number.isNaN(time) ? 0 : time;
}
