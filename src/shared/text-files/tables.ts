const SEPARATORS = [",", ";", "\t", "|"];
const SAMPLED_ROWS = 50;
/** A first line for Excel alone. */
const NAMED_SEPARATOR = /^sep=([^\r\n])\r?\n/i;

/** A table as lines of text, such as a CSV file. */
export function readTable(text: string): { readonly separator: string; readonly rows: Iterable<string[]> } {
  const [line = "", named] = NAMED_SEPARATOR.exec(text) ?? [];
  const table = text.slice(line.length);
  const separator = named ?? separatorOf(table);
  return { separator, rows: rowsOf(table, separator) };
}

/** The one that parts most rows alike: a price has a comma, too. */
function separatorOf(text: string): string {
  const [best] = SEPARATORS.map((separator) => {
    const sizes = new Map<number, number>();
    let left = SAMPLED_ROWS;
    for (const { length } of rowsOf(text, separator)) {
      if (length > 1) sizes.set(length, (sizes.get(length) ?? 0) + 1);
      left -= 1;
      if (!left) break;
    }
    const [[size, alike] = [0, 0]] = [...sizes].sort(([, one], [, other]) => other - one);
    return { separator, size, alike };
  }).sort((one, other) => other.alike - one.alike || other.size - one.size);
  return best?.separator ?? ",";
}

/** A cell in quotes may hold separators, ends of lines and doubled quotes. */
function* rowsOf(text: string, separator: string): Generator<string[]> {
  const cell = new RegExp(
    `(?:"([^"]*(?:""[^"]*)*)"|([^\\${separator}\\r\\n]*))(\\${separator}|\\r\\n?|\\n|$)`,
    "y",
  );
  let row: string[] = [];
  while (cell.lastIndex < text.length) {
    const [, quoted, plain = "", end] = cell.exec(text) ?? [];
    row.push(quoted?.replaceAll('""', '"') ?? plain);
    if (end === separator) continue;
    yield row;
    row = [];
  }
  if (row.length) yield row;
}
