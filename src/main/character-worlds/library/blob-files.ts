import { type Dirent, existsSync, readdirSync } from "node:fs";
import path from "node:path";
import { compareCodeUnits } from "../../../shared/values/index.ts";

export interface BlobFile {
  /** Shard and name: the order of the sweep. */
  readonly key: string;
  readonly path: string;
  readonly hash: string;
  /** A temp is left by an interrupted write, a backup by an interrupted repair. */
  readonly kind: "final" | "temp" | "backup";
  /** What the name of a temp says of its size. */
  readonly declaredBytes: number;
}

const FILE_NAME = /^([0-9a-f]{64})(?:\.tmp-[1-9]\d*-(0|[1-9]\d*)|(\.backup-[1-9]\d*-[0-9a-f]{24}))?$/;

const entriesOf = (folder: string): Dirent[] =>
  readdirSync(folder, { withFileTypes: true }).sort((left, right) => compareCodeUnits(left.name, right.name));

/** The regular files of the blob tree whose key comes after `cursor`, in key order. A shard is read when it is reached. */
export function* blobFilesAfter(baseDir: string, cursor: string): Generator<BlobFile> {
  if (!existsSync(baseDir)) return;
  for (const shard of entriesOf(baseDir)) {
    if (!shard.isDirectory() || !/^[0-9a-f]{2}$/.test(shard.name) || shard.name < cursor.slice(0, 2))
      continue;
    for (const file of entriesOf(path.join(baseDir, shard.name))) {
      const key = `${shard.name}/${file.name}`;
      const [, hash, declared, backup] = FILE_NAME.exec(file.name) ?? [];
      if (!file.isFile() || !hash?.startsWith(shard.name) || key <= cursor) continue;
      const kind = declared ? "temp" : backup ? "backup" : "final";
      yield { key, path: path.join(baseDir, key), hash, kind, declaredBytes: Number(declared) };
    }
  }
}
