/** Stands for a piece of a word that only the running command knows. */
export const UNKNOWN = "\0";
/** Stands for a name that only the running command knows. Unlike a path, it leads nowhere else. */
export const SOME_NAME = `%${UNKNOWN}`;
export const hasKnownFolder = (place: string): boolean => !place.replaceAll(SOME_NAME, "").includes(UNKNOWN);

/** More readings of one word are not followed. */
const MAX_READINGS = 200;

/** For each variable, every value that the command may have given it so far. */
export type Variables = ReadonlyMap<string, readonly string[]>;

const VARIABLE = /\$(?:([a-z_]\w*)|\{([a-z_]\w*)([^{}]*)\})/i;
const CHOICE = /\{([^{},]*(?:,[^{},]*)+)\}/;

/** Substitutions that give a name and no path: a date, and a file's name with something added to it. */
const PLAIN_NAME =
  /\$\(date(?: -u)?(?: ['"]?\+%[^()$`;|&/\n]*)?\)|\$\(basename [^()`;|&\n]*\)(?=\.?[\p{L}\d_-])/gu;

/** A substitution that gives its own words. */
const ECHO = /\$\(echo ([^()$`;|&<>\n]*)\)/g;

/** Stands for the folder that commands get for their passing files. */
export const TEMP = "/tmp/of-commands";
/** Stands for a new file or folder in the temp folder, which only the running command can name. */
export const MADE_IN_TEMP = "/tmp/made-by-this-command";
const TEMP_FILE = /\$\(mktemp(?: [^()$`;|&<>\n]*)?\)/g;

/** What the shell may make of a word. Wildcards stay as they are. */
export function expandWord(word: string, variables: Variables): string[] {
  const written = word
    .replace(ECHO, "$1")
    .replace(TEMP_FILE, MADE_IN_TEMP)
    .replace(/^~(?:[\w.][\w.-]*)?(?=\/|$)/, "$HOME")
    .replace(/^~[+-]/, UNKNOWN);
  const known = written.replaceAll("$(pwd)", `\${PWD}`).replace(PLAIN_NAME, SOME_NAME);
  return expand(withoutSubstitutions(known), variables);
}

function expand(word: string, variables: Variables): string[] {
  let readings = [""];
  let rest = word;
  for (;;) {
    const variable = VARIABLE.exec(rest);
    const choice = CHOICE.exec(rest);
    const match = choice && (!variable || choice.index < variable.index) ? choice : variable;
    if (!match) return readings.map((start) => start + literal(rest));
    const values =
      match === choice
        ? (match[1] ?? "").split(",").flatMap((option) => expandWord(option, variables))
        : valuesOf(match[1] ?? match[2] ?? "", match[3] ?? "", variables);
    if (readings.length * values.length > MAX_READINGS) return [UNKNOWN];
    const before = literal(rest.slice(0, match.index));
    readings = readings.flatMap((start) => values.map((value) => start + before + value));
    rest = rest.slice(match.index + match[0].length);
  }
}

/** `$1`, `$$` and their like. */
const literal = (text: string) => text.replace(/\$[\d@*$!?#{]/g, UNKNOWN);

/** A variable that the command doesn't set comes from the environment, or is empty. */
function valuesOf(name: string, modifier: string, variables: Variables): readonly string[] {
  const known = variables.get(name) ?? (name.toUpperCase() === "HOME" ? variables.get("HOME") : undefined);
  const fallback = /^:?[-=+]/.exec(modifier);
  if (fallback)
    return [...(known ?? [UNKNOWN]), ...expandWord(modifier.slice(fallback[0].length), variables)];
  return known ?? (modifier ? [UNKNOWN] : [UNKNOWN, ""]);
}

function withoutSubstitutions(word: string): string {
  let text = "";
  let depth = 0;
  for (const [piece] of word.matchAll(/\$\(|[()]|\$|[^$()]+/g)) {
    if (depth === 0) text += piece === "$(" ? UNKNOWN : piece;
    if (piece === "$(" || (piece === "(" && depth > 0)) depth += 1;
    else if (piece === ")" && depth > 0) depth -= 1;
  }
  return text;
}
