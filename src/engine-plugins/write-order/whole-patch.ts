import path from "node:path";

/* Lines end with "\n" only: "^" would also match behind other signs, such as U+2028, in the middle of a text. */
const SECTION = /(?<![^\n])(?=\*\*\* (?:Add|Update|Delete) File:)/;
const HEAD = /^\*\*\* (Add|Update) File:(.*)\n(?:\*\*\* Move to:.*\n)?/;
const CHUNK = /(?<![^\n])(?=@@)/;
const BLANK_BETWEEN = /(?<=(?<![^\n])[ +-].*\n)\n+(?=[ +-])/g;
const UNSIGNED = /(?<![^\n])(?!\+|@@|\*\*\* |\\ No newline)(?=.*\S)/g;
/** Not the names of the file, as other forms of patches have them there. */
const BEGINS_WITH_CHANGE = /^\n*(?!--- .*\n\+\+\+ )[ +-]/;
const STANDS_IN_FILE = /(?<![^\n])[ -]/;

/**
 * The patch as its writer means it. The engine passes over each line that it does not expect there, and reports success
 * though a part of the change is missing, or all of it.
 */
export function wholePatch(patch: string, directory: string): string {
  const seen = new Set<string>();
  const sections = patch.split(SECTION).map((section) => {
    const [head, kind, name = ""] = HEAD.exec(section) ?? [];
    if (!head) return section;
    const file = path.resolve(directory, name.trim());
    if (seen.has(file)) throw secondSection(name.trim());
    seen.add(file);
    const body = section.slice(head.length);
    if (kind === "Add") return head + signBlank(body.replace(UNSIGNED, "+"), "+");
    const chunks = `${BEGINS_WITH_CHANGE.test(body) ? "@@\n" : ""}${body}`.split(CHUNK);
    // Beside new lines alone, the engine would look for the file's first blank one, and write them there.
    return head + chunks.map((chunk) => signBlank(chunk, STANDS_IN_FILE.test(chunk) ? " " : "+")).join("");
  });
  return sections.join("");
}

const signBlank = (body: string, sign: string) =>
  body.replace(BLANK_BETWEEN, (lines) => `${sign}\n`.repeat(lines.length));

/** The engine takes the file as it was for each section, so that only the last one's change stays. */
const secondSection = (file: string) =>
  new Error(
    `Nothing was changed: the patch has more than one section for ${file}. Write all changes of a file into one, in the order of its lines.`,
  );
