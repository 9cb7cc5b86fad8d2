/*
 * Reads and changes the folder that new packs go into. A change is written to a small settings
 * document together with the earlier folders that still hold packs, and the answer is then read
 * back through storageFolders, the same list that finds installed packs.
 */
import { accessSync, constants, mkdirSync } from "node:fs";
import path from "node:path";
import type { RuntimePackLocation } from "../../shared/channels/index.ts";
import { errorMessage, recordDocument } from "../base/index.ts";
import { legacyRuntimePackBaseDir, runtimePackRootConfigPath } from "../config/index.ts";
import { installRecordsIn, storageFolders } from "./installed-packs.ts";
import { type PackFailure, packFailure } from "./pack-failure.ts";

type LocationAnswer = { ok: true } & RuntimePackLocation;

const choice = recordDocument(runtimePackRootConfigPath);

const holdsPacks = (baseDir: string) => Object.keys(installRecordsIn(baseDir)).length > 0;

export function getRuntimePackLocation(): LocationAnswer {
  const [root = "", ...earlier] = storageFolders();
  return { ok: true, root, fallbackRoots: earlier.filter(holdsPacks) };
}

/** New packs go into this folder. Those that are installed stay where they are, and are still found. */
export function setRuntimePackLocation(folder: string): LocationAnswer | PackFailure {
  // The environment variable outranks any stored choice, so nothing is written.
  if (process.env.TOVIX_RUNTIME_PACK_ROOT) return packFailure("PACK_LOCATION_FIXED");
  const root = path.resolve(folder);
  try {
    // Created first, because the access test needs an existing folder.
    mkdirSync(root, { recursive: true });
    accessSync(root, constants.W_OK);
  } catch (error) {
    return packFailure("PACK_LOCATION_UNWRITABLE", errorMessage(error));
  }
  const isDefault = root === path.resolve(legacyRuntimePackBaseDir());
  // Gathered before the write, while the folder chosen until now is still in the list.
  const fallbackRoots = storageFolders().filter((earlier) => earlier !== root && holdsPacks(earlier));
  // The default folder is stored by leaving root out.
  choice.write({ ...(!isDefault && { root }), fallbackRoots });
  return getRuntimePackLocation();
}

export const resetRuntimePackLocation = () => setRuntimePackLocation(legacyRuntimePackBaseDir());
