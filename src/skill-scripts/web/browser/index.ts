export { openSignedInContext } from "./context.ts";
export { BROWSER_ARGUMENTS, launchChromium, launchPersistentChromiumContext } from "./launch.ts";
export { candidatePlaywrightLocations, MissingLibrary, requirePlaywright } from "./library.ts";
export { forbidWrites, judgeRequests, type OutgoingRequest } from "./requests.ts";
