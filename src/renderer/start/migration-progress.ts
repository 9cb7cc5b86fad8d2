/*
 * Draws a status box with a bar from the progress events of the client. The box is built at the
 * first event with a usable total, used again for later ones, and hidden a short while after the
 * end.
 */
import { client, el, t } from "../base/index.ts";

const HIDE_AFTER_MS = 2500;

/** Shows how far the import of older conversations has come. The page can be used meanwhile. */
export function initMigrationProgress(): void {
  let box: { element: HTMLElement; text: HTMLElement; fill: HTMLElement } | null = null;
  let hiding: ReturnType<typeof setTimeout> | undefined;

  client.onMigrationProgress(({ phase, done, total }) => {
    if (!Number.isFinite(total) || total === 0) return;
    box ??= buildBox();
    const { element, text, fill } = box;
    const isDone = done >= total;
    text.textContent = isDone ? t("migration.done") : t("migration.progress", { done, total });
    const percent = isDone || phase === "done" ? 100 : Math.min(100, Math.round((done / total) * 100));
    fill.style.inlineSize = `${percent}%`;
    element.hidden = false;
    // A new event calls off a hiding that is still pending, so the box does not vanish while work
    // goes on.
    clearTimeout(hiding);
    // A full bar is not yet the end: 199 of 200 is 99.5 percent and rounds to 100, but the box has
    // to stay.
    if (percent < 100 || (!isDone && phase !== "done")) return;
    hiding = setTimeout(() => {
      element.hidden = true;
    }, HIDE_AFTER_MS);
  });
}

function buildBox() {
  const element = el("div", "migration-progress always-on-top", { role: "status" });
  const text = el("div", "migration-progress-text");
  const track = el("div", "migration-progress-track");
  const fill = el("div", "migration-progress-fill");
  track.append(fill);
  element.append(text, track);
  document.body.append(element);
  return { element, text, fill };
}
