import { withinTime } from "../../shared/time-limit/index.ts";
import { fieldsOf, type LooseRecord, recordOf, textOf } from "../../shared/values/index.ts";
import type { ShellSecrets } from "../../shell/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";

/** The one form in which a secret stands in a file. */
export interface ProtectedSecret {
  /** False in files of earlier releases, where `data` is the text itself. Those are read, never made. */
  readonly encrypted: boolean;
  /** Base64. */
  readonly data: string;
}

/** The system's key store is missing, locked or does not answer. */
export class KeyStoreUnavailableError extends Error {
  readonly code = "KEY_STORE_UNAVAILABLE";

  constructor(reason: string) {
    super(`Protected storage is unavailable: ${reason}`);
  }
}

/** Leaves time to answer the system's question for the password. An answer that comes later serves the next call. */
const ANSWER_MS = 10_000;

const log = getLogger("secrets");

/** Null for anything that is not such a record. */
export function protectedSecretOf(value: unknown): ProtectedSecret | null {
  const { encrypted, data } = fieldsOf(value);
  return typeof data === "string" && data ? { encrypted: encrypted !== false, data } : null;
}

/**
 * Protects and opens secrets with the system's key store. No call waits for it longer than ten seconds, and while it
 * owes an answer the others do not wait at all.
 *
 * A record that does not open is not empty: the store may be locked. Its keeper writes it back unchanged.
 */
export class Secrets {
  readonly #store: Pick<ShellSecrets, "seal" | "unseal">;
  #overdueAnswers = 0;

  constructor(store: Pick<ShellSecrets, "seal" | "unseal">) {
    this.#store = store;
  }

  /** Null for a blank text. Rejects with a `KeyStoreUnavailableError`; there is no unprotected form. */
  async protectSecret(secret: string): Promise<ProtectedSecret | null> {
    const text = secret.trim();
    if (!text) return null;
    try {
      const sealed = await this.#ask(() => this.#store.seal(text));
      return { encrypted: true, data: Buffer.from(sealed).toString("base64") };
    } catch (error) {
      throw new KeyStoreUnavailableError(errorMessage(error));
    }
  }

  /** Never rejects: empty without a record, and for one that cannot be opened now. */
  async unprotectSecret(stored: unknown): Promise<string> {
    const record = protectedSecretOf(stored);
    if (!record) return "";
    const bytes = Buffer.from(record.data, "base64");
    if (!record.encrypted) return bytes.toString("utf8");
    try {
      return await this.#ask(() => this.#store.unseal(bytes));
    } catch (error) {
      log.warn("a stored secret stays closed: %s", errorMessage(error));
      return "";
    }
  }

  protectJson(value: unknown): Promise<ProtectedSecret | null> {
    return this.protectSecret(JSON.stringify(value ?? {}));
  }

  /** Null unless the record opens and holds a JSON object. */
  async unprotectJson(stored: unknown): Promise<LooseRecord | null> {
    try {
      return recordOf(JSON.parse(await this.unprotectSecret(stored)));
    } catch {
      return null;
    }
  }

  async #ask<Answer>(question: () => Promise<Answer>): Promise<Answer> {
    const silence = new Error("The system's key store does not answer.");
    if (this.#overdueAnswers > 0) throw silence;
    const answer = question();
    return withinTime(answer, ANSWER_MS, () => {
      this.#overdueAnswers += 1;
      const arrived = () => {
        this.#overdueAnswers -= 1;
      };
      answer.then(arrived, arrived);
      throw silence;
    });
  }
}

/** A secret as a file may hold it: protected, or in the clear where an earlier release or the user put it so. */
export type StoredSecret = ProtectedSecret | string;

export function storedSecretOf(value: unknown): StoredSecret | null {
  return textOf(value).trim() || protectedSecretOf(value);
}

/** For keepers whose readers cannot wait: secrets are opened ahead and then read at once. */
export class OpenedSecrets {
  readonly #secrets: Secrets;
  readonly #texts = new Map<string, string>();
  readonly #clear = new Set<string>();

  constructor(secrets: Secrets) {
    this.#secrets = secrets;
  }

  /** Empty without a secret, and for one that has not been opened. */
  read(stored: StoredSecret | null | undefined): string {
    if (!stored || typeof stored === "string") return stored ?? "";
    if (!stored.encrypted) return Buffer.from(stored.data, "base64").toString("utf8").trim();
    return this.#texts.get(stored.data) ?? "";
  }

  /** Every secret that was opened or protected so far, and those that stand in the clear. */
  all(): string[] {
    return [...this.#texts.values(), ...this.#clear];
  }

  isClosed(stored: StoredSecret | null | undefined): boolean {
    return Boolean(stored) && !this.read(stored);
  }

  /** Asks the key store only for those that are still closed. Never rejects. */
  async open(stored: readonly (StoredSecret | null | undefined)[]): Promise<void> {
    for (const secret of stored) if (typeof secret === "string") this.#clear.add(secret);
    const closed = stored.filter((secret) => this.isClosed(secret)).map(protectedSecretOf);
    await Promise.all(
      closed.map(async (record) => {
        const text = await this.#secrets.unprotectSecret(record);
        if (record && text) this.#texts.set(record.data, text);
      }),
    );
  }

  /** Like `protectSecret`; the record can be read at once. */
  async protect(text: string): Promise<ProtectedSecret | null> {
    const record = await this.#secrets.protectSecret(text);
    if (record) this.#texts.set(record.data, text.trim());
    return record;
  }

  /**
   * Protects those that stand in the clear, and answers what replaces each; any other stays itself. Null when there
   * is none, or when the key store is unavailable.
   */
  async protectClearOnes(
    stored: readonly (StoredSecret | null | undefined)[],
  ): Promise<(<Secret extends StoredSecret | null>(secret: Secret) => Secret | ProtectedSecret) | null> {
    const isClear = (secret: StoredSecret | null | undefined) =>
      typeof secret === "string" || secret?.encrypted === false;
    const records = new Map<string, ProtectedSecret | null>();
    try {
      for (const text of stored.filter(isClear).map((secret) => this.read(secret)))
        records.set(text, await this.protect(text));
    } catch (error) {
      log.warn("a key stays in the clear for now: %s", errorMessage(error));
      return null;
    }
    return records.size ? (secret) => (isClear(secret) && records.get(this.read(secret))) || secret : null;
  }
}
