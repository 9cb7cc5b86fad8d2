import { $, client, t } from "../base/index.ts";

const UNKNOWN_VERSION = "0.1.0";

async function askVersion(): Promise<string> {
  const answer = await client.getAppVersion();
  return answer.ok ? answer.version : UNKNOWN_VERSION;
}

/** Fills the version line of the page about the application. */
export async function updateAboutVersion(): Promise<void> {
  const line = $("settingsAboutVersion");
  if (line) line.textContent = t("settings.aboutVersion", { version: await askVersion() });
}

/** Shows the application's icon in its logos and as the page's own. */
export async function bindAppIcons(): Promise<void> {
  const url = await client.getAppIconUrl();
  if (typeof url !== "string" || !url) {
    console.warn("[app-icon] no runtime icon URL");
    return;
  }
  for (const logo of document.querySelectorAll<HTMLImageElement>("img.app-logo, img.settings-about-logo")) {
    logo.addEventListener("error", () => console.warn("[app-icon] failed to render logo"), { once: true });
    logo.src = url;
  }
  document.querySelector('link[rel~="icon"]')?.setAttribute("href", url);
}
