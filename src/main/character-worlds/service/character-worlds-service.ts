import { realpath } from "node:fs/promises";
import path from "node:path";
import {
  type CharacterDestinationWriter,
  type DestinationCapability,
  exportError,
} from "../destination/index.ts";
import { assertNotAborted, codeOf, Operations } from "../file-access/index.ts";
import {
  type CharacterImportWorkerPool,
  CharacterSourceAuthority,
  fingerprintMatches,
  importError,
  type SourceSnapshot,
} from "../import/index.ts";
import type { CharacterRevision, CharacterWorldsRepository } from "../library/index.ts";
import { codedError, MAX_CHARACTER_SOURCE_BYTES } from "../limits/index.ts";
import { ORIGINAL_CARD_PURPOSE } from "../plain-data/index.ts";
import { exportedCardOf, exportFileNameOf } from "./card-files.ts";
import { ImportPreviews, type Preview, type PreviewSettings } from "./previews.ts";

export interface CharacterWorldsServiceOptions extends PreviewSettings {
  readonly repository: CharacterWorldsRepository;
  /** For the paths that the page names. */
  readonly sourceAuthority: CharacterSourceAuthority;
  /** The service closes this and the next with itself. */
  readonly workerPool: CharacterImportWorkerPool;
  readonly destinationWriter: CharacterDestinationWriter;
  resolveOwnerScope(): string | null;
}

interface Request {
  /** The owner when the user asked. The request fails when another one has signed in since. */
  readonly ownerScope: string;
  readonly signal?: AbortSignal;
}

export interface PreviewRequest extends Request {
  readonly sourcePath: string;
  /** The user chose the file in a dialog of the main process, which admits it wherever it lies. */
  readonly wasPicked?: boolean;
}

export interface CommitRequest extends Request {
  readonly previewToken: string;
  readonly duplicateResolution?: string | undefined;
}

export interface ExportRequest extends Request {
  readonly revisionId: string;
  readonly destinationCapability: DestinationCapability;
}

/** Imports and exports character cards. An import is a preview, and then a commit with the preview's token. */
export class CharacterWorldsService {
  readonly repository: CharacterWorldsRepository;
  readonly destinationWriter: CharacterDestinationWriter;
  readonly #options: CharacterWorldsServiceOptions;
  readonly #previews: ImportPreviews;
  readonly #operations = new Operations();
  #closed = false;

  constructor(options: CharacterWorldsServiceOptions) {
    this.repository = options.repository;
    this.destinationWriter = options.destinationWriter;
    this.#options = options;
    this.#previews = new ImportPreviews(options);
  }

