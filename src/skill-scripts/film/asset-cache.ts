/* Remembers each paid picture, clip and narration by what was ordered, so that no run orders it again. */
import { createHash } from "node:crypto";
import { constants, existsSync } from "node:fs";
import { copyFile, mkdir, readdir, readFile, rename, rm, stat } from "node:fs/promises";
import path from "node:path";
import { FILM_PIECES_FOLDER } from "../../shared/generated-media/index.ts";
import { fieldsOf, parseJson, textOf } from "../../shared/values/index.ts";
import { type Environment, setting, workFolderFor, writeWhole } from "../base/index.ts";
import type { Storyboard, StoryboardShot } from "./storyboard.ts";

/** The order of the members is part of every stored key. */
const keyOf = (kind: "k" | "v" | "a", order: object) =>
  `${kind}-${createHash("sha256").update(JSON.stringify(order)).digest("hex").slice(0, 16)}`;

export function keyframeKey(board: Storyboard, { keyframe }: StoryboardShot, env: Environment): string {
  const { style, character, aspectRatio: ratio } = board;
  return keyOf("k", { provider: setting(env, "TOVIX_IMAGE_PROVIDER"), style, character, ratio, keyframe });
}

export function videoKey(board: Storyboard, shot: StoryboardShot, env: Environment): string {
  const provider = setting(env, "TOVIX_VIDEO_PROVIDER", "TOVIX_IMAGE_PROVIDER");
  const { style, character, aspectRatio: ratio } = board;
  const { prompt, keyframe, duration } = shot;
  return keyOf("v", { provider, style, character, ratio, prompt, keyframe, duration });
}

export function audioKey({ voice }: Storyboard, { narration }: StoryboardShot): string {
  return keyOf("a", { provider: "tts", voice, narration });
}

const entryFile = (outputFolder: string, key: string) =>
  path.join(outputFolder, FILM_PIECES_FOLDER, `${key}.json`);

/** Holds a copy under its own name, since the user may take a film back, and its pieces with it. */
const copyFolder = (outputFolder: string, key: string) =>
  path.join(workFolderFor(path.dirname(outputFolder)), "film", key);
/** Of those that nobody has asked for since. */
const COPIES_KEPT_MS = 30 * 24 * 3_600_000;
const PARTIAL = ".part";

export const lockFile = (outputFolder: string, key: string) => `${copyFolder(outputFolder, key)}.lock`;

/** Also finds the file after the workspace was moved or copied, when the recorded path leads nowhere. */
export async function cachedAsset(outputFolder: string, key: string): Promise<string | undefined> {
  const entry = await readFile(entryFile(outputFolder, key), "utf8").catch(() => "");
  const recorded = textOf(fieldsOf(parseJson(entry)).path);
  const places = recorded ? [recorded, path.join(outputFolder, path.win32.basename(recorded))] : [];
  return places.find((file) => existsSync(file)) ?? bringBack(outputFolder, key);
}

async function bringBack(outputFolder: string, key: string): Promise<string | undefined> {
  const folder = copyFolder(outputFolder, key);
  const name = (await readdir(folder).catch(() => [])).find((one) => !one.endsWith(PARTIAL));
  if (!name) return undefined;
  const file = path.join(outputFolder, name);
  await copyWhole(path.join(folder, name), file);
  await putCachedAsset(outputFolder, key, file);
  return file;
}

export async function putCachedAsset(outputFolder: string, key: string, file: string): Promise<void> {
  await writeWhole(entryFile(outputFolder, key), JSON.stringify({ path: file }));
  const folder = copyFolder(outputFolder, key);
  // The piece itself is there, and remembered: a full disk is no reason to give the film up.
  await copyWhole(file, path.join(folder, path.basename(file))).catch(() => undefined);
  await removeOldCopies(path.dirname(folder)).catch(() => undefined);
}

async function copyWhole(from: string, to: string): Promise<void> {
  await mkdir(path.dirname(to), { recursive: true });
  const partial = to + PARTIAL;
  try {
    await copyFile(from, partial, constants.COPYFILE_FICLONE);
    await rename(partial, to);
  } finally {
    await rm(partial, { force: true });
  }
}

async function removeOldCopies(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const copy = path.join(folder, name);
    if (Date.now() - (await stat(copy)).mtimeMs > COPIES_KEPT_MS) await rm(copy, { recursive: true });
  }
}
