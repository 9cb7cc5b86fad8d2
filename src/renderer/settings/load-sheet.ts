import { loadLateTexts } from "../base/index.ts";
import { SETTINGS_PAGES } from "./pages/index.ts";
import { initSettingsPanel, type Sheet, type SheetSurroundings } from "./sheet/sheet.ts";

/** All that the first window can do without is reached from here. */
export async function loadSheet(surroundings: SheetSurroundings): Promise<Sheet> {
  await loadLateTexts();
  return initSettingsPanel(SETTINGS_PAGES, surroundings);
}
