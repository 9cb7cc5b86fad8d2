import {
  bindCharacterReceiptView,
  initCharacterSessionControl,
  renderCharacterResultCard,
} from "../../characters/index.ts";
import { setCharacterCardRenderer } from "../../live-turn/index.ts";
import type { Page } from "../page.ts";

export function wireCharacters(page: Page): void {
  setCharacterCardRenderer(renderCharacterResultCard);
  bindCharacterReceiptView();
  page.characters = initCharacterSessionControl();
}
