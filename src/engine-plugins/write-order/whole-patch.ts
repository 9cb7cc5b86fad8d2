import path from "node:path";

const SECTION = /^(?=\*\*\* (?:Add|Update|Delete) File:)/m;
const HEAD = /^\*\*\* (Add|Update) File:(.*)\n(?:\*\*\* Move to:.*\n)?/;
const BLANK_BETWEEN = /(?<=^[ +-].*\n)\n+(?=[ +-])/gm;
const UNSIGNED = /^(?!\+|@@|\*\*\* |\\ No newline)(?=.*\S)/gm;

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
    return head + (/^\n*[ +-]/.test(body) ? "@@\n" : "") + signBlank(body, " ");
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
