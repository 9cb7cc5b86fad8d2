/* Records whose ids nobody can tell by their looks, as in "/orders/PO20261101" and "/staff/mueller". */
import type { ScanDocument, ScanPageRecord } from "../../model/index.ts";
import { stableHash } from "./texts.ts";

type Pages = ScanDocument["pages"];

/** Records of one kind: all that is known to stand in the one place in which their addresses differ. */
interface Kind {
  readonly ids: Set<string>;
  opened: number;
}

/** An address cut at each of its segments: what stands before it, the segment itself, and what follows. */
function cutsOf(url: string) {
  const path = url.replace(/\?.*/s, "");
  return [...path.matchAll(/[^/]+/g)].map(({ 0: id, index }) => ({
    before: path.slice(0, index),
    id,
    after: url.slice(index + id.length),
  }));
}

/** The same for the pages of two orders, whatever these hold. */
const buildOf = ({ headings, tables, inputs, buttons }: ScanPageRecord) =>
  stableHash([
    headings.map(({ level }) => level),
    tables.map(({ headers }) => headers),
    inputs.map(({ name, label }) => name || label),
    buttons.map(({ text }) => text),
  ]);

/**
 * By what stands before the id. The rows of a list lead to such pages, which have one build and whose addresses differ
 * in one place. What their scripts ask for by the same id is of that kind too.
 */
function kindsIn(pages: Pages): Map<string, Kind> {
  const inRows = new Set(
    pages.flatMap(({ links = [] }) => links.flatMap(({ url, inRow }) => (inRow ? url : []))),
  );
  const groups = new Map<string, { before: string; id: string; page: ScanPageRecord }[]>();
  for (const page of pages)
    if (!page.error && inRows.has(page.url))
      for (const { before, id, after } of cutsOf(page.url)) {
        const key = JSON.stringify([before, after, buildOf(page)]);
        groups.set(key, [...(groups.get(key) ?? []), { before, id, page }]);
      }

  const kinds = new Map<string, Kind>();
  for (const group of groups.values()) {
    const ids = new Set(group.map(({ id }) => id));
    if (ids.size < 2) continue;
    const kind = kinds.get(group[0]?.before ?? "") ?? { ids, opened: 0 };
    kind.opened = Math.max(kind.opened, ids.size);
    for (const { before, id, page } of group) {
      kind.ids.add(id);
      kinds.set(before, kind);
      for (const { endpoint } of page.networkContracts)
        for (const cut of cutsOf(endpoint)) if (cut.id === id) kinds.set(cut.before, kind);
    }
  }
  for (const url of inRows) for (const { before, id } of cutsOf(url)) kinds.get(before)?.ids.add(id);
  return kinds;
}

/** Whether so many records of its kind have been opened. */
export function isFurtherRecord(url: string, pages: Pages, enough: number): boolean {
  const kinds = kindsIn(pages);
  return cutsOf(url).some(({ before, id }) => {
    const kind = kinds.get(before);
    return kind !== undefined && kind.opened >= enough && kind.ids.has(id);
  });
}

/**
 * Writes a number in the place of such an id, by which every rule for addresses knows a record. For judging only:
 * nothing may be sent there.
 */
export function recordNumbering(pages: Pages): (url: string) => string {
  const kinds = kindsIn(pages);
  return (url) => {
    const found = cutsOf(url).find(({ before, id }) => kinds.get(before)?.ids.has(id));
    return found ? `${found.before}0${found.after}` : url;
  };
}
