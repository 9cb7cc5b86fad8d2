import { markTextSize, markTheme, TEXT_SIZE_STORAGE_KEY, THEME_STORAGE_KEY } from "../base/appearance.ts";

/**
 * Runs before the styles are loaded, so that the first paint has the right theme, text size and direction. It is
 * built into a script of its own and stays small. An unknown stored theme shows dark until the page has started.
 */
try {
  const mode = localStorage.getItem(THEME_STORAGE_KEY) ?? "system";
  const isLightSystem = matchMedia("(prefers-color-scheme: light)").matches;
  markTheme(mode, mode === "light" || (mode === "system" && isLightSystem) ? "light" : "dark");
  markTextSize(localStorage.getItem(TEXT_SIZE_STORAGE_KEY) === "large" ? "large" : "standard");
  if (!navigator.userAgent.includes("Mac OS X")) document.documentElement.dataset.scrollbars = "own";
  if (localStorage.getItem("tovix.lastLocale") === "ar") document.documentElement.dir = "rtl";
} catch {
  markTheme("system", "dark");
  markTextSize("standard");
}
