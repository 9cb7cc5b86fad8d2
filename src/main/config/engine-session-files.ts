import path from "node:path";
import { discard } from "../base/index.ts";
import { userDataPath } from "./paths.ts";

/** A folder that one of the engine's plug-ins reads. Its files are named after engine sessions. */
class EngineSessionFiles {
  readonly #folderName: string;
  readonly #ending: string;

  constructor(folderName: string, ending: string) {
    this.#folderName = folderName;
    this.#ending = ending;
  }

  get folder(): string {
    return userDataPath(this.#folderName);
  }

  /** Empty for an id that can't be the engine's own. */
  fileOf(engineSessionId: string): string {
    return /^[\w-]+$/.test(engineSessionId) ? path.join(this.folder, engineSessionId + this.#ending) : "";
  }
}

export const compactionMemories = new EngineSessionFiles("opencode-compaction-memory", ".json");
export const turnGuides = new EngineSessionFiles("opencode-turn-guides", ".md");

/** They hold the words of their conversation. Never throws. */
export function removeEngineSessionFiles(engineSessionIds: readonly string[]): void {
  const files = [compactionMemories, turnGuides].flatMap((kind) =>
    engineSessionIds.map((id) => kind.fileOf(id)),
  );
  for (const file of files) if (file) discard(file);
}
