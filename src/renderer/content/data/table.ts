/*
 * Turns a data block into a figure whose table is shown at once as plain HTML and later replaced
 * by a sortable one from Tabulator. The block is read once into a model that both tables draw
 * from. At the top the library is imported for its types only; its code is loaded when a table
 * first gets a width on the page, and later tables share that load. If loading or building fails,
 * a plain table with all rows takes over. The figure's disposal covers each stage: waiting,
 * loading and built.
 */
import type { ColumnDefinition, Tabulator } from "tabulator-tables";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { el } from "../../base/index.ts";
import { setDisposal } from "../disposal.ts";
import {
  cellText,
  compareCells,
  endsWithTotal,
  readTable,
  type TableColumn,
  type TableModel,
  tableHeight,
} from "./table-model.ts";
import { watchShownSize } from "./when-shown.ts";

type TableClass = typeof Tabulator;

/** As many rows as can be in sight until the interactive table is there. */
const FIRST_ROWS = 20;

let library: Promise<TableClass> | null = null;

/** One that could not be loaded is not asked for again. */
function loadTableLibrary(): Promise<TableClass> {
  library ??= Promise.all([import("tabulator-tables"), import("./styles/tabulator.css")]).then(
    ([{ TabulatorFull }]) => TabulatorFull,
  );
  return library;
}

/** Shows a table that can be sorted, and at once a plain one in its place. */
export function renderDataTableBlock(block: LooseRecord): HTMLElement {
  const table = readTable(block);
  const figure = el(
    "figure",
    "assistant-renderer-block assistant-renderer-table assistant-renderer-data-table",
  );
  const mount = el("div", "assistant-renderer-table-mount");
  const title = textOf(block.title);
  if (title) figure.append(el("figcaption", "", { textContent: title }));
  figure.append(mount);
  // With nothing to sort, no watch starts and no disposal is needed.
  if (!table.rows.length || !table.columns.length) {
    mount.append(nativeTable(table));
    return figure;
  }

  // The interactive table takes its height from the same function, so the swap does not move what
  // stands below: 3 rows give 3 * 40 + 56 = 176 pixels, 21 rows give 420.
  mount.style.blockSize = `${tableHeight(table.rows.length)}px`;
  mount.append(nativeTable({ ...table, rows: table.rows.slice(0, FIRST_ROWS) }));
  let interactive: Tabulator | null = null;
  let isDisposed = false;
  const upgrade = async () => {
    try {
      const Table = await loadTableLibrary();
      // The figure may have been released during the load. A table built now would never be
      // destroyed, as the disposal has already run.
      if (isDisposed) return;
      const place = el("div");
      mount.replaceChildren(place);
      interactive = createTable(Table, place, table);
    } catch (error) {
      console.warn("[data-table-renderer] the table stays as it is:", error);
      // All rows this time, since nothing will replace this table.
      mount.replaceChildren(nativeTable(table));
    }
  };
  // The observer reports only after this statement is done, so `endWatch` is set by then. Ending
  // the watch first keeps a later resize from building a second table.
  const endWatch = watchShownSize(mount, () => {
    endWatch();
    void upgrade();
  });
  setDisposal(figure, () => {
    isDisposed = true;
    endWatch();
    interactive?.destroy();
  });
  return figure;
}

function nativeTable({ columns, rows }: TableModel): HTMLElement {
  const table = el("table");
  if (columns.length) {
    const head = table.createTHead().insertRow();
    head.append(
      ...columns.map(({ label, isNumeric }) =>
        el("th", isNumeric ? "is-number" : "", { scope: "col", textContent: label }),
      ),
    );
  }
  const body = table.createTBody();
  for (const row of rows)
    body
      .insertRow()
      .append(
        ...columns.map(({ isNumeric }, index) =>
          el("td", isNumeric ? "is-number" : "", { textContent: cellText(row[index]) }),
        ),
      );
  const scroller = el("div", "assistant-renderer-table-scroll");
  scroller.append(table);
  return scroller;
}

/** The library reads a dot in a field's name as a path, so its fields are called after their place. */
const fieldName = (index: number): string => `c${index}`;

function createTable(Table: TableClass, place: HTMLElement, table: TableModel): Tabulator {
  const { columns, rows } = table;
  // Row ids count from 1, so the last of 5 rows has id 5, the row count. Null equals no id, and
  // then no row is held back.
  const totalId = endsWithTotal(table) ? rows.length : null;
  return new Table(place, {
    data: rows.map((row, index) => ({
      __rowId: index + 1,
      ...Object.fromEntries(row.map((value, cell) => [fieldName(cell), value])),
    })),
    index: "__rowId",
    columns: columns.map((column, index) => columnDefinition(column, index, totalId)),
    layout: "fitDataTable",
    height: tableHeight(rows.length),
    rowHeight: 40,
    textDirection: "auto",
  });
}

/** The row `totalId` stays below all others. */
function columnDefinition(column: TableColumn, index: number, totalId: number | null): ColumnDefinition {
  const { label, isNumeric } = column;
  return {
    title: label,
    field: fieldName(index),
    headerSort: true,
    minWidth: 60,
    // The library's types lack it.
    ...{ maxInitialWidth: 420 },
    cssClass: isNumeric ? "is-number" : "",
    sorter(one, other, row, otherRow, _column, direction) {
      const isDescending = direction === "desc";
      const [first, second] = [row, otherRow].map((each) => Number(each.getData().__rowId === totalId));
      // The library reverses the order for a descending sort, so the sign is turned beforehand and
      // the total comes last both ways.
      if (first !== second) return (first ? 1 : -1) * (isDescending ? -1 : 1);
      return compareCells(one, other, column, isDescending);
    },
    // The library takes plain titles for markup. A button can be reached by keyboard.
    titleFormatter: () => el("button", "", { type: "button", title: label, textContent: label }),
    // As a text node, markup in a cell stays plain letters.
    formatter: (cell) => {
      const text = cellText(cell.getValue());
      cell.getElement().title = text;
      return document.createTextNode(text) as unknown as HTMLElement;
    },
  };
}
