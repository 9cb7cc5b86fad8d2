/*
 * Picks the browser's executable from known install places and, outside Windows and macOS, from
 * the folders in PATH, and words the reason when no window can be shown. Platform, environment and
 * file check are passed in, so the search for one system can be run on another. The result of
 * `findBrowser` goes into `explainMissingWindow` together with the same search.
 */
import path from "node:path";

export interface BrowserSearch {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  exists(file: string): boolean;
}

/** Debian's start script in front of the first one costs a tenth of a second and adds nothing for us. */
const LINUX_PLACES = [
  "/usr/lib/chromium/chromium",
  "/opt/google/chrome/chrome",
  "/opt/microsoft/msedge/msedge",
];
const LINUX_NAMES = [
  "chromium",
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge-stable",
  "microsoft-edge",
  "chromium-browser",
];
const MAC_PLACES = [
  "Google Chrome.app/Contents/MacOS/Google Chrome",
  "Chromium.app/Contents/MacOS/Chromium",
  "Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
];
const WINDOWS_PLACES = [
  "Google\\Chrome\\Application\\chrome.exe",
  "Chromium\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
];

/** The browser that shows the window: the one that `TOVIX_SHELL_BROWSER` names, else the first one found. */
export function findBrowser({ platform, env, exists }: BrowserSearch): string | null {
  // A named browser that is missing ends the search instead of falling back to another, and the
  // message can then name the setting. An empty setting counts as none.
  if (env.TOVIX_SHELL_BROWSER) return exists(env.TOVIX_SHELL_BROWSER) ? env.TOVIX_SHELL_BROWSER : null;
  return browserPlaces(platform, env).find(exists) ?? null;
}

function browserPlaces(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  if (platform === "win32") {
    // Unset variables drop out here, as `path.win32.join` throws on undefined.
    const roots = [env.ProgramFiles, env["ProgramFiles(x86)"], env.LOCALAPPDATA].filter(
      (root) => root !== undefined,
    );
    // The browser's rank counts before its folder: Chrome is tried under every root before
    // Chromium under the first.
    return WINDOWS_PLACES.flatMap((place) => roots.map((root) => path.win32.join(root, place)));
  }
  if (platform === "darwin") {
    const roots = ["/Applications", path.posix.join(env.HOME ?? "/", "Applications")];
    return MAC_PLACES.flatMap((place) => roots.map((root) => path.posix.join(root, place)));
  }
  // An empty part of PATH would leave a bare name such as "chromium", which would be looked up in
  // the current folder.
  const folders = (env.PATH ?? "").split(":").filter(Boolean);
  // With PATH "/usr/bin:/opt/bin", "chromium" is tried in both folders before
  // "google-chrome-stable" in either.
  return [
    ...LINUX_PLACES,
    ...LINUX_NAMES.flatMap((name) => folders.map((folder) => path.posix.join(folder, name))),
  ];
}

/** The sentence that explains why no window can be shown, or null when one can. */
export function explainMissingWindow(browser: string | null, search: BrowserSearch): string | null {
  const { platform, env } = search;
  if (!browser) {
    return env.TOVIX_SHELL_BROWSER
      ? `TOVIX_SHELL_BROWSER names a browser that does not exist: ${env.TOVIX_SHELL_BROWSER}`
      : "No browser for the window was found: install Chromium, Google Chrome or Microsoft Edge, or name one in TOVIX_SHELL_BROWSER.";
  }
  // A headless browser draws on no display, so it passes without one. Otherwise either X11's or
  // Wayland's variable is enough.
  const needsDisplay = platform !== "win32" && platform !== "darwin" && !isHeadless(env);
  return needsDisplay && !env.DISPLAY && !env.WAYLAND_DISPLAY
    ? "There is no display to show the window on: start the application in a desktop session."
    : null;
}

export function isHeadless(env: NodeJS.ProcessEnv): boolean {
  return env.TOVIX_SHELL_HEADLESS === "1";
}
