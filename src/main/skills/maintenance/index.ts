/* Prepares what ships. `npm run maintain` loads it; the application never does. */

import path from "node:path";
import { parseArgs } from "node:util";
import { findJunkUnder, purgeJunkUnder, SHIP_PURGE_DEFAULT_REL_PATHS } from "./junk.ts";
import { syncCatalogue } from "./sync-catalogue.ts";

const USAGE = `Both commands only report, unless --apply is given:
  npm run maintain -- catalogue [--add] [--apply]   refreshes the offline catalogue from catalog-sources.json
  npm run maintain -- junk [--apply] [path…]        removes the litter of systems and archives`;

/** Answers the command's report. */
export async function maintain(root: string, args: string[]): Promise<object> {
  const options = { add: { type: "boolean" }, apply: { type: "boolean" } } as const;
  // Parsing is strict by default, so a misspelt flag throws before either command starts.
  const { positionals, values } = parseArgs({ args, options, allowPositionals: true });
  const [command, ...given] = positionals;
  const { add: allowAdditions = false, apply = false } = values;
  if (command === "catalogue")
    return await syncCatalogue({ resourcesDir: path.join(root, "resources"), fetch, allowAdditions, apply });
  // A missing command is undefined at this point and ends in the same error as an unknown one.
  if (command !== "junk") throw new Error(USAGE);
  const places = given.length > 0 ? given : SHIP_PURGE_DEFAULT_REL_PATHS;
  // The two answer different shapes: the search gives lists of paths, the purge gives counts.
  // Either is reported under the place as it was typed, while the walk gets that place resolved
  // against `root`.
  const walk = apply ? purgeJunkUnder : findJunkUnder;
  return Object.fromEntries(places.map((place) => [place, walk(path.resolve(root, place))]));
}
