import { existsSync, rmSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import type { ConnectorPlaybook } from "../../../shared/channels/index.ts";
import { errorMessage, getLogger, writeJsonFileAtomic } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import { ID_RE } from "./field-rules.ts";
import { normalizePlaybookSpec, type Playbook, redactConnectorSecrets } from "./playbook.ts";

/** One file a playbook. A broken rule, and an id that could not be a file's name, are thrown. */
export interface ConnectorStore {
  /** Replaces one of the same id. */
  savePlaybook(input: unknown): Playbook;
  /** Sorted by name and redacted, without the files that are no playbooks. */
  listPlaybooksPublic(): Promise<ConnectorPlaybook[]>;
  removePlaybook(id: string): boolean;
}

export function createConnectorStore(rootDir = userDataPath("connector-playbooks")): ConnectorStore {
  function fileOf(id: string): string {
    if (!ID_RE.test(id)) throw new Error("connector playbook id is invalid");
    return path.join(rootDir, `${id}.json`);
  }

  async function readPlaybook(name: string): Promise<Playbook[]> {
    try {
      return [normalizePlaybookSpec(JSON.parse(await readFile(path.join(rootDir, name), "utf8")))];
    } catch (error) {
      getLogger("connectors").warn("%s is no playbook: %s", name, errorMessage(error));
      return [];
    }
  }

  return {
    savePlaybook(input) {
      const playbook = normalizePlaybookSpec(input);
      writeJsonFileAtomic(fileOf(playbook.id), playbook);
      return playbook;
    },
    async listPlaybooksPublic() {
      const names = await readdir(rootDir).catch(() => []);
      const playbooks = await Promise.all(names.filter((name) => name.endsWith(".json")).map(readPlaybook));
      return playbooks
        .flat()
        .sort((one, other) => one.name.localeCompare(other.name))
        .map((playbook) => ({ ...redactConnectorSecrets(playbook), id: playbook.id, name: playbook.name }));
    },
    removePlaybook(id) {
      if (!existsSync(fileOf(id))) return false;
      rmSync(fileOf(id));
      return true;
    },
  };
}
