/*
 * Decides which entries a folder list shows, in which order, and how a selection changes by one
 * step. Both functions return new values and leave their input alone. A selection holds row
 * numbers, not entries, so it is valid only for the list it was made on.
 */
import { textOrder } from "../../../../shared/values/index.ts";
import type { FolderEntry } from "../../../services/dialog-protocol.ts";
import { fitsFilter } from "../../../services/file-filter.ts";
import type { FileFilter } from "../../../types.ts";

/** Folders always stay in sight, since the way to a file leads through them. */
export function visibleEntries(
  entries: FolderEntry[],
  showFiles: boolean,
  filter: FileFilter | undefined,
  language: string,
  isNewestFirst = false,
): FolderEntry[] {
  const compareNames = textOrder(language || undefined, { numeric: true, sensitivity: "base" });
  // An entry without a time counts as 0 and comes last; equal times fall through to the names.
  const age = (one: FolderEntry, other: FolderEntry) =>
    isNewestFirst ? (other.modified ?? 0) - (one.modified ?? 0) : 0;
  return entries
    .filter((entry) => entry.isFolder || (showFiles && fitsFilter(entry.name, filter)))
    .sort(
      (one, other) =>
        Number(other.isFolder) - Number(one.isFolder) ||
        age(one, other) ||
        compareNames(one.name, other.name),
    );
}

/** Which rows of a list are chosen, and from where a range grows. */
export interface RowSelection {
  rows: ReadonlySet<number>;
  active: number;
  anchor: number;
}

export const NOTHING_SELECTED: RowSelection = { rows: new Set(), active: -1, anchor: -1 };

export type SelectionStep = "only" | "toggle" | "range";

export function selectRow(selection: RowSelection, row: number, step: SelectionStep): RowSelection {
  // Anchor 5 and row 2 select rows 2 to 5. The anchor stays, so a next range to 7 selects 5 to 7.
  if (step === "range" && selection.anchor >= 0) {
    const first = Math.min(selection.anchor, row);
    const length = Math.abs(selection.anchor - row) + 1;
    const rows = new Set(Array.from({ length }, (_, offset) => first + offset));
    return { rows, active: row, anchor: selection.anchor };
  }
  if (step === "toggle") {
    const rows = new Set(selection.rows);
    // `delete` answers false when the row was not chosen.
    if (!rows.delete(row)) rows.add(row);
    return { rows, active: row, anchor: row };
  }
  return { rows: new Set([row]), active: row, anchor: row };
}
