/*
 * Keeps a list for each project of the memory kinds that are switched off. A kind missing from the
 * list is on, so a project without a file has them all.
 */
import type { MemoryPreferences } from "../../shared/channels/index.ts";
import { MEMORY_CATEGORIES, type MemoryKind } from "../../shared/records/index.ts";
import { isPlainRecord, listOf } from "../../shared/values/index.ts";
import { JsonDocument } from "../base/index.ts";
import { workspaceStorePath } from "./store-path.ts";

const isMemoryKind = (value: unknown): value is MemoryKind =>
  MEMORY_CATEGORIES.some((kind) => kind === value);

/**
 * Stored and changed lists both pass through here: ["odd", "evidence_gap", "evidence_gap"] becomes
 * ["evidence_gap"].
 */
function preferencesOf(disabledKinds: unknown): MemoryPreferences {
  return { schemaVersion: 1, disabledKinds: [...new Set(listOf(disabledKinds).filter(isMemoryKind))] };
}

const documentOf = (projectId: string) =>
  new JsonDocument({
    file: () => workspaceStorePath("memory-preferences", projectId),
    // Content that is no record counts as unparsable, while a record without the field gives an
    // empty list.
    parse: (content) => (isPlainRecord(content) ? preferencesOf(content.disabledKinds) : undefined),
  });

export function readMemoryPreferences(projectId: string): MemoryPreferences {
  return documentOf(projectId).readOr(preferencesOf([]));
}

/** Null for a kind that is none; nothing is written then. */
export function setMemoryCategoryEnabled(
  projectId: string,
  kind: string,
  enabled: boolean,
): MemoryPreferences | null {
  if (!isMemoryKind(kind)) return null;
  return documentOf(projectId).update((current) => {
    const disabled = current?.disabledKinds ?? [];
    // Switching a kind off twice is harmless, since preferencesOf drops the repetition.
    return preferencesOf(enabled ? disabled.filter((other) => other !== kind) : [...disabled, kind]);
  });
}
