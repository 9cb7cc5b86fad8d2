/*
 * What in a text could be a password or a key. The plug-in that watches what tools read asks by it, and so does the look at
 * what a push publishes.
 */

export { withoutNumbers } from "./lock-steps.ts";
export { openingValuesIn, wordsSetIn } from "./opening-values.ts";
export { namesCode, namesPassword } from "./secret-names.ts";
export { type Candidate, changeCandidates, changeInPieces } from "./shown-secrets.ts";
export { LINE_NUMBER } from "./text-layout.ts";
export { isIssuedNumber, isPasswordLike } from "./value-forms.ts";
