import path from "node:path";

/** What LibreOffice, Word, Vim and SQLite keep beside a file while they have it open, and remove when they close it. */
const WHILE_OPEN = /^(?:\.~lock\..+#|~\$.+|\..+\.sw[a-p]|.+\.\w+-(?:wal|shm|journal))$/;

export const isOnlyWhileOpen = (file: string): boolean => WHILE_OPEN.test(path.basename(file));
