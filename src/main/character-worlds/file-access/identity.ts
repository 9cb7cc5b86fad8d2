import type { BigIntStats } from "node:fs";

/** Which object of the file system this is. Decimal texts, so that 64-bit numbers compare exactly. */
export interface ObjectIdentity {
  readonly device: string;
  readonly inode: string;
  /** File type and permission bits. */
  readonly mode: string;
}

/** One object at one moment: any write changes it. */
export interface FileIdentity extends ObjectIdentity {
  readonly size: number;
  readonly mtimeNs: string;
  readonly ctimeNs: string;
}

export function identity(status: BigIntStats): FileIdentity {
  return Object.freeze({
    device: String(status.dev),
    inode: String(status.ino),
    mode: String(status.mode),
    size: Number(status.size),
    mtimeNs: String(status.mtimeNs),
    ctimeNs: String(status.ctimeNs),
  });
}

export function sameFilesystemObject(left: Partial<ObjectIdentity>, right: ObjectIdentity): boolean {
  return left.device === right.device && left.inode === right.inode && left.mode === right.mode;
}

export function sameIdentity(left: FileIdentity, right: FileIdentity): boolean {
  return (
    sameFilesystemObject(left, right) &&
    left.size === right.size &&
    left.mtimeNs === right.mtimeNs &&
    left.ctimeNs === right.ctimeNs
  );
}
