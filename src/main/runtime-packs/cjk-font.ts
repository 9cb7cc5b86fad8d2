/*
 * Finds one font file by trying the path named in the environment and then a fixed list for the
 * platform, and returns the first that exists.
 */
import { existsSync } from "node:fs";
import path from "node:path";

/**
 * In each list the order is the preference, since the first existing file is taken.
 */
const WINDOWS_FONTS = ["msyh.ttc", "msyhbd.ttc", "simhei.ttf", "simsun.ttc"];
const MAC_FONTS = ["PingFang.ttc", "Hiragino Sans GB.ttc", "Supplemental/Songti.ttc"];
const OTHER_FONTS = [
  "opentype/noto/NotoSansCJK-Regular.ttc",
  "opentype/noto/NotoSansCJKsc-Regular.otf",
  "truetype/noto/NotoSansCJK-Regular.ttc",
  "truetype/wqy/wqy-zenhei.ttc",
];

function platformFontCandidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  if (platform === "darwin") return MAC_FONTS.map((name) => `/System/Library/Fonts/${name}`);
  if (platform !== "win32") return OTHER_FONTS.map((name) => `/usr/share/fonts/${name}`);
  // With `WINDIR` set to `D:\W`, the first candidate is `D:\W\Fonts\msyh.ttc`.
  const windows = env.WINDIR || env.SystemRoot || "C:\\Windows";
  return WINDOWS_FONTS.map((name) => path.win32.join(windows, "Fonts", name));
}

/** A font with Chinese characters, for scripts that draw text. Null when the machine has none that we know. */
export function resolveCjkFontPath({ env = process.env, platform = process.platform } = {}): string | null {
  // An override that is unset or names no existing file is passed over, not reported.
  const candidates = [env.TOVIX_CJK_FONT_PATH?.trim() ?? "", ...platformFontCandidates(platform, env)];
  return candidates.find((candidate) => existsSync(candidate)) ?? null;
}
