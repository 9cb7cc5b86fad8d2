import type { ArtifactDeliveryCheck } from "../../../shared/records/index.ts";
import { distinct, parseJson } from "../../../shared/values/index.ts";
import { extractPathCandidates, fileNameOf, normalizePathKey } from "../ledger/paths.ts";

const MAX_IMAGES = 200;
const MAX_DEPTH = 8;
/** What guides ask for must be enough here, or a second turn follows for nothing. */
const FULL_COVERAGE_PAGES = 12;
const SAMPLED_PAGES = 6;

const IMAGE = /\.(?:png|jpe?g|webp)$/i;
/** One path and nothing else. Only then can a blank be told to belong to it. */
const WHOLE_PATH = /^(?!.*\.(?:png|jpe?g|webp)\s)(?:(?:[a-z]:|\.{0,2})[/\\]|\S*[/\\]|\S+$)[^\n"]*$/i;

export const normalizedPath = (text: string): string => normalizePathKey(text).toLowerCase();

/** The images that a tool's input or answer names, in order. */
export const collectImagePaths = (value: unknown): string[] =>
  distinct(imagesIn(value, 0).map(normalizedPath)).slice(0, MAX_IMAGES);

function imagesIn(value: unknown, depth: number): string[] {
  if (depth > MAX_DEPTH || !value) return [];
  if (typeof value === "object") return Object.values(value).flatMap((member) => imagesIn(member, depth + 1));
  if (typeof value !== "string") return [];
  const text = value.trim();
  if (IMAGE.test(text) && WHOLE_PATH.test(text)) return [text];
  // A script's report may stand between lines of its log.
  const report = parseJson(text.slice(text.indexOf("{"), text.lastIndexOf("}") + 1));
  if (typeof report === "object") return imagesIn(report, depth + 1);
  return extractPathCandidates(text, MAX_IMAGES).filter((file) => IMAGE.test(file));
}

function imagePathMatches(one: string, other: string): boolean {
  const areAbsolute = [one, other].every((file) => /^(?:[a-z]:)?\//.test(file));
  return areAbsolute ? one === other : fileNameOf(one) === fileNameOf(other);
}

/** Up to twelve pages every one must have been looked at; of more, the first, the last and six in all. */
export function visualCoverage(
  rendered: readonly string[],
  opened: readonly string[],
  pageCount: number,
): ArtifactDeliveryCheck["checks"]["visual"] {
  const total = Math.max(pageCount, rendered.length);
  const wasSeen = (image = "") => opened.some((other) => imagePathMatches(image, other));
  // A command that names no images leaves only their number to go by.
  const inspected = rendered.length > 0 ? rendered.filter(wasSeen).length : opened.length;
  if (total <= FULL_COVERAGE_PAGES) return { ok: inspected >= Math.max(1, total), inspected, total };
  const sawBothEnds = rendered.length === 0 || (wasSeen(rendered[0]) && wasSeen(rendered.at(-1)));
  return { ok: sawBothEnds && inspected >= SAMPLED_PAGES, inspected, total };
}
