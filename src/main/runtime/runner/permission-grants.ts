import type { Attachment, GrantScope } from "../../../shared/records/index.ts";
import { fieldsOf, listOf } from "../../../shared/values/index.ts";
import { agreeToHosts } from "../confinement/index.ts";
import { failureText, log } from "./background.ts";

type Names = Readonly<Partial<Record<GrantScope["kind"], readonly string[]>>>;

/** Where a conversation's "always" answers outlast the application. */
export interface GrantStore {
  read(sessionId: string): unknown;
  /** Throws when they could not be stored. */
  write(sessionId: string, grants: object): void;
}

/**
 * The user's "always" answers of one conversation. The engine would keep them for the whole folder, past the
 * permission mode of other conversations, so it never learns of them.
 */
export class PermissionGrants {
  readonly #sessionId: string;
  readonly #store: GrantStore | undefined;
  /** By path: whether the user has attached the file, and not only named it. */
  readonly #givenPaths = new Map<string, boolean>();
  #granted: Names | undefined;

  constructor(sessionId: string, store?: GrantStore) {
    this.#sessionId = sessionId;
    this.#store = store;
  }

  get givenPaths(): string[] {
    return [...this.#givenPaths.keys()];
  }

  get attachedPaths(): string[] {
    return this.givenPaths.filter((file) => this.#givenPaths.get(file));
  }

  /** Both the user's original and the staged copy: the prompt names whichever can be read. */
  allowReading(attachments: readonly Attachment[]): void {
    for (const { path, sourcePath, source, pathOnly } of attachments)
      for (const file of [path, sourcePath])
        if (file) this.#givenPaths.set(file, this.#givenPaths.get(file) || !(source && pathOnly));
  }

  namesOf(kind: GrantScope["kind"]): readonly string[] {
    this.#granted ??= fieldsOf(this.#store?.read(this.#sessionId)) as Names;
    return listOf(this.#granted[kind]).map(String);
  }

  remember({ kind, names }: GrantScope): void {
    const known = this.namesOf(kind);
    const granted = { ...this.#granted, [kind]: [...new Set([...known, ...names])] };
    this.#granted = granted;
    try {
      // The user fetches from there in every conversation.
      if (kind === "git") agreeToHosts(names);
      this.#store?.write(this.#sessionId, granted);
    } catch (error) {
      // It holds until the application ends; then the user is asked again.
      log.warn("an answer that holds for more was not stored: %s", failureText(error));
    }
  }

  forget(): void {
    this.#granted = {};
  }

  covers({ kind, names }: GrantScope): boolean {
    return names.every((name) => this.namesOf(kind).includes(name));
  }
}
