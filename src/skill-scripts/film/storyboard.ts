/*
 * Turns the JSON text of a storyboard into a typed value whose gaps are filled with defaults. Only
 * an empty shot list, a shot that is no object or broken JSON is refused; other odd values fall
 * back or become text.
 */
import { fieldsOf, isPlainRecord, listOf } from "../../shared/values/index.ts";

export interface FrameSize {
  readonly width: number;
  readonly height: number;
}

export const FRAME_SIZES = {
  "16:9": { width: 1280, height: 720 },
  "9:16": { width: 720, height: 1280 },
  "1:1": { width: 1024, height: 1024 },
} as const satisfies Record<string, FrameSize>;

export const DEFAULT_SHOT_SECONDS = 5;

export interface StoryboardShot {
  readonly id: string;
  readonly duration: number;
  /** Describes the first frame. Empty for a clip that is made from the prompt alone. */
  readonly keyframe: string;
  readonly prompt: string;
  /** Spoken, and shown as the subtitle. */
  readonly narration: string;
}

export interface Storyboard {
  readonly aspectRatio: keyof typeof FRAME_SIZES;
  readonly style: string;
  readonly character: string;
  readonly voice: string;
  readonly musicUrl: string;
  readonly subtitles: boolean;
  readonly shots: readonly StoryboardShot[];
}

/**
 * Every falsy value becomes empty text, so 0 and false do too, while 12 becomes "12".
 */
const wordsOf = (value: unknown) => String(value || "");

/**
 * Empty input is read as an empty object, so it fails with the message about shots and not with a
 * syntax error.
 */
export function parseStoryboard(json: string): Storyboard {
  const { aspectRatio, style, character, voice, musicUrl, subtitles, shots } = fieldsOf(
    JSON.parse(json || "{}"),
  );
  if (!listOf(shots).length) throw new Error("storyboard.shots must be a non-empty array");
  // An unknown aspect ratio becomes 16:9. Subtitles stay on unless the value is exactly `false`;
  // the text "false" leaves them on.
  return {
    aspectRatio: aspectRatio === "9:16" || aspectRatio === "1:1" ? aspectRatio : "16:9",
    style: wordsOf(style),
    character: wordsOf(character),
    voice: wordsOf(voice),
    musicUrl: wordsOf(musicUrl),
    subtitles: subtitles !== false,
    shots: listOf(shots).map(parseShot),
  };
}

/**
 * The error counts from 0 but a default id from 1: the third shot is `shots[2]` and gets the id
 * "3". A duration of "8" becomes 8, while 0 or "abc" becomes 5.
 */
function parseShot(shot: unknown, index: number): StoryboardShot {
  if (!isPlainRecord(shot)) throw new Error(`storyboard.shots[${index}] must be an object`);
  return {
    id: String(shot.id ?? index + 1),
    duration: Number(shot.duration) || DEFAULT_SHOT_SECONDS,
    keyframe: wordsOf(shot.keyframe).trim(),
    prompt: wordsOf(shot.prompt).trim(),
    narration: wordsOf(shot.narration).trim(),
  };
}
