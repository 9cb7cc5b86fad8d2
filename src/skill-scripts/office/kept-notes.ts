import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";

/** A folder for all of them: each entry of a temp folder is kept from a held command by itself, which delays its start. */
const keptIn = () => path.join(tmpdir(), `tovix-readings-${process.getuid?.() ?? 0}`);
const LONGEST_KEPT_MS = 24 * 60 * 60_000;
const [VECTOR, SEAL] = [12, 16];

export const digestOfParts = (...parts: readonly (string | Uint8Array)[]) => {
  const hash = createHash("sha256");
  for (const part of parts) hash.update(part);
  return hash.digest();
};

export const placeOfNote = (...parts: readonly (string | Uint8Array)[]) =>
  path.join(
    keptIn(),
    digestOfParts(...parts)
      .toString("hex")
      .slice(0, 32),
  );

/** Without it, only time or a hint is lost. */
export const writeNote = (file: string, note: string | Uint8Array): Promise<unknown> =>
  mkdir(keptIn(), { recursive: true, mode: 0o700 })
    .then(() => writeFile(file, note, { mode: 0o600 }))
    .catch(() => null);

/** What one run leaves to the next about a file. It may hold what is private there, so only the file's own content opens it. */
export function keptNote<Note extends object>(kind: string, content: Uint8Array) {
  const file = placeOfNote("name", kind, content);
  const key = digestOfParts("key", content);
  const load = async (): Promise<Note | null> => {
    try {
      const sealed = await readFile(file);
      const opened = createDecipheriv("aes-256-gcm", key, sealed.subarray(0, VECTOR));
      opened.setAuthTag(sealed.subarray(VECTOR, VECTOR + SEAL));
      return JSON.parse(
        `${opened.update(sealed.subarray(VECTOR + SEAL), undefined, "utf8")}${opened.final("utf8")}`,
      );
    } catch {
      // There is none, or another run is just writing it.
      return null;
    }
  };
  const save = async (note: Note) => {
    const vector = randomBytes(VECTOR);
    const sealing = createCipheriv("aes-256-gcm", key, vector);
    const sealed = [sealing.update(JSON.stringify(note)), sealing.final()];
    await writeNote(file, Buffer.concat([vector, sealing.getAuthTag(), ...sealed]));
  };
  return { load, save };
}

export async function removeOldNotes(): Promise<void> {
  for (const name of await readdir(keptIn()).catch(() => [])) {
    const file = path.join(keptIn(), name);
    const written = await stat(file).catch(() => null);
    if (written && Date.now() - written.mtimeMs > LONGEST_KEPT_MS)
      await rm(file, { force: true }).catch(() => null);
  }
}
