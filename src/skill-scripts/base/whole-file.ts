import { randomUUID } from "node:crypto";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";

/** Makes the folder too. A reader sees the earlier file or the new one, never a part. */
export async function writeWhole(file: string, content: string | Uint8Array, mode?: number): Promise<void> {
  const partial = `${file}.${randomUUID()}.part`;
  await mkdir(path.dirname(file), { recursive: true });
  try {
    await writeFile(partial, content, { mode });
    await rename(partial, file);
  } finally {
    await rm(partial, { force: true });
  }
}
