import { mkdirSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { listOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, namesIn, OWNER_ONLY, writeFileAtomic } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";

interface CopyName {
  readonly accountId: string;
  readonly messageId: string;
}

/** A message that has gone out, as its sender keeps it. */
export interface SentCopy extends CopyName {
  readonly source: Buffer;
}

/**
 * The copies that are on their way into the folder for sent mail. Each lies on the disk until it is there, since the application may be
 * closed as soon as a mail has left.
 */
export class UnfiledCopies {
  readonly #folder: () => string;
  readonly #ofThisRun = new Set<string>();

  constructor(folder = () => userDataPath("unfiled-mails")) {
    this.#folder = folder;
  }

  async during<Result>(copy: SentCopy, file: () => Promise<Result>): Promise<Result> {
    this.#ofThisRun.add(nameOf(copy));
    try {
      mkdirSync(this.#folder(), { recursive: true });
      writeFileAtomic(this.#placeOf(copy), copy.source, { mode: OWNER_ONLY, isExpendable: true });
    } catch (error) {
      getLogger("mail").warn("a copy is lost if the application closes now: %s", errorMessage(error));
    }
    try {
      return await file();
    } finally {
      this.remove(copy);
    }
  }

  /** Those that earlier runs have left. */
  left(): CopyName[] {
    const names = namesIn(this.#folder()).filter((name) => !this.#ofThisRun.has(name));
    return names.flatMap((name) => {
      const [accountId, messageId] = listOf(parseJson(Buffer.from(name, "base64url").toString())).map(textOf);
      return accountId && messageId ? { accountId, messageId } : [];
    });
  }

  read(copy: CopyName): SentCopy {
    return { ...copy, source: readFileSync(this.#placeOf(copy)) };
  }

  remove(copy: CopyName): void {
    rmSync(this.#placeOf(copy), { force: true });
  }

  #placeOf(copy: CopyName): string {
    return path.join(this.#folder(), nameOf(copy));
  }
}

const nameOf = ({ accountId, messageId }: CopyName): string =>
  Buffer.from(JSON.stringify([accountId, messageId])).toString("base64url");
