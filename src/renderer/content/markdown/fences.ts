/** Quotes and list items may hold code blocks of their own, so their marks may stand before a fence. */
const CONTAINERS = /^(?:[ \t]*(?:>|(?:[-*+]|\d{1,9}[.)])(?=[ \t])))*[ \t]*/;
const INDENTATION = /^[ \t>]*/;
const OPENING = /^(?:(`{3,})[^`]*|(~{3,}).*)$/;

/**
 * Answers for each line of a text, given in order, whether it belongs to a fenced code block. The fences
 * themselves do, and a block that is never closed runs to the end.
 */
export function createFenceReader(): (line: string) => boolean {
  let open = "";
  return (line) => {
    if (!open) {
      const opening = OPENING.exec(line.replace(CONTAINERS, ""));
      open = opening?.[1] ?? opening?.[2] ?? "";
      return open !== "";
    }
    const rest = line.replace(INDENTATION, "").trimEnd();
    if (rest.length >= open.length && rest === open.charAt(0).repeat(rest.length)) open = "";
    return true;
  };
}
