import { errorMessage, getLogger, JsonDocument } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";

/** The latest of some entries, kept over restarts: the user may reject a task's work after the next start. */
export function keptEntries<Entry>(name: string, most: number) {
  const document = new JsonDocument<readonly Entry[]>({
    file: () => userDataPath(name),
    parse: (content) => (Array.isArray(content) ? content : undefined),
    isExpendable: true,
  });
  return {
    read: (): readonly Entry[] => document.readOr([]),
    write(entries: readonly Entry[]): void {
      try {
        document.write(entries.slice(-most));
      } catch (error) {
        getLogger("files").warn("%s is not kept: %s", name, errorMessage(error));
      }
    },
  };
}
