import { readFile, stat } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { recordsOf } from "../../shared/values/index.ts";

/** By the first bytes, read as Latin-1. The first that fits counts. */
const SIGNATURES: readonly (readonly [type: string, start: RegExp])[] = [
  ["image/png", /^\x89PNG/],
  ["image/jpeg", /^\xff\xd8\xff/],
  ["image/gif", /^GIF8/],
  ["image/webp", /^RIFF.{4}WEBP/s],
  ["image/bmp", /^BM.{4}\0{4}/s],
  ["audio/wav", /^RIFF.{4}WAVE/s],
  ["audio/mpeg", /^(?:ID3|\xff[\xe2-\xfb])/],
  ["audio/ogg", /^OggS/],
  ["audio/flac", /^fLaC/],
  ["audio/mp4", /^.{4}ftypM4A/s],
  ["video/mp4", /^.{4}ftyp/s],
  ["video/webm", /^.E\xdf\xa3/s],
];

/** Null for an address on the network. */
export function localPathOf(reference: string): string | null {
  if (/^file:/i.test(reference)) return fileURLToPath(reference);
  return path.isAbsolute(reference) ? reference : null;
}

/** Refuses every file that is no media of the wanted family, so that no request or answer can name a key file. */
export async function readLocalMedia(file: string, family = ""): Promise<{ data: Buffer; type: string }> {
  const data = (await stat(file)).isFile() ? await readFile(file) : Buffer.alloc(0);
  const head = data.toString("latin1", 0, 16);
  const type = SIGNATURES.find(([, start]) => start.test(head))?.[0];
  if (!type?.startsWith(family)) throw new Error(`${file} is no ${family || "media"} file.`);
  return { data, type };
}

/** An outside service cannot open a file of this machine, so the file travels in the request. Anything else stays. */
export async function sendable(reference: unknown, form: "dataUrl" | "base64" = "dataUrl"): Promise<unknown> {
  if (Array.isArray(reference)) return Promise.all(reference.map((one) => sendable(one, form)));
  // A JPEG in plain base64 begins with "/9j/", and so looks like a path.
  const file = typeof reference === "string" && !reference.startsWith("/9j/") && localPathOf(reference);
  if (!file) return reference;
  const { data, type } = await readLocalMedia(file);
  return `${form === "dataUrl" ? `data:${type};base64,` : ""}${data.toString("base64")}`;
}

/** The entries of a request's `media` that have an address. */
export function sendableMedia(
  media: unknown,
  form?: "dataUrl" | "base64",
): Promise<Record<string, unknown>[]> {
  const entries = recordsOf(media).filter(({ url }) => url);
  return Promise.all(entries.map(async (entry) => ({ ...entry, url: await sendable(entry.url, form) })));
}
