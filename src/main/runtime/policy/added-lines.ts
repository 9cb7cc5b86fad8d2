import { commandLineOf } from "./command-line.ts";

/** A word that the shell takes as it stands: no file, variable or folder fills anything in. */
const WORD = /(?:'[^']*'|"(?:[^"\\$`]|\\[\s\S])*"|[\p{L}\p{N}_.,:=/%@+-])+/u.source;
const TO_END = `>>[ \\t]*${WORD}[ \\t]*`;
const PRINTS = `(?:printf|echo)(?:[ \\t]+${WORD})*[ \\t]*${TO_END}(?:$|(?:&&|[;\\n])\\s*)`;
/** A text up to the first line that holds its mark alone. In quotes, the mark lets nothing be filled in. */
const DOCUMENT =
  `cat[ \\t]*(?:${TO_END})?<<[ \\t]*'(?<mark>\\w+)'[ \\t]*(?:${TO_END})?\\n` +
  "(?:(?!\\k<mark>(?:\\n|$))[^\\n]*\\n)*\\k<mark>(?:$|\\n\\s*)";
const ADDS_LINES = new RegExp(`^(?:${PRINTS}|${DOCUMENT})+$`, "u");

/** Whether a command does nothing but write given words at the end of files, which shows nothing of what these hold. */
export const onlyAddsLines = (input: Readonly<Record<string, unknown>>): boolean =>
  ADDS_LINES.test(commandLineOf(input));
