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

const MOST_WORDS = 500;
const LONGEST_PATH = 400;

/** The places that the words of a call may mean, `most` for each. Whether a file is there is the caller's to find out. */
export async function placesNamedIn(
  input: unknown,
  most: number,
  disk: Disk & { resolve(name: string): string },
): Promise<string[]> {
  const texts: string[] = [];
  JSON.stringify(input, (_name, value) => {
    if (typeof value === "string") texts.push(value);
    return value;
  });
  const words = texts.flatMap((text) => [
    text,
    ...text.split(/["'`\n]/),
    ...text.split(/(?<!\\)\s|["'`()<>|;,=]/).map((word) => word.replaceAll("\\ ", " ")),
  ]);
  const names = [...new Set(words)].filter((word) => word.length <= LONGEST_PATH && /[/\\]|\.\w/.test(word));
  const found = names.slice(0, MOST_WORDS).map((name) => pathsLike(disk.resolve(name), most, disk));
  return [...new Set((await Promise.all(found)).flat())];
}
