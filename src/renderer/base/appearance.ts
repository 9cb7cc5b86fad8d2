import { keepChoice, keptChoice } from "./kept-choice.ts";

/** Theme and text size belong to the page alone: they live in its storage and in attributes of the root. */
export const THEME_STORAGE_KEY = "tovix.themeMode";
export const TEXT_SIZE_STORAGE_KEY = "tovix.textSizeMode";
export const THEME_MODES = ["system", "dark", "light"] as const;
export const TEXT_SIZE_MODES = ["standard", "large"] as const;

export type ThemeMode = (typeof THEME_MODES)[number];
export type TextSizeMode = (typeof TEXT_SIZE_MODES)[number];

const LIGHT_SYSTEM = "(prefers-color-scheme: light)";

export function normalizeThemeMode(value: unknown): ThemeMode {
  return THEME_MODES.find((mode) => mode === value) ?? "system";
}

export function normalizeTextSizeMode(value: unknown): TextSizeMode {
  return TEXT_SIZE_MODES.find((mode) => mode === value) ?? "standard";
}

export const getThemeMode = (): ThemeMode => normalizeThemeMode(keptChoice(THEME_STORAGE_KEY));
export const getTextSizeMode = (): TextSizeMode => normalizeTextSizeMode(keptChoice(TEXT_SIZE_STORAGE_KEY));

export function resolveTheme(mode: ThemeMode): "light" | "dark" {
  if (mode !== "system") return mode;
  return matchMedia(LIGHT_SYSTEM).matches ? "light" : "dark";
}

/** Writes what the styles read; the mode is any text, since the first paint shows a stored one as it is. */
export function markTheme(mode: string, theme: "light" | "dark"): void {
  const root = document.documentElement;
  root.dataset.themeMode = mode;
  root.dataset.theme = theme;
  root.classList.toggle("light", theme === "light");
  root.classList.toggle("dark", theme === "dark");
}

export function markTextSize(size: TextSizeMode): void {
  document.documentElement.dataset.textSize = size;
}

export function applyThemeMode(value: unknown): ThemeMode {
  const mode = normalizeThemeMode(value);
  markTheme(mode, resolveTheme(mode));
  return mode;
}

export function applyTextSizeMode(value: unknown): TextSizeMode {
  const size = normalizeTextSizeMode(value);
  markTextSize(size);
  return size;
}

/** Keeps and applies a choice; answers what it was taken for. */
export function saveThemeMode(value: unknown): ThemeMode {
  const mode = normalizeThemeMode(value);
  keepChoice(THEME_STORAGE_KEY, mode);
  return applyThemeMode(mode);
}

export function saveTextSizeMode(value: unknown): TextSizeMode {
  const size = normalizeTextSizeMode(value);
  keepChoice(TEXT_SIZE_STORAGE_KEY, size);
  return applyTextSizeMode(size);
}

/** Applies what is stored and follows the system for as long as no theme was chosen. */
export function initAppearance(): void {
  applyThemeMode(getThemeMode());
  applyTextSizeMode(getTextSizeMode());
  matchMedia(LIGHT_SYSTEM).addEventListener("change", () => {
    // Where nothing can be stored, the root alone knows what was chosen.
    if (document.documentElement.dataset.themeMode === "system") applyThemeMode("system");
  });
}
