import { newToken, settingWithin } from "../file-access/index.ts";
import {
  type CharacterSourceAuthority,
  type ImportedCard,
  importError,
  type SourceFingerprint,
} from "../import/index.ts";

const PREVIEW_TTL_MS = { usual: 10 * 60_000, least: 1, most: 60 * 60_000 };
const MAX_PREVIEWS = { usual: 16, least: 1, most: 16 };
const MAX_PREVIEW_BYTES = { usual: 64 * 1024 * 1024, least: 1, most: 64 * 1024 * 1024 };

export interface PreviewSettings {
  readonly now?: () => number;
  readonly previewTtlMs?: number;
  readonly maxPreviews?: number;
  readonly maxPreviewBytes?: number;
}

export interface Preview {
  readonly owner: string;
  /** The one that admitted the file, and admits it again for the commit. */
  readonly authority: CharacterSourceAuthority;
  readonly fingerprint: SourceFingerprint;
  /** The file's own bytes are read again instead of being kept. */
  readonly card: ImportedCard;
  readonly heldBytes: number;
}

interface Entry extends Preview {
  readonly expiresAt: number;
  /** Locks the preview: it is neither claimed again, nor pruned, nor evicted. */
  isCommitting: boolean;
}

/** Cards that were read and not yet taken over, each under a token for one commit. */
export class ImportPreviews {
  readonly #settings: PreviewSettings;
  readonly #now: () => number;
  /** The oldest comes first. */
  readonly #entries = new Map<string, Entry>();

  constructor(settings: PreviewSettings) {
    this.#settings = settings;
    this.#now = settings.now ?? Date.now;
  }

  add(preview: Preview): { previewToken: string; expiresAt: number } {
    this.prune();
    for (const [token, { isCommitting }] of this.#entries)
      if (!isCommitting && !this.#hasRoomFor(preview)) this.drop(token);
    if (!this.#hasRoomFor(preview)) throw importError("IMPORT_PREVIEW_BUSY");
    const previewToken = newToken();
    const expiresAt = this.#now() + settingWithin(this.#settings.previewTtlMs, PREVIEW_TTL_MS);
    this.#entries.set(previewToken, { ...preview, expiresAt, isCommitting: false });
    return { previewToken, expiresAt };
  }

  /** The caller ends the claim with `drop` or `giveBack`. */
  claim(token: string, owner: string): Preview {
    const entry = this.#entries.get(token);
    if (!entry) throw importError("IMPORT_PREVIEW_EXPIRED", "Import preview is unavailable");
    if (entry.owner !== owner || entry.expiresAt <= this.#now()) {
      this.drop(token);
      throw importError(entry.owner === owner ? "IMPORT_PREVIEW_EXPIRED" : "IMPORT_OWNER_MISMATCH");
    }
    if (entry.isCommitting) throw importError("IMPORT_PREVIEW_IN_USE");
    entry.isCommitting = true;
    return entry;
  }

  giveBack(token: string): void {
    const entry = this.#entries.get(token);
    if (entry) entry.isCommitting = false;
  }

  drop(token: string): void {
    this.#entries.delete(token);
  }

  prune(): void {
    for (const [token, { isCommitting, expiresAt }] of this.#entries)
      if (!isCommitting && expiresAt <= this.#now()) this.drop(token);
  }

  clear(): void {
    this.#entries.clear();
  }

  #hasRoomFor(preview: Preview): boolean {
    const bytes = [...this.#entries.values(), preview].reduce((sum, held) => sum + held.heldBytes, 0);
    return (
      this.#entries.size < settingWithin(this.#settings.maxPreviews, MAX_PREVIEWS) &&
      bytes <= settingWithin(this.#settings.maxPreviewBytes, MAX_PREVIEW_BYTES)
    );
  }
}
