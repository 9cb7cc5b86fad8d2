import { decodePercents } from "../../../shared/values/index.ts";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import type { GeneratedFile, GeneratedMediaBlock } from "../view/types.ts";

/*
 * The scripts that make pictures, films and speech print what they saved as markup:
 *   <generated_media type="image"><task_id>7</task_id><file path="/w/a.png" bytes="12"/></generated_media>
 * Outputs are long and anybody's, so tags are looked for one after the other and no pattern runs over a whole text.
 */

const ATTRIBUTE = /(?<![\w:.-])([a-z_:-][\w:.-]*)\s*=\s*"([^"]*)"/gi;

/** Paths of this kind stand in guides and examples, and no file is behind them. */
const PLACEHOLDERS = [
  /^(?:[a-z]:)?\/(?:absolute\/)?path\/to\//,
  /(?:^|\/)绝对路径\//,
  /(?:^|\/)(?:your|example|sample)-?path\//,
];

export function isPlaceholderGeneratedPath(path: string): boolean {
  const plain = decodePercents(path.trim().replaceAll("\\", "/")).toLowerCase();
  return !plain || PLACEHOLDERS.some((pattern) => pattern.test(plain));
}

interface Tag {
  /** What stands between the tag's name and its end. */
  attributes: string;
  end: number;
}

function nextTag(text: string, name: string, from: number): Tag | null {
  const opening = `<${name}`;
  let start = text.indexOf(opening, from);
  while (start >= 0 && /\w/.test(text.charAt(start + opening.length)))
    start = text.indexOf(opening, start + 1);
  const end = start < 0 ? -1 : text.indexOf(">", start);
  return end < 0 ? null : { attributes: text.slice(start + opening.length, end), end: end + 1 };
}

const parseAttributes = (text: string): ReadonlyMap<string, string> =>
  new Map([...text.matchAll(ATTRIBUTE)].map(([, name = "", value = ""]) => [name, decodeXml(value)]));

function readFiles(body: string): GeneratedFile[] {
  const files: GeneratedFile[] = [];
  for (let tag = nextTag(body, "file", 0); tag; tag = nextTag(body, "file", tag.end)) {
    if (!tag.attributes.endsWith("/")) continue;
    const attributes = parseAttributes(tag.attributes);
    const path = attributes.get("path") ?? "";
    if (isPlaceholderGeneratedPath(path)) continue;
    const mimeType = attributes.get("mimeType") || attributes.get("mime_type") || "";
    files.push({ path, bytes: Number(attributes.get("bytes")) || 0, mimeType });
  }
  return files;
}

function readTaskId(body: string): string {
  const [, afterOpening = ""] = body.split("<task_id>", 2);
  const end = afterOpening.indexOf("</task_id>");
  return end < 0 ? "" : decodeXml(afterOpening.slice(0, end)).trim();
}

/** The groups of media that the markup in a text declares. */
export function parseGeneratedMedia(text: string): GeneratedMediaBlock[] {
  const blocks: GeneratedMediaBlock[] = [];
  let from = 0;
  for (let tag = nextTag(text, "generated_media", 0); tag; tag = nextTag(text, "generated_media", from)) {
    from = text.indexOf("</generated_media>", tag.end);
    if (from < 0) break;
    const body = text.slice(tag.end, from);
    const files = readFiles(body);
    const type = parseAttributes(tag.attributes).get("type") || "file";
    if (files.length) blocks.push({ type, taskId: readTaskId(body), files });
  }
  return blocks;
}
