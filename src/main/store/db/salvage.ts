import Database from "better-sqlite3";
import { errorCode } from "../../base/index.ts";
import { isDamage } from "./db.ts";

/** How much of a damaged database the new one holds. Indexes are made anew and never count as lost. */
export type Salvaged = "all" | "part" | "nothing";

interface SchemaEntry {
  type: "table" | "index" | "view" | "trigger";
  name: string;
  sql: string;
  /** For tables: "table", "virtual", or "shadow" for those that a virtual one keeps its data in. */
  kind: string | null;
  withoutRowid: number | null;
}

type Row = unknown[];

const LOWEST_ROWID = -(2n ** 63n);
const HIGHEST_ROWID = 2n ** 63n - 1n;
/** Behind damage, row ids are tried one by one; after this many the steps double, so that the search ends. */
const SINGLE_STEPS = 20_000;

/**
 * Copies the schema and every row that can still be read into the new file `targetPath`. The damaged file is only
 * read. Throws when the new file cannot be written.
 */
export function salvageDatabase(damagedPath: string, targetPath: string): Salvaged {
  const source = new Database(damagedPath, { readonly: true });
  try {
    const schema = readSchema(source);
    if (schema.length === 0) return "nothing";
    const target = new Database(targetPath);
    try {
      target.pragma("foreign_keys = OFF");
      return target.transaction(() => copyDatabase(source, target, schema))();
    } finally {
      target.close();
    }
  } finally {
    source.close();
  }
}

function readSchema(source: Database.Database): SchemaEntry[] {
  try {
    // Without this SQLite refuses a file that is shorter than its header says.
    source.unsafeMode().pragma("writable_schema = ON");
    return source
      .prepare<[], SchemaEntry>(
        `SELECT entry.type, entry.name, entry.sql, list.type AS kind, list.wr AS withoutRowid
         FROM sqlite_schema AS entry LEFT JOIN pragma_table_list AS list ON list.name = entry.name
         WHERE entry.sql IS NOT NULL AND entry.name NOT GLOB 'sqlite_*' ORDER BY entry.rowid`,
      )
      .all();
  } catch (error) {
    if (isDamage(error)) return [];
    throw error;
  }
}

function copyDatabase(source: Database.Database, target: Database.Database, schema: SchemaEntry[]): Salvaged {
  const create = (wanted: (entry: SchemaEntry) => boolean) => {
    for (const entry of schema) if (wanted(entry)) target.exec(entry.sql);
  };
  create(({ type, kind }) => type !== "trigger" && kind !== "shadow");
  const whole = schema
    .filter(({ kind }) => kind === "table")
    .map((table) => copyTable(source, target, table));
  for (const { name } of schema.filter(({ kind, sql }) => kind === "virtual" && /USING fts5/i.test(sql))) {
    target.exec(`INSERT INTO ${quoted(name)} (${quoted(name)}) VALUES ('rebuild')`);
  }
  // Last, or they would act on the copied rows a second time.
  create(({ type }) => type === "trigger");
  target.pragma(`user_version = ${Number(source.pragma("user_version", { simple: true }))}`);
  return whole.every(Boolean) ? "all" : "part";
}

/** False when rows were lost. */
function copyTable(source: Database.Database, target: Database.Database, table: SchemaEntry): boolean {
  const name = quoted(table.name);
  const described = target
    .prepare<[string], { name: string; pk: number }>("SELECT name, pk FROM pragma_table_info(?) ORDER BY pk")
    .all(table.name);
  const columns = [
    ...(table.withoutRowid ? [] : ["rowid"]),
    ...described.map((column) => quoted(column.name)),
  ];
  const insert = target.prepare(`INSERT INTO ${name} (${columns}) VALUES (${columns.map(() => "?")})`);
  let isWhole = true;
  const take = (row: Row) => {
    try {
      insert.run(row);
    } catch (error) {
      if (!/^SQLITE_(CONSTRAINT|MISMATCH)/.test(errorCode(error))) throw error;
      isWhole = false;
    }
  };
  const select = (order: string) =>
    source
      .prepare<unknown[], Row>(`SELECT ${columns} FROM ${name} NOT INDEXED ${order}`)
      .raw()
      .safeIntegers();

  if (!table.withoutRowid)
    return readAroundDamage(select("WHERE rowid >= ? ORDER BY rowid"), take) && isWhole;
  if (readUntilDamage(select("").iterate(), take)) return isWhole;
  // There is no number to step over the damage with, so the rest is read from the other end.
  const backwards = described.filter(({ pk }) => pk > 0).map((column) => `${quoted(column.name)} DESC`);
  readUntilDamage(select(`ORDER BY ${backwards}`).iterate(), take);
  return false;
}

/** `select` gives the rows from a row id on, each with its id first. False when damage was met. */
function readAroundDamage(select: Database.Statement<unknown[], Row>, take: (row: Row) => void): boolean {
  let next = LOWEST_ROWID;
  let misses = 0;
  const takeAndNote = (row: Row) => {
    take(row);
    next = BigInt(String(row[0])) + 1n;
    misses = 0;
  };
  if (readUntilDamage(select.iterate(next), takeAndNote)) return true;
  do {
    misses += 1;
    next = next < 0n ? 1n : next + 2n ** BigInt(Math.max(0, misses - SINGLE_STEPS));
  } while (next <= HIGHEST_ROWID && !readUntilDamage(select.iterate(next), takeAndNote));
  return false;
}

/** True when the end was reached. */
function readUntilDamage(rows: Iterable<Row>, take: (row: Row) => void): boolean {
  try {
    for (const row of rows) take(row);
    return true;
  } catch (error) {
    if (isDamage(error)) return false;
    throw error;
  }
}

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;
