import { realpath } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import path from "node:path";
import { mediaTypeOf } from "../../shared/media-types/index.ts";
import { MEDIA_SCHEMES } from "../media-address.ts";
import { sendFile, sendStatus } from "./send-body.ts";

/**
 * The page runs its own code only. Media come from our own schemes and from what the page makes itself. Images may
 * also come from the web, as answers show them: they are asked for without a referrer.
 */
const MEDIA_SOURCES = ["'self'", "data:", "blob:", ...MEDIA_SCHEMES.map((scheme) => `${scheme}:`)].join(" ");
const PAGE_POLICY = [
  "default-src 'none'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  `img-src ${MEDIA_SOURCES} https: http:`,
  `media-src ${MEDIA_SOURCES}`,
  "connect-src 'self' blob: data:",
  "worker-src 'self' blob:",
  "frame-src 'self' blob:",
  "manifest-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join("; ");

export function fileType(file: string): string {
  const type = mediaTypeOf(file);
  return type.startsWith("text/") || type === "application/json" ? `${type}; charset=utf-8` : type;
}

/** The file that an address of the page names, or null when it lies outside the page's folder. */
export async function resolvePageFile(pageDir: string, pathname: string): Promise<string | null> {
  let relative: string;
  try {
    relative = decodeURIComponent(pathname);
  } catch {
    return null;
  }
  if (relative.includes("\0") || relative.includes("\\")) return null;
  const wanted = path.join(pageDir, relative === "/" ? "index.html" : relative);
  const [folder, file] = await Promise.all([realpath(pageDir), realpath(wanted).catch(() => null)]);
  return file?.startsWith(folder + path.sep) ? file : null;
}

/**
 * The build puts a digest of its content into a bundled file's name, so that file never changes. All else is
 * asked for again at each load: a rebuilt page must not meet its old parts.
 */
export function pageCaching(pathname: string): string {
  const digest = /^\/assets\/.+-([\w-]{8})\.\w+$/.exec(pathname)?.[1];
  return digest && /[A-Z\d]/.test(digest) ? "private, max-age=31536000, immutable" : "no-cache";
}

export async function servePageFile(
  request: IncomingMessage,
  response: ServerResponse,
  page: { pageDir: string; pathname: string },
): Promise<void> {
  const file = await resolvePageFile(page.pageDir, page.pathname);
  if (!file) return sendStatus(response, 404);
  await sendFile(request, response, file, {
    "Content-Type": fileType(file),
    "Cache-Control": pageCaching(page.pathname),
    "Content-Security-Policy": PAGE_POLICY,
  });
}
