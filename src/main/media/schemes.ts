import type { SchemeAnswer, ShellSchemes } from "../../shell/index.ts";
import { blobStoreDir } from "../config/index.ts";
import { BlobStore, isBlobHash } from "../store/index.ts";
import type { LocalMedia, MediaRefusal } from "./local-media.ts";

const REFUSALS: Record<MediaRefusal, SchemeAnswer> = {
  INVALID_PATH: { status: 400, reason: "Not the path of a file." },
  NOT_FILE: { status: 400, reason: "Not a file." },
  NOT_AUTHORIZED: { status: 403, reason: "Outside the workspaces." },
  KEPT_PRIVATE: { status: 403, reason: "Kept private." },
  NOT_FOUND: { status: 404, reason: "There is no such file." },
};

/** `app-blob://HASH?t=TYPE`: content that was moved out of stored messages. */
export function installBlobProtocol(schemes: ShellSchemes): void {
  const blobs = new BlobStore(blobStoreDir());
  schemes.handle("app-blob", async (url) => {
    const hash = url.hostname.toLowerCase();
    if (!isBlobHash(hash)) return { status: 400, reason: "Not the name of a blob." };
    if (!blobs.exists(hash)) return { status: 404, reason: "There is no such blob." };
    const mime = url.searchParams.get("t") ?? "application/octet-stream";
    return { status: 200, filePath: blobs.pathFor(hash), mime, isImmutable: true };
  });
}

/** `app-file://media/PATH`: files of the workspaces and of the data folder. With `?whole` also what is private there. */
export function installLocalMediaProtocol(schemes: ShellSchemes, media: LocalMedia): void {
  schemes.handle("app-file", async (url) => {
    const found = media.locate(pathOf(url), url.searchParams.has("whole"));
    return found.ok ? { status: 200, filePath: found.path, mime: found.mime } : REFUSALS[found.error];
  });
}

/** The path stands in the address as one encoded component; that of a drive may have a slash before it. */
function pathOf(url: URL): string {
  try {
    return decodeURIComponent(url.pathname.slice(1)).replace(/^\/(?=[a-z]:)/i, "");
  } catch {
    return "";
  }
}
