import path from "node:path";
import { namesIn, statOrNull } from "../base/index.ts";
import { workspaceOf } from "./allowed-roots.ts";
import { mediaKindOf } from "./media-types.ts";

export const GENERATED_ASSETS = "generated-assets";
const GENERATED_NAME = /^(?:image|video|speech)-/i;
const NAME_TIME = /(\d{4}-\d{2}-\d{2})T(\d{2})-(\d{2})-(\d{2})(?:-(\d{3}))?Z/;

/** The farthest that a file's time may lie from the time in the name that is looked for. */
export const GENERATED_MEDIA_RECOVERY_WINDOW_MS = 6 * 60 * 60 * 1000;

export const isGeneratedAssetsMedia = (filePath: string): boolean =>
  path.basename(path.dirname(filePath)) === GENERATED_ASSETS && mediaKindOf(filePath) !== null;

/** The names that the media tools give are all different, so they can be looked for. */
const isRecoverable = (filePath: string): boolean =>
  isGeneratedAssetsMedia(filePath) && GENERATED_NAME.test(path.basename(filePath));

/** When a generated file was made, by its name. */
export function generatedMediaTimestampMs(fileName: string): number | null {
  const [, day, hours, minutes, seconds, milliseconds = "000"] = NAME_TIME.exec(fileName) ?? [];
  const time = Date.parse(`${day}T${hours}:${minutes}:${seconds}.${milliseconds}Z`);
  return Number.isNaN(time) ? null : time;
}

/** Looks for a generated file of the same name in every allowed folder; empty when there is none. */
export function resolveGeneratedMediaByBasename(filePath: string, roots: readonly string[]): string {
  if (!isRecoverable(filePath)) return "";
  const places = roots.map((root) => path.join(root, GENERATED_ASSETS, path.basename(filePath)));
  return places.find((place) => place !== filePath && statOrNull(place)?.isFile()) ?? "";
}

interface Candidate {
  path: string;
  modifiedAt: number;
  distance: number;
}

/** The file of the same kind and folder that was written nearest to the time in the name; empty when none is near. */
export function resolveRecoveredGeneratedMediaPath(filePath: string, roots: readonly string[]): string {
  const madeAt = generatedMediaTimestampMs(path.basename(filePath));
  if (madeAt === null || !isRecoverable(filePath) || !workspaceOf(filePath, roots)) return "";
  const folder = path.dirname(filePath);
  const candidates = namesIn(folder)
    .map((name) => path.join(folder, name))
    .filter((other) => other !== filePath && mediaKindOf(other) === mediaKindOf(filePath))
    .map((other) => candidateAt(other, madeAt))
    .filter((candidate) => candidate !== null)
    .filter(({ distance }) => distance <= GENERATED_MEDIA_RECOVERY_WINDOW_MS);
  return candidates.sort(byNearness)[0]?.path ?? "";
}

function candidateAt(filePath: string, madeAt: number): Candidate | null {
  const found = statOrNull(filePath);
  if (!found?.isFile()) return null;
  return { path: filePath, modifiedAt: found.mtimeMs, distance: Math.abs(found.mtimeMs - madeAt) };
}

function byNearness(one: Candidate, other: Candidate): number {
  return (
    one.distance - other.distance || other.modifiedAt - one.modifiedAt || (one.path < other.path ? -1 : 1)
  );
}
