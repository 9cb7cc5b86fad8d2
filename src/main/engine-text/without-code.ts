/** A fence that is never closed reaches to the end of the text. */
const FENCED = /^[ \t>]*(`{3,}|~{3,})[^\n]*\n(?:[\s\S]*?^[ \t>]*\1[`~]*[ \t]*$|[\s\S]*)/gm;
const INLINE = /(?<!`)(`+)(?!`)[^\n]*?[^`\n]\1(?!`)/g;

/** What a Markdown text says in its own words, without the code that it shows. */
export const withoutCode = (text: string): string =>
  text.includes("`") || text.includes("~~~") ? text.replace(FENCED, "\n").replace(INLINE, " ") : text;
