import type { Db } from "../db/index.ts";

export interface CataloguedBlob {
  readonly hash: string;
  readonly bytes: number;
  readonly mime: string | null;
}

/** Catalogues the blob, and counts one more holder when `insertLink` has added a row. */
export function holdBlob(db: Db, blob: CataloguedBlob, insertLink: () => { changes: number }): void {
  db.run(
    "INSERT OR IGNORE INTO blobs (hash, bytes, mime, refcount, created_at) VALUES (?, ?, ?, 0, ?)",
    blob.hash,
    blob.bytes,
    blob.mime,
    Date.now(),
  );
  if (insertLink().changes > 0) db.run("UPDATE blobs SET refcount = refcount + 1 WHERE hash = ?", blob.hash);
}

/** Null when nothing holds the blob. */
export function cataloguedBytes(db: Db, hash: string): number | null {
  return db.get<{ bytes: number }>("SELECT bytes FROM blobs WHERE hash = ?", hash)?.bytes ?? null;
}
