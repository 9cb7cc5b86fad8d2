import type { FileFilter } from "../types.ts";

export function fitsFilter(name: string, filter: FileFilter | undefined): boolean {
  if (!filter || filter.extensions.length === 0 || filter.extensions.includes("*")) return true;
  const lowerName = name.toLowerCase();
  return filter.extensions.some((extension) => lowerName.endsWith(`.${extension.toLowerCase()}`));
}

/** The name under which a file is saved: with the filter's first ending where it has none of them. */
export function withEnding(name: string, filter: FileFilter | undefined): string {
  const trimmed = name.trim();
  return !trimmed || fitsFilter(trimmed, filter) ? trimmed : `${trimmed}.${filter?.extensions[0]}`;
}

/** A name whose ending came from the filter before gets that of the new one; any other name stays. */
export function switchEnding(name: string, from: FileFilter | undefined, to: FileFilter | undefined): string {
  const ending = from?.extensions.find((extension) =>
    name.toLowerCase().endsWith(`.${extension.toLowerCase()}`),
  );
  return ending && !fitsFilter(name, to) ? withEnding(name.slice(0, -ending.length - 1), to) : name;
}
