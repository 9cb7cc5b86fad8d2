/* Remembers each paid picture, clip and narration by what was ordered, so that no run orders it again. */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { fieldsOf, parseJson, textOf } from "../../shared/values/index.ts";
import { type Environment, setting, writeWhole } from "../base/index.ts";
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
  path.join(outputFolder, ".film-cache", `${key}.json`);

export const lockFile = (outputFolder: string, key: string) => `${entryFile(outputFolder, key)}.lock`;

/** Also finds the file after the workspace was moved or copied, when the recorded path leads nowhere. */
export async function cachedAsset(outputFolder: string, key: string): Promise<string | undefined> {
  const entry = await readFile(entryFile(outputFolder, key), "utf8").catch(() => "");
  const recorded = textOf(fieldsOf(parseJson(entry)).path);
  if (!recorded) return undefined;
  return [recorded, path.join(outputFolder, path.win32.basename(recorded))].find((file) => existsSync(file));
}

export function putCachedAsset(outputFolder: string, key: string, file: string): Promise<void> {
  return writeWhole(entryFile(outputFolder, key), JSON.stringify({ path: file }));
}