  /** Stores nothing. A file that is no card is answered as an ordinary attachment. */
  previewImport(request: PreviewRequest) {
    const { ownerScope } = request;
    return this.#operate(request, async (signal) => {
      this.#assertCurrent(ownerScope, signal);
      this.#previews.prune();
      const { authority, sourcePath } = request.wasPicked
        ? await admitPicked(request.sourcePath)
        : { authority: this.#options.sourceAuthority, sourcePath: request.sourcePath };
      const { bytes, fingerprint } = await authority.read(sourcePath, { signal });
      const parsed = await this.#options.workerPool.parse(bytes, { signal });
      if (!parsed.ok) return parsed;
      this.#assertCurrent(ownerScope, signal);
      const { card, bytes: heldBytes } = parsed;
      const { format, container, canonical, compatibility, bookSummary, isLong, prepared } = card;
      const { canonicalHash, displayName: name } = prepared.character;
      const marks = { originalHash: fingerprint.sha256, canonicalHash, name };
      return {
        ok: true as const,
        kind: "characterCard" as const,
        format,
        container: container ?? ("json" as const),
        canonical,
        compatibility,
        characterBook: bookSummary,
        isLong,
        duplicates: this.repository.findImportDuplicates(ownerScope, marks),
        ...this.#previews.add({ owner: ownerScope, authority, fingerprint, card, heldBytes }),
      };
    });
  }

  /** When the library refuses, as it does a duplicate, the token stays good. When file or owner changed, it does not. */
  commitImport(request: CommitRequest) {
    const { ownerScope, previewToken, duplicateResolution } = request;
    return this.#operate(request, async (signal) => {
      const dropPreview = (error: unknown): never => {
        this.#previews.drop(previewToken);
        throw error;
      };
      const assertCanCommit = () => this.#assertCurrent(ownerScope, signal);
      try {
        assertCanCommit();
      } catch (error) {
        dropPreview(error);
      }
      const preview = this.#previews.claim(previewToken, ownerScope);
      const file = await this.#readAgain(preview, signal).catch(dropPreview);
      try {
        const { prepared, compatibility } = preview.card;
        const { bytes: data, mime, fingerprint } = file;
        const stored = this.repository.importCharacter({
          ...prepared,
          file: { hash: fingerprint.sha256, bytes: data.length, mime, purpose: ORIGINAL_CARD_PURPOSE, data },
          ownerScope,
          duplicateResolution,
          assertCanCommit,
        });
        this.#previews.drop(previewToken);
        return { ...stored, compatibility };
      } catch (error) {
        this.#previews.giveBack(previewToken);
        throw error;
      }
    });
  }

  /** What the save dialog proposes. */
  exportFileName(ownerScope: string, revisionId: string): { fileName: string; extension: string } {
    return exportFileNameOf(this.repository, this.#revision(ownerScope, revisionId));
  }

  /** Uses the capability up, however it ends. */
  exportCharacter(request: ExportRequest) {
    const { ownerScope, revisionId, destinationCapability } = request;
    return this.#operate(request, async (signal) => {
      try {
        this.#assertCurrent(ownerScope, signal);
        const { mode, bytes, lossReport } = exportedCardOf(
          this.repository,
          this.#revision(ownerScope, revisionId),
        );
        if (bytes.length > MAX_CHARACTER_SOURCE_BYTES) throw exportError("EXPORT_TOO_LARGE");
        const written = await this.destinationWriter.write(destinationCapability, bytes, { signal });
        return {
          ok: true as const,
          mode,
          ...written,
          omittedExecutable: lossReport.omittedExecutable,
          lossReport,
        };
      } catch (error) {
        // The user is told the cause. A release that fails too is tried again when the writer closes.
        await this.destinationWriter.release(destinationCapability).catch(() => false);
        throw error;
      }
    });
  }

  /** For good. Operations in flight fail; after a failure another call tries again. */
  async close(): Promise<void> {
    this.#closed = true;
    this.#operations.abortAll(importError("IMPORT_SERVICE_CLOSED"));
    this.#previews.clear();
    await this.#operations.settled();
    await Promise.all([this.#options.workerPool.close(), this.destinationWriter.close()]);
  }

  async #operate<Result>(request: Request, work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    if (this.#closed) throw importError("IMPORT_SERVICE_CLOSED");
    return await this.#operations.run(request.signal, (signal) =>
      work(signal).catch((error) => {
        // The file of such an export may be there, which the caller must learn in any case.
        const isCutOff = this.#closed && codeOf(error) !== "EXPORT_COMMIT_OUTCOME_UNKNOWN";
        throw isCutOff ? importError("IMPORT_SERVICE_CLOSED") : error;
      }),
    );
  }

  /** The commit stores the bytes of this read; the fingerprint proves them to be those that the user saw. */
  async #readAgain({ authority, fingerprint, owner }: Preview, signal: AbortSignal): Promise<SourceSnapshot> {
    const file = await authority.read(fingerprint.canonicalPath, { signal });
    if (!fingerprintMatches(file.fingerprint, fingerprint))
      throw importError("IMPORT_SOURCE_CHANGED", "Import source changed after preview");
    this.#assertCurrent(owner, signal);
    return file;
  }

  #revision(ownerScope: string, revisionId: string): CharacterRevision {
    const revision = this.repository.characters.getRevision(ownerScope, revisionId);
    if (!revision) throw codedError("CHARACTER_REVISION_NOT_FOUND", "Character revision was not found");
    return revision;
  }

  /** After every wait: the operation is still wanted, and for the owner of this moment. */
  #assertCurrent(ownerScope: string, signal: AbortSignal): void {
    assertNotAborted(signal, () => importError("IMPORT_PARSE_CANCELLED"));
    const current = this.#options.resolveOwnerScope();
    if (!current) throw importError("IMPORT_OWNER_UNAVAILABLE");
    if (current !== ownerScope) throw importError("IMPORT_OWNER_MISMATCH");
  }
}

/** A link that the user picked stands for its file. */
async function admitPicked(pickedPath: string) {
  try {
    const sourcePath = await realpath(pickedPath);
    return { authority: new CharacterSourceAuthority({ roots: [path.dirname(sourcePath)] }), sourcePath };
  } catch (cause) {
    throw Object.assign(importError("IMPORT_SOURCE_UNAVAILABLE"), { cause });
  }
}
