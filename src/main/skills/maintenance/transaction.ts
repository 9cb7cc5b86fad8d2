/*
 * Replaces a catalogue folder and its registry file in one step that can be rolled back. The old
 * folder is renamed to a backup, the staged one takes its place, and then the registry is written.
 * If either of the last two steps fails, the backup returns and the error goes on to the caller;
 * otherwise the backup is deleted.
 */
import { existsSync, renameSync, rmSync } from "node:fs";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { writeJsonFileAtomic } from "../../base/index.ts";

export interface CatalogTransaction {
  readonly catalogDir: string;
  /**
   * Used up by the call: it is renamed to `catalogDir`, so both must lie on the same file system.
   * When the registry write fails, its content is deleted in the rollback, and a retry needs a
   * newly staged folder.
   */
  readonly stagedCatalogDir: string;
  readonly registryPath: string;
  readonly registry: LooseRecord;
}

/** Swaps in the staged catalogue together with its registry. After a failure both are as they were. */
export function applyCatalogTransaction(transaction: CatalogTransaction): void {
  const { catalogDir, stagedCatalogDir, registryPath, registry } = transaction;
  // Checked before anything moves, so a missing staged folder leaves the current catalogue
  // untouched.
  if (!existsSync(stagedCatalogDir)) throw new Error(`staged catalog not found: ${stagedCatalogDir}`);
  // A sibling of the catalogue, so that both renames stay on one file system. Process id and time
  // keep it apart from the backups of other runs.
  const backup = `${catalogDir}.backup-${process.pid}-${Date.now()}`;
  // Outside the `try`: if this rename fails, nothing has moved and there is nothing to roll back.
  // On a first install there is no folder, and so no backup.
  if (existsSync(catalogDir)) renameSync(catalogDir, backup);
  try {
    renameSync(stagedCatalogDir, catalogDir);
    // Written last, so the rollback has only the folder to put back and does not touch the
    // registry file.
    writeJsonFileAtomic(registryPath, registry);
  } catch (error) {
    // Clears the place for the backup, since a rename onto a filled folder fails. `force` covers
    // the case where the staged folder never arrived and nothing is here.
    rmSync(catalogDir, { recursive: true, force: true });
    // Without a backup there was no catalogue before, and the place stays empty.
    if (existsSync(backup)) renameSync(backup, catalogDir);
    throw error;
  }
  // Reached only when both the folder and the registry are new. `force` makes it do nothing after
  // a first install, which has no backup.
  rmSync(backup, { recursive: true, force: true });
}
