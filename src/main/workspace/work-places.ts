import path from "node:path";
import { isPathIn, PASSED_OVER_LIST } from "../../shared/engine-plugins/index.ts";
import { GENERATED_ASSETS_FOLDER } from "../../shared/generated-media/index.ts";
import { isFolderOrInside, realPathOf, WORK_FOLDER } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { findPrivatePlaces, whetherPutBy } from "../files/index.ts";

/** What our scripts keep beside the pictures and films that they make. */
const NOTE_BESIDE_MEDIA = new RegExp(String.raw`(?:^|[\\/])${GENERATED_ASSETS_FOLDER}[\\/]\.`);

/** Tells the files that commands and jobs can write to, or that the conversation has put into a private place, and that are no scratch. */
export function workIn(folder: string, sessionId: string): (location: string) => boolean {
  const { places } = findPrivatePlaces(folder, sessionId);
  const isPut = whetherPutBy(sessionId);
  return (location) => {
    const real = realPathOf(location);
    const isUsers = places.some((place) => isPathIn(place, real)) && !isPut(real);
    return !isUsers && !isNoWork(folder, location);
  };
}

/**
 * Sources and drafts of the agent's own, which no version holds either, and what it keeps beside us, such as a skill. Nor
 * the list of what the user keeps from the model: whoever rejects a task's work still wants that kept.
 */
export function isNoWork(folder: string | null, location: string): boolean {
  if (folder !== null && isFolderOrInside(folder, location))
    return (
      location === path.join(folder, PASSED_OVER_LIST) ||
      NOTE_BESIDE_MEDIA.test(path.relative(folder, location)) ||
      isFolderOrInside(path.join(folder, WORK_FOLDER), location)
    );
  return isFolderOrInside(userDataPath(), location);
}
