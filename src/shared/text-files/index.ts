export { readTable } from "./tables.ts";

const setOf = (extensions: string): ReadonlySet<string> =>
  new Set(extensions.split(" ").map((extension) => `.${extension}`));

/**
 * Texts, tables, data, logs and settings that people write or export. Attached, they travel in the prompt, and no system
 * runs them when they are opened. A file with an unknown ending is judged by what it holds.
 */
export const PLAIN_TEXT_EXTENSIONS = setOf(
  "txt md markdown csv tsv log json jsonl ndjson geojson yaml yml toml ini cfg conf properties xml xhtml html htm " +
    "tex bib srt vtt po ics vcf",
);

/** With what programs are set up by, which may hold keys. */
export const SOURCE_CODE_EXTENSIONS = setOf(
  "js mjs cjs jsx ts tsx py java go rs c cpp h hpp rb php sh bash bat ps1 css scss less sql swift kt scala lua r m " +
    "vue svelte env",
);

/** The files that are text, in lower case and with their dot: what is attached, shown, compared and sampled as such. */
export const TEXT_FILE_EXTENSIONS: ReadonlySet<string> = new Set([
  ...PLAIN_TEXT_EXTENSIONS,
  ...SOURCE_CODE_EXTENSIONS,
]);
