import { client, localMediaUrlFromPath } from "../base/index.ts";

/** The pauses between the questions for a file that is not there: it may still be written or moved. */
const LOCAL_MEDIA_RECOVERY_RETRY_DELAYS_MS = [120, 350, 900, 1800, 3500, 6000];
const MAY_CHANGE = new Set(["NOT_FOUND", "STATUS_UNAVAILABLE"]);

export type FoundMedia = { ok: true; url: string; path: string } | { ok: false; error: string; path: string };

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/**
 * The browser remembers what it got for an address, or that it got nothing. A file that may have changed since is
 * therefore asked for under a new one.
 */
export function renewedMediaUrl(path: string, time = Date.now()): string {
  const url = localMediaUrlFromPath(path);
  return url.startsWith("app-file:") ? `${url}${url.includes("?") ? "&" : "?"}v=${time}` : url;
}

async function askOnce(path: string): Promise<FoundMedia> {
  try {
    const answer = await client.localMediaStatus(path);
    if (answer.ok) return { ok: true, url: renewedMediaUrl(answer.url), path: answer.path || path };
    return { ok: false, error: answer.error || "LOAD_FAILED", path };
  } catch {
    return { ok: false, error: "STATUS_UNAVAILABLE", path };
  }
}

/**
 * Looks for a local picture, film or recording that did not load, for some 13 seconds. Answers null as soon as
 * nobody wants it any more.
 */
export async function findLocalMedia(path: string, isWanted: () => boolean): Promise<FoundMedia | null> {
  let found = await askOnce(path);
  for (const delay of LOCAL_MEDIA_RECOVERY_RETRY_DELAYS_MS) {
    if (found.ok || !MAY_CHANGE.has(found.error) || !isWanted()) break;
    await pause(delay);
    if (!isWanted()) break;
    found = await askOnce(path);
  }
  return isWanted() ? found : null;
}
