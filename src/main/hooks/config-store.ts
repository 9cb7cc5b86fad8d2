/*
 * Keeps the hook declarations in one JSON document, as raw values that nothing here validates.
 * Each change reads the whole list, edits it and writes it back. A change refuses to begin from an
 * unreadable file, since writing would replace entries that could not be read.
 */
import { fieldsOf } from "../../shared/values/index.ts";
import { JsonDocument, OWNER_ONLY, StorageError } from "../base/index.ts";
import type { PublicHook } from "./declaration.ts";

interface HooksFile {
  readonly schemaVersion: 1;
  readonly hooks: readonly unknown[];
}

/**
 * The stored id is trimmed as `normalizeHook` trims it, so an entry written by hand as " guard "
 * is found by "guard".
 */
const without = (hooks: readonly unknown[], id: string) =>
  hooks.filter((hook) => String(fieldsOf(hook).id).trim() !== id);

/** The declarations, in their run order. One that is not valid stays in the file. A failed change throws. */
export class PublicHookConfigStore {
  readonly filePath: string;
  readonly #document: JsonDocument<HooksFile>;

  constructor(filePath: string) {
    this.filePath = filePath;
    this.#document = new JsonDocument<HooksFile>({
      file: () => filePath,
      mode: OWNER_ONLY,
      parse(content) {
        const { hooks } = fieldsOf(content);
        return Array.isArray(hooks) ? { schemaVersion: 1, hooks } : undefined;
      },
    });
  }

  load(): readonly unknown[] {
    return this.#document.readOr({ schemaVersion: 1, hooks: [] }).hooks;
  }

  /** The hook moves to the end. */
  upsert(hook: PublicHook): void {
    this.#save([...without(this.#loadToChange(), hook.id), hook]);
  }

  remove(id: string): boolean {
    const stored = this.#loadToChange();
    const kept = without(stored, id);
    // An equal length means that no entry had the id, and the file is not written.
    if (kept.length === stored.length) return false;
    this.#save(kept);
    return true;
  }

  #loadToChange(): readonly unknown[] {
    const read = this.#document.read();
    if (read.state === "unreadable") throw new StorageError(this.filePath, read.reason);
    return read.state === "ok" ? read.value.hooks : [];
  }

  #save(hooks: readonly unknown[]): void {
    this.#document.write({ schemaVersion: 1, hooks });
  }
}
