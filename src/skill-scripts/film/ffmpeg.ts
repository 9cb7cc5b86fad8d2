/*
 * Finds an ffmpeg program and wraps it as an `Ffmpeg` that writes files and measures lengths.
 * `resolveFfmpeg` only picks a path or a bare name, so it takes `works` to show that the program
 * runs. A length comes from ffprobe first and, when that gives nothing, from the text ffmpeg
 * prints about the file.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { type Environment, type ProgramRun, runProgram, setting, type Terminal } from "../base/index.ts";

export const FFMPEG_FILE_NAME = process.platform === "win32" ? "ffmpeg.exe" : "ffmpeg";

export const VIDEO_CODEC = ["-c:v", "libx264", "-preset", "veryfast", "-crf", "20"];
export const AUDIO_CODEC = ["-c:a", "aac", "-b:a", "192k"];

export interface Ffmpeg {
  /** Writes `target`. A run that leaves no file has failed, whatever its status. */
  write(args: readonly string[], target: string): Promise<ProgramRun>;
  /** In seconds; 0 when it cannot be measured. */
  durationOf(file: string): Promise<number>;
}

export const firstExisting = (...files: string[]) => files.find((file) => file && existsSync(file));

export const lastWords = ({ stderr }: ProgramRun) => stderr.slice(-400).trimEnd();

export const works = async (terminal: Terminal, program: string) =>
  (await runProgram(terminal, program, ["-version"])).ok;

/**
 * A Mac lists both builds, its own architecture first, so the other is used when that one is not
 * there.
 */
function platformKeys(): string[] {
  if (process.platform === "win32") return ["win32-x64"];
  if (process.platform !== "darwin") return ["linux-x64"];
  return process.arch === "arm64" ? ["darwin-arm64", "darwin-x64"] : ["darwin-x64", "darwin-arm64"];
}

export function resolveFfmpeg(env: Environment): string {
  const bundles = setting(env, "TOVIX_BUNDLES_DIR");
  // Without the setting each entry is empty, and `firstExisting` skips it.
  const bundled = platformKeys().map((key) => bundles && path.join(bundles, key, "ffmpeg", FFMPEG_FILE_NAME));
  return firstExisting(setting(env, "FFMPEG_BIN"), ...bundled) ?? "ffmpeg";
}

export function ffmpegAt(terminal: Terminal, program: string): Ffmpeg {
  return {
    async write(args, target) {
      const run = await runProgram(terminal, program, ["-y", ...args, target]);
      return { ...run, ok: run.ok && existsSync(target) };
    },
    durationOf: async (file) =>
      (await ffprobeDuration(terminal, program, file)) || statedDuration(terminal, program, file),
  };
}

async function ffprobeDuration(terminal: Terminal, ffmpeg: string, file: string): Promise<number> {
  const beside = ffmpeg.replace(/ffmpeg(\.exe)?$/, "ffprobe$1");
  const args = ["-v", "error", "-show_entries", "format=duration", "-of", "default=nw=1:nk=1", file];
  // With no ffprobe beside ffmpeg both names are the same, and the set leaves one try.
  for (const probe of new Set([firstExisting(beside) ?? "ffprobe", "ffprobe"])) {
    // Empty output counts as 0 and `N/A` as NaN, so both go on to the next probe.
    const seconds = Number((await runProgram(terminal, probe, args)).stdout);
    if (Number.isFinite(seconds) && seconds > 0) return seconds;
  }
  return 0;
}

/** A downloaded ffmpeg comes without ffprobe, and a clip of unknown length would be cut to the default. */
async function statedDuration(terminal: Terminal, ffmpeg: string, file: string): Promise<number> {
  // With no output named ffmpeg ends in an error, but it has printed the length by then, so the
  // status is not looked at.
  const { stderr } = await runProgram(terminal, ffmpeg, ["-i", file]);
  const clock = /Duration: (\d+:\d+:[\d.]+)/.exec(stderr)?.[1] ?? "0";
  // `0:01:02.5` runs through 0, 1 and 62.5 seconds; without a match the text is `0` and the result
  // 0.
  return clock.split(":").reduce((seconds, part) => seconds * 60 + Number(part), 0);
}
