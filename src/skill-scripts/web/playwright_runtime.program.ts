/* A module that compiled flow scripts load from their folder. Started by itself it does nothing. */

export {
  candidatePlaywrightLocations,
  launchChromium,
  launchPersistentChromiumContext,
  openSignedInContext,
  requirePlaywright,
} from "./browser/index.ts";
