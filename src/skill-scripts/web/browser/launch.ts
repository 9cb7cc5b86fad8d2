import type { Browser, BrowserContext, BrowserType, LaunchOptions } from "playwright-core";
import type { Environment } from "../../base/index.ts";

const FALLBACK_CHANNELS = process.platform === "win32" ? ["chrome", "msedge"] : ["chrome"];

/** The last list of features that a browser is given counts, so these hold Playwright's own too. */
const FEATURES = ["CDPScreenshotNewSurface", "SkipListAccountsWithoutGaiaCookies"];
/** Saves a process at each start, as the window's browser does. */
const LINUX_FEATURES = ["NetworkServiceInProcess2"];
const UNWANTED_FEATURES = [
  ...["AvoidUnnecessaryBeforeUnloadCheckSync", "DestroyProfileOnBrowserClose", "HttpsUpgrades"],
  ...["HttpsFirstBalancedModeAutoEnable", "LensOverlay", "MediaRouter", "PaintHolding"],
  ...["SuppressFullscreenFromUnfocusedView", "ThirdPartyStoragePartitioning"],
  ...["AvoidCorsURLLoaderRestartOnRedirect", "TcpPortRandomizationWin", "OptimizationHints"],
  ...["NetworkTimeServiceQuerying", "AimEnabled", "PreconnectToSearch", "msForceBrowserSignIn"],
  "msEdgeUpdateLaunchServicesPreferredVersion",
  // The address bar's suggestions as pages, which each window loads in a process of its own, whether anybody types.
  ...["WebUIOmniboxPopup", "WebUIOmniboxAimPopup"],
];
/** For browsers that are started by Playwright. */
export const BROWSER_ARGUMENTS: readonly string[] = [
  `--enable-features=${[...FEATURES, ...(process.platform === "linux" ? LINUX_FEATURES : [])].join()}`,
  `--disable-features=${UNWANTED_FEATURES.join()}`,
];

/** The browser that shows the window, then the library's own, then those that are installed in their usual places. */
async function launchFirst<Launched>(
  launch: (options: LaunchOptions) => Promise<Launched>,
  wanted: LaunchOptions,
  { TOVIX_SHELL_BROWSER: windowBrowser }: Environment,
): Promise<Launched> {
  // The sandbox refuses to start for root.
  const options = { chromiumSandbox: process.getuid?.() !== 0, args: [...BROWSER_ARGUMENTS], ...wanted };
  if (options.channel) return launch(options);
  const choices: LaunchOptions[] = [
    ...(windowBrowser ? [{ executablePath: windowBrowser }] : []),
    {},
    ...FALLBACK_CHANNELS.map((channel) => ({ channel })),
  ];
  const errors: unknown[] = [];
  for (const choice of choices) {
    try {
      return await launch({ ...options, ...choice });
    } catch (error) {
      errors.push(error);
    }
  }
  // The window's browser is known to exist, so its failure says more than that another is not installed.
  throw errors.at(windowBrowser ? 0 : -1);
}

export function launchChromium(
  chromium: Pick<BrowserType, "launch">,
  options: LaunchOptions,
  env: Environment = process.env,
): Promise<Browser> {
  return launchFirst((chosen) => chromium.launch(chosen), options, env);
}

export function launchPersistentChromiumContext(
  chromium: BrowserType,
  profileFolder: string,
  options: LaunchOptions,
  env: Environment = process.env,
): Promise<BrowserContext> {
  // Without a viewport the page follows the size of the window, in which a person works.
  const launch = (chosen: LaunchOptions) =>
    chromium.launchPersistentContext(profileFolder, { ...chosen, viewport: null });
  return launchFirst(launch, options, env);
}
