export { openSignedInContext } from "./context.ts";
export { launchChromium, launchPersistentChromiumContext } from "./launch.ts";
export { candidatePlaywrightLocations, MissingLibrary, requirePlaywright } from "./library.ts";
export { forbidWrites, judgeRequests, type OutgoingRequest } from "./requests.ts";
