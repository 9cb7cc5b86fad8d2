/*
 * Builds the rows for theme and text size. The current values come from the root element's data
 * attributes at each draw, and a new pick goes to the matching save function.
 */
import type { TemplateResult } from "lit-html";
import {
  normalizeTextSizeMode,
  normalizeThemeMode,
  saveTextSizeMode,
  saveThemeMode,
  showToast,
  TEXT_SIZE_MODES,
  THEME_MODES,
  t,
} from "../../../base/index.ts";
import { row, select } from "../../sheet/controls.ts";
import type { PageContext } from "../../sheet/page.ts";

/** Shows what is in force: where nothing can be stored, the root alone knows it. */
export function drawAppearance({ redraw }: PageContext): TemplateResult[] {
  const { themeMode, textSize } = document.documentElement.dataset;
  // `name` builds the id and the text keys: "theme" gives `themeModeSelect`, `settings.theme` and
  // `toast.themeSwitched`.
  const setting = (name: string, modes: readonly string[], value: string, save: (mode: string) => void) => {
    const id = `${name}ModeSelect`;
    const options = modes.map((mode) => ({ value: mode, label: t(`settings.${name}.${mode}`) }));
    const onChange = (mode: string) => {
      // Must come before `redraw`, which reads the value from the root again.
      save(mode);
      redraw();
      showToast(t(`toast.${name}Switched`), "success");
    };
    return row(
      id,
      t(`settings.${name}`),
      t(`settings.${name}Desc`),
      select({ id, options, value, onChange }),
    );
  };
  // The attributes may be missing, so both values pass through a normalizer before they reach the
  // select.
  return [
    setting("theme", THEME_MODES, normalizeThemeMode(themeMode), saveThemeMode),
    setting("textSize", TEXT_SIZE_MODES, normalizeTextSizeMode(textSize), saveTextSizeMode),
  ];
}
