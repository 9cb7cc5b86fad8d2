import words from "./words.json" with { type: "json" };

const anyOf = (patterns: readonly string[]) => new RegExp(patterns.join("|"), "i");
const endingIn = (extensions: readonly string[]) =>
  new RegExp(`^[^?#]*\\.(?:${extensions.join("|")})(?:[?#]|$)`, "i");

export const SAFE_INTERACTION_WORD = anyOf(words.safeInteraction);
export const WALL_WORD = anyOf(words.wall);
export const SIGN_IN_FIELD_WORD = anyOf(words.signInField);
export const PAGING_NAME = new RegExp(`^(?:${words.paging.join("|")})$`, "i");
/** Writes whose names begin like those of reads. */
export const QUIET_WRITE_PATH = anyOf(words.quietWrite);
/** Addresses of files that are no pages. */
export const DOWNLOAD_URL = endingIn(words.downloadExtensions);
/** Addresses of what a page is drawn with. */
export const ASSET_URL = endingIn(words.assetExtensions);
