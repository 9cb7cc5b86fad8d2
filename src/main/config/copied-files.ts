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
  backup: "same",
  isExpendable: true,
});

/** Many copies go with their conversation. Once in each run is enough to forget them. */
let isTidied = false;

/**
 * Says what a copy that the application makes is made of: it is as private as that, now or once the user calls it so.
 * The conversation to which the file was attached may read it all the same.
 */
export function noteCopy(copy: string, originals: readonly string[], sessionId = ""): void {
  const noted = { copy: realPathOf(copy), originals: originals.map(realPathOf), sessionId };
  const isSame = (file: CopiedFile) => String(file.originals) === String(noted.originals);
  document.update(({ files } = { files: [] }) => {
    const others = files.filter(
      (file) => file.copy !== noted.copy || (isSame(file) && file.sessionId !== sessionId),
    );
    const left = isTidied ? others : others.filter((file) => existsSync(file.copy));
    isTidied = true;
    return { files: [...left, noted] };
  });
}
