import { existsSync } from "node:fs";
import { COPIES_FILE, type CopiedFile } from "../../shared/engine-plugins/index.ts";
import { fieldsOf, recordsOf } from "../../shared/values/index.ts";
import { JsonDocument, realPathOf } from "../base/index.ts";
import { userDataPath } from "./paths.ts";

const document = new JsonDocument<{ readonly files: readonly CopiedFile[] }>({
  file: () => userDataPath(COPIES_FILE),
  parse: (content) =>
    Array.isArray(fieldsOf(content).files)
      ? { files: recordsOf(fieldsOf(content).files) as unknown as CopiedFile[] }
      : undefined,
  backup: "former",
  isExpendable: true,
});

let latest: readonly CopiedFile[] = [];

/** The list grows with the user's work, and a message with files adds several lines. Many copies go with their conversation. */
function notedSoFar(): readonly CopiedFile[] {
  if (!document.isAsWritten())
    latest = document.readOr({ files: [] }).files.filter((file) => existsSync(file.copy));
  return latest;
}

/**
 * Says what a copy that the application makes is made of: it is as private as that, now or once the user calls it so.
 * The conversation to which the file was attached may read it all the same.
 */
export function noteCopy(copy: string, originals: readonly string[], sessionId = ""): void {
  const noted = { copy: realPathOf(copy), originals: originals.map(realPathOf), sessionId };
  const isSame = (file: CopiedFile) => String(file.originals) === String(noted.originals);
  const isNoted = (file: CopiedFile) =>
    file.copy === noted.copy && file.sessionId === sessionId && isSame(file);
  const before = notedSoFar();
  if (before.some(isNoted)) return;
  const files = [...before.filter((file) => file.copy !== noted.copy || isSame(file)), noted];
  document.write({ files });
  latest = files;
}
