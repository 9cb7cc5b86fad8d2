import type { MarkedToken, Token, Tokens } from "marked";
import { drawnRows, patchChildren, ROWS_MARK } from "./patch.ts";

/**
 * A list or table that would take too long to draw at once. It comes into the page empty and is filled some rows at a
 * time; while it grows, only its last rows are drawn again.
 */
export type LongBlock = Tokens.List | Tokens.Table;

const MOST_ROWS_OF_SHORT = 10;
/** A row with a formula takes some milliseconds. */
const ROWS_AT_ONCE = 3;

const rowCount = (block: LongBlock): number => (block.type === "list" ? block.items : block.rows).length;

export function isLong(block: Token): block is LongBlock {
  const known = block as MarkedToken;
  return (known.type === "list" || known.type === "table") && rowCount(known) > MOST_ROWS_OF_SHORT;
}

export const withRows = (block: LongBlock, from: number, to: number): LongBlock =>
  block.type === "list"
    ? { ...block, items: block.items.slice(from, to) }
    : { ...block, rows: block.rows.slice(from, to) };

export const rowHolderOf = (host: HTMLElement, number: number): HTMLElement | null =>
  host.querySelector(`[${ROWS_MARK}="${number}"]`);

/** All that decides how rows look. */
const sourceOf = (rows: LongBlock): string =>
  JSON.stringify(
    rows.type === "list"
      ? [rows.loose, rows.items.map((item) => item.raw)]
      : [rows.align, rows.rows.map((row) => row.map((cell) => cell.text))],
  );

/** The rows of a drawn list or table, and whatever raw markup in them has pushed out of it. */
function rowNodes(tree: DocumentFragment): ChildNode[] {
  const outer = tree.firstElementChild;
  const holder = outer?.matches("ul, ol") ? outer : outer?.querySelector("tbody");
  const nodes = [...(holder?.childNodes ?? []), ...[...tree.childNodes].filter((node) => node !== outer)];
  return nodes.filter((node) => node instanceof Element || node.textContent?.trim());
}

/** Each step draws some rows. The steps may be given up at any point: the next render goes on from there. */
export function* fillSteps(
  findHolder: () => HTMLElement | null,
  block: LongBlock,
  manner: unknown,
  draw: (rows: LongBlock) => DocumentFragment,
): Generator<void> {
  const holder = findHolder();
  if (!holder) return;
  const drawn = drawnRows.get(holder) ?? [];
  // It was drawn whole while it was short.
  if (drawn.length === 0) for (const node of [...holder.childNodes]) if (node instanceof Text) node.remove();
  drawnRows.set(holder, drawn);
  let from = 0;
  for (let index = 0; index * ROWS_AT_ONCE < rowCount(block); index += 1) {
    const rows = withRows(block, index * ROWS_AT_ONCE, (index + 1) * ROWS_AT_ONCE);
    const source = sourceOf(rows);
    let group = drawn[index];
    if (group?.source !== source || group.manner !== manner) {
      const nodes = rowNodes(draw(rows));
      const until = holder.childNodes[from + (group?.nodes ?? nodes.length)] ?? null;
      patchChildren(holder, nodes, { from, until });
      group = { source, manner, nodes: nodes.length };
      drawn[index] = group;
      yield;
    }
    from += group.nodes;
  }
  drawn.length = Math.ceil(rowCount(block) / ROWS_AT_ONCE);
  patchChildren(holder, [], { from, until: null });
}
