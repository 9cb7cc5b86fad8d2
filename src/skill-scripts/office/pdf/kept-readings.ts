import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { type Environment, setting } from "../../base/index.ts";
import type { ScannedWord } from "./scanned-words.ts";
import type { Ink } from "./signs-in-ink.ts";

/** A folder for all of them: each entry of a temp folder is kept from a held command by itself, which delays its start. */
const keptIn = () => path.join(tmpdir(), `tovix-readings-${process.getuid?.() ?? 0}`);
const LONGEST_KEPT_MS = 24 * 60 * 60_000;
const [VECTOR, SEAL] = [12, 16];

/** By the picture that was read: the page as it was given, and each of its copies with something black. */
export type Readings = Readonly<Record<string, readonly ScannedWord[]>>;

const digestOf = (...parts: readonly (string | Uint8Array)[]) => {
  const hash = createHash("sha256");
  for (const part of parts) hash.update(part);
  return hash.digest();
};

export const pictureKey = (picture: Uint8Array) => digestOf(picture).toString("base64url");

/**
 * What was read of a page, so that the next run on it goes on where this one ends and sees no less. It holds the names that are
 * to be hidden, so only the page itself opens it.
 */
export function keptReadings(reader: string, ink: Ink) {
  const file = path.join(keptIn(), digestOf("name", reader, ink.data).toString("hex").slice(0, 32));
  const key = digestOf("key", ink.data);
  const load = async (): Promise<Readings> => {
    try {
      const sealed = await readFile(file);
      const opened = createDecipheriv("aes-256-gcm", key, sealed.subarray(0, VECTOR));
      opened.setAuthTag(sealed.subarray(VECTOR, VECTOR + SEAL));
      return JSON.parse(
        `${opened.update(sealed.subarray(VECTOR + SEAL), undefined, "utf8")}${opened.final("utf8")}`,
      );
    } catch {
      // There is none, or another run is just writing it. Then the page is read again.
      return {};
    }
  };
  const add = async (picture: string, words: readonly ScannedWord[]) => {
    const vector = randomBytes(VECTOR);
    const sealing = createCipheriv("aes-256-gcm", key, vector);
    const sealed = [sealing.update(JSON.stringify({ ...(await load()), [picture]: words })), sealing.final()];
    // Without it, only time is lost.
    await mkdir(keptIn(), { recursive: true, mode: 0o700 })
      .then(() => writeFile(file, Buffer.concat([vector, sealing.getAuthTag(), ...sealed]), { mode: 0o600 }))
      .catch(() => null);
  };
  return { load, add };
}

const turnFile = (reader: string, picture: Uint8Array) =>
  path.join(keptIn(), `${digestOf("turn", reader, picture).toString("hex").slice(0, 32)}.turn`);

/** In degrees, as an earlier run has found it. Null for a picture that none has looked at. */
export const keptTurn = (reader: string, picture: Uint8Array): Promise<number | null> =>
  readFile(turnFile(reader, picture), "utf8").then(Number, () => null);

export async function keepTurn(reader: string, picture: Uint8Array, turn: number): Promise<void> {
  // Without it, only time is lost.
  await mkdir(keptIn(), { recursive: true, mode: 0o700 })
    .then(() => writeFile(turnFile(reader, picture), `${turn}`, { mode: 0o600 }))
    .catch(() => null);
}

export async function earlierReadings(env: Environment, ink: Ink): Promise<(readonly ScannedWord[])[]> {
  const reader = setting(env, "TOVIX_EXTRACT_SCRIPT");
  return reader ? Object.values(await keptReadings(reader, ink).load()) : [];
}

export async function removeOldReadings(): Promise<void> {
  for (const name of await readdir(keptIn()).catch(() => [])) {
    const file = path.join(keptIn(), name);
    const written = await stat(file).catch(() => null);
    if (written && Date.now() - written.mtimeMs > LONGEST_KEPT_MS)
      await rm(file, { force: true }).catch(() => null);
  }
}
