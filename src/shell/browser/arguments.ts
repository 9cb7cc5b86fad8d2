import { LOOPBACK } from "../loopback/index.ts";
import { PAGE_HOST } from "../server/access.ts";
import type { WindowOptions } from "../types.ts";
import { isHeadless } from "./find-browser.ts";

export type WindowAppearance = Pick<
  WindowOptions,
  "title" | "width" | "height" | "backgroundColor" | "iconPath"
>;

export interface LaunchConditions {
  env: NodeJS.ProcessEnv;
  platform: NodeJS.Platform;
  isRoot: boolean;
  /** Small in containers; the browser crashes when its shared memory does not fit. */
  hasSharedMemory: boolean;
  appName: string;
  profileDir: string;
  /** The browser knows where the window was and how large; a size that is given would win. */
  hasPlacement: boolean;
  serverPort: number;
  window: WindowAppearance;
}

const UNUSED_FEATURES = [
  "Translate",
  "MediaRouter",
  "OptimizationHints",
  "AutofillServerCommunication",
  "GlobalMediaControls",
  // Keeps a process ready for the next site, and this browser opens none.
  "SpareRendererForSitePerProcess",
];

const QUIET = [
  "--no-first-run",
  "--no-default-browser-check",
  "--no-pings",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--disable-extensions",
  "--disable-breakpad",
  "--disable-search-engine-choice-screen",
  "--disable-sync",
  "--hide-crash-restore-bubble",
  `--disable-features=${UNUSED_FEATURES.join()}`,
  // The profile holds no passwords, so it has no reason to ask for the user's key ring.
  "--password-store=basic",
  "--use-mock-keychain",
];

/** The browser loads what little the page asks of this machine itself, and starts no process for that. */
const WITHOUT_NETWORK_PROCESS = "--enable-features=NetworkServiceInProcess2";

/** A hidden window works on: answers keep streaming, timers keep their pace. */
const AWAKE = [
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
  "--autoplay-policy=no-user-gesture-required",
];

export function browserArguments(conditions: LaunchConditions): string[] {
  const { env, window } = conditions;
  const debugPort = env.TOVIX_SHELL_DEBUG_PORT;
  return [
    `--app=${blankPage(window)}`,
    `--user-data-dir=${conditions.profileDir}`,
    ...(conditions.hasPlacement ? [] : [`--window-size=${window.width},${window.height}`]),
    `--host-resolver-rules=${resolverRules(conditions.serverPort)}`,
    // Hides the bar in which the browser warns of the rules above, and of `--no-sandbox`.
    "--test-type",
    // Linux desktops group and name windows by it.
    `--class=${conditions.appName}`,
    "--remote-debugging-pipe",
    ...QUIET,
    ...AWAKE,
    ...(conditions.platform === "linux" ? [WITHOUT_NETWORK_PROCESS, ...languageOf(env)] : []),
    ...(debugPort && /^\d+$/.test(debugPort) ? [`--remote-debugging-port=${debugPort}`] : []),
    ...(isHeadless(env) ? ["--headless"] : []),
    ...(conditions.hasSharedMemory ? [] : ["--disable-dev-shm-usage"]),
    // The sandbox refuses to start for root.
    ...(conditions.isRoot ? ["--no-sandbox"] : []),
  ];
}

/** Some browsers have texts in one language only, and the page then writes dates as people do there. */
function languageOf({ LC_ALL, LC_TIME, LANG }: NodeJS.ProcessEnv): string[] {
  const [, language, region] = /^([a-z]{2,3})_([A-Z]{2})\b/.exec(LC_ALL || LC_TIME || LANG || "") ?? [];
  return language ? [`--accept-lang=${language}-${region}`] : [];
}

/**
 * Cookies ignore ports, and a subdomain may set them for its parent. So the page's host leads to the page's server
 * on one port and nowhere on all others, and its subdomains lead nowhere. The first rule that matches holds.
 */
function resolverRules(serverPort: number): string {
  const deadEnds = [PAGE_HOST, `${PAGE_HOST}.`].flatMap((host) => [host, `*.${host}`]);
  return [
    `MAP ${PAGE_HOST}:80 ${LOOPBACK}:${serverPort}`,
    ...deadEnds.map((host) => `MAP ${host} ~NOTFOUND`),
  ].join(",");
}

/** Shown until the page comes, so the window opens with its title and colour and never flashes white. */
export function blankPage({ title, backgroundColor }: WindowAppearance): string {
  const text = title.replace(/[<&]/g, "");
  const color = /^#[\da-f]{3,8}$/i.test(backgroundColor) ? backgroundColor : "#000";
  return `data:text/html,${encodeURIComponent(`<title>${text}</title><body style="background:${color}">`)}`;
}

const PASSED_ON = [
  /^(HOME|PATH|USER|LOGNAME|SHELL|LANG|LANGUAGE|TZ|TMPDIR|DISPLAY|XAUTHORITY|XMODIFIERS|LD_LIBRARY_PATH)$/,
  /^(LC|XDG|WAYLAND|DBUS|DESKTOP|GTK|GDK|QT|XCURSOR|PULSE|PIPEWIRE|LIBVA|VDPAU|MESA|FONTCONFIG)_/,
  /_IM_MODULE$/,
  /^(https?|all|no)_proxy$/i,
];
/** Windows programs need much of their environment, under names that differ between its versions. */
const WITHHELD_ON_WINDOWS = /^TOVIX_|KEY|TOKEN|SECRET|PASSWORD/i;

/** The browser gets what a desktop program needs, and none of the application's settings and keys. */
export function browserEnvironment(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): NodeJS.ProcessEnv {
  const isPassedOn = (name: string) =>
    platform === "win32" ? !WITHHELD_ON_WINDOWS.test(name) : PASSED_ON.some((pattern) => pattern.test(name));
  return Object.fromEntries(Object.entries(env).filter(([name]) => isPassedOn(name)));
}
