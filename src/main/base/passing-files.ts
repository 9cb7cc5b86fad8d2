import path from "node:path";
import { statOrNull } from "./files.ts";

/** What LibreOffice, Word, Vim and SQLite keep beside a file while they have it open, and remove when they close it. */
const WHILE_OPEN = /^(?:\.~lock\..+#|~\$.+|\..+\.sw[a-p]|.+\.\w+-(?:wal|shm|journal))$/;

export const isOnlyWhileOpen = (file: string): boolean => WHILE_OPEN.test(path.basename(file));

/**
 * Whether somebody has the file open in one of these editors, and had it so when it last changed: a new letter is opened as soon as
 * it is there. Word leaves out the first letters of a longer name.
 */
export function wasOpenInEditor(file: string): boolean {
  const name = path.basename(file);
  const changedAt = statOrNull(file)?.ctimeMs ?? Date.now();
  const beside = [`.~lock.${name}#`, `.${name}.swp`, ...[0, 1, 2].map((cut) => `~$${name.slice(cut)}`)];
  return beside.some((one) => {
    const openedAt = statOrNull(path.join(path.dirname(file), one))?.birthtimeMs;
    return openedAt !== undefined && openedAt <= changedAt;
  });
}
