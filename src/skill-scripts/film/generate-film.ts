/*
 * Turns a storyboard into a finished film and reports the outcome on the terminal. `makeFilm`
 * first checks ffmpeg, storyboard and scripts, then states the cost, and only then has the shots
 * made one after another, cut into segments and joined. Whatever it throws ends in `generateFilm`,
 * which logs it and marks the run as failed. When shooting or joining breaks off, the message
 * names the clips already made.
 */
import { mkdir, mkdtemp, rm, stat } from "node:fs/promises";
import path from "node:path";
import { GENERATED_ASSETS_FOLDER, generatedMediaBlock } from "../../shared/generated-media/index.ts";
import { type Command, errorText, ScriptFailure, setting, type Terminal } from "../base/index.ts";
import { cachedAsset, videoKey } from "./asset-cache.ts";
import { assembleFilm, buildSegment, type CuttingRoom } from "./cutting.ts";
import { type Ffmpeg, ffmpegAt, firstExisting, resolveFfmpeg, works } from "./ffmpeg.ts";
import { resolveScript } from "./generation-scripts.ts";
import { type Production, produceShot } from "./produce-shot.ts";
import { FRAME_SIZES, parseStoryboard, type Storyboard } from "./storyboard.ts";

/** A storyboard on standard input, the finished film as a block on standard output. After any failure there is no film. */
export const generateFilm: Command = async (terminal) => {
  const log = (line: string) => terminal.report(`[tovix-film] ${line}`);
  try {
    const film = await makeFilm(terminal, log);
    // The size is read before anything is printed, so a film that cannot be found ends as a
    // failure with no block.
    terminal.print(generatedMediaBlock("video", "", [{ path: film, bytes: (await stat(film)).size }]));
  } catch (error) {
    log(
      error instanceof ScriptFailure && error.detail
        ? `${error.message}\n  ${error.detail}`
        : errorText(error),
    );
    terminal.markFailed();
  }
};

async function makeFilm(terminal: Terminal, log: Production["log"]): Promise<string> {
  const { env, cwd } = terminal;
  // These checks cost nothing, so they come before a folder is made or anything is ordered.
  const ffmpeg = await requireFfmpeg(terminal);
  const board = await readStoryboard(terminal);
  const scripts = findScripts(terminal);
  const outputFolder = path.resolve(cwd, setting(env, "FILM_OUTPUT_DIR") || GENERATED_ASSETS_FOLDER);
  await mkdir(outputFolder, { recursive: true });
  // Each run gets its own folder, so the `seg-001.mp4` of one cannot overwrite that of another.
  const workFolder = await mkdtemp(path.join(outputFolder, ".film-"));
  // A font that is set but not on disk counts as none.
  const font = firstExisting(setting(env, "SUBTITLE_FONT"));
  const production: Production = { terminal, board, outputFolder, scripts, log };
  const room: CuttingRoom = { ffmpeg, workFolder, font, frame: FRAME_SIZES[board.aspectRatio], log };

  await announceCost(production);
  announceOmissions(production, room);
  const { clips, segments } = await shootAll(production, room);

  // Colons, which Windows forbids in file names, and the dot become hyphens: `07:08:09.123Z` is
  // written `07-08-09-123Z`.
  const stamp = new Date(terminal.now()).toISOString().replace(/[:.]/g, "-");
  const film = path.join(outputFolder, `film-${stamp}.mp4`);
  // A partial film is removed, so that no broken file passes for a result, and the clips are still
  // listed.
  await assembleFilm(room, { segments, musicUrl: board.musicUrl, film }).catch(async (error) => {
    await rm(film, { force: true });
    throw new ScriptFailure(`合成失败：${errorText(error)}`, listOfClips(clips));
  });
  // The film is whole; a work folder that stays behind is no reason to withhold it.
  await rm(workFolder, { recursive: true, force: true }).catch(() => undefined);
  return film;
}

async function requireFfmpeg(terminal: Terminal): Promise<Ffmpeg> {
  const program = resolveFfmpeg(terminal.env);
  if (await works(terminal, program)) return ffmpegAt(terminal, program);
  throw new ScriptFailure(
    "未找到 ffmpeg，无法合成成片。请确认已安装/打包 ffmpeg（设置 FFMPEG_BIN 或随包提供）。",
    "ffmpeg not found",
  );
}

async function readStoryboard(terminal: Terminal): Promise<Storyboard> {
  try {
    // An interactive terminal is not read, as that would wait for typing; the empty text then
    // fails to parse.
    return parseStoryboard(terminal.isInteractive ? "" : await terminal.readInput());
  } catch (error) {
    throw new ScriptFailure("storyboard 解析失败。", errorText(error));
  }
}

function findScripts(terminal: Terminal): Production["scripts"] {
  const video = resolveScript(terminal, "video");
  // Only the video script is required. A missing image or speech script is `undefined`, and its
  // step is skipped later.
  if (!video) throw new ScriptFailure("找不到视频生成脚本 generate-video（同目录或 TOVIX_VIDEO_SCRIPT）。");
  return { video, image: resolveScript(terminal, "image"), speech: resolveScript(terminal, "speech") };
}

async function announceCost({ board, outputFolder, terminal, log }: Production): Promise<void> {
  const { shots } = board;
  // Looks clips up by the same key as `obtainClip`. Keyframes and narrations are not part of the
  // count.
  const clips = await Promise.all(
    shots.map((shot) => cachedAsset(outputFolder, videoKey(board, shot, terminal.env))),
  );
  const reused = clips.filter(Boolean).length;
  log(
    `film: ${shots.length} shots — ${reused} reused (free), ${shots.length - reused} to generate (billable). Re-runs reuse cached shots; a failure resumes without re-paying.`,
  );
}

/** The film is made all the same, and the agent must not describe what it lacks as present. */
function announceOmissions({ board, scripts, log }: Production, { font }: CuttingRoom): void {
  if (!scripts.image && board.shots.some(({ keyframe }) => keyframe))
    log("no image script: no keyframes are made");
  // Subtitles are drawn from the narration, so without any there is nothing more to announce.
  if (!board.shots.some(({ narration }) => narration)) return;
  if (!scripts.speech) log("no speech script: the narration is not spoken");
  if (board.subtitles && !font) log("no SUBTITLE_FONT: no subtitles are drawn");
}

const listOfClips = (clips: readonly string[]) => ["已生成的分镜片段：", ...clips].join("\n  ");

async function shootAll(production: Production, room: CuttingRoom) {
  const clips: string[] = [];
  const segments: string[] = [];
  try {
    for (const shot of production.board.shots) {
      const produced = await produceShot(production, shot);
      // Noted before the segment is built, so the clip is listed even if that fails.
      // `clips.length` then numbers the segments from 1.
      clips.push(produced.clip);
      segments.push(await buildSegment(room, produced, clips.length));
    }
    return { clips, segments };
  } catch (error) {
    throw new ScriptFailure(`成片中断：${errorText(error)}`, clips.length ? listOfClips(clips) : "");
  }
}
