import { existsSync, mkdirSync } from "node:fs";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import type { ClosedData } from "../../../shared/engine-plugins/index.ts";
import { userDataPath } from "../../config/index.ts";

/** The application's own folder, with what commands find in it. */
export interface DataToClose {
  readonly folder: string;
  readonly open: readonly string[];
}

/** What is open there has to exist: no command can make a folder in one that is closed, nor would a later one reach those that run. */
export function dataToClose({ folders, open }: ClosedData): DataToClose {
  for (const name of Object.values(OPEN_DATA)) mkdirSync(userDataPath(name), { recursive: true });
  return { folder: folders[0] ?? "", open: open.filter((place) => existsSync(place)) };
}
