import { readFile } from "node:fs/promises";
import path from "node:path";
import { textOf } from "../../shared/values/index.ts";
import { isInsideFolder } from "../base/index.ts";
import { jobFiles, jobsDirBeside, readJobRecord } from "./job-files.ts";
import { findJobsAtWork } from "./unreported-work.ts";

const ANSWER_MS = 1000;
const TITLE = /<title\b[^>]*>[^<]*<\/title>/i;

/**
 * The address at which a job's server shows this file of its folder, or null. Opened by itself, such a page has neither its styles nor
 * its data. The server itself tells: it answers there with the page's own title.
 */
export async function findServedPage(dbPath: string, file: string): Promise<string | null> {
  const origins = findJobsAtWork(dbPath).flatMap(({ id, cwd }) => {
    const { address } = readJobRecord(jobFiles(jobsDirBeside(dbPath), id).specPath) ?? {};
    return address && isInsideFolder(cwd, file) ? { cwd, address: textOf(address) } : [];
  });
  if (origins.length === 0) return null;
  const page = await readFile(file, "utf8");
  const [sign] = TITLE.exec(page) ?? [page];
  for (const { cwd, address } of origins)
    for (const place of placesOf(path.relative(cwd, file))) {
      const url = new URL(place, new URL("/", address)).href;
      const answer = await fetch(url, { signal: AbortSignal.timeout(ANSWER_MS) }).catch(() => null);
      const text = answer?.ok ? await answer.text().catch(() => "") : "";
      if (text.includes(sign)) return url;
    }
  return null;
}

/** A server may show any of the folders around the file as its own, and an index by the name of its folder. */
function placesOf(relative: string): string[] {
  const names = relative.split(path.sep).map(encodeURIComponent);
  const places = names.map((_, start) => names.slice(start).join("/")).reverse();
  return places.flatMap((place) => [
    ...(/(?:^|\/)index\.html?$/i.test(place) ? [place.replace(/[^/]*$/, "")] : []),
    place,
  ]);
}
