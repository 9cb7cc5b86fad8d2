/* What an archive is by its first bytes, whatever it is called. */

const SIGNATURES: readonly [format: string, offset: number, bytes: string][] = [
  // With a file in it, empty, and in several volumes. "PK" alone may well begin a text.
  ["zip", 0, "PK\x03\x04"],
  ["zip", 0, "PK\x05\x06"],
  ["zip", 0, "PK\x07\x08"],
  ["7z", 0, "7z\xbc\xaf\x27\x1c"],
  ["rar", 0, "Rar!\x1a\x07\x00"],
  ["rar5", 0, "Rar!\x1a\x07\x01\x00"],
  ["gzip", 0, "\x1f\x8b"],
  ["bzip2", 0, "BZh"],
  ["xz", 0, "\xfd7zXZ\x00"],
  ["tar", 257, "ustar"],
];

/** `start` has a character for each byte. Empty for what is no archive. Office files are zip files as well. */
export const archiveFormatOf = (start: string): string =>
  SIGNATURES.find(([, offset, bytes]) => start.startsWith(bytes, offset))?.[0] ?? "";
