import { $, el } from "./dom.ts";

const KEPT_MS = 5000;

/** Only what is added to a region that was there before is read out: the page's markup has it from the start. */
function region(): HTMLElement {
  const present = $("announcements");
  if (present) return present;
  const made = el("div", "announcements always-on-top", { id: "announcements", role: "log" });
  document.body.append(made);
  return made;
}

/** Has screen readers say something once they have finished what they are at. Nothing is seen of it. */
export function announce(text: string): void {
  const line = el("p", "", { textContent: text });
  region().append(line);
  setTimeout(() => line.remove(), KEPT_MS);
}
