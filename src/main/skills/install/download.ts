/*
 * Fetches skill files over HTTP into local files, within the size and count limits of a skill
 * package. `downloadGithubPath` walks a repository folder through the GitHub contents API and
 * hands file addresses to `downloadFile`, which also serves whole archives. One walk draws on one
 * budget, however deep the tree is.
 */
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { recordsOf, textOf } from "../../../shared/values/index.ts";
import {
  ARTIFACT_TOO_LARGE,
  downloadArtifactToFile,
  errorMessage,
  isShipIgnoredEntry,
} from "../../base/index.ts";
import type { Service } from "../../service/index.ts";
import type { RepositorySource } from "../registry/index.ts";
import { invalidPackage } from "./refusal.ts";
import { MAX_SKILL_FILES, MAX_SKILLPACK_BYTES } from "./skill-folder.ts";

export type Fetch = Service["proxyAwareFetch"];

const FETCH_TIMEOUT_MS = 60_000;
const HEADERS = { "User-Agent": "tovix-workbench" };

/** Streams to the file, and stops at `maxBytes` whatever the server declared. */
export async function downloadFile(
  fetch: Fetch,
  address: string,
  file: string,
  maxBytes = MAX_SKILLPACK_BYTES,
): Promise<{ bytes: number; sha256: string }> {
  // To the download, a limit of 0 is none.
  const options = { fetch, headers: HEADERS, maxBytes: Math.max(1, maxBytes) };
  return await downloadArtifactToFile(address, file, options).catch((error) => {
    // Other errors pass unchanged, so that `answering` can still tell a storage failure from the
    // rest.
    throw errorMessage(error) === ARTIFACT_TOO_LARGE
      ? invalidPackage("Skill package exceeds size limit")
      : error;
  });
}

/** One request at a time. Links and submodules are left out. */
export async function downloadGithubPath(
  fetch: Fetch,
  { repo, path: folder, ref }: RepositorySource["github"],
  destination: string,
): Promise<void> {
  // Entries count folders as well as files: the 10,001st that is not skipped ends the walk.
  const left = { bytes: MAX_SKILLPACK_BYTES, entries: MAX_SKILL_FILES };
  const walk = async (remote: string, local: string) => {
    // Encoded piece by piece, since the slashes must stay separators.
    const encoded = remote.split("/").map(encodeURIComponent).join("/");
    const response = await fetch(`https://api.github.com/repos/${repo}/contents/${encoded}?ref=${ref}`, {
      headers: { ...HEADERS, Accept: "application/vnd.github+json" },
      signal: AbortSignal.timeout(FETCH_TIMEOUT_MS),
    });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    await mkdir(local, { recursive: true });
    for (const { name: given, type, download_url: address } of recordsOf(await response.json())) {
      const name = textOf(given);
      // An empty name, `.`, `..` or one with a slash would not name an entry directly inside
      // `local`.
      if (/^\.{0,2}$|[/\\]/.test(name) || isShipIgnoredEntry(name, type === "dir")) continue;
      if (--left.entries < 0) throw invalidPackage("Skill package exceeds size limit");
      if (type === "dir") await walk(`${remote}/${name}`, path.join(local, name));
      // `left.bytes` is read before the wait, so downloads side by side would overwrite each
      // other's subtraction.
      if (type === "file" && textOf(address))
        left.bytes -= (await downloadFile(fetch, textOf(address), path.join(local, name), left.bytes)).bytes;
    }
  };
  await walk(folder, destination);
}
