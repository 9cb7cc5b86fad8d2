export { VoiceDictation } from "./dictation.ts";
export { resolveRecognizer } from "./recognizer.ts";
export type { Recognizer } from "./types.ts";
