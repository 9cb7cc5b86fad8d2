/*
 * Obtains the clip and narration of one shot, ordering just what the cache lacks. A cached clip is
 * returned at once; otherwise the keyframe is obtained first, since the clip's request points to
 * it. Orders go through `orderOnce`, which works under a lock for the cache key while it looks
 * again, runs the script and stores the result.
 */
import { pathToFileURL } from "node:url";
import { type Terminal, whileLocked } from "../base/index.ts";
import { audioKey, cachedAsset, keyframeKey, lockFile, putCachedAsset, videoKey } from "./asset-cache.ts";
import type { ProducedShot } from "./cutting.ts";
import { spawnSkill } from "./generation-scripts.ts";
import { FRAME_SIZES, type Storyboard, type StoryboardShot } from "./storyboard.ts";

const PAUSE_MS = 500;

export interface Production {
  readonly terminal: Terminal;
  readonly board: Storyboard;
  readonly outputFolder: string;
  readonly scripts: { video: string; image: string | undefined; speech: string | undefined };
  log(line: string): void;
}

export async function produceShot(production: Production, shot: StoryboardShot): Promise<ProducedShot> {
  const clip = await obtainClip(production, shot);
  const narration = await obtainNarration(production, shot);
  // An empty subtitle means that none is drawn.
  return { id: shot.id, clip, narration, subtitle: production.board.subtitles ? shot.narration : "" };
}

/**
 * The entry is written before the next step begins, so that a later failure wastes nothing that was paid for. A second
 * run that wants the same waits for it.
 */
function orderOnce(production: Production, key: string, script: string, request: object): Promise<string> {
  const { terminal, outputFolder } = production;
  const wait = (tries: number) => {
    if (tries === 0) production.log("waiting for another run that has placed the same order");
    return terminal.pause(PAUSE_MS);
  };
  return whileLocked(lockFile(outputFolder, key), wait, async () => {
    // Looked up again under the lock, because the run that held it before may have stored this
    // very entry.
    const cached = await cachedAsset(outputFolder, key);
    if (cached) return cached;
    const file = await spawnSkill(terminal, script, { ...request, output_dir: outputFolder });
    await putCachedAsset(outputFolder, key, file);
    return file;
  });
}

/**
 * `ink`, `a monk` and `hills` give `ink, a monk; hills`; an empty style or character drops out
 * with its punctuation.
 */
const inStyle = ({ style, character }: Storyboard, description: string) =>
  `${style && `${style}, `}${character && `${character}; `}${description}`;

async function obtainClip(production: Production, shot: StoryboardShot): Promise<string> {
  const { board, terminal, scripts } = production;
  const key = videoKey(board, shot, terminal.env);
  // This look comes before the keyframe, so a clip that is already there does not lead to an order
  // for one.
  const cached = await cachedAsset(production.outputFolder, key);
  if (cached) {
    production.log(`shot ${shot.id}: reusing cached clip (no charge)`);
    return cached;
  }
  const keyframe = await obtainKeyframe(production, shot);
  // `media` is left out when there is no keyframe, and the request then describes the clip by its
  // prompt alone.
  return orderOnce(production, key, scripts.video, {
    prompt: inStyle(board, shot.prompt),
    ratio: board.aspectRatio,
    duration: shot.duration,
    ...(keyframe && { media: [{ type: "first_frame", url: pathToFileURL(keyframe).href }] }),
  });
}

async function obtainKeyframe(production: Production, shot: StoryboardShot): Promise<string | undefined> {
  const { board, terminal, scripts } = production;
  if (!shot.keyframe || !scripts.image) return undefined;
  const { width, height } = FRAME_SIZES[board.aspectRatio];
  // For 9:16 the size reads `720*1280`.
  const request = { prompt: inStyle(board, shot.keyframe), size: `${width}*${height}` };
  return orderOnce(production, keyframeKey(board, shot, terminal.env), scripts.image, request);
}

async function obtainNarration(production: Production, shot: StoryboardShot): Promise<string | undefined> {
  const { board, scripts } = production;
  if (!shot.narration || !scripts.speech) return undefined;
  // An empty voice becomes `undefined`, which `JSON.stringify` leaves out of the request.
  const request = { text: shot.narration, voice: board.voice || undefined, format: "wav" };
  return orderOnce(production, audioKey(board, shot), scripts.speech, request);
}
