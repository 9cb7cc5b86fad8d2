/*
 * What was recognised on pictures: to read a scanned page again would take as many seconds as before. Only the picture itself opens it,
 * so it tells nobody of a scan that the user keeps private or has thrown away.
 */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { DOCUMENT_QUERY_FOLDER } from "../../../shared/document-query/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { isWrittenForUser, ourWords } from "./markdown.ts";

const LONGEST_KEPT_MS = 30 * 24 * 60 * 60_000;
const [VECTOR, SEAL] = [12, 16];

/** Beside the texts of attached documents. Most commands of the assistant can only write to the temp folder. */
const folders = (): string[] => {
  const data = process.env.TOVIX_USER_DATA_DIR;
  const inTemp = path.join(tmpdir(), `tovix-recognised-${process.getuid?.() ?? 0}`);
  return data ? [path.join(data, DOCUMENT_QUERY_FOLDER, "recognised"), inTemp] : [];
};

/** Another version of the reader may read better. */
const readerStamp = async () => (await stat(process.argv[1] ?? "").catch(() => null))?.mtimeMs ?? 0;

let haveOldGone = false;

/** Of one picture. What was read twice also stands for a single reading. */
export async function keptText(picture: Buffer, dotsPerInch: number) {
  const manner = `${await readerStamp()} ${dotsPerInch} ${ourWords("ours")} ${isWrittenForUser()}`;
  const digestOf = (use: string) =>
    createHash("sha256").update(`${use} ${manner}\n`).update(picture).digest();
  const [name, key] = [digestOf("name").toString("hex").slice(0, 32), digestOf("key")];
  return {
    async find(isReadTwice: boolean): Promise<string | null> {
      for (const folder of folders())
        try {
          const sealed = await readFile(path.join(folder, name));
          const opened = createDecipheriv("aes-256-gcm", key, sealed.subarray(0, VECTOR));
          opened.setAuthTag(sealed.subarray(VECTOR, VECTOR + SEAL));
          const json = Buffer.concat([opened.update(sealed.subarray(VECTOR + SEAL)), opened.final()]);
          const found = fieldsOf(JSON.parse(json.toString()));
          if (found.isReadTwice === true || !isReadTwice) return textOf(found.text);
        } catch {
          // There is none, or another run is just writing it.
        }
      return null;
    },
    async keep(text: string, isReadTwice: boolean): Promise<void> {
      const vector = randomBytes(VECTOR);
      const sealing = createCipheriv("aes-256-gcm", key, vector);
      const sealed = [sealing.update(JSON.stringify({ text, isReadTwice })), sealing.final()];
      const content = Buffer.concat([vector, sealing.getAuthTag(), ...sealed]);
      for (const folder of folders())
        try {
          await mkdir(folder, { recursive: true, mode: 0o700 });
          await writeFile(path.join(folder, name), content, { mode: 0o600 });
          if (!haveOldGone) await removeOld(folder);
          haveOldGone = true;
          return;
        } catch {
          // Without it, only time is lost.
        }
    },
  };
}

async function removeOld(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const file = path.join(folder, name);
    const written = await stat(file).catch(() => null);
    if (written && Date.now() - written.mtimeMs > LONGEST_KEPT_MS) await rm(file, { force: true });
  }
}
