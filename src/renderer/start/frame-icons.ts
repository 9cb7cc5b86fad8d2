/*
 * Puts a drawing from a fixed table into each element that carries `data-icon`. A name in the
 * markup has to be a key of `drawings`; the first unknown or empty one throws, and the elements
 * after it stay without an icon. The drawing goes in front of what the element already holds, so a
 * second call would add a second icon.
 */
import down from "lucide-static/icons/arrow-down.svg?raw";
import send from "lucide-static/icons/arrow-up.svg?raw";
import schedule from "lucide-static/icons/calendar-clock.svg?raw";
import model from "lucide-static/icons/cpu.svg?raw";
import panel from "lucide-static/icons/panel-left.svg?raw";
import attach from "lucide-static/icons/paperclip.svg?raw";
import plus from "lucide-static/icons/plus.svg?raw";
import search from "lucide-static/icons/search.svg?raw";
import settings from "lucide-static/icons/settings.svg?raw";
import stop from "lucide-static/icons/square.svg?raw";
import skills from "lucide-static/icons/wand-sparkles.svg?raw";
import { icon } from "../base/index.ts";

const drawings: Record<string, string> = {
  attach,
  down,
  model,
  panel,
  plus,
  schedule,
  search,
  send,
  settings,
  skills,
  stop,
};

/** Puts the icons into the page's markup, which names them with `data-icon`. */
export function drawFrameIcons(): void {
  for (const holder of document.querySelectorAll<HTMLElement>("[data-icon]")) {
    const name = holder.dataset.icon ?? "";
    const drawing = drawings[name];
    if (!drawing) throw new Error(`The frame has no icon named ${name}.`);
    holder.prepend(icon(drawing, { hasDirection: name === "panel" }));
  }
}
