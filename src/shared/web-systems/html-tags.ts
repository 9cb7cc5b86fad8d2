const ENTITIES: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: " ",
};
export function withoutEntities(text: string): string {
  return text.replace(/&(?:#(x[\da-f]{1,5}|\d{1,6})|(\w+));/gi, (written, number?: string, name = "") =>
    number ? String.fromCodePoint(Number(`0${number}`)) : (ENTITIES[name] ?? written),
  );
}

/** The attributes of each such start tag. A parser of HTML would double the size of a program that must start fast. */
export function tagsIn(html: string, tagName: string): Map<string, string>[] {
  const tags = html.match(new RegExp(`<${tagName}\\b(?:"[^"]*"|'[^']*'|[^<>"'])*>`, "gi")) ?? [];
  return tags.map((tag) => {
    const attributes = [...tag.matchAll(/\s([\w-]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/g)];
    return new Map(
      attributes.map(([, name = "", ...values]) => [name.toLowerCase(), withoutEntities(values.join(""))]),
    );
  });
}

/** The markup of each form. What stands before the first one comes first. */
export const formsIn = (html: string): string[] =>
  html.split(/(?=<form\b)/i).map((form) => form.split(/<\/form/i)[0] ?? "");
