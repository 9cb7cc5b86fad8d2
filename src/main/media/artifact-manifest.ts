import { createHash } from "node:crypto";
import { closeSync, openSync, readFileSync, readSync } from "node:fs";
import path from "node:path";
import { MADE_FILES_LIST } from "../../shared/engine-plugins/index.ts";
import { fieldsOf, firstText, listOf, textOf } from "../../shared/values/index.ts";
import {
  ensureWorkFolder,
  errorMessage,
  getLogger,
  readJsonFile,
  sha256Hex,
  writeFileAtomic,
} from "../base/index.ts";

const SAMPLE_BYTES = 1024 * 1024;
const MAX_FULLY_READ_BYTES = 32 * SAMPLE_BYTES;

/** Paths are relative to the workspace, with "/" between their parts. */
export interface RegisteredArtifact {
  readonly artifactId: string;
  readonly kind: string;
  readonly ext: string;
  readonly mimeType: string;
  readonly bytes: number;
  readonly fingerprint: string;
  readonly currentPath: string;
  /** Every path under which the file was seen, the first one first. */
  readonly aliases: readonly string[];
  readonly sessionId: string;
  readonly turnId: string;
  readonly source: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** A workspace's list of artifacts. It lies in a stranger's folder, so nothing in it is taken on trust. */
export class ArtifactManifest {
  readonly #workspacePath: string;
  readonly #artifacts: Map<string, unknown>;
  readonly #aliases: Map<string, unknown>;
  readonly #isUnreadable: boolean;

  constructor(workspacePath: string) {
    const read = readJsonFile(path.join(workspacePath, MADE_FILES_LIST));
    const stored = fieldsOf(read.state === "ok" && read.value);
    this.#workspacePath = workspacePath;
    this.#artifacts = new Map(Object.entries(fieldsOf(stored.artifacts)));
    this.#aliases = new Map(Object.entries(fieldsOf(stored.aliases)));
    this.#isUnreadable = read.state === "damaged" && read.isUnreadable === true;
  }

  /** Of the artifact that was last seen at this path; empty when there was none. */
  idAt(relativePath: string): string {
    return textOf(this.#aliases.get(relativePath));
  }

  get(artifactId: string): RegisteredArtifact | null {
    if (!this.#artifacts.has(artifactId)) return null;
    const stored = fieldsOf(this.#artifacts.get(artifactId));
    const text = (name: keyof RegisteredArtifact) => textOf(stored[name]);
    return {
      artifactId,
      kind: text("kind"),
      ext: text("ext"),
      mimeType: text("mimeType"),
      bytes: Number(stored.bytes) || 0,
      fingerprint: text("fingerprint"),
      currentPath: firstText(stored.currentPath, stored.path),
      aliases: listOf(stored.aliases).map(textOf),
      sessionId: text("sessionId"),
      turnId: text("turnId"),
      source: text("source"),
      createdAt: text("createdAt"),
      updatedAt: text("updatedAt"),
    };
  }

  all(): RegisteredArtifact[] {
    return [...this.#artifacts.keys()].flatMap((id) => this.get(id) ?? []);
  }

  /** A failed write is only logged: the id follows from the content, and what is lost is finding a moved file. */
  save(...artifacts: readonly RegisteredArtifact[]): void {
    if (this.#isUnreadable || artifacts.length === 0) return;
    for (const artifact of artifacts) {
      this.#artifacts.set(artifact.artifactId, artifact);
      for (const alias of artifact.aliases) this.#aliases.set(alias, artifact.artifactId);
    }
    const content = {
      schemaVersion: 1,
      artifacts: Object.fromEntries(this.#artifacts),
      aliases: Object.fromEntries(this.#aliases),
      updatedAt: new Date().toISOString(),
    };
    try {
      ensureWorkFolder(this.#workspacePath);
      const file = path.join(this.#workspacePath, MADE_FILES_LIST);
      writeFileAtomic(file, JSON.stringify(content, null, 2), { isExpendable: true });
    } catch (error) {
      getLogger("artifacts").warn("manifest not written: %s", errorMessage(error));
    }
  }
}

/** Of a large file only the two ends count. Empty when the file cannot be read. */
export function fileFingerprint(filePath: string, size: number): string {
  const hash = createHash("sha256").update(`${size}:`);
  try {
    if (size <= MAX_FULLY_READ_BYTES) hash.update("full:").update(readFileSync(filePath));
    else hash.update(`sample:${sampleDigest(filePath, 0)}:${sampleDigest(filePath, size - SAMPLE_BYTES)}`);
    return hash.digest("hex");
  } catch {
    return "";
  }
}

function sampleDigest(filePath: string, position: number): string {
  const sample = Buffer.alloc(SAMPLE_BYTES);
  const descriptor = openSync(filePath, "r");
  try {
    readSync(descriptor, sample, 0, SAMPLE_BYTES, position);
  } finally {
    closeSync(descriptor);
  }
  return sha256Hex(sample);
}
