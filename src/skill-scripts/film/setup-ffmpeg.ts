/*
 * Finds an ffmpeg that runs and a font for subtitles, then prints both paths as one line of JSON.
 * Settings, the machine itself and a cache under the home folder are tried before anything is
 * downloaded into that cache. Without an ffmpeg the command fails; without a font it still
 * succeeds, with an empty path.
 */
import { createHash } from "node:crypto";
import { homedir } from "node:os";
import path from "node:path";
import { type Command, errorText, send, setting, type Terminal, writeWhole } from "../base/index.ts";
import { FFMPEG_FILE_NAME, firstExisting, works } from "./ffmpeg.ts";
import systemFonts from "./system-fonts.json" with { type: "json" };

const SYSTEM_FONTS: Partial<Record<NodeJS.Platform, string[]>> = systemFonts;
const MAX_REDIRECTS = 5;
const DOWNLOAD_LIMITS = { timeoutMs: 15 * 60_000, maxBytes: 512 * 1024 * 1024 };

/** Prints the ffmpeg and the font that a film can use, and downloads only what this machine lacks. */
export const setupFfmpeg: Command = async (terminal) => {
  const home = setting(terminal.env, "HOME", "USERPROFILE") || homedir();
  const cache = path.join(home, ".tovix", "video-creation");
  try {
    const ffmpeg = await ensureFfmpeg(terminal, path.join(cache, "bin", FFMPEG_FILE_NAME));
    const font = await ensureFont(terminal, path.join(cache, "fonts", "subtitle.otf"));
    terminal.print(`${JSON.stringify({ ffmpeg, font })}\n`);
  } catch (error) {
    terminal.report(`[setup-ffmpeg] ${errorText(error)}`);
    terminal.markFailed();
  }
};

async function ensureFfmpeg(terminal: Terminal, cached: string): Promise<string> {
  const { env } = terminal;
  // A configured program that does not run is passed over silently, and the cached copy is tried
  // before the one on the search path.
  for (const program of [setting(env, "FFMPEG_BIN"), cached, "ffmpeg"])
    if (program && (await works(terminal, program))) return program;

  const url = setting(env, "TOVIX_FFMPEG_URL");
  // The digest below is lower-case hex, so a checksum given in capitals must be lowered to match.
  const expected = setting(env, "TOVIX_FFMPEG_SHA256").toLowerCase();
  if (!url || !expected)
    throw new Error("未找到 ffmpeg,且未配置下载源(TOVIX_FFMPEG_URL)。请安装 ffmpeg 或配置 CDN。");
  // Checked before it touches the disk: later runs start whatever lies in the cache.
  const program = await download(url);
  if (createHash("sha256").update(program).digest("hex") !== expected)
    throw new Error(`下载的 ffmpeg 校验失败(SHA-256 不符),已丢弃: ${url}`);
  // The execute bits are needed for the trial run on the next line. That run still matters after a
  // matching checksum, since the file may be built for another platform.
  await writeWhole(cached, program, 0o755);
  if (await works(terminal, cached)) return cached;
  throw new Error("下载的 ffmpeg 无法运行。");
}

/** Empty without one: a film can do without subtitles. */
async function ensureFont({ env, report }: Terminal, cached: string): Promise<string> {
  const installed = [...(SYSTEM_FONTS[process.platform] ?? []), setting(env, "TOVIX_CJK_FONT_PATH")];
  const found = firstExisting(setting(env, "SUBTITLE_FONT"), ...installed, cached);
  const url = setting(env, "TOVIX_FONT_URL");
  if (found || !url) return found ?? "";
  try {
    await writeWhole(cached, await download(url));
    return cached;
  } catch (error) {
    report(`[setup-ffmpeg] no subtitle font: ${errorText(error)}`);
    return "";
  }
}

/**
 * Redirects are followed by hand so that the HTTPS check runs again for each new address.
 */
async function download(url: string, redirects = 0): Promise<Buffer> {
  if (new URL(url).protocol !== "https:") throw new Error(`Not an HTTPS address: ${url}`);
  const { status, headers, body } = await send({ url, redirect: "manual", ...DOWNLOAD_LIMITS });
  if (status === 200) return body;
  // Five redirects are followed; a sixth arrives with `redirects` at 5 and ends as an HTTP error,
  // as does one without a location.
  const next = status >= 300 && status < 400 && redirects < MAX_REDIRECTS && headers.get("location");
  if (!next) throw new Error(`HTTP ${status}`);
  return download(new URL(next, url).href, redirects + 1);
}
