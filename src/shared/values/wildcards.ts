import { escapeRegExp } from "./texts.ts";

interface Disk {
  readonly separator: string;
  /** Empty for what is no folder. */
  namesIn(folder: string): Promise<readonly string[]>;
}

/** What a shell puts in place of an absolute path with `*` or `?`, `most` at once. Any other path stands for itself. */
export async function pathsLike(
  pattern: string,
  most: number,
  { separator, namesIn }: Disk,
): Promise<string[]> {
  const [root = "", ...parts] = pattern.split(separator);
  let places = [root];
  for (const part of parts) {
    const anyName = escapeRegExp(part).replaceAll("\\*", ".*").replaceAll("\\?", ".");
    const form = /[*?]/.test(part)
      ? new RegExp(`^${part.startsWith(".") ? "" : "(?!\\.)"}${anyName}$`, "s")
      : null;
    const found = places.map(async (place) => {
      const names = form ? (await namesIn(place + separator)).filter((name) => form.test(name)) : [part];
      return names.map((name) => place + separator + name);
    });
    places = (await Promise.all(found)).flat().slice(0, most);
  }
  return places;
}
