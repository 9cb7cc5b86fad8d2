/*
 * Checks the arguments, environment and output paths of a job against fixed limits and returns the
 * code of the first one broken, or null.
 */
import type { JobCommand } from "../processes.ts";

const MAX_ITEMS = 256;
const MAX_NAME_LENGTH = 256;
const MAX_WORD_BYTES = 8192;
const MAX_VALUE_BYTES = 16_384;

/**
 * Counts UTF-8 bytes, not characters: 3000 characters of three bytes make 9000, over the 8192.
 */
const isLongWord = (word: string) => Buffer.byteLength(word) > MAX_WORD_BYTES;
const isLongVariable = ([name, value]: [string, string]) =>
  name.length > MAX_NAME_LENGTH || Buffer.byteLength(value) > MAX_VALUE_BYTES;

/** The code of the first limit that a start breaks. */
export function brokenLimit({ args, env = {} }: JobCommand, outputFiles: readonly string[]): string | null {
  const variables = Object.entries(env);
  if (args.length > MAX_ITEMS || args.some(isLongWord)) return "ARGS_TOO_LARGE";
  if (variables.length > MAX_ITEMS || variables.some(isLongVariable)) return "ENV_TOO_LARGE";
  return outputFiles.some(isLongWord) ? "OUTPUT_PATH_TOO_LARGE" : null;
}
