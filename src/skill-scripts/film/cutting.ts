/* From clips to a film: each clip becomes a segment of one form, and the segments are joined. */
import { copyFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { AUDIO_CODEC, type Ffmpeg, lastWords, VIDEO_CODEC } from "./ffmpeg.ts";
import { DEFAULT_SHOT_SECONDS, type FrameSize } from "./storyboard.ts";
import { subtitleFilter } from "./subtitle.ts";

/**
 * Set both in the filter chain and on the encoder, so segments run at one rate.
 */
const FRAMES_PER_SECOND = "30";
/**
 * An endless silent source, which `buildSegment` bounds with `-t` for shots without narration.
 */
const SILENCE = "anullsrc=channel_layout=stereo:sample_rate=48000";

export interface CuttingRoom {
  readonly ffmpeg: Ffmpeg;
  readonly workFolder: string;
  readonly frame: FrameSize;
  /** Without one no subtitles are drawn. */
  readonly font: string | undefined;
  log(line: string): void;
}

export interface ProducedShot {
  readonly id: string;
  readonly clip: string;
  readonly narration: string | undefined;
  readonly subtitle: string;
}

/**
 * Builds the `-vf` chain in order: fit, centre, then even out pixel shape, rate and format. The
 * subtitle comes last, so it is placed against the whole frame and not the clip's own size.
 */
function pictureFilters({ frame, font }: CuttingRoom, subtitle: string): string {
  const size = `${frame.width}:${frame.height}`;
  // A clip of 1000 by 1000 in a 720 by 1280 frame is scaled to 720 by 720, and the padding adds
  // 280 rows above and below.
  return [
    `scale=${size}:force_original_aspect_ratio=decrease`,
    `pad=${size}:(ow-iw)/2:(oh-ih)/2`,
    `setsar=1,fps=${FRAMES_PER_SECOND},format=yuv420p`,
    ...(subtitle && font ? [subtitleFilter(subtitle, font, frame)] : []),
  ].join(",");
}

/** All segments have the same size, rate and codecs, which lets the join copy their streams. */
export async function buildSegment(room: CuttingRoom, shot: ProducedShot, position: number): Promise<string> {
  const { ffmpeg } = room;
  const { clip, narration } = shot;
  // A length of 0 means that it could not be measured, and the default then sets where the segment
  // ends.
  const seconds = (await ffmpeg.durationOf(clip)) || DEFAULT_SHOT_SECONDS;
  const spoken = narration ? await ffmpeg.durationOf(narration) : 0;
  if (spoken > seconds)
    room.log(`shot ${shot.id}: narration of ${spoken.toFixed(1)}s is cut at ${seconds.toFixed(1)}s`);

  const length = seconds.toFixed(3);
  const segment = path.join(room.workFolder, `seg-${String(position).padStart(3, "0")}.mp4`);
  // Input 1 is narration or silence, so `1:a:0` exists for each shot, and the clip's own sound is
  // not used. `apad` lengthens a short narration without end and `atrim` cuts it: 2 s of speech in
  // a 5 s clip gets 3 s of silence.
  const args = [
    ...["-i", clip],
    ...(narration ? ["-i", narration] : ["-f", "lavfi", "-t", length, "-i", SILENCE]),
    ...["-vf", pictureFilters(room, shot.subtitle)],
    ...["-af", `aresample=48000,apad,atrim=0:${length},asetpts=N/SR/TB`],
    ...["-map", "0:v:0", "-map", "1:a:0"],
    ...[...VIDEO_CODEC, "-pix_fmt", "yuv420p", "-r", FRAMES_PER_SECOND],
    ...[...AUDIO_CODEC, "-ar", "48000", "-ac", "2", "-t", length],
  ];
  const run = await ffmpeg.write(args, segment);
  if (!run.ok) throw new Error(`segment build failed (${path.basename(clip)}): ${lastWords(run)}`);
  return segment;
}

export async function assembleFilm(
  room: CuttingRoom,
  { segments, musicUrl, film }: { segments: readonly string[]; musicUrl: string; film: string },
): Promise<void> {
  if (!musicUrl) return joinSegments(room, segments, film);
  const joined = path.join(room.workFolder, "_concat.mp4");
  await joinSegments(room, segments, joined);
  // A failed mix costs only the music: the joined film is copied over whatever the attempt left at
  // `film`.
  if (await layMusicUnder(room.ffmpeg, { joined, musicUrl, film })) return;
  room.log("background-music mix failed; keeping voice-over-only cut");
  await copyFile(joined, film);
}

async function joinSegments(
  { ffmpeg, workFolder }: CuttingRoom,
  segments: readonly string[],
  target: string,
) {
  const list = path.join(workFolder, "concat.txt");
  // Each quote is closed, escaped and opened again: `it's.mp4` is listed as `'it'\''s.mp4'`.
  await writeFile(list, segments.map((file) => `file '${file.replaceAll("'", "'\\''")}'`).join("\n"));
  const input = ["-f", "concat", "-safe", "0", "-i", list];
  // Copying is quick and loses no quality; if it fails, the same list is encoded anew.
  if ((await ffmpeg.write([...input, "-c", "copy"], target)).ok) return;
  const run = await ffmpeg.write([...input, ...VIDEO_CODEC, ...AUDIO_CODEC], target);
  if (!run.ok) throw new Error(`concat failed: ${lastWords(run)}`);
}

/** The music repeats to the film's end, and the voice drives a compressor that lowers it. */
async function layMusicUnder(
  ffmpeg: Ffmpeg,
  { joined, musicUrl, film }: { joined: string; musicUrl: string; film: string },
): Promise<boolean> {
  const seconds = await ffmpeg.durationOf(joined);
  // The music is trimmed to this length, so without it there is no mix.
  if (!seconds) return false;
  // The compressor's second input is the voice: while that is above the threshold, the music is
  // lowered further. `duration=first` ends the mix with the voice track.
  const graph = [
    `[1:a]volume=0.30,atrim=0:${seconds.toFixed(3)}[bg]`,
    "[bg][0:a]sidechaincompress=threshold=0.05:ratio=6:attack=20:release=300[duck]",
    "[0:a][duck]amix=inputs=2:duration=first:weights=1 0.9[aout]",
  ].join(";");
  // `-stream_loop` applies to the input that follows it, so it must stand before the music and not
  // before the film.
  const inputs = ["-i", joined, "-stream_loop", "-1", "-i", musicUrl];
  const output = ["-map", "0:v", "-map", "[aout]", "-c:v", "copy", ...AUDIO_CODEC, "-shortest"];
  return (await ffmpeg.write([...inputs, "-filter_complex", graph, ...output], film)).ok;
}
