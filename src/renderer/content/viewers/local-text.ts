import { client, localMediaUrlFromPath } from "../../base/index.ts";

const PREVIEW_BYTES = 4 * 1024 * 1024;

/** The text of a local file; null when it can't be read. */
export async function readLocalText(path: string): Promise<string | null> {
  const answer = await client.readTextFile(path, { maxBytes: PREVIEW_BYTES }).catch(() => null);
  if (!answer?.ok) return null;
  return answer.truncated ? ((await readWhole(path)) ?? answer.text) : answer.text;
}

/** Pages with whole libraries in them are longer than a text preview may be. */
async function readWhole(path: string): Promise<string | null> {
  try {
    const answer = await fetch(client.loopbackAddress(localMediaUrlFromPath(path)));
    return answer.ok ? await answer.text() : null;
  } catch {
    return null;
  }
}
